import type {SQL} from 'drizzle-orm';
import {and, eq, gt, isNotNull, isNull, ne, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {
  materials,
  materialStock,
  objects,
  purchaseItems,
  purchases,
  stockMoves,
} from '#/db/schema/ledger';
import {unindexed} from '#/db/unindexed';
import type {Money, ObjectStatus, Quantity} from '#/domain';
import {groupBy, inRussian, nearestKopeck, roundQty, summedQty} from '#/domain';
import {reserveOf} from '#/ledger/crews/reserve';
import {reusableOf} from './materials';
import {objectNames, placeName, WAREHOUSE} from './place-names';
import type {PlaceQty} from './places';

/** What lies of one material at one place; below zero when more was used than came. */
export interface StockLine extends PlaceQty {
  material_id: string;
  name: string;
  unit: string;
}

interface ObjectStock {
  object_id: string;
  name: string;
  status: ObjectStatus;
  customer_name: string | null;
  address: string | null;
  lines: StockLine[];
}

export interface MaterialPlace {
  place: string;
  qty: Quantity;
}

/** An emptied place keeps its row. */
const isUsed = and(
  isNull(materialStock.deleted_at),
  or(ne(materialStock.own_qty, 0), ne(materialStock.customer_qty, 0)),
);

/** By place, in the order of the materials' names. */
function stockLines(db: Database, at?: SQL): Map<string | null, StockLine[]> {
  const lines = db
    .select({
      object_id: materialStock.object_id,
      material_id: materialStock.material_id,
      name: materials.name,
      unit: materials.unit,
      own: sql`${materialStock.own_qty}`.mapWith(roundQty),
      customer: sql`${materialStock.customer_qty}`.mapWith(roundQty),
    })
    .from(materialStock)
    .innerJoin(materials, eq(materials.id, materialStock.material_id))
    .where(and(isUsed, isNull(materials.deleted_at), at))
    .all()
    .filter(({own, customer}) => own !== 0 || customer !== 0)
    .sort((a, b) => inRussian(a.name, b.name));
  const byPlace = groupBy(lines, ({object_id}) => object_id);
  return new Map(
    Array.from(byPlace, ([place, own]) => [place, own.map(({object_id: _, ...line}) => line)]),
  );
}

/** Objects in work first; the others only while something lies on them. */
export function listWarehouseByObject(db: Database): {
  objects: ObjectStock[];
  general: StockLine[];
} {
  const byPlace = stockLines(db);
  const rank = ({status}: ObjectStock) => (status === 'active' ? 0 : 1);
  return {
    objects: db
      .select({
        object_id: objects.id,
        name: objects.name,
        status: objects.status,
        customer_name: objects.customer_name,
        address: objects.address,
      })
      .from(objects)
      .where(isNull(objects.deleted_at))
      .all()
      .map(object => ({...object, lines: byPlace.get(object.object_id) ?? []}))
      .filter(({status, lines}) => status === 'active' || lines.length > 0)
      .sort((a, b) => rank(a) - rank(b) || inRussian(a.name, b.name)),
    general: byPlace.get(null) ?? [],
  };
}

/** Nothing lies on a deleted object. */
export function objectStock(db: Database, objectId: string): StockLine[] {
  const isLiveObject = sql`exists (select 1 from ${objects} where ${objects.id} = ${objectId} and ${objects.deleted_at} is null)`;
  const isThere = and(eq(materialStock.object_id, objectId), isLiveObject);
  return stockLines(db, isThere).get(objectId) ?? [];
}

/** Own material that can leave the object. A tool stays: it serves every object, wherever it lies. */
export function movableStock(
  db: Database,
  objectId: string,
  stock: readonly StockLine[] = objectStock(db, objectId),
): StockLine[] {
  const tools = reusableOf(db, stock);
  return stock
    .filter(({own, material_id}) => own > 0 && !tools.includes(material_id))
    .map(line => ({
      ...line,
      own: roundQty(line.own - reserveOf(db, objectId, line.material_id).own),
    }))
    .filter(({own}) => own > 0);
}

export const warehouseStock = (db: Database): StockLine[] =>
  stockLines(db, isNull(materialStock.object_id)).get(null) ?? [];

/** Where any of the user's own material lies. */
export function objectsWithOwnStock(db: Database): string[] {
  const {object_id, own_qty, deleted_at} = materialStock;
  return db
    .selectDistinct({id: sql<string>`${unindexed(object_id)}`})
    .from(materialStock)
    .where(and(isNotNull(unindexed(object_id)), gt(own_qty, 0), isNull(deleted_at)))
    .all()
    .map(({id}) => id);
}

/** Where each material lies: at the warehouse first, then on objects by name. */
export function materialPlaces(db: Database): Map<string, MaterialPlace[]> {
  const names = objectNames(db);
  const rows = db
    .select({
      material_id: materialStock.material_id,
      object_id: materialStock.object_id,
      qty: sql`${materialStock.own_qty} + ${materialStock.customer_qty}`.mapWith(roundQty),
    })
    .from(materialStock)
    .where(isUsed)
    .all();
  const rank = ({place}: MaterialPlace) => (place === WAREHOUSE ? 0 : 1);
  const lying = rows.filter(({qty}) => qty !== 0);
  return new Map(
    Array.from(
      groupBy(lying, line => line.material_id),
      ([id, lines]) => [
        id,
        lines
          .map(({object_id, qty}) => ({place: placeName(names, object_id), qty}))
          .sort((a, b) => rank(a) - rank(b) || inRussian(a.place, b.place)),
      ],
    ),
  );
}

/** All that ever came onto the object, whatever has become of it since. */
export function objectIncoming(db: Database, objectId: string): Map<string, Quantity> {
  const bought = db
    .select({material_id: purchaseItems.material_id, qty: purchaseItems.qty})
    .from(purchases)
    .innerJoin(purchaseItems, eq(purchaseItems.purchase_id, purchases.id))
    .where(
      and(
        eq(purchases.object_id, objectId),
        isNull(purchases.deleted_at),
        isNull(purchaseItems.deleted_at),
      ),
    )
    .all();
  const moved = db
    .select({material_id: stockMoves.material_id, qty: stockMoves.qty})
    .from(stockMoves)
    .where(and(eq(stockMoves.to_object_id, objectId), isNull(stockMoves.deleted_at)))
    .all();
  return summedQty([...bought, ...moved].map(({material_id, qty}) => [material_id, qty]));
}

/** What the user's own material on the object cost, by average prices; however much that is. */
export function objectStockValue(
  db: Database,
  objectId: string,
  stock: readonly StockLine[] = objectStock(db, objectId),
): Money {
  return [...stockValues(db, stock).values()].reduce((sum, value) => sum + value, 0);
}

/** What the user's own part of each material comes to, by its id. */
export function stockValues(db: Database, stock: readonly StockLine[]): Map<string, Money> {
  const own = new Map(stock.map(line => [line.material_id, Math.max(0, line.own)]));
  const prices = db
    .select({id: materials.id, avg_price: materials.avg_price})
    .from(materials)
    .where(isOneOf(materials.id, [...own.keys()]))
    .all();
  // Rounded for each, as the warehouse does it.
  return new Map(prices.map(({id, avg_price}) => [id, nearestKopeck(own.get(id)! * avg_price)]));
}
