/*
 * Works out in SQL how much of a material lies on an object by the records, and reads what was
 * noted beside them. The movement queries of the entities that move stock feed the sums, with own
 * and customer's material kept apart. A caller can take the recorded sum from the stock counter to
 * get what no record explains. Nothing is written here.
 */
import {and, eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {teamUnrecorded} from '#/db/schema/team';
import {roundQty} from '#/domain';
import type {PlaceQty} from '#/ledger/stock/places';
import type {Entity} from '#/server/formats/team-records';
import {MOVES_STOCK, movementsOf} from '#/sync/capture/stock-movements';
import type {StockChange} from './moved-stock';
import {NOTHING} from './moved-stock';

type Recorded = StockChange & {object_id: string};

/** What these records, as they stand in the books, have made of the stock on objects. */
export function recordedBy(tx: Database, entity: Entity, ids: readonly string[]): Recorded[] {
  const movements = movementsOf(entity);
  if (!movements) return [];
  // The ids go in as one JSON parameter, however many there are. Movements without an object are
  // left out.
  return tx.all<Recorded>(sql`
    SELECT material_id, object_id, total(own) AS own, total(customer) AS customer
    FROM (${sql.raw(movements)})
    WHERE id IN (SELECT value FROM json_each(${JSON.stringify(ids)})) AND object_id IS NOT NULL
    GROUP BY 1, 2`);
}

/** What lies there by the records alone. */
export function recordedAt(tx: Database, place: Omit<Recorded, keyof PlaceQty>): PlaceQty {
  const total = {own: 0, customer: 0};
  for (const entity of MOVES_STOCK) {
    // An aggregate without GROUP BY gives one row even if no movement matches, and `total` then
    // gives 0 where `sum` would give null.
    const [sum] = tx.values<[number, number]>(sql`
      SELECT total(own), total(customer) FROM (${sql.raw(movementsOf(entity))})
      WHERE material_id = ${place.material_id} AND object_id = ${place.object_id}`);
    total.own = roundQty(total.own + sum![0]);
    total.customer = roundQty(total.customer + sum![1]);
  }
  return total;
}

/** What lay there beyond the records when the phone forgot the server; `common` is null when it isn't known. */
export function unrecordedAt(
  tx: Database,
  place: Omit<Recorded, keyof PlaceQty>,
): {inCopy: PlaceQty; common: PlaceQty | null; noted_at: string} {
  const {material_id, object_id} = teamUnrecorded;
  const isThere = and(eq(material_id, place.material_id), eq(object_id, place.object_id));
  const [row] = tx.select().from(teamUnrecorded).where(isThere).all();
  // Without a row `common` is a known zero, not unknown.
  if (!row) return {inCopy: NOTHING, common: NOTHING, noted_at: ''};
  const {own_qty: own, customer_qty: customer, noted_at} = row;
  return {
    inCopy: {own: row.own_here, customer: row.customer_here},
    common: own === null || customer === null ? null : {own, customer},
    noted_at,
  };
}
