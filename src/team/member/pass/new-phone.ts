import {and, eq, isNotNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {teamDrafts} from '#/db/schema/team';
import {groupBy} from '#/domain';
import {asOwnerVersion} from '#/ledger/crews/guards';
import type {BrigadeLink, CrewEntity} from '#/ledger/crews/links';
import {brigadeLink} from '#/ledger/crews/links';
import type {TeamApi} from '#/server/client/team/team-api';
import type {MemberHandover} from '#/server/formats/team/handovers';
import type {MemberRequest} from '#/server/formats/team/requests';
import {KNOWN_RECORD_ENTITIES} from '#/server/formats/team/requests';
import {uuid5} from '#/sync/name-ids';
import {mergeEach, warnAs} from '#/sync/pass/merge-each';
import {draftRow} from '#/team/member/drafts/draft-rows';
import {recordBody} from '#/team/member/drafts/record-body';
import {allHandovers, takeHandovers} from '#/team/member/handovers/sync-handovers';
import {wholeList} from '#/team/member/lists';
import type {OfferedObject} from '#/team/member/mirror/materialize';
import {brigadeObjectId, offeredWorks} from '#/team/member/mirror/materialize';
import {enterAnew} from '#/team/member/versions/entered-anew';
import {srvOf, takeRequest} from './answers';

// A phone that is new to a member holds the objects that he works on, and none of what he did there.

export interface SentWork {
  requests: readonly MemberRequest[];
  /** The local ids of the objects that had no record of the member when the requests were read. */
  emptyObjects: ReadonlySet<string>;
  /** The material that the work has used. */
  handovers: readonly MemberHandover[];
}

export type SentWorkApi = Pick<TeamApi, 'myRequests' | 'myHandovers'>;

export const NOTHING_SENT: SentWork = {
  requests: [],
  emptyObjects: new Set(),
  handovers: [],
};

export async function sentWork(
  db: Database,
  api: SentWorkApi,
  account: number,
  offers: readonly OfferedObject[],
): Promise<SentWork> {
  const empty = offers.filter(offer => !hasRecords(db, account, offer));
  const emptyObjects = new Set(empty.map(localId));
  const requests = await wholeList(paging => api.myRequests(paging));
  return {requests, emptyObjects, handovers: requests.length > 0 ? await allHandovers(api) : []};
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

function hasRecords(db: Database, account: number, object?: OfferedObject): boolean {
  const {space, object_id, record_id} = teamDrafts;
  const onObject = object && and(eq(space, object.space), eq(object_id, object.object_id));
  return hasAny(
    db,
    teamDrafts,
    and(eq(teamDrafts.account, account), onObject, isNotNull(record_id)),
  );
}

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
 * Enters what the member has sent from an earlier phone, each record and its requests under the ids that
 * they had there. Part of the caller's transaction.
 */
export function enterSentWork(
  tx: Database,
  account: number,
  {requests, emptyObjects, handovers}: SentWork,
  now: string,
): void {
  const records = [...groupBy(requests, request => request.record_id)]
    .flatMap(([id, revisions]) => sentRecord(tx, id, revisions) ?? [])
    .filter(({id, link}) => {
      return emptyObjects.has(link.object_id) && link.account === account && !isKnown(tx, id);
    })
    .sort((a, b) => (a.order < b.order ? -1 : 1));
  if (records.length === 0) return;
  takeHandovers(tx, handovers, now);
  mergeEach(tx, records, (db, record) => enterRecord(db, record, now), warnAs('crew record'));
}

/** Null for one that the member has withdrawn, or whose object these books don't have. */
function sentRecord(
  tx: Database,
  id: string | null | undefined,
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

/** Another pass may have entered it meanwhile. */
const isKnown = (tx: Database, recordId: string) =>
  hasAny(tx, teamDrafts, eq(teamDrafts.record_id, recordId));

function enterRecord(tx: Database, record: SentRecord, now: string): boolean {
  const {id, entity, link, revisions, standing} = record;
  const {account, space, owner_object_id: object_id} = link;
  const {kind, body} = asOwnerVersion(() => {
    enterAnew(tx, link, entity, id, standing, now);
    return recordBody(tx, entity, id, link, standing.id);
  });
  for (const request of revisions) {
    const known = JSON.stringify({...body, attempted: true, srv: srvOf(request)});
    const row = {
      ...{id: uuid5(request.id, 'draft'), request_id: request.id, account, space, object_id},
      ...{record_entity: entity, record_id: id, rev: request.rev ?? 1, local_id: id},
      ...{kind, body: known, created_at: request.created_at ?? now, updated_at: now},
    };
    tx.insert(teamDrafts).values(row).run();
    // As if its post had just been answered.
    takeRequest(tx, draftRow(tx, row.id)!, request, {now: () => now, newId: () => row.id});
  }
  return true;
}
