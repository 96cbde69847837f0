import {eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {purchases} from '#/db/schema/ledger';
import {changePast} from '#/ledger/past/corrections';
import {recordsOf} from '#/ledger/past/history';

const PLACE = sql`coalesce(entered_at, created_at)`;

/**
 * What was bought for an object by the day of a deleted purchase lay there, too, though it was entered later, as the
 * right purchase is after a wrong one: it stands at that one's place among the entries until that one comes back.
 * To be called after whatever enters, corrects, deletes or brings back a purchase.
 */
export function settlePlaces(tx: Database, purchaseId: string, deps: ServiceDeps): void {
  const moved = tx.all<{id: string; place: string}>(sql`
    WITH here AS (
      SELECT id, object_id, doc_date, deleted_at, ${PLACE} AS place,
        substr(${PLACE}, instr(${PLACE}, created_at)) AS own_place
      FROM purchases
      WHERE id = ${purchaseId} OR object_id = (SELECT object_id FROM purchases WHERE id = ${purchaseId})
    ), gone AS MATERIALIZED (
      SELECT own_place, doc_date, material_id FROM here JOIN purchase_items i ON purchase_id = here.id
      WHERE object_id IS NOT NULL
        AND here.id IN (SELECT record_id FROM trash WHERE kind = 'purchase' AND restored_at IS NULL)
        AND own_place NOT IN (SELECT own_place FROM here WHERE deleted_at IS NULL)
    ), settled AS (
      SELECT here.id, here.place AS old, coalesce((
        SELECT min(own_place) || ' ' FROM gone
        WHERE own_place < here.own_place AND doc_date >= here.doc_date
          AND material_id IN (SELECT material_id FROM purchase_items WHERE purchase_id = here.id)
      ), '') || here.own_place AS place
      FROM here JOIN here changed ON changed.id = ${purchaseId}
      WHERE here.deleted_at IS NULL
        AND here.own_place >= changed.own_place AND here.doc_date <= changed.doc_date
    )
    SELECT id, place FROM settled WHERE place <> old`);
  const ids = moved.map(({id}) => id);
  const lines = recordsOf(tx, ids);
  const materials = lines.map(line => line.material_id);
  changePast(tx, materials, deps, () => {
    for (const {id, place} of moved) {
      tx.update(purchases).set({entered_at: place}).where(eq(purchases.id, id)).run();
    }
    // At its two places it is two records.
    return {were: lines.map(line => ({...line, id: `${line.id} ${line.at}`})), stands: ids};
  });
}
