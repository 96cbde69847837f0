import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import type {Money, Quantity} from '#/domain';
import {aboutSum, kopecksToInput, MONEY_TOLERANCE, nearestKopeck, parseRubles} from '#/domain';
import {atOnePrice, inProportion} from '#/entry/receipt/paid-sum';
import {bookReceipt, expenseOf} from '#/entry/receipt/post-receipt';
import {getBuyItem, setBuyDone} from '#/ledger/buying/buy-list';
import type {Following} from '#/ledger/buying/following-records';
import {changeFollowing} from '#/ledger/buying/following-records';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import {getPurchaseForEdit, isPaidByUser, updatePurchase} from '#/ledger/buying/purchase-edits';
import type {Purchase, PurchaseInput} from '#/ledger/buying/purchases';
import {enterExpenses} from '#/ledger/buying/purchases';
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
  /** The object to which the edited purchase belongs. */
  place?: string;
  /** A material of the edited purchase, and the quantity and the price that it is to have. */
  materialId?: string;
  qty?: string;
  price?: string;
  /** Set where the rest went back to the shop: how many kopecks that gave for it, if he has said so. */
  returned?: string;
  /** The sum that is to be `amount`: of all of it, or of one of its lines. */
  was?: string;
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
  {objectId, buyId, editId, jobId, date, ...told}: PurchaseParams,
  today: string,
): OpenedPurchase | null {
  if (editId) {
    const {materialId, qty: corrected, price, returned, was, amount} = told;
    const edited = getPurchaseForEdit(db, editId);
    const isRead = edited?.purchase.source === 'receipt_llm';
    const [wrong, right] = [was, amount].map(sum => parseRubles(sum ?? ''));
    const opened = edited && openedForEdit(edited, wrong && right ? {wrong, right} : null);
    if (opened) opened.start.place = askedPlace(db, told.place) ?? opened.start.place;
    const [line, ...more] =
      opened?.start.lines.filter(({material_id}) => material_id === materialId) ?? [];
    // Of several lines at different prices nobody knows which is meant.
    if (!corrected || !line || more.some(other => other.price !== line.price)) return opened;
    const sum = (readQty(line.qty).value ?? 0) * (line.paid ?? readAmount(line.price).value ?? 0);
    const left = readQty(corrected).value ?? 0;
    const paid = sum / (left || 1);
    const cost = nearestKopeck(sum * (1 - left / (readQty(line.qty).value || 1)));
    const kept = keptByShop(db, edited!.purchase, cost, Number(returned));
    // A price that comes from what was paid makes that sum again, whatever it is rounded to.
    const isPaid = nearestKopeck(paid) === readAmount(price ?? '').value;
    Object.assign(line, {qty: corrected, price: price ?? line.price, ...(isPaid && {paid})});
    const lines = opened!.start.lines.filter(other => !more.includes(other));
    const isToldAnew = Boolean(returned) || !isRead;
    return {...opened!, start: {...opened!.start, lines}, isToldAnew, kept};
  }
  const item = buyId ? getBuyItem(db, buyId) : null;
  const job = jobId ? liveJob(db, jobId) : null;
  const asked = askedPlace(db, item?.object_id ?? objectId);
  const fromCustomer = item?.who === 'customer';
  // What a customer brings can lie on his object only.
  const isMeant = (item !== null || job !== null) && !fromCustomer;
  const {place, note: placeNote} = isMeant ? openingPlace(db, asked) : {place: asked, note: null};
  const start = {
    place,
    supplier: '',
    lines: withNewLine([]),
    // The user copies from the receipt that isn't recognised, and the purchase keeps it.
    photos: job?.kind === 'receipt' ? jobFiles(job) : [],
    fromCustomer,
    noDocument: false,
  };
  if (item) {
    const qty = item.qty === null ? '' : qtyToInput(item.qty);
    start.lines = start.lines.map(line => ({...line, material_id: item.material_id, qty}));
  }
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
    start,
  };
}

/** Less than half of it was told for one of several. */
function keptByShop(db: Database, purchase: Purchase, cost: Money, back: Money): Money {
  const isOwn = isPaidByUser(db, purchase) && !isBrigadeObject(db, purchase.object_id);
  return isOwn && back * 2 > cost && cost - back >= MONEY_TOLERANCE ? cost - back : 0;
}

interface CorrectedSum {
  wrong: Money;
  right: Money;
}

/** The sum of one line, or of all, which they share; what was printed stands against that. */
function withSum<Line extends {qty: Quantity; price: number}>(
  items: readonly Line[],
  {wrong, right}: CorrectedSum,
  isPrinted: boolean,
): readonly Line[] {
  const [least, most] = aboutSum(wrong);
  const isWrong = (sum: number) => sum >= least && sum <= most;
  const sums = items.map(({qty, price}) => qty * price);
  // With a bag it has cost about as much.
  const isOneLine = items.length > 1 && sums.some(sum => nearestKopeck(sum) === wrong);
  if (!isOneLine && isWrong(sums.reduce((whole, sum) => whole + sum, 0))) {
    const shares = isPrinted ? sums : inProportion(right, sums);
    return items.map((line, i) => ({...line, price: shares[i]! / line.qty}));
  }
  const [line, ...others] = items.filter(({price}, i) => isWrong(price) || isWrong(sums[i]!));
  if (!line || others.length > 0) return items;
  const price = isWrong(line.price) ? right : right / line.qty;
  return items.map(one => (one === line ? {...one, price} : one));
}

function openedForEdit(edited: PurchaseForEdit, corrected: CorrectedSum | null): OpenedPurchase {
  const {purchase, photos} = edited;
  const known = atOnePrice(edited.items);
  const items = corrected ? withSum(known, corrected, purchase.source === 'receipt_llm') : known;
  const start = {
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
  };
  return {edited, buyId: null, date: purchase.doc_date, start};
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
    if (jobId && !liveJob(tx, jobId)) throw new DomainError(ENTERED);
    bookReceipt(tx, {...input, buy_item_id: enteredFor}, deps);
    // Delivery alone makes no purchase that would tick it off.
    if (buyId && input.items.length === 0) setBuyDone(tx, buyId, true, deps);
  });
}
