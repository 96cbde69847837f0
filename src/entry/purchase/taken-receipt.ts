import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findRow} from '#/db/find-row';
import {cashOps} from '#/db/schema/ledger';
import {
  amountOf,
  asPrinted,
  countsAs,
  isFarOff,
  formatQty,
  groupBy,
  isAboutSame,
  qtyWithUnit,
  roundQty,
  sumKopecks,
} from '#/domain';
import {costing} from '#/entry/receipt/paid-sum';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import {
  getPurchaseForEdit,
  PURCHASE_GONE,
  updatePurchase,
  updatePurchases,
} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput, PurchaseItem, PurchaseLine} from '#/ledger/buying/purchases';
import {
  enterExpenses,
  expensesOf,
  paidWithPurchases,
  withNewCards,
} from '#/ledger/buying/purchases';
import type {BoughtMaterial} from '#/ledger/buying/same-purchase';
import {
  boughtMaterials,
  isOfOneSum,
  isPrintedAs,
  materialKey,
  materialOf,
} from '#/ledger/buying/same-purchase';
import {discardJob, getJob, isPackage, jobFiles, jobResult} from '#/ledger/jobs/jobs';
import {totalToStore} from '#/ledger/limits';
import type {CashInput} from '#/ledger/money/cash';
import {isToldFor, opLike} from '#/ledger/money/paid-before';
import {materialForRevert} from '#/ledger/stock/materials';
import type {PlaceId} from '#/ledger/stock/places';
import {standing} from '#/ledger/trash/versions';
import type {Source} from '#/recognition/jobs/typed-lines';
import {countDoubt} from '#/recognition/jobs/typed-lines';

/**
 * The job brought what stands in the books as this purchase, which keeps its photos if it has none. It may have held more,
 * or was another after all, and can be brought back.
 */
export function takeForBooked(
  tx: Database,
  jobId: string,
  purchaseId: string,
  deps: ServiceDeps,
): string {
  const job = getJob(tx, jobId);
  discardJob(tx, jobId, deps);
  const photo_uris = job?.kind === 'receipt' && !isPackage(job) ? jobFiles(job) : [];
  const booked = getPurchaseForEdit(tx, purchaseId);
  if (!booked || booked.photos.length > 0 || photo_uris.length === 0) return purchaseId;
  const {doc_date} = booked.purchase;
  const input = {doc_date, items: booked.items, photo_uris, no_document: false};
  return updatePurchase(tx, purchaseId, input, deps);
}

/**
 * The told purchases become what their paper says. Each place keeps what was told for it; what was told for
 * none, or forgotten, goes where the paper was entered for. What is on another paper stays as a purchase of its own.
 * Gives the first of what stands then.
 */
export function takePaper(
  tx: Database,
  toldIds: readonly string[],
  paper: PurchaseInput,
  jobId: string | undefined,
  deps: ServiceDeps,
): string {
  const told = toldIds.flatMap(id => getPurchaseForEdit(tx, id) ?? []);
  const [first] = told;
  if (!first || told.length < toldIds.length) throw new DomainError(PURCHASE_GONE);
  const job = jobId ? getJob(tx, jobId) : null;
  const read = job?.kind === 'receipt' && jobResult(job) !== null;
  const said = {
    doc_date: paper.doc_date,
    supplier: paper.supplier || first.purchase.supplier,
    photo_uris: paper.photo_uris ?? (job?.kind === 'receipt' ? jobFiles(job) : []),
    no_document: false,
    ...(paper.is_customer_supplied && {is_customer_supplied: true}),
    ...(read && {source: 'receipt_llm' as const, llm_raw: job.result_json}),
  };
  const items = told.flatMap(one => one.items);
  const lines = withNewCards(tx, asTold(tx, paper.items, items), deps);
  const printed = [...sharedOut(lines, told, paper.object_id ?? null)].map(([object_id, items]) => {
    const there = told.find(({purchase}) => purchase.object_id === object_id) ?? first;
    return {...said, object_id, items, replaces: there.purchase.id};
  });
  const elsewhere = onOtherPaper(items, lines);
  const rest = told.map(({purchase: {id, doc_date}, items}) => {
    return {doc_date, items: items.filter(line => elsewhere.has(line.material_id)), replaces: id};
  });
  const inputs = [...printed, ...rest.filter(({items}) => items.length > 0)];
  const forgotten = untoldExpenses(tx, told, paper, printed);
  enterExpenses(tx, first.purchase.created_at, forgotten, deps);
  const replaced = new Set(inputs.map(({replaces}) => replaces));
  const others = toldIds.filter(id => !replaced.has(id));
  return updatePurchases(tx, inputs, others, deps)[0]!;
}

/**
 * Delivery that was told has its operation already, for whichever day and object; that of another purchase is another.
 * The rest goes to an object with the goods, but for a drill, which serves them all.
 */
function untoldExpenses(
  tx: Database,
  told: readonly PurchaseForEdit[],
  {doc_date, expenses = [], object_id: entered}: PurchaseInput,
  printed: readonly {object_id: PlaceId}[],
): CashInput[] {
  const ids = told.flatMap(({purchase}) => expensesOf(tx, purchase.created_at));
  const paid = standing(tx, 'cash', [...new Set(ids)]).map(id => findRow(tx, cashOps, id)!.amount);
  const untold = expenses.filter(({amount}) => {
    const at = paid.findIndex(sum => isToldFor(sum, amount));
    if (at >= 0) paid.splice(at, 1);
    return at < 0;
  });
  const ofOthers = paidWithPurchases(tx, doc_date);
  const objects = printed.flatMap(({object_id}) => object_id ?? []);
  const object_id = objects.find(id => id === entered) ?? objects[0] ?? null;
  return untold.flatMap(expense => {
    const places = [...objects, expense.object_id];
    const [typed] = places.flatMap(
      place => opLike(tx, {...expense, object_id: place}, ofOthers) ?? [],
    );
    // Lifting may have cost as much as the delivery.
    if (typed) ofOthers.push(typed.id);
    return typed ? [] : expense.category === 'tools' ? expense : {...expense, object_id};
  });
}

/** Told material that has neither a line on the paper nor, among those that nobody has told, its money. */
function onOtherPaper(
  told: readonly PurchaseItem[],
  lines: readonly PurchaseLine[],
): ReadonlySet<string> {
  const [said, printed] = [boughtMaterials(told), boughtMaterials(lines)];
  const without = (some: readonly BoughtMaterial[], others: readonly BoughtMaterial[]) =>
    some.filter(({key}) => !others.some(other => other.key === key));
  const missing = without(said, printed);
  if (missing.length === said.length) return new Set();
  const isOfSum = amountOf(told) === amountOf(lines);
  const paid = isOfSum ? missing : without(printed, said);
  let unnamed = sumKopecks(paid.map(({amount}) => amount));
  const others = missing.filter(({amount}) => {
    // Told without a price, it isn't the bag that nobody told.
    if (Math.min(amount, unnamed) === 0) return true;
    if (unnamed < amount && !isAboutSame(unnamed, amount)) return true;
    unnamed = Math.max(unnamed - amount, 0);
    return false;
  });
  return new Set(others.map(({key}) => key));
}

/**
 * What the lines of a paper are by what was told of it. Of glue that was told in kilos and is printed in sacks, as
 * many kilos were bought for the same sum.
 */
function asTold(
  db: Database,
  lines: readonly PurchaseLine[],
  told: readonly PurchaseItem[],
): PurchaseLine[] {
  const said = boughtMaterials(told);
  return [...groupBy(withToldCards(db, lines, told), materialKey)].flatMap(([key, same]) => {
    const [line] = same;
    const {written_unit} = line;
    const known = said.find(one => one.key === key);
    const amount = amountOf(same);
    const isCounted = !written_unit || countsAs(written_unit, cardOf(db, line).unit);
    if (!known || isCounted || !isAboutSame(amount, known.amount)) return same;
    const {qty} = known;
    return costing({...line, qty, written_unit: undefined}, amount);
  });
}

/**
 * Material that nobody has told takes the card of what was told and is printed as it. One that has a card of its own
 * takes it only where the told material is used already, or that would be below zero.
 */
function withToldCards(
  db: Database,
  lines: readonly PurchaseLine[],
  told: readonly PurchaseItem[],
): PurchaseLine[] {
  const [named, printed] = [materialOf(told), materialOf(lines)];
  const missing = boughtMaterials(told)
    .filter(({key}) => !printed.has(key))
    .map(one => ({...one, card: materialForRevert(db, one.key)}));
  const instead = new Map<string, string>();
  for (const one of boughtMaterials(lines)) {
    const line = lines.find(other => materialKey(other) === one.key)!;
    const {unit} = cardOf(db, line);
    const at = missing.findIndex(
      ({card, ...known}) =>
        !named.has(one.key) &&
        (line.new_material || card.stock_qty < known.qty) &&
        (card.unit === unit ? isPrintedAs(known, one) : isOfOneSum(known, one)),
    );
    if (at >= 0) instead.set(one.key, missing.splice(at, 1)[0]!.key);
  }
  return lines.map(line => {
    const material_id = instead.get(materialKey(line));
    return material_id ? {...line, new_material: null, material_id} : line;
  });
}

const cardOf = (db: Database, {material_id, new_material}: PurchaseLine) =>
  new_material ?? materialForRevert(db, material_id!);

/** The lines of the paper by where they go. */
function sharedOut(
  lines: readonly PurchaseLine[],
  told: readonly PurchaseForEdit[],
  entered: PlaceId,
): Map<PlaceId, PurchaseLine[]> {
  const printed = materialOf(lines);
  const toldFor = groupBy(told, ({purchase}) => purchase.object_id ?? entered);
  const places = [...toldFor].map(([place, ones]) => {
    return {place, due: new Map(materialOf(ones.flatMap(({items}) => items)))};
  });
  // Told as sundries, its lines are those that nobody has named.
  const unnamed = places.find(({due}) => ![...due.keys()].some(id => printed.has(id)));
  const forgotten = unnamed ?? {place: entered ?? places[0]!.place};
  const parts = lines.flatMap(line => {
    const id = line.material_id!;
    const named = places.filter(({due}) => due.has(id));
    const last = named.pop() ?? forgotten;
    let left = line.qty;
    const shares = named.map(({place, due}) => {
      const qty = Math.min(left, due.get(id)!);
      due.set(id, roundQty(due.get(id)! - qty));
      left = roundQty(left - qty);
      return {...line, place, qty};
    });
    return [...shares, {...line, place: last.place, qty: left}];
  });
  return groupBy(
    parts.filter(({qty}) => qty > 0),
    ({place}) => place,
  );
}

/** What counts in another unit than its card, where neither the user nor what he told has counted it anew. */
export function countDoubts(
  db: Database,
  {items}: Pick<PurchaseInput, 'items'>,
  source: Source,
  toldIds: readonly string[] = [],
): string[] {
  const told = toldIds.flatMap(id => getPurchaseForEdit(db, id)?.items ?? []);
  return asPrinted(asTold(db, items, told)).flatMap(line => {
    const {name, unit: counted} = cardOf(db, line);
    const {written_unit: written} = line;
    const qty = formatQty(line.qty);
    return (written && countDoubt({name, qty, written, counted}, source)) || [];
  });
}

/** What goes from told purchases, changes and comes by their paper, and whether none can be another purchase. */
export function changesByPaper(
  db: Database,
  toldIds: readonly string[],
  paper: PurchaseInput,
): {texts: string[]; isSure: boolean} {
  const purchases = toldIds.flatMap(id => getPurchaseForEdit(db, id) ?? []);
  const told = purchases.flatMap(({items}) => items);
  const {items: bought} = paper;
  const lines = asTold(db, bought, told);
  const renamed = withToldCards(db, bought, told).flatMap((line, i) => {
    const printed = bought[i]!;
    if (line.material_id === printed.material_id) return [];
    return {
      id: line.material_id!,
      kind: 'В чеке названо иначе',
      text: `${cardOf(db, line).name} - «${cardOf(db, printed).name}»`,
    };
  });
  const [was, is] = [materialOf(told), materialOf(lines)];
  const elsewhere = onOtherPaper(told, lines);
  const cards = new Map([...told, ...lines].map(line => [materialKey(line), cardOf(db, line)]));
  const changed = [...cards].flatMap(([key, {name, unit}]) => {
    const amounts = [was.get(key) ?? 0, is.get(key) ?? 0];
    const [before, after] = amounts;
    if (before === after) return [];
    const texts = amounts.filter(qty => qty > 0).map(qty => qtyWithUnit(qty, unit));
    const left = elsewhere.has(key) ? 'Нет в чеке и останется отдельной закупкой' : GOES;
    const kind = before === 0 ? 'Добавится' : after === 0 ? left : 'Изменится';
    const isOther = left === GOES && before! > 0 && isFarOff(before!, after!);
    return {kind, text: `${name}, ${texts.join(' → ')}`, isOther};
  });
  const kinds = groupBy([...renamed, ...changed], ({kind}) => kind);
  const isOfDay = purchases.every(({purchase}) => purchase.doc_date === paper.doc_date);
  const isOfSum =
    sumKopecks(purchases.map(({purchase}) => purchase.total)) === totalToStore(bought);
  // Told without a price, two of something are only by their number what the paper calls otherwise.
  const unpriced = new Set(told.filter(({price}) => price === 0).map(one => one.material_id));
  const isGuess = renamed.some(({id}) => unpriced.has(id));
  // Two are printed of three that were told; of a hundred that were told, five are another purchase.
  const isToldInPart = !isGuess && !changed.some(({isOther}) => isOther);
  return {
    texts: [...kinds].map(
      ([kind, ones]) => `${kind}: ${[...new Set(ones.map(({text}) => text))].join('; ')}.`,
    ),
    isSure: isOfDay && (isOfSum || isToldInPart),
  };
}

const GOES = 'Нет в чеке и уйдёт из закупки';
