import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import {getPurchaseForEdit} from '#/ledger/buying/purchase-edits';
import {leaveUsedMeanwhile} from '#/ledger/stock/given-material';
import {standing} from '#/ledger/trash/versions';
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
