import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {roundQty} from '#/domain';
import type {Entity} from '#/server/formats/team-records';
import type {StockChange} from './moved-stock';

/** What each live record has brought to an object or taken from it. */
const MOVEMENTS: Partial<Record<Entity, string>> = {
  purchase_items: `
    SELECT r.id, r.material_id, p.object_id, iif(p.is_customer_supplied, 0, r.qty) AS own,
      iif(p.is_customer_supplied, r.qty, 0) AS customer
    FROM purchase_items r JOIN purchases p ON p.id = r.purchase_id WHERE r.deleted_at IS NULL`,
  writeoffs: `
    SELECT id, material_id, object_id, -object_own_qty AS own, -customer_qty AS customer
    FROM writeoffs WHERE deleted_at IS NULL`,
  stock_moves: `
    SELECT id, material_id, from_object_id AS object_id, -qty AS own, 0 AS customer
    FROM stock_moves WHERE deleted_at IS NULL
    UNION ALL SELECT id, material_id, to_object_id, qty, 0 FROM stock_moves WHERE deleted_at IS NULL`,
};

type Recorded = StockChange & {object_id: string};

/** What these records, as they stand in the books, have made of the stock on objects. */
export function recordedBy(tx: Database, entity: Entity, ids: readonly string[]): Recorded[] {
  const movements = MOVEMENTS[entity];
  if (!movements) return [];
  return tx.all<Recorded>(sql`
    SELECT material_id, object_id, total(own) AS own, total(customer) AS customer
    FROM (${sql.raw(movements)})
    WHERE id IN (SELECT value FROM json_each(${JSON.stringify(ids)})) AND object_id IS NOT NULL
    GROUP BY 1, 2`);
}

/** What lies there by the records alone. */
export function recordedAt(
  tx: Database,
  {material_id, object_id}: Omit<Recorded, 'own' | 'customer'>,
) {
  const total = {own: 0, customer: 0};
  for (const movements of Object.values(MOVEMENTS)) {
    const [sum] = tx.values<[number, number]>(sql`
      SELECT total(own), total(customer) FROM (${sql.raw(movements)})
      WHERE material_id = ${material_id} AND object_id = ${object_id}`);
    total.own = roundQty(total.own + sum![0]);
    total.customer = roundQty(total.customer + sum![1]);
  }
  return total;
}
