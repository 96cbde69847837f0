import {and, eq, isNull, ne, sql} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {deleteLive} from '#/db/delete-live';
import type {ServiceDeps} from '#/db/deps';
import {atOneMoment, separateMoments} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findLive} from '#/db/find-row';
import {hasLive} from '#/db/has-rows';
import {cashOps, purchaseItems, purchasePhotos, purchases} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import type {Quantity} from '#/domain';
import {formatQty, qtyWithUnit, roundQty} from '#/domain';
import {assertBrigadeRecordChangeable, assertNoBrigadeMove} from '#/ledger/crews/guards';
import {isPaidByCrew} from '#/ledger/crews/inbox';
import {isBrigadeObject} from '#/ledger/crews/links';
import {brigadeRecordDeleting} from '#/ledger/crews/record-hooks';
import {
  FREE_RESERVED,
  RESERVED_MATERIAL,
  reservedOwnTotal,
  reserveOf,
} from '#/ledger/crews/reserve';
import type {CashOp} from '#/ledger/money/cash';
import {deleteCashOp, getCashOp, updateCashOp} from '#/ledger/money/cash';
import {owedIn} from '#/ledger/past/books';
import {changePast, enterInPast} from '#/ledger/past/corrections';
import {heldUntil, placesAfter, placesBefore} from '#/ledger/past/history';
import {withCards} from '#/ledger/past/merged-cards';
import {placeInOrder} from '#/ledger/past/records';
import {hasOtherDevice} from '#/ledger/stock/elsewhere';
import {leaveUsed} from '#/ledger/stock/given-material';
import type {Material} from '#/ledger/stock/materials';
import {materialForRevert} from '#/ledger/stock/materials';
import type {PlaceId} from '#/ledger/stock/places';
import {brigadeOwnQty, changeStock, placeQty, samePlace} from '#/ledger/stock/places';
import {putInTrash} from '#/ledger/trash/trash';
import {standing, takeVersionsAlong} from '#/ledger/trash/versions';
import {followInBuy, reopenBuy, serveByCorrected} from './served-wishes';
import {settlePlaces} from './place-taken';
import type {Purchase, PurchaseInput, PurchaseItem, PurchaseLine} from './purchases';
import {expensesOf, postPurchase, purchasePhotosOf} from './purchases';
import {lessOf, materialOf} from './same-purchase';
import {moveRest, undoFirst, usedText} from './used-up';

export const PURCHASE_GONE = 'Закупка уже удалена';
const OTHER_WAREHOUSE =
  'Эту закупку внесли на другом вашем устройстве. Переведите её на склад там: здесь другой склад';

export interface PurchaseForEdit {
  purchase: Purchase;
  items: PurchaseItem[];
  photos: string[];
}

export function getPurchaseForEdit(db: Database, purchaseId: string): PurchaseForEdit | null {
  const purchase = findLive(db, purchases, purchaseId);
  if (!purchase) return null;
  const items = db
    .select()
    .from(purchaseItems)
    .where(and(eq(purchaseItems.purchase_id, purchaseId), isNull(purchaseItems.deleted_at)))
    .orderBy(storageOrder(purchaseItems))
    .all();
  return {purchase, items, photos: purchasePhotosOf(db, [purchaseId])(purchase)};
}

function livePurchase(db: Database, purchaseId: string): PurchaseForEdit {
  const found = getPurchaseForEdit(db, purchaseId);
  if (!found) throw new DomainError(PURCHASE_GONE);
  return found;
}

/** Whether the next version takes the money out of cash; of one that cost nothing only a crew can say no. */
export function isPaidByUser(db: Database, {id, total}: Purchase): boolean {
  return total === 0 ? !isPaidByCrew(db, id) : hasLive(db, cashOps, eq(cashOps.purchase_id, id));
}

/** What crews were handed on the object stays with them. */
function assertNotHeldByCrew(
  tx: Database,
  purchase: Purchase,
  items: readonly PurchaseItem[],
): void {
  const {object_id, is_customer_supplied} = purchase;
  if (!object_id || isBrigadeObject(tx, object_id)) return;
  const part = is_customer_supplied ? 'customer' : 'own';
  for (const [material_id, qty] of materialOf(items)) {
    const reserved = reserveOf(tx, object_id, material_id)[part];
    if (reserved === 0) continue;
    const free = roundQty(placeQty(tx, material_id, object_id)[part] - reserved);
    // What was used there before it came has spared the warehouse. Without its last letter, the moment is an earlier one.
    const before = placeInOrder(purchase).slice(0, -1);
    const [lay, held] = [placesAfter, heldUntil].map(
      read => read(tx, material_id, before).get(object_id)?.[part] ?? 0,
    );
    if (roundQty(free - qty + Math.max(0, held! - lay!)) >= 0) continue;
    const {name, unit} = materialForRevert(tx, material_id);
    throw new DomainError(
      `${RESERVED_MATERIAL}. «${name}»: на объекте свободно ${qtyWithUnit(Math.max(0, free), unit)}, ` +
        `у бригады ${formatQty(reserved)}, в закупке ${formatQty(qty)} - ${FREE_RESERVED}`,
    );
  }
}

/** How much of the material the purchase can still take back with it. */
function takeableQty(tx: Database, purchase: Purchase, material: Material): Quantity {
  const {object_id, is_customer_supplied} = purchase;
  if (is_customer_supplied) return placeQty(tx, material.id, object_id).customer;
  if (isBrigadeObject(tx, object_id)) return placeQty(tx, material.id, object_id).own;
  const elsewhere = brigadeOwnQty(tx, material.id) + reservedOwnTotal(tx, material.id);
  return roundQty(material.stock_qty - material.customer_qty - elsewhere);
}

/** What was lacking before the purchase was used without it. */
function lackingBefore(tx: Database, purchase: Purchase, materialId: string): Quantity {
  const {object_id, is_customer_supplied} = purchase;
  if (isBrigadeObject(tx, object_id)) return 0;
  const before = placesBefore(tx, materialId, placeInOrder(purchase));
  if (!is_customer_supplied) return owedIn(before);
  return Math.max(0, -(before.get(object_id)?.customer ?? 0));
}

/** Of which of these lines too much was used since to take them back, and how much is left. */
function usedUp(tx: Database, purchase: Purchase, items: readonly PurchaseLine[]) {
  return [...materialOf(items)].flatMap(([material_id, qty]) => {
    const material = materialForRevert(tx, material_id);
    const left = takeableQty(tx, purchase, material);
    const isThere =
      roundQty(left - qty) >= 0 ||
      roundQty(left - qty + lackingBefore(tx, purchase, material_id)) >= 0;
    return isThere ? [] : [{material, qty, left}];
  });
}

/** What a customer has brought goes to another object as a whole: nothing carries back what was used. */
export const isTakenAway = (
  {is_customer_supplied, object_id}: Purchase,
  next: Pick<PurchaseInput, 'object_id'>,
): boolean => is_customer_supplied && !samePlace(object_id, next.object_id);

/** The same for what the purchase is to bring less of; what a crew holds isn't used yet. */
export function usedOfLess(
  db: Database,
  {purchase, items}: Pick<PurchaseForEdit, 'purchase' | 'items'>,
  next: Pick<PurchaseInput, 'items' | 'object_id'>,
) {
  const less = lessOf(items, isTakenAway(purchase, next) ? [] : next.items);
  return usedUp(db, purchase, less).filter(
    ({material, qty, left}) => roundQty(left + reservedOwnTotal(db, material.id) - qty) < 0,
  );
}

/**
 * Which of the purchases that are one should go, and what comes first where the material of all of them was used: two
 * cards of it become one before.
 */
export function superfluous(db: Database, ids: readonly string[]) {
  const found = ids.map(id => {
    const {purchase, items} = livePurchase(db, id);
    return {purchase, used: usedUp(db, purchase, items)[0]?.material};
  });
  const free = found.filter(({used}) => !used).at(-1);
  const {purchase, used} = free ?? found.at(-1)!;
  const {id, object_id} = purchase;
  if (!used) return {id, object_id};
  const names = [...new Set(found.map(one => `«${one.used!.name}»`))];
  const undo =
    names.length > 1
      ? `Сначала объедините карточки ${names.join(' и ')}.`
      : undoFirst(db, purchase, used.id);
  return {id, object_id, undoFirst: `Материал уже израсходован. ${undo}`};
}

function assertNotUsed(
  tx: Database,
  purchase: Purchase,
  items: readonly PurchaseItem[],
  isSplit = false,
): void {
  const [used] = usedUp(tx, purchase, items);
  if (!used) return;
  const {material, qty, left} = used;
  throw new DomainError(
    `${usedText(tx, purchase, used)}, в закупке ${formatQty(qty)}. ` +
      (isSplit ? moveRest(purchase, left) : undoFirst(tx, purchase, material.id)),
  );
}

/** Marks the purchase as deleted and takes its material back. */
function retirePurchase(tx: Database, {purchase, items}: PurchaseForEdit, deps: ServiceDeps): void {
  const now = deps.now();
  for (const part of [purchaseItems, purchasePhotos, cashOps]) {
    deleteLive(tx, part, eq(part.purchase_id, purchase.id), now);
  }
  deleteLive(tx, purchases, eq(purchases.id, purchase.id), now);
  for (const {material_id, qty} of items) {
    const taken = purchase.is_customer_supplied ? {customer: -qty} : {own: -qty};
    changeStock(tx, material_id, [[purchase.object_id, taken]], deps);
  }
}

const materialsOf = (items: readonly {material_id?: string | null}[]) =>
  items.flatMap(({material_id}) => material_id ?? []);

/** What was paid beside a purchase goes with it. Delivery stands as long as any part of what was delivered. */
export function paidBesides(db: Database, {id, created_at}: Purchase): CashOp[] {
  const isOtherPart = and(eq(purchases.created_at, created_at), ne(purchases.id, id));
  if (hasLive(db, purchases, isOtherPart)) return [];
  return standing(db, 'cash', expensesOf(db, created_at)).map(op => getCashOp(db, op));
}

export function deletePurchase(db: Database, purchaseId: string, clock: ServiceDeps): void {
  db.transaction(tx => {
    const deps = atOneMoment(clock);
    const old = livePurchase(tx, purchaseId);
    const {purchase, items} = old;
    assertBrigadeRecordChangeable(tx, 'purchases', purchaseId, deps);
    brigadeRecordDeleting(tx, 'purchases', purchaseId, deps);
    assertNotHeldByCrew(tx, purchase, items);
    assertNotUsed(tx, purchase, items);
    changePast(tx, materialsOf(items), deps, () => {
      retirePurchase(tx, old, deps);
      return {gone: [purchaseId]};
    });
    for (const {id} of paidBesides(tx, purchase)) deleteCashOp(tx, id, deps);
    reopenBuy(tx, purchaseId, deps);
    putInTrash(tx, 'purchase', purchaseId, deps);
    settlePlaces(tx, purchaseId, deps);
  });
}

/** A deleted purchase stands again, at its place among the entries. Part of the caller's transaction. */
export function restorePurchase(
  tx: Database,
  old: Purchase,
  input: PurchaseInput,
  deps: ServiceDeps,
): string {
  const {id, created_at, entered_at} = old;
  const restored = enterInPast(tx, materialsOf(input.items), deps, () => {
    const posted = postPurchase(tx, {...input, restores: id}, deps);
    changeRow(tx, purchases, posted, {created_at, entered_at});
    return posted;
  });
  settlePlaces(tx, restored, deps);
  followInBuy(tx, id, restored, deps);
  return restored;
}

/** What a member bought for an owner and took to his own warehouse by mistake, where all of it still lies. */
export const mayGoToCrew = (
  db: Database,
  {purchase, items}: Pick<PurchaseForEdit, 'purchase' | 'items'>,
): boolean =>
  purchase.object_id === null &&
  // An owner repays delivery as a line of its purchase only.
  paidBesides(db, purchase).length === 0 &&
  [...materialOf(items)].every(([id, qty]) => placeQty(db, id, null).own >= qty);

/** What takes the place of a purchase. */
interface Version {
  old: PurchaseForEdit;
  input: PurchaseInput;
}

/** What goes to a warehouse leaves the books of all other devices, so it goes to that of the one that has it. */
function assertOwnWarehouse(tx: Database, {old: {purchase}, input}: Version): void {
  if (!purchase.object_id || input.object_id || !purchase.elsewhere) return;
  if (hasOtherDevice(tx)) throw new DomainError(OTHER_WAREHOUSE);
}

/** Delivery goes to where all that was delivered goes; a drill serves every object. */
function takeExpensesAlong(
  tx: Database,
  {created_at, object_id}: Purchase,
  to: PlaceId | undefined,
  next: () => ServiceDeps,
): void {
  const isHere = sql`${purchases.object_id} IS ${object_id}`;
  if (hasLive(tx, purchases, and(eq(purchases.created_at, created_at), isHere))) return;
  for (const id of standing(tx, 'cash', expensesOf(tx, created_at))) {
    const expense = getCashOp(tx, id);
    if (expense.category !== 'tools' && samePlace(expense.object_id, object_id)) {
      updateCashOp(tx, id, {...expense, object_id: to}, next());
    }
  }
}

/**
 * Posts what takes the place of purchases, each version as old as its own: its place in the order stays. The
 * `others` go for good.
 */
function postInstead(
  tx: Database,
  versions: readonly Version[],
  clock: ServiceDeps,
  others: readonly PurchaseForEdit[] = [],
): string[] {
  // The new version's lines are known by their time for those of what went.
  const deps = atOneMoment(clock);
  // Of one purchase there may be several versions, each with its own reading of it.
  const all = [...versions.map(({old}) => old), ...others];
  const olds = [...new Map(all.map(old => [old.purchase.id, old])).values()];
  for (const version of versions) assertOwnWarehouse(tx, version);
  const newIds: string[] = [];
  const lines = [...olds, ...versions.map(({input}) => input)].flatMap(({items}) => items);
  const changed = changePast(tx, materialsOf(lines), deps, () => {
    for (const old of olds) retirePurchase(tx, old, deps);
    for (const {old, input} of versions) {
      const {created_at, entered_at} = old.purchase;
      // Each part of a split has a place of its own in the order, or their order would change with every edit.
      const place = newIds.length > 0 ? `${placeInOrder(old.purchase)} ${deps.now()}` : entered_at;
      const newId = postPurchase(tx, input, deps);
      changeRow(tx, purchases, newId, {created_at, entered_at: place});
      newIds.push(newId);
    }
    return {gone: olds.map(({purchase}) => purchase.id), stands: newIds};
  });
  for (const id of newIds) settlePlaces(tx, id, deps);
  for (const {old, input} of versions) {
    if (!samePlace(old.purchase.object_id, input.object_id)) leaveUsed(tx, changed, input, deps);
  }
  const next = separateMoments(clock);
  for (const {old, input} of versions) takeExpensesAlong(tx, old.purchase, input.object_id, next);
  for (const {purchase} of olds) {
    takeVersionsAlong(tx, 'purchase', purchase.id);
    followInBuy(tx, purchase.id, newIds[0]!, deps);
  }
  serveByCorrected(
    tx,
    olds.map(({purchase}) => purchase.id),
    newIds,
    deps,
  );
  return newIds;
}

/**
 * The new version is a record of its own, with all that the input doesn't name as it was. Stock, averages
 * and costs become what they would be had the purchase been entered this way.
 */
export function updatePurchase(
  db: Database,
  purchaseId: string,
  input: PurchaseInput,
  deps: ServiceDeps,
): string {
  return updatePurchases(db, [{...input, replaces: purchaseId}], [], deps)[0]!;
}

/** The same for several at once; what the `others` brought is among it. */
export function updatePurchases(
  db: Database,
  inputs: readonly (PurchaseInput & {replaces: string})[],
  others: readonly string[],
  deps: ServiceDeps,
): string[] {
  return db.transaction(tx => {
    const versions = inputs.map((input): Version => {
      const old = livePurchase(tx, input.replaces);
      const {purchase, photos} = old;
      const same = {...purchase, photo_uri: null, photo_uris: photos};
      const next = {...same, ...input, items: withCards(old.items, input.items)};
      if (!mayGoToCrew(tx, old)) assertNoBrigadeMove(tx, purchase.object_id, next.object_id);
      assertBrigadeRecordChangeable(tx, 'purchases', purchase.id, deps);
      const cash_out = input.cash_out ?? isPaidByUser(tx, purchase);
      return {old, input: {...next, cash_out}};
    });
    const gone = others.map(id => {
      const old = livePurchase(tx, id);
      assertBrigadeRecordChangeable(tx, 'purchases', id, deps);
      brigadeRecordDeleting(tx, 'purchases', id, deps);
      return old;
    });
    return postInstead(tx, versions, deps, gone);
  });
}

/** Carries some lines of a purchase to another place; returns what stays, then what goes. */
export function splitPurchase(
  db: Database,
  purchaseId: string,
  itemIds: readonly string[],
  target: PlaceId,
  deps: ServiceDeps,
): [string, string] {
  return db.transaction(tx => {
    const old = livePurchase(tx, purchaseId);
    const {purchase, items, photos} = old;
    const marked = items.filter(item => itemIds.includes(item.id));
    const kept = items.filter(item => !itemIds.includes(item.id));
    if (marked.length === 0 || kept.length === 0) {
      throw new DomainError('Отметьте часть позиций - не все и не ни одной');
    }
    if (samePlace(purchase.object_id, target)) {
      throw new DomainError('Выберите другое место для выделенных позиций');
    }
    if (purchase.is_customer_supplied && !target) {
      throw new DomainError('Материал заказчика - только на объект');
    }
    assertNoBrigadeMove(tx, purchase.object_id, target);
    assertNotHeldByCrew(tx, purchase, marked);
    assertNotUsed(tx, purchase, marked, true);
    const cash_out = isPaidByUser(tx, purchase);
    const part = (object_id: PlaceId, lines: readonly PurchaseItem[]): PurchaseInput => {
      return {...purchase, cash_out, photo_uris: photos, object_id, items: lines};
    };
    const parts = [part(purchase.object_id, kept), part(target, marked)];
    const versions = parts.map(input => ({old, input}));
    const [stays, goes] = postInstead(tx, versions, deps);
    return [stays!, goes!];
  });
}
