import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasLive} from '#/db/has-rows';
import {immediately} from '#/db/immediately';
import {isOneOf} from '#/db/one-of';
import {materialUses, outputs, purchases, writeoffs} from '#/db/schema/ledger';
import {trash} from '#/db/schema/records';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import type {RecordRef} from '#/ledger/crews/origins';
import {dropWriteoffGiven} from '#/ledger/crews/reserve';
import {deleteOutput} from '#/ledger/output/output-edits';
import {deleteUse} from '#/ledger/stock/reusable';
import {deleteWriteoff} from '#/ledger/stock/writeoff-edits';
import {appliedGen, appliedRecords, dropFromJournal} from '#/team/owner/apply/journal';
import {dropLabor} from '#/team/owner/apply/labor';
import {forgetOutcome} from '#/team/owner/apply/outcomes';
import {serial} from '#/team/owner/apply/serial';

/**
 * Takes generation `gen` of the request out of the books, whole or not at all. False when they hold
 * a newer one by now, which stays.
 */
export function reverseLocal(
  db: Database,
  requestId: string,
  gen: number,
  deps: ServiceDeps,
): Promise<boolean> {
  return serial(() => {
    const isReversed = immediately(db, tx => {
      if ((appliedGen(tx, requestId) ?? gen) > gen) return false;
      const records = appliedRecords(tx, requestId) ?? [];
      deleteRecords(tx, records, deps);
      takeOutOfTrash(tx, records, deps.now());
      dropFromJournal(tx, requestId);
      dropLabor(tx, requestId);
      dropWriteoffGiven(tx, requestId);
      return true;
    });
    if (isReversed) forgetOutcome(requestId);
    return isReversed;
  });
}

/** An output answers for its own write-offs and uses; new materials and places stay. */
function deleteRecords(tx: Database, records: readonly RecordRef[], deps: ServiceDeps): void {
  const isWork = records.some(({entity}) => entity === 'outputs');
  for (const {entity, id} of records) {
    if (entity === 'outputs') {
      if (hasLive(tx, outputs, eq(outputs.id, id))) deleteOutput(tx, id, deps);
    } else if (entity === 'purchases') {
      if (hasLive(tx, purchases, eq(purchases.id, id))) deletePurchase(tx, id, deps);
    } else if (entity === 'writeoffs') {
      const isFree = and(eq(writeoffs.id, id), isNull(writeoffs.output_id));
      if (hasLive(tx, writeoffs, isFree)) deleteWriteoff(tx, id, deps);
    } else if (entity === 'material_uses' && !isWork) {
      if (hasLive(tx, materialUses, eq(materialUses.id, id))) deleteUse(tx, id, deps);
    }
  }
}

/** Brought back, a record would stand beside the one of the next acceptance. */
function takeOutOfTrash(tx: Database, records: readonly RecordRef[], now: string): void {
  const ids = records.map(({id}) => id);
  tx.update(trash)
    .set({deleted_at: now, updated_at: now})
    .where(and(isOneOf(trash.record_id, ids), isNull(trash.deleted_at)))
    .run();
}
