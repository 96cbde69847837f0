/*
 * Keeps the member's records in line with requests cancelled or revived elsewhere. dropWithdrawn
 * moves records to the trash when both the server's list and the phone's own revisions are
 * cancelled throughout; bringBack takes a record out of the trash again. Both leave a record alone
 * if it is not where they expect it.
 */
import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import {trash} from '#/db/schema/records';
import {teamDrafts} from '#/db/schema/team';
import {groupBy} from '#/domain';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import type {RequestDraft} from '#/ledger/crews/revisions';
import {deleteOutput} from '#/ledger/output/output-edits';
import {deleteWriteoff} from '#/ledger/stock/writeoff-edits';
import {restoreFromTrash} from '#/ledger/trash/restore';
import type {MemberRequest} from '#/server/formats/team/requests';
import {mergeEach, warnAs} from '#/sync/pass/merge-each';
import {isRecordLive} from '#/team/member/versions/owner-versions';

/** What the member has deleted on another phone goes into the trash here, too; gives the number of records. */
export function dropWithdrawn(
  db: Database,
  account: number,
  sent: readonly MemberRequest[],
  deps: ServiceDeps,
): number {
  // One revision in another status keeps the record: with cancelled and pending it stays, with
  // cancelled twice it goes.
  const isGone = (revisions: readonly Pick<RequestDraft, 'status'>[]) =>
    revisions.every(({status}) => status === 'cancelled');
  const gone = [...groupBy(sent, request => request.record_id ?? '')].flatMap(([id, revisions]) =>
    id && isGone(revisions) ? id : [],
  );
  const known = and(eq(teamDrafts.account, account), isOneOf(teamDrafts.record_id, gone));
  const rows = db.select().from(teamDrafts).where(known).all();
  const records = [...groupBy(rows, row => row.record_id!).values()].flatMap(revisions => {
    const [row] = revisions;
    const id = row.local_id;
    // The phone's own rows are asked again, as a correction not yet sent would be missing from the
    // server's list. The record must still be live, so a second run finds nothing to delete.
    return id && isGone(revisions) && isRecordLive(db, row) ? {id, entity: row.record_entity} : [];
  });
  if (records.length === 0) return 0;
  return mergeEach(
    db,
    records,
    (tx, {id, entity}) => {
      if (entity === 'outputs') deleteOutput(tx, id, deps);
      else if (entity === 'purchases') deletePurchase(tx, id, deps);
      else deleteWriteoff(tx, id, deps);
      return true;
    },
    warnAs('crew record'),
  );
}

/** A correction may have been on its way, or the member has brought the record back. */
export function bringBack(tx: Database, row: RequestDraft, clock: ServiceDeps): void {
  const isHere = and(eq(trash.record_id, row.local_id ?? ''), isNull(trash.deleted_at));
  const [line] = tx.select({id: trash.id}).from(trash).where(isHere).all();
  // Without an entry still in the trash nothing happens.
  if (line) restoreFromTrash(tx, line.id, {...clock, byOwner: true});
}
