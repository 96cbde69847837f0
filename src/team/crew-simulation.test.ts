import {isDeepStrictEqual} from 'node:util';
import {expect, onTestFailed, onTestFinished, test, vi} from 'vitest';
import type {Database} from '#/db/database';
import {isAccepted} from '#/ledger/crews/revisions';
import {recordOrigins} from '#/ledger/crews/origins';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import type {Holdings} from '../../tests/sync/expected-records';
import {liveInScope, liveOnServer} from '../../tests/sync/expected-records';
import {column} from '../../tests/sync/syncing-books';
import {seedsToRun} from '../../tests/sync/troubles';
import type {Content, Request} from '../../tests/team/crew-simulation/outcome';
import {
  contentOf,
  correctedAmong,
  counts,
  heldByOwnersBooks,
  isCorrected,
  membersAccount,
  membersBooks,
  ownersCable,
  paidByOwner,
  standingRecords,
  stuckRows,
  sum,
} from '../../tests/team/crew-simulation/outcome';
import type {Phone} from '../../tests/team/crew-simulation/simulation';
import {CrewSimulation} from '../../tests/team/crew-simulation/simulation';

test.each(seedsToRun('1-6'))(
  'whatever happens, the owner, his crews and the server tell one story: seed %i',
  async seed => {
    const simulation = new CrewSimulation(seed);
    const {events, phones} = simulation;
    // Warnings join the list of the run's events, so the story of a failed seed shows them in
    // their place.
    const warn = vi.spyOn(console, 'warn').mockImplementation((...words) => {
      events.push(`  warning: ${words.join(' ')}`);
    });
    onTestFinished(() => warn.mockRestore());
    onTestFailed(() => {
      // Reads that succeeded would swamp the story: a GET event that ends in 200 is dropped, one
      // that ends in 404 stays.
      const story = events.filter(event => !/^ {2}GET .*: 200$/.test(event));
      console.error(`SEEDS=${seed} went so:\n${story.join('\n')}`);
    });
    await simulation.run();

    expect(simulation.leaks).toEqual([]);
    expect(simulation.firm.refusals).toEqual([]);
    const {tablet} = simulation;
    // The first phone is the owner's and the rest belong to crew members. Where a run has a
    // tablet, it must pass the same checks as the owner's phone.
    const owners = tablet ? [phones[0]!, tablet] : [phones[0]!];
    for (const {name, app} of [...owners, ...phones.slice(1)]) {
      expect(stuckRows(app.db), `queues of ${name}`).toEqual([]);
    }
    for (const {app} of owners) {
      expectWholeSpace(simulation, app.db);
      expectBookedOnce(simulation, app.db);
    }
    for (const member of phones.slice(1)) {
      // The query returns its ids in order, so the crew's list is sorted too, as a copy, which
      // leaves the simulation's own array alone.
      expect(objectsShownTo(member), member.name).toEqual([...member.crew!.objects].sort());
      for (const object of member.crew!.objects) {
        const account = accountOf(simulation, member, object);
        expectSameRecords(account);
        await expectSameDebt(simulation, account);
        await expectSameMaterial(simulation, account);
      }
    }
    // Must follow the loop above, which judges the phones as the run left them.
    if (simulation.changesPhones) {
      for (const member of phones.slice(1)) await expectSameOnNewPhone(simulation, member);
    }
  },
);

const objectsShownTo = ({app}: Phone) =>
  column(app.db, 'SELECT owner_object_id FROM brigade_links ORDER BY 1');

/** The server holds all of the owner's books that it is to hold. */
function expectWholeSpace({standIn, firm, tablet}: CrewSimulation, db: Database): void {
  const isPhoto = () => 'a photo';
  const onServer = liveOnServer(standIn.spaceRecords(firm.space), isPhoto);
  const inBooks = liveInScope(db, isPhoto, onServer);
  // What both of the owner's devices have entered, each has entered at its own time.
  const compared = tablet ? withoutTimes : (all: Holdings) => all;
  expect(compared(onServer)).toEqual(compared(inBooks));
}

/**
 * Works on copies of the rows; every field but these two must still match.
 */
function withoutTimes(all: Holdings): Holdings {
  const times = {created_at: null, updated_at: null};
  return Object.fromEntries(Object.entries(all).map(([key, row]) => [key, {...row, ...times}]));
}

/**
 * Sorting the lines makes the order of records irrelevant, while a record booked twice still shows
 * as an extra line.
 */
const told = (records: readonly Content[]) =>
  records.map(({entity, day, qty, cable}) => `${entity} ${day}: ${qty}, cable ${cable}`).sort();

const cableIn = (records: readonly Content[]) => sum(records.map(({cable}) => cable));

function expectBookedOnce({standIn, firm}: CrewSimulation, db: Database): void {
  const requests = standIn.crews.requests().filter(counts);
  const unfinished = requests.filter(
    one => one.status === 'approved' || one.unaccept_phase === 'requested',
  );
  expect(unfinished, 'unfinished decisions').toEqual([]);
  const records = requests.map(request => request.record_id);
  // A record may have one counting request at most: ids a, b, a would be compared with a, b and
  // fail.
  expect(records, 'revisions that count').toEqual([...new Set(records)]);

  // What the app asks the owner to mend; he has mended all that his debt doesn't hold.
  const corrected = correctedAmong(db, requests.filter(isAccepted));
  // A corrected request is allowed only within an accepted report. Comparing the filtered list
  // with an empty one makes a failure print the offending requests.
  const unbilled = requests.filter(request => !request.in_accepted_report);
  expect(
    unbilled.filter(request => corrected.has(request.id)),
    'corrected alone',
  ).toEqual([]);
  for (const {id} of [firm.house, firm.garage]) {
    const accepted = requests.filter(request => request.object_id === id && isAccepted(request));
    const records = standingRecords(db, id);
    const origins = recordOrigins(
      db,
      records.map(record => record.id),
    );
    const sources = [...origins.values()].map(({request_id}) => request_id);
    // No two standing records of an object may come from the same request, or its work would be
    // booked twice.
    expect(sources, 'requests in the books').toEqual([...new Set(sources)]);
    // Other work he has corrected or deleted since. Some of it evens out, and the app asks nothing.
    const asSent = records.filter(record => !isCorrected(record));
    // A work request is expected below only if its record still stands uncorrected: of three
    // accepted, with one corrected, two are compared. Requests of other kinds are expected
    // regardless.
    const untouched = new Set(asSent.map(record => origins.get(record.id)?.request_id));
    const kept = accepted.filter(({id, kind}) => kind !== 'work' || untouched.has(id));
    expect(told(asSent), 'records').toEqual(told(kept.map(contentOf)));
    const metres = sum(records.map(({entity, qty}) => (entity === 'outputs' ? qty : 0)));
    // Revenue follows all standing outputs, corrected ones included: 12 of them at 9000 must give
    // 108000.
    expect(getObjectFinance(db, id).earned, 'revenue').toBe(metres * 90_00);
    // Labour follows the totals of the accepted requests instead, so the owner's later corrections
    // of a record must not change it.
    const labor = sum(accepted.filter(({kind}) => kind === 'work').map(({total}) => total!));
    expect(getObjectFinance(db, id).labor, 'labour').toBe(labor);
    const {inStock, byRecords} = ownersCable(db, firm, id);
    expect(inStock, 'stock').toBe(byRecords);
  }
}

/** One crew on one object. */
function accountOf({standIn, firm}: CrewSimulation, member: Phone, object: string) {
  const crew = member.crew!;
  // Asks for no more than two fields because it picks out both the requests here and the
  // settlement rows in expectSameDebt.
  const isHis = (row: {member_id: string; object_id: string | null}) =>
    row.member_id === crew.id && row.object_id === object;
  const {restores, wasChanged = false} = member;
  return {
    ...{crew, object, isHis, restores, wasRestored: wasChanged || restores.length > 0},
    books: membersBooks(member.app.db, firm, crew, object),
    requests: standIn.crews.requests().filter(isHis).filter(counts),
  };
}

type Account = ReturnType<typeof accountOf>;

/** The member's records are his requests that count; each way in which they may part is named. */
function expectSameRecords({books, requests, restores, wasRestored}: Account): void {
  // An acceptance that was taken back counts too, since unaccepted_at stays as its trace.
  const wasAccepted = (request: Request) => isAccepted(request) || request.unaccepted_at !== null;
  for (const request of requests) {
    const {id, record_id, status, kind, owner_rev} = request;
    // Three cases follow: no draft on the phone, a draft whose record is gone, and a draft with
    // its record. A request that counts is excused in the first two, or when the record is still a
    // draft, only for the reason given there.
    const record = books.records.find(one => one.record_id === record_id);
    const draft = books.drafts.find(one => one.record_id === record_id);
    if (!draft) {
      expect(wasRestored, `${id} was first entered after his copy`).toBe(true);
    } else if (!record) {
      const {created_at} = books.trash.find(line => line.record_id === draft.local_id)!;
      // A trash line from 10:00 is part of a copy made at 12:00 and came back with it, so the
      // deletion is excused; one from 13:00 is not, unless it was too late.
      const liesInCopysTrash = restores.some(({copiedAt}) => created_at <= copiedAt);
      const isTooLate = wasAccepted(request) || owner_rev > 0;
      expect(isTooLate || liesInCopysTrash, `${id} is deleted, and counts`).toBe(true);
    } else if (record.status === 'draft') {
      expect(wasAccepted(request), `${id} was edited too late`).toBe(true);
    } else {
      // Rewritten from its request, a write-off keeps its own day.
      const keepsDay = kind === 'writeoff' && (owner_rev > 0 || wasRestored);
      // The record's own day, spread last, replaces the request's, so the days then match by
      // construction. When keepsDay is false the spread adds nothing and the request's day is
      // checked.
      const said = {status, ...contentOf(request), ...(keepsDay && {day: record.day})};
      expect(record, id).toMatchObject(said);
    }
  }
  // What he deleted after his copy comes back as withdrawn.
  const uncounted = ['rejected', 'draft', ...(wasRestored ? ['cancelled'] : [])];
  // The loop above goes from requests to records; this goes the other way, to catch a record on
  // the phone that no counting request answers for.
  const unknown = books.records.filter(
    record => !uncounted.includes(record.status) && !requests.some(isOf(record)),
  );
  expect(unknown, 'records that the server lacks').toEqual([]);
}

const isOf = (record: {record_id: string | null}) => (request: Request) =>
  request.record_id === record.record_id;

/**
 * Payouts are compared for the member as a whole, the debt for this object alone. A member or an
 * object without a settlement row makes the test throw rather than pass.
 */
async function expectSameDebt({firm, phones: [owner], team}: CrewSimulation, account: Account) {
  const {crew, books, isHis} = account;
  const {members, rows} = await team.settlement(firm.space);
  const {payouts} = members.find(row => row.member_id === crew.id)!;
  expect(sum(paidByOwner(owner!.app.db, crew)), "the owner's payouts").toBe(payouts);

  expect(books.finance.debt, "the member's debt").toBe(rows.find(isHis)!.debt);
}

/**
 * The owner's reserve must cover the balance and what is written off but pending: 7 and 3 need 10.
 * For the member, each side adds the cable in its own records to what is left, so 5 left with 3
 * recorded agrees with a balance of 7 and 1 requested. With no row from the server, both of its
 * figures count as 0.
 */
async function expectSameMaterial({firm, phones: [owner], team}: CrewSimulation, account: Account) {
  const {crew, object, books, requests} = account;
  const [given] = (await team.given(firm.space, crew.id, object)).rows;
  const {balance = 0, written_pending = 0} = given ?? {};
  const reserve = heldByOwnersBooks(owner!.app.db, firm, crew, object);
  expect(reserve, "the owner's reserve").toBe(balance + written_pending);
  // They differ by no more than the records do.
  expect(books.cable + cableIn(books.records), "the member's cable").toBe(
    balance + cableIn(requests.map(contentOf)),
  );
}

/** On an empty phone the server's word is all that counts; elsewhere he may have edited what is accepted. */
async function expectSameOnNewPhone(simulation: CrewSimulation, member: Phone): Promise<void> {
  const crew = member.crew!;
  const tell = (object: string) => membersAccount(member.app.db, simulation.firm, crew, object);
  // Has to be read before the phone is changed, because tell looks into whichever database the
  // member has at the time of the call.
  const before = crew.objects.map(tell);
  await simulation.changePhone(member);
  await simulation.passOf(member);
  // With these marks cleared, accountOf reports wasRestored as false, and expectSameRecords no
  // longer excuses missing drafts or cancelled records.
  Object.assign(member, {restores: [], wasChanged: false});
  for (const [index, object] of crew.objects.entries()) {
    const account = accountOf(simulation, member, object);
    expectSameRecords(account);
    await expectSameDebt(simulation, account);
    await expectSameMaterial(simulation, account);
    const {records, reports, money} = before[index]!;
    const now = tell(object);
    expect(now.reports, 'reports on a new phone').toEqual(reports);
    // Money depends on the records, so it is compared only where they came back identical; the
    // reports must match in either case.
    if (isDeepStrictEqual(now.records, records))
      expect(now.money, 'money on a new phone').toEqual(money);
  }
}
