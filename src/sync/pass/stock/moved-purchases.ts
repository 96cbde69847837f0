import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import {getPurchaseForEdit} from '#/ledger/buying/purchase-edits';
import {leaveUsedMeanwhile} from '#/ledger/stock/given-material';
import {carryLess} from '#/ledger/stock/moves';
import {takenTwice} from '#/ledger/stock/taken-twice';
import {standing} from '#/ledger/trash/versions';
import {readTeamState} from '#/sync/capture/state';
import {ifAllowed} from '#/sync/pass/if-allowed';

/**
 * One device has taken a purchase to its right object, while another one has corrected what was used of it on the
 * wrong one. `gone` are the purchases that either of them has corrected. Capture must be on.
 */
export function leaveUsedOfMoved(tx: Database, gone: readonly string[], deps: ServiceDeps): void {
  const bought = tx.all<{id: string; object_id: string; material_id: string}>(sql`
    SELECT DISTINCT p.id, p.object_id, i.material_id
    FROM purchases p CROSS JOIN purchase_items i ON i.purchase_id = p.id
    WHERE ${isOneOf(sql`p.id`, gone)} AND p.object_id IS NOT NULL AND NOT p.is_customer_supplied`);
  for (const {id, ...place} of bought) {
    for (const now of standing(tx, 'purchase', [id])) {
      const {purchase} = getPurchaseForEdit(tx, now)!;
      if (purchase.object_id === place.object_id) continue;
      ifAllowed(tx, one => leaveUsedMeanwhile(one, place, purchase, deps));
    }
  }
}

/**
 * Both devices have taken what lay on an object, or one has fetched what the other says never lay there. Where a
 * purchase was deleted that the last move may have carried, that comes right with its return: by the next day each device
 * knows of it. Of two moves that are alike the user is asked which stands.
 */
export function carryLessFromOwing(tx: Database, deps: ServiceDeps): void {
  if (readTeamState(tx).restored) return;
  const owing = tx.all<{object_id: string; material_id: string}>(sql`
    SELECT object_id, material_id FROM (
      SELECT object_id, material_id, (
        SELECT julianday(max(created_at)) FROM stock_moves
        WHERE material_id = here.material_id AND from_object_id = here.object_id
          AND deleted_at IS NULL) AS moved_at
      FROM material_stock here
      WHERE own_qty < 0 AND deleted_at IS NULL AND object_id IS NOT NULL
        AND object_id NOT IN (SELECT object_id FROM brigade_links)) here
    WHERE moved_at IS NOT NULL AND NOT EXISTS (
      SELECT 1 FROM purchase_items i JOIN purchases gone ON gone.id = i.purchase_id
      WHERE i.material_id = here.material_id AND gone.object_id = here.object_id
        AND julianday(gone.deleted_at) + 1 > moved_at
        AND gone.created_at NOT IN (
          SELECT created_at FROM purchases WHERE deleted_at IS NULL))`);
  for (const place of owing) {
    const isTheSame = sql`material_id = ${place.material_id} AND place = ${place.object_id} AND screen = 'move'`;
    if (takenTwice(tx, isTheSame).length > 0) continue;
    ifAllowed(tx, one => carryLess(one, place, deps));
  }
}
