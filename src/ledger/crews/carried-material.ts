import type {SQL} from 'drizzle-orm';
import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {roundQty, summedQty} from '#/domain';
import type {Quantity} from '#/domain';
import {recordOrigins} from './origins';
import {givenRowsOf} from './reserve';

// A crew has used what it was handed, wherever it worked. So where the owner moves its work to another object, a
// move of stock takes the material there. It is made at the same moment as the work's write-offs, by which every
// device knows it.

export const CARRIED_MOVE =
  'Материал перемещён вместе с записью бригады: поправьте её, а лишнее верните новым перемещением';

const WITH_WORK = sql.raw(`writeoffs used JOIN stock_moves m
  ON m.created_at = used.created_at AND m.material_id = used.material_id
  AND m.from_object_id IS NOT NULL AND m.from_object_id IS NOT used.object_id
  AND (m.to_object_id IS NULL OR m.to_object_id = used.object_id)`);

/** The moves that stand for these versions of works and write-offs. */
export function carriedWith(db: Database, recordIds: readonly string[]): string[] {
  return db
    .values<[string]>(
      sql`SELECT DISTINCT m.id FROM ${WITH_WORK}
        WHERE (${isOneOf(sql`used.output_id`, recordIds)} OR ${isOneOf(sql`used.id`, recordIds)})
          AND m.deleted_at IS NULL`,
    )
    .flat();
}

/**
 * The material was there when the work was first entered, which doesn't travel, unless it was bought later. For moves,
 * or write-offs that tell of them, that have come from another device.
 */
export function placeCarried(tx: Database, entity: 'stock_moves' | 'writeoffs', ids: SQL): void {
  const came = sql.raw(entity === 'stock_moves' ? 'm.id' : 'used.id');
  tx.run(sql`
    UPDATE stock_moves SET entered_at = carried.at
    FROM (
      SELECT m.id, max(coalesce(used.entered_at, used.created_at), coalesce((
        SELECT min(coalesce(p.entered_at, p.created_at))
        FROM purchases p JOIN purchase_items i ON i.purchase_id = p.id
        WHERE p.object_id = m.from_object_id AND i.material_id = m.material_id AND i.deleted_at IS NULL), '')) AS at
      FROM ${WITH_WORK} WHERE ${came} IN (${ids})) carried
    WHERE stock_moves.id = carried.id AND entered_at IS NULL`);
}

/** How much a work or a write-off uses, and its place in the order. */
export interface NeededFor {
  at: string;
  qty: Quantity;
}

/**
 * Of moves that were made for a work or a write-off, how much that needs: nothing once it is gone in every version, or
 * where others have brought all of it. Two devices may have made one each.
 */
export function neededFor(db: Database, moveIds: readonly string[]): Map<string, NeededFor> {
  const found = db.values<[string, string, Quantity, Quantity]>(sql`
    WITH carried AS (
      SELECT m.id, m.material_id, m.to_object_id, coalesce(used.entered_at, used.created_at) AS at,
        iif(m.deleted_at IS NULL, m.qty, 0) AS qty, coalesce((SELECT own_qty < 0 FROM material_stock here
          WHERE here.material_id = m.material_id AND here.object_id = m.from_object_id), 0) AS owes
      FROM ${WITH_WORK} WHERE ${isOneOf(sql`m.id`, moveIds)} GROUP BY 1)
    SELECT id, at, (
        SELECT total(now.qty) FROM writeoffs now
        WHERE now.material_id = carried.material_id AND now.deleted_at IS NULL
          AND coalesce(now.entered_at, now.created_at) = carried.at),
      total(qty) OVER (PARTITION BY material_id, at, to_object_id ORDER BY qty = 0, owes, id
        ROWS BETWEEN UNBOUNDED PRECEDING AND 1 PRECEDING)
    FROM carried`);
  return new Map(
    found.map(([id, at, qty, brought]) => [id, {at, qty: roundQty(brought) < qty ? qty : 0}]),
  );
}

/** Whether the move follows a crew's word: it had been handed the material. */
export function isCarriedForCrew(db: Database, moveId: string): boolean {
  return db
    .values<[string, string]>(
      sql`SELECT coalesce(used.output_id, used.id), m.material_id FROM ${WITH_WORK} WHERE m.id = ${moveId}`,
    )
    .some(([record, material]) => givenUsedFor(db, record).used.has(material));
}

/** What the crew's record has used of the owner's material that it was handed, by material; and where. */
export function givenUsedFor(
  db: Database,
  recordId: string,
): {object_id: string | null; used: ReadonlyMap<string, Quantity>} {
  const request = recordOrigins(db, [recordId]).get(recordId)?.request_id;
  const rows = request ? givenRowsOf(db, request, 'writeoff') : [];
  const own = rows.filter(({part}) => part === 'own');
  const used = summedQty(own.map(({material_id, qty}) => [material_id, -qty]));
  return {object_id: rows[0]?.object_id ?? null, used};
}
