import {and, eq, isNotNull, lt} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {teamDrafts} from '#/db/schema/team';
import {groupBy} from '#/domain';
import type {RequestDraft} from '#/ledger/crews/revisions';
import type {MemberRequest} from '#/server/formats/team/requests';
import {idsUnder, uuid5} from '#/sync/name-ids';
import {mergeEach, warnAs} from '#/sync/pass/merge-each';
import type {Draft} from '#/team/member/drafts/draft-format';
import {readDraft} from '#/team/member/drafts/draft-format';
import {draftRow} from '#/team/member/drafts/draft-rows';
import {saysTheSame} from '#/team/member/drafts/request-lines';
import {takeVersion} from './answers';

const recordsOf = (account: number) =>
  and(eq(teamDrafts.account, account), isNotNull(teamDrafts.record_id));

/**
 * Books that come from a copy may lack what was sent after it was made. Until the account is confirmed
 * no record can be changed, so that is the time to learn it. Makes each record go on from the last
 * revision that the server has of it; gives their number.
 */
export function catchUp(
  tx: Database,
  account: number,
  sent: readonly MemberRequest[],
  now: string,
): number {
  const ofRecord = groupBy(sent, request => request.record_id ?? '');
  const known = and(recordsOf(account), isOneOf(teamDrafts.record_id, [...ofRecord.keys()]));
  const rows = tx.select().from(teamDrafts).where(known).all();
  const records = [...groupBy(rows, row => row.record_id!)].map(([id, revisions]) => ({
    ...{id, revisions},
    request: lastOf(ofRecord.get(id)!),
  }));
  return mergeEach(
    tx,
    records,
    (db, {revisions, request}) => {
      const draft = readDraft(lastOf(revisions));
      const row = draft && rowBehind(db, draft, request, now);
      if (!row) return false;
      takeVersion(db, row, request, {now: () => now, newId: idsUnder(request.id, 'row')});
      return true;
    },
    warnAs('crew record'),
  );
}

function lastOf<Revision extends {rev?: number | null}>(revisions: readonly Revision[]): Revision {
  return revisions.reduce((last, one) => ((one.rev ?? 0) > (last.rev ?? 0) ? one : last));
}

/** The row for a request that says more than the record does; null when the record is up to date. */
function rowBehind(
  tx: Database,
  latest: Draft,
  request: MemberRequest,
  now: string,
): RequestDraft | null {
  if ((request.rev ?? 0) > (latest.rev ?? 0)) return addSentRevision(tx, latest, request, now);
  // A draft that has not left is corrected in place, under the same id.
  const wasUnsent = latest.request_id === request.id && latest.status === 'draft';
  if (!wasUnsent || !latest.body.attempted) return null;
  return saysTheSame(latest.body, contentOf(request)) ? null : draftRow(tx, latest.id);
}

function addSentRevision(
  tx: Database,
  previous: Draft,
  {id: request_id, rev, status, reject_reason}: MemberRequest,
  now: string,
): RequestDraft {
  const body = JSON.stringify({...previous.body, attempted: true, srv: undefined});
  const row = {
    ...{...previous, id: uuid5(request_id, 'draft'), request_id, rev: rev!, body},
    ...{status, reject_reason, error: null, created_at: now, updated_at: now},
  };
  tx.insert(teamDrafts).values(row).run();
  // It left only after those before it had been withdrawn: sent now, they would be a second record.
  tx.update(teamDrafts)
    .set({status: 'cancelled', error: null, updated_at: now})
    .where(
      and(
        eq(teamDrafts.account, previous.account),
        eq(teamDrafts.record_id, previous.record_id!),
        lt(teamDrafts.rev, rev!),
        isOneOf(teamDrafts.status, ['draft', 'cancelling']),
      ),
    )
    .run();
  return row;
}

function contentOf({kind, date, note, lines, proposals}: MemberRequest) {
  const items = lines.map(({price, qty, ...line}) => ({
    ...line,
    qty: Number(qty),
    price: kind === 'purchase' ? price : null,
  }));
  return {date, note, items, proposals};
}
