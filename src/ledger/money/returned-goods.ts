import type {SQL} from 'drizzle-orm';
import {and, between, desc, eq, getTableColumns, gt, gte, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {cashOps, purchaseItems, purchases} from '#/db/schema/ledger';
import type {Money, Quantity} from '#/domain';
import {aboutSum, byQty, dayFrom, formatDate, kopecks} from '#/domain';
import {DAYS_APART} from '#/ledger/buying/booked-before';
import type {Following} from '#/ledger/buying/following-records';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import type {Purchase, PurchaseInput} from '#/ledger/buying/purchases';
import {lessOf} from '#/ledger/buying/same-purchase';
import {lastUse, usesSince} from '#/ledger/buying/used-up';
import {perhapsRolls} from '#/ledger/stock/counted-rolls';
import type {MendingMove} from '#/ledger/stock/elsewhere';
import {
  elsewhereWith,
  firstFound,
  hasOtherDevice,
  whereItLies,
  moveToMend,
  orElse,
  pricedElsewhere,
} from '#/ledger/stock/elsewhere';
import {getMaterialOrThrow} from '#/ledger/stock/materials';
import type {overdrawnMaterials} from '#/ledger/stock/overdrawn';
import {samePlace} from '#/ledger/stock/places';
import {usedUpBefore, writtenOffTwice} from '#/ledger/stock/taken-twice';
import type {WriteoffIssue, WriteoffLine} from '#/ledger/stock/writeoff-warnings';
import type {CashInput, CashOp} from './cash';
import {namesCustomer} from './refunds';

// Money back from a shop lowers the purchase. Entered as an income, too, it would count twice.

/** What stands of a purchase: all its versions and parts were made when it was. */
const STANDING = sql`purchases now
  WHERE now.created_at = ${purchases.created_at} AND now.deleted_at IS NULL`;

/** The purchase that was lowered by the sum of this income, or deleted, shortly before it came or since. */
export function loweredBy(
  db: Database,
  {kind, category, amount, op_date}: CashInput,
): Purchase | undefined {
  if (kind !== 'in' || category !== 'other') return undefined;
  const {deleted_at, doc_date, total} = purchases;
  const left = sql`(SELECT total(now.total) FROM ${STANDING})`;
  return db
    .select()
    .from(purchases)
    .where(
      and(
        gte(deleted_at, dayFrom(op_date, -DAYS_APART)),
        sql`${doc_date} <= ${op_date}`,
        between(sql`${total} - ${left}`, ...aboutSum(amount)),
      ),
    )
    .orderBy(desc(deleted_at))
    .limit(1)
    .all()[0];
}

/** «Вернула краску», «сдал рулон в магазин». */
export const namesReturn = ({note}: Pick<CashInput, 'note'>): boolean =>
  /возвра|верну|(?:в|из) магазин(?!е)/i.test(note ?? '');

/** Whether what stands as a customer's payment may be a shop's money. He gives back his debt, too. */
export const isPerhapsOfShop = (db: Database, {category, object_id, note}: CashInput): boolean =>
  category === 'customer_payment' &&
  namesReturn({note}) &&
  !/долг/i.test(note ?? '') &&
  !namesCustomer(db, object_id, note);

/** The income that may be what the shop gave back, once the purchase costs only so much. */
export function incomeFor(
  db: Database,
  {total, doc_date}: Pick<Purchase, 'total' | 'doc_date'>,
  now: Money = 0,
): CashOp | undefined {
  const back = kopecks(total - now);
  if (back <= 0) return undefined;
  const {amount, category, deleted_at, kind, op_date} = cashOps;
  const isOther = and(eq(kind, 'in'), eq(category, 'other'), isNull(deleted_at));
  return db
    .select()
    .from(cashOps)
    .where(and(isOther, gte(op_date, doc_date), between(amount, ...aboutSum(back))))
    .orderBy(desc(op_date))
    .limit(1)
    .all()[0];
}

/**
 * The write-offs by hand that may be what went back to the shop, once the purchase brings just so much less: the goods
 * would leave twice. A return brings more of nothing.
 */
export function writtenOffByHand(
  db: Database,
  {purchase, items}: Pick<PurchaseForEdit, 'purchase' | 'items'>,
  next: Pick<PurchaseInput, 'items'>,
): Following[] {
  const {object_id, is_customer_supplied} = purchase;
  if (is_customer_supplied || lessOf(next.items, items).length > 0) return [];
  return lessOf(items, next.items).flatMap(({material_id, qty}) => {
    const same = usesSince(db, purchase, material_id).find(
      use => use.qty === qty && samePlace(use.object_id, object_id) && !use.output && !use.isOfCrew,
    );
    const was = {material_id, qty, object_id};
    return same ? {kind: 'writeoff', id: same.id, was, now: {...was, qty: 0}} : [];
  });
}

/** The corrected purchases of the material that stand, the last first, and how much less each brings since. */
function corrected(db: Database, materialId: string, which: SQL | undefined) {
  const {purchase_id, material_id, qty} = purchaseItems;
  const left = sql`(SELECT total(qty) FROM purchase_items WHERE material_id = ${materialId}
    AND deleted_at IS NULL AND purchase_id IN (SELECT now.id FROM ${STANDING}))`;
  const less = sql<Quantity>`round(total(${qty}) - ${left}, 3)`;
  return db
    .select({...getTableColumns(purchases), less})
    .from(purchaseItems)
    .innerJoin(purchases, eq(purchases.id, purchase_id))
    .where(and(eq(material_id, materialId), which, sql`EXISTS (SELECT 1 FROM ${STANDING})`))
    .groupBy(purchases.id)
    .orderBy(desc(purchases.deleted_at))
    .all();
}

/** Names the purchase that was lowered lately by just as much as the warehouse is to be corrected by. */
export function perhapsReturned(
  db: Database,
  day: string,
  lines: readonly WriteoffLine[],
): WriteoffIssue[] {
  const isRecent = gte(purchases.deleted_at, dayFrom(day, -DAYS_APART));
  return lines.flatMap(({material_id, qty}) => {
    const before = corrected(db, material_id, isRecent).find(({less}) => less === qty);
    if (!before) return [];
    const {name, unit} = getMaterialOrThrow(db, material_id);
    const text = `«${name}»: закупка от ${formatDate(before.doc_date)} уже уменьшена ${byQty(qty, unit)}. Если это тот же возврат, не списывайте: товар уйдёт дважды.`;
    return {material_id, text};
  });
}

type Lacking = ReturnType<typeof overdrawnMaterials>[number];

/**
 * The purchase that brings less since the last use of the material, by all that is lacking. What an object lacks was
 * used by a device that hadn't heard of it, whenever that was.
 */
function loweredSince(db: Database, {id, own_qty, place, last_use}: Lacking): Purchase | undefined {
  const isSince = gt(purchases.deleted_at, place ? '' : last_use);
  const isThere = place ? eq(purchases.object_id, place) : undefined;
  return corrected(db, id, and(isSince, isThere)).find(({less}) => less >= -own_qty);
}

/**
 * What to do about material that was written off, and then went back to the shop: its purchase was lowered, and no
 * receipt is missing.
 */
export const returnedAfterUse = (db: Database, lacking: readonly Lacking[]) =>
  firstFound(lacking, material => {
    const lowered = loweredSince(db, material);
    const use = lowered && lastUse(db, lowered, material.id);
    if (!use) return null;
    return (
      `Закупка «${material.name}» от ${formatDate(lowered.doc_date)} уменьшена, а материал уже списан. ` +
      `Если товар вернули, уменьшите и списание от ${formatDate(use.day)}`
    );
  });

/** What an object lacks while another place has it: that can be moved. */
function lyingElsewhere(db: Database, lacking: readonly Lacking[]) {
  const first = firstFound(lacking, ({need, ...material}) => {
    const lying = need && whereItLies(db, need.to, {...material, lacking: need.lacking});
    // What this warehouse lacks may also lie in that of another device.
    return lying && !material.place ? lying + orElse(pricedElsewhere(db)) : lying;
  });
  if (!first) return null;
  const {id, need} = first.material;
  return {...first, move: moveToMend(db, {...need!, materialId: id})};
}

/** Ends «Списано больше, чем …» of them all. */
export function whatThereWas(db: Database, lacking: readonly Lacking[]): string {
  if (lacking.every(({need}) => need)) return 'было на объекте';
  return hasOtherDevice(db) ? 'пришло на это устройство' : 'пришло';
}

/**
 * What to do about material of which more was used than came, the one that this is said of, and the move that mends it
 * if one does. Null where a receipt seems to be missing.
 */
export const adviceOnLacking = (
  db: Database,
  lacking: readonly Lacking[],
): {found: string | null; material?: {id: string}; move?: MendingMove | null} =>
  firstFound(lacking, ({id}) => writtenOffTwice(db, id)) ??
  returnedAfterUse(db, lacking) ??
  firstFound(lacking, material => perhapsRolls(db, material.place, material)) ??
  lyingElsewhere(db, lacking) ??
  firstFound(lacking, ({place, own_qty, ...material}) =>
    usedUpBefore(db, place, {...material, lacking: -own_qty}),
  ) ??
  elsewhereWith(db, null, lacking);
