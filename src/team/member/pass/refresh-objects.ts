import type {Database} from '#/db/database';
import {immediately} from '#/db/immediately';
import {PROPOSALS_SETTING, setMemberProposalsEnabled} from '#/ledger/crews/proposals';
import type {TeamApi} from '#/server/client/team/team-api';
import type {MemberReport} from '#/server/formats/team/crew-reports';
import type {SharedSpaces} from '#/server/formats/team/crews';
import type {MemberRequest} from '#/server/formats/team/requests';
import {writeTeamState} from '#/sync/capture/state';
import {uuid5} from '#/sync/name-ids';
import {errorStatus, isPermanentTeamError} from '#/sync/pass/failures';
import {allLatest} from '#/team/member/lists';
import {
  memberAccount,
  resetMemberAccount,
  setMemberHandoversEnabled,
} from '#/team/member/membership';
import type {OfferedObject} from '#/team/member/mirror/materialize';
import {materializeBrigadeObjects} from '#/team/member/mirror/materialize';
import {storeMemberObjects} from '#/team/member/mirror/member-objects';
import {sentReports, takeOverReports} from '#/team/member/reports/take-over';
import {catchUp, mayBeBehind} from './catch-up';
import type {ListsApi} from './statuses';

export type ObjectsApi = Pick<TeamApi, 'sharedSpaces' | 'sharedObjects' | 'sharedView'>;

const DNS_NAMESPACE = '6ba7b810-9dad-11d1-80b4-00c04fd430c8';
const NOT_A_MEMBER: readonly unknown[] = [401, 403, 404];

/** Reads what owners share with this account and mirrors it; gives the number of objects. */
export async function refreshMemberObjects(
  db: Database,
  api: ObjectsApi & ListsApi,
  now: () => string,
): Promise<number> {
  const mayWrite = takeTurn(db);
  const answer = await api.sharedSpaces().catch((error: unknown) => {
    if (NOT_A_MEMBER.includes(errorStatus(error)) && mayWrite('objects')) resetMemberAccount(db);
    throw error;
  });
  if (mayWrite('flags')) storeFlags(db, answer, now);

  const entries: OfferedObject[] = [];
  for (const space of answer.spaces) entries.push(...(await offeredObjects(api, space)));
  const sent = await sentMeanwhile(db, api, answer);
  if (mayWrite('objects')) immediately(db, tx => storeObjects(tx, answer, entries, sent, now()));
  return entries.length;
}

const turns = new WeakMap<Database, {started: number; flags: number; objects: number}>();

/** Joining refreshes beside the pass, whose older answer would revoke the objects just joined. */
function takeTurn(db: Database): (part: 'flags' | 'objects') => boolean {
  const last = turns.get(db) ?? {started: 0, flags: 0, objects: 0};
  turns.set(db, last);
  const turn = ++last.started;
  return part => {
    last[part] = Math.max(last[part], turn);
    return last[part] === turn;
  };
}

function storeFlags(db: Database, answer: SharedSpaces, now: () => string): void {
  const newId = () => uuid5(DNS_NAMESPACE, `setting:${PROPOSALS_SETTING}:${answer.account_id}`);
  setMemberHandoversEnabled(db, answer.handovers === true);
  setMemberProposalsEnabled(db, answer.proposals === true, {now, newId});
}

async function offeredObjects(
  api: ObjectsApi,
  {id: space, name: space_name, ...crew}: SharedSpaces['spaces'][number],
): Promise<OfferedObject[]> {
  const {brigade = null, color = null, member_id = null} = crew;
  const entries: OfferedObject[] = [];
  for (const {id: object_id, name, address} of await api.sharedObjects(space)) {
    try {
      const view = await api.sharedView(space, object_id);
      entries.push({space, space_name, brigade, color, member_id, object_id, name, address, view});
    } catch (error) {
      if (!isPermanentTeamError(error)) throw error;
    }
  }
  return entries;
}

interface Sent {
  requests: readonly MemberRequest[];
  reports: readonly MemberReport[];
}

/** Read only until the account is confirmed. Reports also come to books without a record. */
async function sentMeanwhile(
  db: Database,
  api: ListsApi,
  {account_id: account, spaces}: SharedSpaces,
): Promise<Sent> {
  const mayLackReports = spaces.length > 0 && memberAccount(db) !== account;
  return {
    requests: mayBeBehind(db, account) ? await allLatest(paging => api.myRequests(paging)) : [],
    reports: mayLackReports ? await sentReports(api) : [],
  };
}

function storeObjects(
  tx: Database,
  {account_id: account, local_objects}: SharedSpaces,
  entries: readonly OfferedObject[],
  sent: Sent,
  now: string,
): void {
  const wasConfirmed = memberAccount(tx) === account;
  writeTeamState(tx, {member_account: account});
  storeMemberObjects(tx, account, entries, now);
  materializeBrigadeObjects(tx, account, entries, local_objects === true, now);
  if (wasConfirmed) return;
  catchUp(tx, account, sent.requests, now);
  takeOverReports(tx, account, sent.reports, now);
}
