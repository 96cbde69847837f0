import type {SQL} from 'drizzle-orm';
import {and, asc, desc, eq, gt, gte, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {atOneMoment} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {
  cashOps,
  purchaseItems,
  purchasePhotos,
  purchases,
  stockMoves,
  writeoffs,
} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import type {Money, Quantity} from '#/domain';
import {formatQty, reverseIncomingCustomer, reverseIncomingOwn, roundQty} from '#/domain';
import {assertBrigadeRecordChangeable, assertNoBrigadeMove} from '#/ledger/crews/guards';
import {isPaidByCrew} from '#/ledger/crews/inbox';
import {isBrigadeObject} from '#/ledger/crews/links';
import {brigadeRecordDeleting, recordReplaced} from '#/ledger/crews/record-hooks';
import {RESERVED_MATERIAL, reservedOwnTotal, reserveOf} from '#/ledger/crews/reserve';
import type {Material} from '#/ledger/stock/materials';
import {
  materialForRevert,
  saveAverage,
  saveStockBalance,
  stockBalance,
} from '#/ledger/stock/materials';
import type {PlaceId} from '#/ledger/stock/places';
import {
  addToPlace,
  brigadeOwnQty,
  customerQtyFor,
  placeQty,
  samePlace,
  takeOwn,
} from '#/ledger/stock/places';
import {putInTrash} from '#/ledger/trash/trash';
import {boughtMaterials, settleEdit, usedAtPlace} from './purchase-rebooking';
import type {Purchase, PurchaseInput, PurchaseItem} from './purchases';
import {createManualPurchase} from './purchases';

export const PURCHASE_GONE = 'Закупка уже удалена';

export interface PurchaseForEdit {
  purchase: Purchase;
  items: PurchaseItem[];
  photos: string[];
}

export function getPurchaseForEdit(db: Database, purchaseId: string): PurchaseForEdit | null {
  const purchase = db.select().from(purchases).where(eq(purchases.id, purchaseId)).get();
  if (!purchase || purchase.deleted_at) return null;
  const items = db
    .select()
    .from(purchaseItems)
    .where(and(eq(purchaseItems.purchase_id, purchaseId), isNull(purchaseItems.deleted_at)))
    .orderBy(storageOrder(purchaseItems))
    .all();
  const photos = db
    .select({uri: purchasePhotos.uri})
    .from(purchasePhotos)
    .where(and(eq(purchasePhotos.purchase_id, purchaseId), isNull(purchasePhotos.deleted_at)))
    .orderBy(asc(purchasePhotos.position), storageOrder(purchasePhotos))
    .all()
    .map(({uri}) => uri);
  // Purchases of early versions name their one photo themselves.
  if (photos.length === 0 && purchase.photo_uri) photos.push(purchase.photo_uri);
  return {purchase, items, photos};
}

function livePurchase(db: Database, purchaseId: string): PurchaseForEdit {
  const found = getPurchaseForEdit(db, purchaseId);
  if (!found) throw new DomainError(PURCHASE_GONE);
  return found;
}

/** Whether the next version takes the money out of cash; of one that cost nothing only a crew can say no. */
function isPaidByUser(db: Database, {id, total}: Purchase): boolean {
  if (total === 0) return !isPaidByCrew(db, id);
  const payments = db
    .select({id: cashOps.id})
    .from(cashOps)
    .where(and(eq(cashOps.purchase_id, id), isNull(cashOps.deleted_at)))
    .limit(1)
    .all();
  return payments.length > 0;
}

const partOf = (purchase: Purchase) => (purchase.is_customer_supplied ? 'customer' : 'own');

/** What crews were handed on the object stays with them. `returned` is added to what lies there. */
function assertNotHeldByCrew(
  tx: Database,
  purchase: Purchase,
  material: Material,
  qty: Quantity,
  returned: () => Quantity = () => 0,
): void {
  const {object_id} = purchase;
  const part = partOf(purchase);
  const reserved = reserveOf(tx, object_id, material.id)[part];
  if (reserved === 0 || isBrigadeObject(tx, object_id)) return;
  const free = roundQty(placeQty(tx, material.id, object_id)[part] + returned() - reserved);
  if (roundQty(free - qty) >= 0) return;
  const {name, unit} = material;
  throw new DomainError(
    `${RESERVED_MATERIAL}. «${name}»: на объекте свободно ${formatQty(Math.max(0, free))} ${unit}, ` +
      `у бригады ${formatQty(reserved)}, в закупке ${formatQty(qty)} - ` +
      'отмените передачу или дождитесь возврата.',
  );
}

/** How much of the material the purchase can still take back with it. */
function takeableQty(tx: Database, purchase: Purchase, material: Material): Quantity {
  const {object_id, is_customer_supplied} = purchase;
  if (is_customer_supplied) return customerQtyFor(tx, material.id, object_id);
  if (isBrigadeObject(tx, object_id)) return placeQty(tx, material.id, object_id).own;
  const elsewhere = brigadeOwnQty(tx, material.id) + reservedOwnTotal(tx, material.id);
  return roundQty(material.stock_qty - material.customer_qty - elsewhere);
}

function assertNotUsed(tx: Database, purchase: Purchase, material: Material, qty: Quantity): void {
  const left = takeableQty(tx, purchase, material);
  if (roundQty(left - qty) >= 0) return;
  const where = isBrigadeObject(tx, purchase.object_id) ? 'на объекте бригады' : 'на складе';
  throw new DomainError(
    `«${material.name}» из этой закупки уже израсходован: ${where} ` +
      `${formatQty(Math.max(0, left))} ${material.unit}, в закупке ${formatQty(qty)}. ` +
      'Сначала уменьшите списания.',
  );
}

function takeFromCard(
  tx: Database,
  purchase: Purchase,
  material: Material,
  qty: Quantity,
  price: Money,
  deps: ServiceDeps,
): void {
  const stock = stockBalance(material);
  const rest = purchase.is_customer_supplied
    ? reverseIncomingCustomer(stock, qty)
    : reverseIncomingOwn(stock, qty, price);
  saveStockBalance(tx, material.id, rest, deps);
}

function isBookedSince(
  tx: Database,
  table: typeof writeoffs | typeof stockMoves,
  materialId: string,
  since: SQL,
): boolean {
  const booked = tx
    .select({id: table.id})
    .from(table)
    .where(and(eq(table.material_id, materialId), isNull(table.deleted_at), since))
    // The newest rows are looked at first: as a rule the answer is among them.
    .orderBy(desc(storageOrder(table)))
    .limit(1)
    .all();
  return booked.length > 0;
}

/** Whether any of the material was written off or carried elsewhere since the purchase. */
function hasGoneOn(tx: Database, {created_at}: Purchase, materialId: string): boolean {
  return [writeoffs, stockMoves].some(table =>
    isBookedSince(tx, table, materialId, gte(table.created_at, created_at)),
  );
}

/** From wherever the material has gone since. What went nowhere leaves a warehouse that owes owing. */
function takeFromPlaces(
  tx: Database,
  purchase: Purchase,
  item: PurchaseItem,
  deps: ServiceDeps,
): void {
  const {object_id, is_customer_supplied} = purchase;
  const {material_id, qty} = item;
  const owes = !object_id && placeQty(tx, material_id, null).own < qty;
  if (is_customer_supplied || (owes && !hasGoneOn(tx, purchase, material_id))) {
    takeFromOwnPlace(tx, purchase, item, deps);
  } else {
    takeOwn(tx, material_id, object_id, qty, deps);
  }
}

function takeFromOwnPlace(
  tx: Database,
  purchase: Purchase,
  {material_id, qty}: PurchaseItem,
  deps: ServiceDeps,
): void {
  addToPlace(tx, material_id, purchase.object_id, {[partOf(purchase)]: -qty}, deps);
}

function retirePurchase(tx: Database, purchaseId: string, deps: ServiceDeps): void {
  const now = deps.now();
  const deleted = {deleted_at: now, updated_at: now};
  for (const part of [purchaseItems, purchasePhotos, cashOps]) {
    tx.update(part)
      .set(deleted)
      .where(and(eq(part.purchase_id, purchaseId), isNull(part.deleted_at)))
      .run();
  }
  tx.update(purchases).set(deleted).where(eq(purchases.id, purchaseId)).run();
}

export function deletePurchase(db: Database, purchaseId: string, clock: ServiceDeps): void {
  db.transaction(tx => {
    const deps = atOneMoment(clock);
    const {purchase, items} = livePurchase(tx, purchaseId);
    assertBrigadeRecordChangeable(tx, 'purchases', purchaseId);
    brigadeRecordDeleting(tx, 'purchases', purchaseId, deps);
    for (const item of items) {
      const material = materialForRevert(tx, item.material_id);
      assertNotHeldByCrew(tx, purchase, material, item.qty);
      assertNotUsed(tx, purchase, material, item.qty);
      // Once some was written off at the average, the rest goes at the average too.
      const later = gt(writeoffs.created_at, purchase.created_at);
      const isUsed = isBookedSince(tx, writeoffs, material.id, later);
      const price = isUsed ? material.avg_price : item.price;
      takeFromCard(tx, purchase, material, item.qty, price, deps);
      takeFromPlaces(tx, purchase, item, deps);
    }
    retirePurchase(tx, purchaseId, deps);
    putInTrash(tx, 'purchase', purchaseId, deps);
  });
}

/**
 * The new version is a record of its own, as old as the first. Materials that it leaves as they were
 * keep their places, write-offs and average price.
 */
export function updatePurchase(
  db: Database,
  purchaseId: string,
  input: PurchaseInput,
  deps: ServiceDeps,
): string {
  return db.transaction(tx => {
    const {purchase: old, items} = livePurchase(tx, purchaseId);
    assertNoBrigadeMove(tx, old.object_id, input.object_id);
    assertBrigadeRecordChangeable(tx, 'purchases', purchaseId);
    const cash_out = input.cash_out ?? isPaidByUser(tx, old);
    const bought = boughtMaterials(tx, old, items);
    for (const item of items) {
      const material = materialForRevert(tx, item.material_id);
      assertNotHeldByCrew(tx, old, material, item.qty, () => usedAtPlace(tx, bought, material.id));
      takeFromCard(tx, old, material, item.qty, material.avg_price, deps);
      takeFromOwnPlace(tx, old, item, deps);
    }
    retirePurchase(tx, purchaseId, deps);
    const newId = createManualPurchase(tx, {...input, cash_out, replaces: purchaseId}, deps);
    // What was written off since the purchase is told by its time.
    tx.update(purchases).set({created_at: old.created_at}).where(eq(purchases.id, newId)).run();
    settleEdit(tx, bought, livePurchase(tx, newId), deps);
    recordReplaced(tx, purchaseId, newId);
    return newId;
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
    const {purchase, items, photos} = livePurchase(tx, purchaseId);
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
    const cash_out = isPaidByUser(tx, purchase);
    const averages = new Map<string, Money>();
    for (const item of items) {
      const material = materialForRevert(tx, item.material_id);
      if (!averages.has(material.id)) averages.set(material.id, material.avg_price);
      assertNotHeldByCrew(tx, purchase, material, item.qty);
      assertNotUsed(tx, purchase, material, item.qty);
      takeFromCard(tx, purchase, material, item.qty, material.avg_price, deps);
      const take = kept.includes(item) ? takeFromOwnPlace : takeFromPlaces;
      take(tx, purchase, item, deps);
    }
    retirePurchase(tx, purchaseId, deps);
    const {supplier, doc_date, source, llm_raw, is_customer_supplied, no_document} = purchase;
    const common = {supplier, doc_date, source, llm_raw, is_customer_supplied, no_document};
    const post = (object_id: PlaceId, lines: readonly PurchaseItem[]) =>
      createManualPurchase(
        tx,
        {...common, cash_out, photo_uris: photos, object_id, items: lines},
        deps,
      );
    const parts: [string, string] = [post(purchase.object_id, kept), post(target, marked)];
    for (const [materialId, average] of averages) saveAverage(tx, materialId, average, deps);
    recordReplaced(tx, purchaseId, ...parts);
    return parts;
  });
}
