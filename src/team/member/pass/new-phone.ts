import {and, eq, isNotNull, ne} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {teamDrafts} from '#/db/schema/team';
import {groupBy} from '#/domain';
import type {BrigadeLink, CrewEntity} from '#/ledger/crews/links';
import {brigadeLink} from '#/ledger/crews/links';
import {recordRevisions} from '#/ledger/crews/revisions';
import type {TeamApi} from '#/server/client/team/team-api';
import type {MemberHandover} from '#/server/formats/team/handovers';
import type {MemberRequest} from '#/server/formats/team/requests';
import {KNOWN_RECORD_ENTITIES} from '#/server/formats/team/requests';
import {idsUnder, uuid5} from '#/sync/name-ids';
import {mergeEach, warnAs} from '#/sync/pass/merge-each';
import {draftRow} from '#/team/member/drafts/draft-rows';
import {recordBody} from '#/team/member/drafts/record-body';
import {leaveToSender, takenOverId} from '#/team/member/drafts/record-drafts';
import {allHandovers} from '#/team/member/handovers/sync-handovers';
import {wholeList} from '#/team/member/lists';
import type {OfferedObject} from '#/team/member/mirror/materialize';
import {brigadeObjectId, offeredWorks} from '#/team/member/mirror/materialize';
import {enterAnew} from '#/team/member/versions/entered-anew';
import {isRecordLive} from '#/team/member/versions/owner-versions';
import {srvOf, takeRequest, takeVersion} from './answers';

// A phone that is new to a member holds the objects that he works on, and none of what he did there.
// Books from a copy lack what he has done since.

export interface SentWork {
  requests: readonly MemberRequest[];
  /** The material that the work has used. */
  handovers: readonly MemberHandover[];
}

export type SentWorkApi = Pick<TeamApi, 'myRequests' | 'myHandovers'>;

export const NOTHING_SENT: SentWork = {requests: [], handovers: []};

export async function sentWork(api: SentWorkApi): Promise<SentWork> {
  const requests = await wholeList(paging => api.myRequests(paging));
  return {requests, handovers: requests.length > 0 ? await allHandovers(api) : []};
}

const localId = ({space, object_id}: OfferedObject) => brigadeObjectId(space, object_id);

/** Whether a phone that knows the account may lack work of his: all of it, or that on a new object. */
export function mayLackWork(
  db: Database,
  account: number,
  offers: readonly OfferedObject[],
): boolean {
  const mirrored = offers.filter(offer => offeredWorks(offer) !== null);
  const isNew = (offer: OfferedObject) => brigadeLink(db, localId(offer))?.account !== account;
  return mirrored.some(isNew) || (mirrored.length > 0 && !hasRecords(db, account));
}

const hasRecords = (db: Database, account: number) =>
  hasAny(db, teamDrafts, and(eq(teamDrafts.account, account), isNotNull(teamDrafts.record_id)));

/** A record as the server knows it, with all its revisions. */
interface SentRecord {
  id: string;
  entity: CrewEntity;
  link: BrigadeLink;
  revisions: MemberRequest[];
  /** The last that the member has not withdrawn. */
  standing: MemberRequest;
  /** By the time when it was first sent; what was used had been bought before. */
  order: string;
}

/**
 * Enters what the member has sent and these books lack, each record and its requests under the ids that
 * they had where he made them; gives their number. The books have the material that he was given by then. Part
 * of the caller's transaction.
 */
export function enterSentWork(
  tx: Database,
  account: number,
  requests: readonly MemberRequest[],
  now: string,
): number {
  const records = lackingRecords(tx, account, requests);
  if (records.length === 0) return 0;
  const taken = takenOver(tx, account);
  return mergeEach(
    tx,
    records,
    (db, record) => enterRecord(db, record, taken.get(record.id), now),
    warnAs('crew record'),
  );
}

/** In the order in which they are to be entered. */
export function lackingRecords(
  db: Database,
  account: number,
  requests: readonly MemberRequest[],
): SentRecord[] {
  const sent = groupBy(requests, request => request.record_id ?? '');
  const {record_id} = teamDrafts;
  const known = db
    .select({record_id})
    .from(teamDrafts)
    .where(isOneOf(record_id, [...sent.keys()]));
  for (const row of known.all()) sent.delete(row.record_id!);
  return [...sent]
    .flatMap(([id, revisions]) => sentRecord(db, id, revisions) ?? [])
    .filter(({link}) => link.account === account)
    .sort((a, b) => (a.order < b.order ? -1 : 1));
}

/** Null for one that the member has withdrawn, or whose object these books don't have. */
function sentRecord(
  tx: Database,
  id: string,
  revisions: [MemberRequest, ...MemberRequest[]],
): SentRecord | null {
  const [{space_id, object_id, record_entity}] = revisions;
  const entity = KNOWN_RECORD_ENTITIES.find(known => known === record_entity);
  const standing = revisions
    .filter(({status}) => status !== 'cancelled')
    .reduce<MemberRequest | null>((a, b) => ((a?.rev ?? 0) > (b.rev ?? 0) ? a : b), null);
  if (!id || !entity || !standing || !object_id) return null;
  const link = brigadeLink(tx, brigadeObjectId(space_id, object_id));
  if (!link) return null;
  const [firstSent = ''] = revisions.map(({created_at}) => created_at ?? '').sort();
  const order = `${firstSent} ${entity === 'purchases' ? 0 : 1} ${id}`;
  return {id, entity, link, revisions, standing, order};
}

/** Records of earlier accounts, by the ids that they get when this one takes them over. */
function takenOver(db: Database, account: number): Map<string, string> {
  const {record_id, local_id} = teamDrafts;
  const isOthers = and(ne(teamDrafts.account, account), isNotNull(record_id), isNotNull(local_id));
  const rows = db.select().from(teamDrafts).where(isOthers).all();
  return new Map(
    rows
      .filter(row => isRecordLive(db, row))
      .map(row => [takenOverId(row.record_id!, account), row.local_id!]),
  );
}

/** `earlier` is the record in these books that the member has taken over since they were copied. */
function enterRecord(
  tx: Database,
  record: SentRecord,
  earlier: string | undefined,
  now: string,
): boolean {
  const {id, entity, link, revisions, standing} = record;
  const {account, space, owner_object_id: object_id} = link;
  const local_id = earlier ?? id;
  if (earlier) leaveToSender(tx, recordRevisions(tx, entity, earlier), now);
  if (!earlier) enterAnew(tx, link, entity, id, standing, now);
  const {kind, body} = recordBody(tx, entity, local_id, link, standing.id, true);
  for (const request of revisions) {
    const known = JSON.stringify({...body, attempted: true, srv: srvOf(request)});
    const row = {
      ...{id: uuid5(request.id, 'draft'), request_id: request.id, account, space, object_id},
      ...{record_entity: entity, record_id: id, rev: request.rev ?? 1, local_id},
      ...{kind, body: known, created_at: request.created_at ?? now, updated_at: now},
    };
    tx.insert(teamDrafts).values(row).run();
    // As if its post had just been answered.
    takeRequest(tx, draftRow(tx, row.id)!, request, {now: () => now, newId: () => row.id});
  }
  if (earlier) {
    const row = draftRow(tx, uuid5(standing.id, 'draft'))!;
    takeVersion(tx, row, standing, {now: () => now, newId: idsUnder(standing.id, 'row')});
  }
  return true;
}
