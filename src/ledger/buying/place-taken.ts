import {sql} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {purchases} from '#/db/schema/ledger';
import {isOneOf} from '#/db/one-of';
import {changePast} from '#/ledger/past/corrections';
import {recordsOf} from '#/ledger/past/history';
import {cardAt} from '#/ledger/past/merged-cards';

const PLACE = sql`coalesce(entered_at, created_at)`;
const MADE = sql`entry.created_at`;

/**
 * What was bought for an object by the day of a deleted purchase lay there, too, though it was entered later, as the
 * right purchase is after a wrong one: it stands at that one's place among the entries until that one comes back. One
 * for another place was the wrong one if it had as much of a material. What was bought on a card that was only merged
 * later stands for itself.
 * To be called after whatever enters, corrects, deletes or brings back a purchase.
 */
export function settlePlaces(tx: Database, purchaseId: string, deps: ServiceDeps): void {
  const moved = tx.all<{id: string; place: string}>(sql`
    WITH entry AS NOT MATERIALIZED (
      SELECT id, object_id, doc_date, created_at, deleted_at, ${PLACE} AS place,
        substr(${PLACE}, instr(${PLACE}, created_at)) AS own_place
      FROM purchases
    ), gone AS MATERIALIZED (
      SELECT own_place, entry.object_id, doc_date, material_id, merged_at, qty
      FROM trash JOIN entry ON entry.id = record_id JOIN purchase_items i ON purchase_id = entry.id
      WHERE trash.kind = 'purchase' AND restored_at IS NULL
        AND own_place NOT IN (
          SELECT own_place FROM entry again
          WHERE again.created_at = entry.created_at AND again.deleted_at IS NULL)
    ), settled AS (
      SELECT entry.id, entry.place AS old, coalesce((
        SELECT min(own_place) || ' ' FROM gone JOIN purchase_items i USING (material_id)
        WHERE i.purchase_id = entry.id AND entry.object_id IS NOT NULL
          AND own_place < entry.own_place AND gone.doc_date >= entry.doc_date
          AND (gone.object_id = entry.object_id OR gone.qty = i.qty)
          AND ${cardAt(sql`gone.merged_at`, MADE)} IS ${cardAt(sql`i.merged_at`, MADE)}
      ), '') || entry.own_place AS place
      FROM entry changed JOIN entry ON entry.created_at >= changed.created_at
      WHERE changed.id = ${purchaseId} AND entry.deleted_at IS NULL
        AND entry.own_place >= changed.own_place AND entry.doc_date <= changed.doc_date
    )
    SELECT id, place FROM settled WHERE place <> old`);
  const ids = moved.map(({id}) => id);
  const lines = recordsOf(tx, ids);
  const materials = lines.map(line => line.material_id);
  changePast(tx, materials, deps, () => {
    for (const {id, place} of moved) changeRow(tx, purchases, id, {entered_at: place});
    // At its two places it is two records.
    return {were: lines.map(line => ({...line, id: `${line.id} ${line.at}`})), stands: ids};
  });
}

/** Of purchases that other devices have entered, those that may stand for one in this device's trash. */
export function boughtInstead(db: Database, purchaseIds: readonly string[]): string[] {
  return db
    .values<[string]>(
      sql`SELECT DISTINCT purchase_id FROM purchase_items
      WHERE ${isOneOf(sql`purchase_id`, purchaseIds)} AND deleted_at IS NULL AND material_id IN (
        SELECT material_id FROM trash JOIN purchase_items ON purchase_id = record_id
        WHERE kind = 'purchase' AND restored_at IS NULL)`,
    )
    .flat();
}
