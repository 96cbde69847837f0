/*
 * Brings these books into line with what owners share with the account. The flags are stored once
 * the first answer is in; objects, crews and the member's earlier work wait until all of them have
 * been read, then go in through one transaction whose steps build on each other. Refreshes of one
 * database may overlap, so each takes a numbered turn, and an older one can't write over a part
 * that a newer one has claimed. What couldn't be read is kept apart from what was refused, lest a
 * bad answer pass for a withdrawal.
 */
import {eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {immediately, inBulk} from '#/db/immediately';
import {brigadeLinks} from '#/db/schema/team';
import type {JoinedCrew} from '#/ledger/crews/joined-crews';
import {JOINED_CREWS_SETTING, memberAccount, storeJoinedCrews} from '#/ledger/crews/joined-crews';
import {PROPOSALS_SETTING, setMemberProposalsEnabled} from '#/ledger/crews/proposals';
import type {TeamApi} from '#/server/client/team/team-api';
import type {MemberReport} from '#/server/formats/team/crew-reports';
import type {SharedSpaces} from '#/server/formats/team/crews';
import type {MemberPayout} from '#/server/formats/team/payouts';
import {TEXT_MAX} from '#/server/formats/team/requests';
import {sentLength} from '#/server/formats/team/rows';
import {writeTeamState} from '#/sync/capture/state';
import {uuid5} from '#/sync/name-ids';
import {errorStatus, isPermanentTeamError, isUnreadable} from '#/sync/pass/failures';
import {takeHandovers} from '#/team/member/handovers/sync-handovers';
import {resetMemberAccount, setMemberHandoversEnabled} from '#/team/member/membership';
import type {MayBeOffered, OfferedObject} from '#/team/member/mirror/materialize';
import {materializeBrigadeObjects} from '#/team/member/mirror/materialize';
import {storeMemberObjects} from '#/team/member/mirror/member-objects';
import type {PayoutsApi} from '#/team/member/payouts/received-payouts';
import {receivedPayouts, takePayouts} from '#/team/member/payouts/received-payouts';
import {sentReports, takeOverReports} from '#/team/member/reports/take-over';
import {catchUp} from './catch-up';
import type {SentWork} from './new-phone';
import {enterSentWork, mayLackWork, NOTHING_SENT, sentWork} from './new-phone';
import type {ListsApi} from './statuses';

type ObjectsApi = Pick<TeamApi, 'sharedSpaces' | 'sharedObjects' | 'sharedView'>;

/**
 * Setting ids are derived from this value, so it must not change: another would give an account
 * new ids for settings that it has already stored.
 */
const DNS_NAMESPACE = '6ba7b810-9dad-11d1-80b4-00c04fd430c8';
const NOT_A_MEMBER: readonly unknown[] = [401, 403, 404];

/** Reads what owners share with this account and mirrors it; gives the number of objects. */
export async function refreshMemberObjects(
  db: Database,
  api: ObjectsApi & ListsApi & PayoutsApi,
  now: () => string,
): Promise<number> {
  // Taken before the first await, so that the numbers follow the order in which the refreshes
  // began, not that in which their answers arrive.
  const mayWrite = takeTurn(db);
  const answer = await api.sharedSpaces().catch((error: unknown) => {
    // The status is tested first, because asking mayWrite claims the part: a network failure must
    // not claim the objects. The error goes on to the caller even after a reset.
    if (NOT_A_MEMBER.includes(errorStatus(error)) && mayWrite('objects')) resetMemberAccount(db);
    throw error;
  });
  if (mayWrite('flags')) storeFlags(db, answer, now);

  const offers = await readOffers(api, answer.spaces);
  const sent = await sentBefore(db, api, answer, offers);
  // A newer refresh has claimed the objects meanwhile; this one gives the number that it read and
  // stores none of it.
  if (!mayWrite('objects')) return offers.entries.length;
  // The work of years may come at once.
  const together = sent.requests.length > 0 ? inBulk : immediately;
  return together(db, tx => storeObjects(tx, answer, offers, sent, now()));
}

/**
 * Per database, the turns begun so far and, for each part, the highest turn that has claimed it.
 */
const turns = new WeakMap<Database, {started: number; flags: number; objects: number}>();

/** Joining refreshes beside the pass, whose older answer would revoke the objects just joined. */
function takeTurn(db: Database): (part: 'flags' | 'objects') => boolean {
  const last = turns.get(db) ?? {started: 0, flags: 0, objects: 0};
  turns.set(db, last);
  const turn = ++last.started;
  return part => {
    // If turn 2 has claimed the objects, turn 1 gets max(2, 1) = 2, which isn't its own number,
    // and is refused. Had turn 1 come first, both would write, the newer one last.
    last[part] = Math.max(last[part], turn);
    return last[part] === turn;
  };
}

function storeFlags(db: Database, answer: SharedSpaces, now: () => string): void {
  const newId = () => settingId(PROPOSALS_SETTING, answer.account_id);
  setMemberHandoversEnabled(db, answer.handovers === true);
  setMemberProposalsEnabled(db, answer.proposals === true, {now, newId});
}

/**
 * The same key and account give the same id on every phone, so a setting isn't stored under a
 * second id after a reinstall.
 */
const settingId = (key: string, account: number) =>
  uuid5(DNS_NAMESPACE, `setting:${key}:${account}`);

interface Offers {
  crews: JoinedCrew[];
  entries: OfferedObject[];
  mayBeOffered: MayBeOffered;
}

/** What one owner's server rows make unreadable must not take the other owners' objects away. */
async function readOffers(api: ObjectsApi, spaces: SharedSpaces['spaces']): Promise<Offers> {
  const crews: JoinedCrew[] = [];
  const entries: OfferedObject[] = [];
  const unread = new Set<string>();
  for (const {id: space, name: space_name, ...crew} of spaces) {
    const {brigade = null, color = null, member_id = null} = crew;
    const owner = {space, space_name: cut(space_name), brigade, color, member_id};
    crews.push(owner);
    const objects = await read(() => api.sharedObjects(space));
    // A refused list is null and counts as empty, not as unread. One that came with rows missing
    // marks its space, yet the rows that are there are still taken below.
    if (objects === 'unreadable' || !isWhole(objects ?? [])) unread.add(space);
    if (objects === 'unreadable') continue;
    // An object listed twice is read once, with its last row.
    const listed = new Map(objects?.map(object => [object.id, object]));
    for (const {id: object_id, name, address} of listed.values()) {
      const view = await read(() => api.sharedView(space, object_id));
      if (view === 'unreadable') unread.add(space + object_id);
      else if (view) entries.push({...owner, object_id, name: cut(name), address, view});
    }
  }
  const known = new Set(spaces.map(({id}) => id));
  // Whether an object absent from the entries may still be shared. With two of three sent spaces
  // readable, it holds for any space besides those two, since the third can't be named; with all
  // three readable, an unlisted space is really gone.
  const mayBeOffered: MayBeOffered = (space, object) =>
    unread.has(space) || unread.has(space + object) || (!isWhole(spaces) && !known.has(space));
  return {crews, entries, mayBeOffered};
}

/** Null for what the server refuses to this member. */
async function read<T>(ask: () => Promise<T>): Promise<T | 'unreadable' | null> {
  try {
    // The await is needed here: a bare returned promise would reject outside this try.
    return await ask();
  } catch (error) {
    const status = errorStatus(error);
    if (status === 403 || status === 404) return null;
    // The server may break down over one owner's rows, too.
    if (isUnreadable(error) || status === 500 || isPermanentTeamError(error)) return 'unreadable';
    // Anything else, such as a lost connection, ends the whole refresh before objects are stored.
    throw error;
  }
}

const isWhole = (rows: readonly unknown[]) => sentLength(rows) === rows.length;

const cut = (name: string) => name.slice(0, TEXT_MAX.name);

interface Sent extends SentWork {
  reports: readonly MemberReport[];
  /** Without them he would be told to ask for what the owner has paid. */
  payouts: readonly MemberPayout[];
}

/** What the books may lack; it is read before anything can be recorded in its place. */
async function sentBefore(
  db: Database,
  api: ListsApi & PayoutsApi,
  {account_id: account, spaces, local_objects}: SharedSpaces,
  {entries}: Offers,
): Promise<Sent> {
  const isConfirmed = memberAccount(db) === account;
  // A former member has only the objects in his books left.
  const hasWorked =
    spaces.length > 0 || hasAny(db, brigadeLinks, eq(brigadeLinks.account, account));
  // A phone that knows the account asks for his work just when objects are kept locally and some
  // may lack it; one that doesn't asks whenever he has worked at all.
  const isBehind = isConfirmed
    ? local_objects === true && mayLackWork(db, account, entries)
    : hasWorked;
  const work = isBehind ? await sentWork(api) : NOTHING_SENT;
  if (isConfirmed || !hasWorked) return {...work, reports: [], payouts: []};
  return {...work, reports: await sentReports(api), payouts: await receivedPayouts(db, api)};
}

function storeObjects(
  tx: Database,
  {account_id: account, local_objects, spaces}: SharedSpaces,
  {crews, entries, mayBeOffered}: Offers,
  sent: Sent,
  now: string,
): number {
  // Must be read before the next line writes the account; afterwards it would be true each time,
  // and neither the catching up nor the reports would be taken over.
  const wasConfirmed = memberAccount(tx) === account;
  writeTeamState(tx, {member_account: account});
  // A crew that can't be read is no reason to think that he has left it.
  if (isWhole(spaces)) {
    const newId = () => settingId(JOINED_CREWS_SETTING, account);
    storeJoinedCrews(tx, account, crews, {now: () => now, newId});
  }
  storeMemberObjects(tx, account, entries, now, mayBeOffered);
  const isLocal = local_objects === true;
  // Comes before the sent work, since a record whose object has no link in these books is left out
  // when it is entered.
  const kept = materializeBrigadeObjects(tx, account, entries, isLocal, now, mayBeOffered);
  takeHandovers(tx, sent.handovers, now);
  if (!wasConfirmed) catchUp(tx, account, sent.requests, now);
  enterSentWork(tx, account, sent.requests, now);
  if (!wasConfirmed) takeOverReports(tx, account, sent.reports, now);
  takePayouts(tx, sent.payouts, {now: () => now});
  return kept;
}
