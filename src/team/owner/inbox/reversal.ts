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
import {takeGivenBack} from '#/ledger/stock/given-material';
import {deleteUse} from '#/ledger/stock/reusable';
import {deleteWriteoff} from '#/ledger/stock/writeoff-edits';
import {appliedGen, appliedRecords, dropFromJournal} from '#/team/owner/apply/journal';
import {dropLabor} from '#/team/owner/apply/labor';
import {forgetOutcome} from '#/team/owner/apply/outcomes';
import type {Generation} from '#/team/owner/apply/request-terms';
import {serial} from '#/team/owner/apply/serial';
import {madeRecords} from '#/team/owner/apply/standing-records';
import {bringOwnBack} from './own-record';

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
      const next = {id: requestId, gen: gen + 1};
      takeBack(tx, next, appliedRecords(tx, requestId) ?? [], deps);
      bringOwnBack(tx, requestId, deps);
      return true;
    });
    if (isReversed) forgetOutcome(requestId);
    return isReversed;
  });
}

/**
 * What has become of these records, and all else that the books keep of the request before its `next`
 * acceptance. Part of the caller's transaction.
 */
export function takeBack(
  tx: Database,
  next: Generation,
  records: readonly RecordRef[],
  deps: ServiceDeps,
): void {
  const made = madeRecords(tx, records, next);
  for (const {entity, id, stands} of made) {
    if (!stands) continue;
    if (entity === 'outputs') deleteOutput(tx, id, deps);
    else if (entity === 'purchases') deletePurchase(tx, id, deps);
    else if (entity === 'writeoffs') deleteWriteoff(tx, id, deps);
    else deleteUse(tx, id, deps);
  }
  takeGivenBack(
    tx,
    made.map(({id}) => id),
    deps,
  );
  takeOutOfTrash(tx, made, deps.now());
  // The rest has no generation, and is of the next acceptance by now.
  if ((appliedGen(tx, next.id) ?? -1) >= next.gen) return;
  dropFromJournal(tx, next.id);
  dropLabor(tx, next.id);
  dropWriteoffGiven(tx, next.id);
}

/** Brought back, a record would stand beside the one of the next acceptance. */
function takeOutOfTrash(tx: Database, records: readonly RecordRef[], now: string): void {
  const ids = records.map(({id}) => id);
  tx.update(trash)
    .set({deleted_at: now, updated_at: now})
    .where(and(isOneOf(trash.record_id, ids), isNull(trash.deleted_at)))
    .run();
}
