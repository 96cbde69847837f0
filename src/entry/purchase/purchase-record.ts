import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import type {Money, Quantity} from '#/domain';
import {kopecksToInput, MONEY_TOLERANCE, nearestKopeck, totalQty} from '#/domain';
import {atOnePrice, changesToldSum} from '#/entry/receipt/paid-sum';
import {bookReceipt, expenseOf} from '#/entry/receipt/post-receipt';
import {getBuyItem, setBuyDone} from '#/ledger/buying/buy-list';
import type {Following} from '#/ledger/buying/following-records';
import {changeFollowing} from '#/ledger/buying/following-records';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import {getPurchaseForEdit, isPaidByUser, updatePurchase} from '#/ledger/buying/purchase-edits';
import type {Purchase, PurchaseInput, PurchaseItem} from '#/ledger/buying/purchases';
import {enterExpenses} from '#/ledger/buying/purchases';
import {crewRefusal} from '#/ledger/crews/guards';
import {isBrigadeObject} from '#/ledger/crews/links';
import {capturedOn, getJob, jobFiles, liveJob} from '#/ledger/jobs/jobs';
import {askedPlace} from '#/ledger/objects/place-to-store';
import {qtyToInput, readAmount, readQty} from '#/ui/numbers/typed-numbers';
import {openingPlace} from './opening-place';
import type {PurchaseEntry} from './purchase-form';
import {withNewLine} from './purchase-form';

const BOUGHT = 'Эта позиция уже куплена или убрана из списка';
const ENTERED = 'Этот чек уже внесён или удалён';
export const LESS_WANTED = 'В списке покупок этой позиции осталось меньше';

/** The parameters of the route. */
export interface PurchaseParams {
  objectId?: string;
  buyId?: string;
  editId?: string;
  /** The recognition job that is entered by hand here. */
  jobId?: string;
  date?: string;
  /** An expense that turned out to be this purchase. */
  spentId?: string;
  /** A material of the edited purchase, and the quantity and the price that it is to have. */
  materialId?: string;
  qty?: string;
  price?: string;
  /** Set where the rest went back to the shop: how many kopecks that gave for it, if he has said so. */
  returned?: string;
  /** The new figures in words, for the owner who has accepted the purchase. */
  toChange?: string;
  /** What was told of it with the day's work, and its sum. */
  note?: string;
  amount?: string;
}

/** What the form starts from. */
export interface OpenedPurchase {
  edited: PurchaseForEdit | null;
  /** The user has told its new quantity, and no printed sum stands against that. */
  isToldAnew?: boolean;
  /** So much less than it had cost the shop gave for what went back. In the price of the rest a customer would pay it. */
  kept?: Money;
  /** The open item of the buy list that the form was opened for. */
  buyId: string | null;
  /** How much of it was to be bought when the form was opened. */
  wanted?: Quantity | null;
  /** That item also once it is ticked off: the purchase is still for it, and not for another. */
  enteredFor?: string | null;
  /** The job whose document is entered by hand, until it is entered or deleted. */
  jobId?: string | null;
  /** Set when one of them is gone, or partly bought: the purchase may be in the books already. */
  doubt?: string | null;
  /** Why the purchase doesn't go to the object that it was meant for. */
  placeNote?: string | null;
  date: string;
  start: PurchaseEntry;
}

/** Null when the purchase to edit is gone. */
export function openPurchase(
  db: Database,
  {editId, ...params}: PurchaseParams,
  today: string,
): OpenedPurchase | null {
  if (!editId) return newPurchase(db, params, today);
  const edited = getPurchaseForEdit(db, editId);
  // Nobody can save another figure there, so it shows its own.
  const isLocked = crewRefusal(db, {entity: 'purchases', id: editId}, null) !== null;
  return edited && openedForEdit(db, edited, isLocked ? {} : params);
}

function newPurchase(
  db: Database,
  {objectId, buyId, jobId, date}: PurchaseParams,
  today: string,
): OpenedPurchase {
  const item = buyId ? getBuyItem(db, buyId) : null;
  const job = jobId ? liveJob(db, jobId) : null;
  const asked = askedPlace(db, item?.object_id ?? objectId);
  const fromCustomer = item?.who === 'customer';
  // What a customer brings can lie on his object only.
  const isMeant = (item !== null || job !== null) && !fromCustomer;
  const {place, note: placeNote} = isMeant ? openingPlace(db, asked) : {place: asked, note: null};
  const qty = item?.qty ? qtyToInput(item.qty) : '';
  const toTickOff = item?.done_at ? null : item;
  // Also once the job is gone, the document is of the day on which it was photographed or dictated.
  const captured = jobId ? getJob(db, jobId) : null;
  return {
    edited: null,
    buyId: toTickOff?.id ?? null,
    wanted: toTickOff?.qty,
    enteredFor: item?.id ?? null,
    jobId: job?.id ?? null,
    doubt: (buyId && !toTickOff && BOUGHT) || (jobId && !job && ENTERED) || null,
    placeNote,
    date: captured ? capturedOn(captured) : (date ?? today),
    start: {
      place,
      supplier: '',
      lines: withNewLine([]).map(line => ({...line, material_id: item?.material_id ?? null, qty})),
      // The user copies from the receipt that isn't recognised, and the purchase keeps it.
      photos: job?.kind === 'receipt' ? jobFiles(job) : [],
      fromCustomer,
      noDocument: false,
    },
  };
}

/** With the figures that he has told of one material. */
function openedForEdit(
  db: Database,
  edited: PurchaseForEdit,
  told: PurchaseParams,
): OpenedPurchase {
  const {purchase, photos} = edited;
  const known = atOnePrice(edited.items);
  const corrected = withFigures(known, told);
  const items = corrected?.items ?? known;
  const hasSum = purchase.source === 'receipt_llm' || changesToldSum(purchase, known, items);
  return {
    edited,
    isToldAnew: corrected !== null && (Boolean(told.returned) || !hasSum),
    kept: keptByShop(db, purchase, corrected?.cost ?? 0, Number(told.returned)),
    buyId: null,
    date: purchase.doc_date,
    start: {
      place: purchase.object_id,
      supplier: purchase.supplier ?? '',
      lines: items.map(({material_id, qty, price}, key) => ({
        key,
        material_id,
        qty: qtyToInput(qty),
        price: kopecksToInput(nearestKopeck(price)),
        ...(!Number.isInteger(price) && {paid: price}),
      })),
      photos,
      fromCustomer: purchase.is_customer_supplied,
      noDocument: purchase.no_document,
    },
  };
}

/** The lines with the quantity and the price that one material is to have, and what the missing part had cost. */
function withFigures(
  items: readonly PurchaseItem[],
  {materialId, qty, price}: PurchaseParams,
): {items: PurchaseItem[]; cost: Money} | null {
  const same = items.filter(({material_id}) => material_id === materialId);
  const [line] = same;
  // Of several lines at different prices nobody knows which is meant.
  if (!qty || !line || same.some(other => other.price !== line.price)) return null;
  const [was, is] = [totalQty(same), readQty(qty).value ?? 0];
  const said = readAmount(price ?? '').value ?? nearestKopeck(line.price);
  // A price that comes from what was paid makes that sum again, whatever it is rounded to.
  const paid = [(was * line.price) / is, line.price].find(one => nearestKopeck(one) === said);
  const corrected = {...line, qty: is, price: paid ?? said};
  return {
    items: items.flatMap(one => (one === line ? corrected : same.includes(one) ? [] : one)),
    cost: nearestKopeck((was - is) * line.price),
  };
}

/** Less than half of it was told for one of several. */
function keptByShop(db: Database, purchase: Purchase, cost: Money, back: Money): Money {
  const isOwn = isPaidByUser(db, purchase) && !isBrigadeObject(db, purchase.object_id);
  return isOwn && back * 2 > cost && cost - back >= MONEY_TOLERANCE ? cost - back : 0;
}

/**
 * A new purchase also ticks off what it brought on the buy list, and is refused where another has. With a corrected
 * one go the `following` records.
 */
export function savePurchase(
  db: Database,
  {edited, buyId, enteredFor, jobId, kept = 0}: Omit<OpenedPurchase, 'date' | 'start'>,
  input: PurchaseInput,
  deps: ServiceDeps,
  following: readonly Following[] = [],
): void {
  db.transaction(tx => {
    if (edited) {
      const bought = {place: input.object_id ?? null, docDate: input.doc_date};
      const expenses = [...(input.expenses ?? []), ...expenseOf('Удержал магазин', kept, bought)];
      enterExpenses(tx, edited.purchase.created_at, expenses, deps);
      updatePurchase(tx, edited.purchase.id, input, deps);
      return changeFollowing(tx, following, deps);
    }
    const item = buyId ? getBuyItem(tx, buyId) : null;
    if (buyId && (!item || item.done_at)) throw new DomainError(BOUGHT);
    const job = jobId ? liveJob(tx, jobId) : null;
    if (jobId && !job) throw new DomainError(ENTERED);
    bookReceipt(tx, {...input, buy_item_id: enteredFor}, deps, job);
    // Delivery alone makes no purchase that would tick it off.
    if (buyId && input.items.length === 0) setBuyDone(tx, buyId, true, deps);
  });
}
