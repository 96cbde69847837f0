/*
 * Translates synced records into the amounts of material they add to or take from each place, and
 * books such amounts into stock. A record's state becomes a list of signed changes, which can be
 * turned round to take its effect back, compared by place, or added to the stored stock. A place's
 * own and customer's material are counted apart throughout, and sums are rounded at each step.
 */
import {eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {purchases} from '#/db/schema/ledger';
import {roundQty} from '#/domain';
import type {PlaceQty} from '#/ledger/stock/places';
import {addToPlace, samePlace} from '#/ledger/stock/places';
import type {WireRecord} from '#/server/formats/team-records';
import {MOVES_STOCK} from '#/sync/capture/stock-movements';
import {recountStock} from './remote-rows';

/** What a record has added to one material at one place. */
export interface StockChange extends PlaceQty {
  material_id: string;
  /**
   * Null stands for the warehouse.
   */
  object_id: string | null;
}

type RecordState = Pick<WireRecord, 'entity' | 'data' | 'deleted'>;

/** What the record does to stock for as long as it stands; most do nothing. */
export function stockMovedBy(db: Database, record: RecordState | null): StockChange[] {
  if (!record || record.deleted || !MOVES_STOCK.includes(record.entity)) return [];
  const {entity, data} = record;
  const at = (place: unknown, own: number, customer = 0): StockChange => ({
    material_id: data.material_id as string,
    object_id: place as string | null,
    own,
    customer,
  });
  const qty = data.qty as number;
  // What leaves one place arrives at the other: a move of 5 gives -5 and +5, so the total of the
  // material stays the same.
  if (entity === 'stock_moves') return [at(data.from_object_id, -qty), at(data.to_object_id, qty)];
  if (entity === 'writeoffs') {
    const customer = data.customer_qty as number;
    // Own material is taken from the object only if the write-off names one; otherwise all that is
    // not the customer's comes from the warehouse.
    const own = data.object_id ? (data.object_own_qty as number) : 0;
    // The rest after both shares: of 10 with 3 of the customer's and 4 of the object's own, 3
    // leave the warehouse.
    const fromWarehouse = roundQty(qty - customer - own);
    return [at(data.object_id, -own, -customer), at(null, -fromWarehouse)];
  }
  // What remains is a line of a purchase. Its place and owner stand on the purchase, which
  // therefore has to be in the database already; without it the line moves nothing.
  const purchase = db
    .select({place: purchases.object_id, isCustomers: purchases.is_customer_supplied})
    .from(purchases)
    .where(eq(purchases.id, data.purchase_id as string))
    .all()[0];
  if (!purchase) return [];
  const {place, isCustomers} = purchase;
  return [isCustomers ? at(place, 0, qty) : at(place, qty)];
}

export const NOTHING: PlaceQty = {own: 0, customer: 0};

export const sumOf = (a: PlaceQty, b: PlaceQty): PlaceQty => ({
  own: roundQty(a.own + b.own),
  customer: roundQty(a.customer + b.customer),
});

export const without = (a: PlaceQty, b: PlaceQty): PlaceQty => ({
  own: roundQty(a.own - b.own),
  customer: roundQty(a.customer - b.customer),
});

/**
 * Changes that cancel the given ones when added; the input is left as it was.
 */
export function undone(changes: readonly StockChange[]): StockChange[] {
  return changes.map(change => ({...change, own: -change.own, customer: -change.customer}));
}

export function addStock(tx: Database, changes: readonly StockChange[], deps: ServiceDeps): void {
  for (const {material_id, object_id, own, customer} of changes) {
    addToPlace(tx, material_id, object_id, {own, customer}, deps);
  }
  // After the loop, so that the recount sees the places with all changes in them.
  recountStock(
    tx,
    changes.map(change => change.material_id),
  );
}

export function isAt(change: StockChange, material_id: unknown, object_id: unknown): boolean {
  return change.material_id === material_id && samePlace(change.object_id, object_id as string);
}
