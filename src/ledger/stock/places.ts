import {and, eq, isNull, ne, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {sideStamp} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {hasAny} from '#/db/has-rows';
import {prepared} from '#/db/prepared';
import {materialStock, purchases} from '#/db/schema/ledger';
import {brigadeLinks} from '#/db/schema/team';
import type {Money, PlaceStock, Quantity} from '#/domain';
import {freeOnObject, returnWriteoff, roundQty} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {reserveOf} from '#/ledger/crews/reserve';
import {qtyToStore} from '#/ledger/limits';
import {getMaterialOrThrow, materialForRevert, saveStockBalance, stockBalance} from './materials';

/** An object; none is the warehouse. */
export type PlaceId = string | null | undefined;

/** One material at one place: the user's own, and what the customer brought for the object. */
export interface PlaceQty {
  own: Quantity;
  customer: Quantity;
}

export function samePlace(a: PlaceId, b: PlaceId): boolean {
  return (a || null) === (b || null);
}

const rowAt = prepared(db =>
  db
    .select({
      id: materialStock.id,
      own: materialStock.own_qty,
      customer: materialStock.customer_qty,
      deleted_at: materialStock.deleted_at,
    })
    .from(materialStock)
    .where(
      and(
        eq(materialStock.material_id, sql.placeholder('material')),
        sql`${materialStock.object_id} is ${sql.placeholder('place')}`,
      ),
    ),
);

const saveRow = prepared(db =>
  db
    .update(materialStock)
    .set({
      own_qty: sql`${sql.placeholder('own')}`,
      customer_qty: sql`${sql.placeholder('customer')}`,
      updated_at: sql`${sql.placeholder('now')}`,
      deleted_at: null,
    })
    .where(eq(materialStock.id, sql.placeholder('id'))),
);

export function placeQty(db: Database, materialId: string, place: PlaceId): PlaceQty {
  const row = rowAt(db).get({material: materialId, place: place || null});
  return row && !row.deleted_at ? {own: row.own, customer: row.customer} : {own: 0, customer: 0};
}

/** Wherever something of the material lies, or is owed; null is the warehouse. */
export function placesOf(db: Database, materialId: string): Map<string | null, PlaceQty> {
  const {object_id, own_qty: own, customer_qty: customer} = materialStock;
  const rows = db
    .select({place: object_id, own, customer})
    .from(materialStock)
    .where(
      and(
        eq(materialStock.material_id, materialId),
        isNull(materialStock.deleted_at),
        // Most of the objects of many years are cleared.
        or(ne(own, 0), ne(customer, 0)),
      ),
    )
    .all();
  return new Map(rows.map(({place, ...lying}) => [place, lying]));
}

/** Own material at the place that no crew holds; below zero when the place owes some. */
export function freeOwn(db: Database, materialId: string, place: PlaceId): Quantity {
  return placeQty(db, materialId, place).own - reserveOf(db, place, materialId).own;
}

/** Own material that lies on crew objects and serves nothing else. */
export function brigadeOwnQty(db: Database, materialId: string): Quantity {
  const lying = db
    .select({own: sql<number>`coalesce(sum(max(${materialStock.own_qty}, 0)), 0)`})
    .from(materialStock)
    .innerJoin(brigadeLinks, eq(brigadeLinks.object_id, materialStock.object_id))
    .where(and(eq(materialStock.material_id, materialId), isNull(materialStock.deleted_at)))
    .get();
  return roundQty(lying?.own ?? 0);
}

/** What lies on the object, and how much of it crews hold; nothing lies on no object. */
export function objectPlaceStock(db: Database, materialId: string, objectId: PlaceId): PlaceStock {
  if (!objectId) return {objectCustomer: 0, objectOwn: 0};
  const lying = placeQty(db, materialId, objectId);
  const reserved = reserveOf(db, objectId, materialId);
  return {
    objectCustomer: lying.customer,
    objectOwn: lying.own,
    reservedCustomer: reserved.customer,
    reservedOwn: reserved.own,
  };
}

/** How much a write-off there may take without anything going below zero. */
export function availableForObject(db: Database, materialId: string, objectId: PlaceId): Quantity {
  if (isBrigadeObject(db, objectId)) {
    const {own, customer} = placeQty(db, materialId, objectId);
    return roundQty(Math.max(0, own) + Math.max(0, customer));
  }
  const free = freeOnObject(objectPlaceStock(db, materialId, objectId));
  const warehouse = placeQty(db, materialId, null).own;
  return roundQty(free.customer + free.own + Math.max(0, warehouse));
}

/** On a crew object only a purchase that is the customer's already may stay so. */
export function customerToggleAllowed(
  db: Database,
  place: PlaceId,
  purchaseId?: string | null,
): boolean {
  const isCustomers = and(
    eq(purchases.id, purchaseId ?? ''),
    eq(purchases.is_customer_supplied, true),
  );
  return !isBrigadeObject(db, place) || hasAny(db, purchases, isCustomers);
}

/** What lies at the places changes, and the card by the same amounts. Its average price stays unless another is given. */
export function changeStock(
  db: Database,
  materialId: string,
  changes: Iterable<readonly [PlaceId, Partial<PlaceQty>]>,
  deps: ServiceDeps,
  avgPrice?: Money,
): void {
  let stock = stockBalance(materialForRevert(db, materialId));
  for (const [place, change] of changes) {
    const {own = 0, customer = 0} = change;
    addToPlace(db, materialId, place, change, deps);
    stock = returnWriteoff(stock, own + customer, customer);
  }
  saveStockBalance(db, materialId, {...stock, ...(avgPrice !== undefined && {avgPrice})});
}

/**
 * The place's half of a stock step, for what only changes its place. One row serves a material and a place for ever, so
 * a deleted one comes back with what it held.
 */
export function addToPlace(
  db: Database,
  materialId: string,
  place: PlaceId,
  {own = 0, customer = 0}: Partial<PlaceQty>,
  deps: ServiceDeps,
): void {
  if (own === 0 && customer === 0) return;
  if (customer !== 0 && !place) {
    throw new DomainError('Материал заказчика живёт только на объекте');
  }
  const row = rowAt(db).get({material: materialId, place: place || null});
  const next = {
    own: roundQty((row?.own ?? 0) + own),
    customer: roundQty((row?.customer ?? 0) + customer),
  };
  if (row) {
    saveRow(db).run({...next, id: row.id, now: deps.now()});
  } else {
    const lying = {own_qty: next.own, customer_qty: next.customer};
    db.insert(materialStock)
      .values({...sideStamp(deps), material_id: materialId, object_id: place || null, ...lying})
      .run();
  }
}

/** Customer material that an owner's handover brings to a crew object, or a return takes away. */
export function moveCustomerStock(
  db: Database,
  materialId: string,
  objectId: string,
  qty: Quantity,
  deps: ServiceDeps,
): void {
  const moved = qtyToStore(roundQty(qty));
  if (moved === 0) return;
  getMaterialOrThrow(db, materialId);
  changeStock(db, materialId, [[objectId, {customer: moved}]], deps);
}
