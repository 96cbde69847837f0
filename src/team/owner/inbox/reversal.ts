import {and, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {immediately} from '#/db/immediately';
import {isOneOf} from '#/db/one-of';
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
import {standingRecords} from '#/team/owner/apply/standing-records';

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
      takeBack(tx, requestId, appliedRecords(tx, requestId) ?? [], deps);
      return true;
    });
    if (isReversed) forgetOutcome(requestId);
    return isReversed;
  });
}

/** These records, and all else that the books keep of the request. Part of the caller's transaction. */
export function takeBack(
  tx: Database,
  requestId: string,
  records: readonly RecordRef[],
  deps: ServiceDeps,
): void {
  for (const {entity, id} of standingRecords(tx, records)) {
    if (entity === 'outputs') deleteOutput(tx, id, deps);
    else if (entity === 'purchases') deletePurchase(tx, id, deps);
    else if (entity === 'writeoffs') deleteWriteoff(tx, id, deps);
    else deleteUse(tx, id, deps);
  }
  takeOutOfTrash(tx, records, deps.now());
  dropFromJournal(tx, requestId);
  dropLabor(tx, requestId);
  dropWriteoffGiven(tx, requestId);
}

/** Brought back, a record would stand beside the one of the next acceptance. */
function takeOutOfTrash(tx: Database, records: readonly RecordRef[], now: string): void {
  const ids = records.map(({id}) => id);
  tx.update(trash)
    .set({deleted_at: now, updated_at: now})
    .where(and(isOneOf(trash.record_id, ids), isNull(trash.deleted_at)))
    .run();
}
