/*
 * Checks what a phone takes over from the server when its own database knows less: after a copy is
 * restored, after another crew has signed in, or on a new phone. Most scenarios take a copy, let
 * reports go on to the server, restore the copy and then run a pass or a refresh of the objects.
 * The phone must then show the reports as the server holds them, guard the records in them and
 * count each debt once.
 */
import {beforeEach, expect, test, vi} from 'vitest';
import {IN_REPORT} from '#/ledger/crews/guards';
import {listObjectReports} from '#/reports/list/object-reports';
import {statusOf} from '#/reports/records/status-texts';
import {resetMemberAccount} from '#/team/member/membership';
import {passContext} from '#/team/member/pass/pass-context';
import {refreshMemberObjects} from '#/team/member/pass/refresh-objects';
import {syncMember} from '#/team/member/pass/sync-member';
import {takeCopy} from '../../../../tests/backup/copies';
import {joinCrew, MEMBER, SECOND_MEMBER} from '../../../../tests/server/crew';
import {testPhone} from '../../../../tests/server/phone';
import {billingMember, march} from '../../../../tests/team/billing-member';
import {currentBrigadeReport} from './report-rows';

const REPORTS = '/razu/shared/reports';

// `void` keeps the spy from being returned: Vitest would take a function returned from
// `beforeEach` for a cleanup and call it.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

/** With ten metres of chasing, 540 ₽, that have reached the owner. */
async function withSentWork() {
  const crew = await billingMember();
  const {db, deps, member, standIn} = crew;
  const id = crew.work(10);
  await crew.pass();
  return {
    ...crew,
    id,
    confirmAccount: () => refreshMemberObjects(db, member.team, () => deps.now()),
    waiting: () => standIn.crews.waiting().map(({items}) => items[0]!.qty),
  };
}

test('a report made after the copy holds its records from the first, and can be withdrawn', async () => {
  const {db, id, queued, draft, edit, pass, confirmAccount, waiting} = await withSentWork();
  const restore = takeCopy(db);
  await queued();
  await pass();
  restore();
  // Only the objects are refreshed here, without a full pass: the record must be locked as soon as
  // that is done, or an edit could slip in before the report is known.
  await confirmAccount();
  expect(() => edit(id, 12)).toThrow(IN_REPORT);
  expect(draft().row()).toMatchObject({status: 'submitted', total: 540_00});

  draft().withdraw();
  await pass();
  // The same edit that was refused above goes through once the withdrawal is done, and the owner
  // then sees 12 instead of 10.
  edit(id, 12);
  await pass();
  expect(waiting()).toEqual([12]);
});

test('an accepted one is the owner’s debt again, also for work that the copy lacks', async () => {
  const {db, work, queued, draft, pass, finance} = await withSentWork();
  const restore = takeCopy(db);
  work(5);
  const report = await queued();
  await pass();
  await report.accept();
  await pass();
  // Taken before the restore, as the figures that the phone has to get back to.
  const [before, {sent_at, accepted_at}] = [finance(), report.head()];
  restore();
  await pass();
  // Ten metres from the copy and five that it lacks make 15 × 54 ₽ = 810 ₽. An unbilled sum of 0
  // shows that the ten are not counted a second time as open work.
  expect(finance()).toMatchObject({debt: 810_00, unbilled: 0, margin: before.margin});
  expect(draft().head()).toMatchObject({sent_at, accepted_at, total_billed: 810_00});
});

test.each([
  {copied: 'queued', period: march(1, 10)},
  {copied: 'queued', period: march(5, 10)},
  {copied: 'submitted', period: march(1, 10)},
  {copied: 'submitted', period: march(5, 10)},
])(
  'a report $copied in the copy gives way to the one sent in its place from $period.from',
  async ({copied, period}) => {
    const {db, queued, draft, pass, finance} = await withSentWork();
    const first = await queued();
    if (copied === 'submitted') await pass();
    const restore = takeCopy(db);
    // The copy still holds the first submission as it was, while the server goes on to accept the
    // second.
    first.withdraw();
    const second = await queued(period);
    const {id} = second.row();
    await pass();
    await second.accept();
    restore();
    await pass();
    expect(draft(period).row()).toMatchObject({id, status: 'accepted'});
    // If both submissions belong to one local report, it stays sent on the strength of the second.
    // If they belong to two, the first report has nothing standing and must be a draft again.
    expect(first.head().sent_at === null).toBe(second.id !== first.id);
    expect(finance().debt).toBe(540_00);
  },
);

test('one that arrives after the restore shows up, so that the edit behind it can go', async () => {
  const {db, standIn, id, queued, draft, edit, pass, waiting} = await withSentWork();
  const restore = takeCopy(db);
  await queued();
  const arrive = standIn.faults.deliverLate(/^POST .*\/reports$/);
  await expect(pass()).rejects.toThrow();
  // The restore wipes the phone's trace of the attempt, and the pass after it finds nothing on the
  // server. Only then does the submission arrive, so that the phone takes the record for free and
  // lets it be edited.
  restore();
  await pass();
  await arrive();
  edit(id, 12);
  await pass();
  // The owner still has the old 10: the edit cannot replace it while the report holds the record.
  // It gets through in the passes after the withdrawal has been asked for.
  expect([draft().withdraw(), waiting()]).toEqual(['withdrawing', [10]]);
  await pass();
  await pass();
  expect(waiting()).toEqual([12]);
});

test.each([
  ['', false],
  [' and works there', true],
])(
  'another crew that signs in on the phone%s leaves the first one’s report alone',
  async (_, works) => {
    const {db, deps, owner, space, work, queued, pass, finance} = await withSentWork();
    const other = await joinCrew(owner, {number: SECOND_MEMBER, name: 'Отделочники', share: 45});
    const {id} = await other.submit([(await other.post()).id]);
    // The other crew has an accepted report of its own, which would show up as a debt if reports
    // were not kept apart by account.
    await owner.team.acceptReport(space, id);
    const report = await queued();
    const signIn = () => refreshMemberObjects(db, other.team, () => deps.now());

    // The sign-in falls between queueing and sending, so the first crew's report is still waiting
    // on the phone when the account changes.
    await signIn();
    if (works) {
      work(1);
      resetMemberAccount(db);
      await signIn();
    }
    await pass();
    expect(report.row()).toMatchObject({status: 'submitted', total: 540_00});
    await report.sendBack('Не те объёмы');
    await pass();

    if (!works) await signIn();
    // The first crew's report was returned and the other's acceptance is not this crew's debt, so
    // nothing is owed.
    expect(finance().debt).toBe(0);
  },
);

test('a server without reports keeps nobody from his objects', async () => {
  const {db, standIn, work, confirmAccount} = await withSentWork();
  // Takes a copy and restores it at once, which leaves the records as they were but puts the phone
  // in the state after a restore.
  takeCopy(db)();
  standIn.faults.answer(REPORTS, 404, {detail: 'Not Found'});
  await confirmAccount();
  expect(() => work(5)).not.toThrow();
});

test('a new phone says why the owner has returned the last report, but not of one sent again since', async () => {
  const {standIn, site, queued, pass} = await withSentWork();
  const cardsOnNewPhone = async () => {
    const {db, deps, client} = await testPhone(standIn, {signedInAs: MEMBER});
    await syncMember(
      db,
      client.team,
      passContext(deps, () => true),
    );
    return listObjectReports(db, site).map(report => [
      statusOf(report),
      currentBrigadeReport(db, report.id)?.return_reason,
    ]);
  };
  const report = await queued();
  // Each round adds a submission to the same report. The new phone must still show one card, with
  // the reason of the latest return and not 'Метры' again in the second round.
  for (const reason of ['Метры', 'Цены']) {
    await pass();
    await report.sendBack(reason);
    await pass();
    expect(await cardsOnNewPhone()).toEqual([['возвращён', reason]]);
    report.queue();
  }
  await pass();
  // The last submission is out and has no answer yet, so the reasons of the earlier ones must not
  // show through.
  expect(await cardsOnNewPhone()).toEqual([['отправлен', null]]);
});
