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
  /** The material that the work has used. */
  handovers: readonly MemberHandover[];
}

export type SentWorkApi = Pick<TeamApi, 'myRequests' | 'myHandovers'>;

export async function sentWork(api: SentWorkApi): Promise<SentWork> {
  const requests = await wholeList(paging => api.myRequests(paging));
  return {requests, handovers: requests.length > 0 ? await allHandovers(api) : []};
}

/** Whether the object that an owner shares is about to come into the account's books. */
export function isNewHere(db: Database, account: number, offer: OfferedObject): boolean {
  const link = brigadeLink(db, brigadeObjectId(offer.space, offer.object_id));
  return link?.account !== account && offeredWorks(offer) !== null;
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
 * they had there. An object on which these books have ever held a record of his stays as it is. Part of the
 * caller's transaction, before which nothing could be recorded on the others.
 */
export function enterSentWork(
  tx: Database,
  account: number,
  {requests, handovers}: SentWork,
  now: string,
): void {
  const ofObject = groupBy(requests, ({space_id, object_id}) => `${space_id} ${object_id}`);
  const records = [...ofObject.values()]
    .flatMap(sent => missingRecords(tx, account, sent))
    .sort((a, b) => (a.order < b.order ? -1 : 1));
  if (records.length === 0) return;
  takeHandovers(tx, handovers, now);
  mergeEach(tx, records, (db, record) => enterRecord(db, record, now), warnAs('crew record'));
}

/** Of one object. */
function missingRecords(
  tx: Database,
  account: number,
  requests: readonly [MemberRequest, ...MemberRequest[]],
): SentRecord[] {
  const [{space_id: space, object_id}] = requests;
  const link = object_id ? brigadeLink(tx, brigadeObjectId(space, object_id)) : null;
  if (link?.account !== account || hasRecords(tx, link)) return [];
  return [...groupBy(requests, request => request.record_id)].flatMap(([id, revisions]) => {
    const entity = KNOWN_RECORD_ENTITIES.find(known => known === revisions[0].record_entity);
    const standing = revisions
      .filter(({status}) => status !== 'cancelled')
      .reduce<MemberRequest | null>((a, b) => ((a?.rev ?? 0) > (b.rev ?? 0) ? a : b), null);
    if (!id || !entity || !standing) return [];
    const [firstSent = ''] = revisions.map(({created_at}) => created_at ?? '').sort();
    const order = `${firstSent} ${entity === 'purchases' ? 0 : 1} ${id}`;
    return {id, entity, link, revisions, standing, order};
  });
}

function hasRecords(db: Database, {account, space, owner_object_id}: BrigadeLink): boolean {
  const ofObject = and(eq(teamDrafts.space, space), eq(teamDrafts.object_id, owner_object_id));
  const ofRecord = and(eq(teamDrafts.account, account), isNotNull(teamDrafts.record_id));
  return hasAny(db, teamDrafts, and(ofRecord, ofObject));
}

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
