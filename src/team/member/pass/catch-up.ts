import {and, eq, lt} from 'drizzle-orm';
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
import {bringBack} from './withdrawn';

/** A record of which the server has more than these books. */
interface Behind {
  id: string;
  latest: Draft;
  request: MemberRequest;
}

/**
 * Books that come from a copy may lack what was sent after it was made. Until the account is confirmed
 * no record can be changed, so that is the time to learn it. Makes each record go on from the last
 * revision that the server has of it, once the books have the material that this uses; gives their number.
 */
export function catchUp(
  tx: Database,
  account: number,
  sent: readonly MemberRequest[],
  now: string,
): number {
  return mergeEach(
    tx,
    recordsBehind(tx, account, sent),
    (db, {latest, request}) => {
      const row = isLater(request, latest)
        ? addSentRevision(db, latest, request, now)
        : draftRow(db, latest.id)!;
      const deps = {now: () => now, newId: idsUnder(request.id, 'row')};
      if (latest.status === 'cancelled') bringBack(db, row, deps);
      takeVersion(db, draftRow(db, row.id)!, request, deps);
      return true;
    },
    warnAs('crew record'),
  );
}

export function recordsBehind(
  db: Database,
  account: number,
  sent: readonly MemberRequest[],
): Behind[] {
  const ofRecord = groupBy(sent, request => request.record_id ?? '');
  const known = and(
    eq(teamDrafts.account, account),
    isOneOf(teamDrafts.record_id, [...ofRecord.keys()]),
  );
  const rows = db.select().from(teamDrafts).where(known).all();
  return [...groupBy(rows, row => row.record_id!)].flatMap(([id, revisions]) => {
    const latest = readDraft(lastOf(revisions));
    const request = lastOf(ofRecord.get(id)!);
    return latest && saysMore(request, latest) ? {id, latest, request} : [];
  });
}

function lastOf<Revision extends {rev?: number | null}>(revisions: readonly Revision[]): Revision {
  return revisions.reduce((last, one) => ((one.rev ?? 0) > (last.rev ?? 0) ? one : last));
}

const isLater = (request: MemberRequest, latest: Draft) => (request.rev ?? 0) > (latest.rev ?? 0);

function saysMore(request: MemberRequest, latest: Draft): boolean {
  if (isLater(request, latest)) return true;
  // A draft that has not left is corrected in place, under the same id.
  const wasUnsent = latest.request_id === request.id && latest.status === 'draft';
  return wasUnsent && latest.body.attempted && !saysTheSame(latest.body, contentOf(request));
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
