import {expect, test, vi} from 'vitest';
import {forgottenDays} from '#/reports/lines/never-billed';
import {listObjectReports} from '#/reports/list/object-reports';
import {deleteDraft} from '#/reports/records/records';
import {statusOf} from '#/reports/records/status-texts';
import {brigadeReportWriter} from '#/reports/sending/sent-reports';
import {hasOutgoingReports} from '#/team/member/membership';
import type {BillingMember} from '../../../../tests/team/billing-member';
import {billingMember, march} from '../../../../tests/team/billing-member';
import {OWNER_ACCEPTED_BY} from './report-answers';
import {refreshBrigadeReports} from './report-pass';

/**
 * The end anchor matters: it keeps this from matching longer paths under a report, such as the one
 * for its withdrawal.
 */
const SUBMIT = /POST .*\/reports$/;
const WITHDRAW = /\/withdraw$/;
const MINUTE = 60_000;
const DAY = 1440 * MINUTE;

/** With ten metres of chasing, 540 ₽, in a queued report. */
async function withReport() {
  const crew = await billingMember();
  crew.work(10);
  return {...crew, report: await crew.queued()};
}

/**
 * Moves the phone's clock on from where it stands, so that waits add up: 5 and then 6 minutes make
 * 11.
 */
function wait({deps}: BillingMember, ms: number): void {
  deps.at(new Date(Date.parse(deps.now()) + ms).toISOString());
}

async function onServer({owner, space}: BillingMember): Promise<string[]> {
  return (await owner.team.allMemberReports(space, null)).map(({status}) => status);
}

test('the owner’s figures become the member’s, and a debt only when he accepts', async () => {
  const {owner, member, db, deps, report, pass, finance} = await withReport();
  expect(hasOutgoingReports(db)).toBe(true);
  await pass();
  // The share changes after the submission, so that the total of 540 ₽ falls to 450 ₽ on the
  // server, and the phone learns of it by a refresh. The row's `lines` stay null, because they are
  // kept only for accepted or edited reports.
  await owner.setShare(member.id, 50);
  await pass();
  expect(report.row()).toMatchObject({status: 'submitted', total: 450_00, lines: null});
  expect(report.head()).toMatchObject({total_billed: 450_00, total_fact: 450_00});
  expect([finance().debt, hasOutgoingReports(db)]).toEqual([0, false]);
  const refresh = () => refreshBrigadeReports(db, member.team, brigadeReportWriter, deps);
  // The server gives the same view again, and a view that differs in none of the compared columns
  // is no change.
  expect(await refresh()).toBe(0);

  const {accepted_at} = await report.accept();
  await pass();
  expect(report.head()).toMatchObject({accepted_at, accepted_by: OWNER_ACCEPTED_BY});
  expect(finance()).toMatchObject({debt: 450_00, unbilled: 0});
  // An accepted report is no longer watched. With nothing left to watch, the refresh returns
  // before it asks the server at all.
  const asked = vi.spyOn(member.team, 'myReports');
  await refresh();
  expect(asked).not.toHaveBeenCalled();
});

test('a new report takes up the days that were entered after those before them were reported', async () => {
  const {db, site, work, queued} = await billingMember();
  const forgotten = () => forgottenDays(db, site);
  work(10);
  expect(forgotten()).toBeNull();
  await queued(march(5, 10));
  expect(forgotten()).toBeNull();
  work(5, {work_date: '2026-03-02'});
  // The forgotten period starts with the late entry of 2 March and stops on the 4th, the day
  // before the reported period begins.
  expect(forgotten()).toEqual(march(2, 4));
});

test('a report that came back is told from other drafts till it goes out again', async () => {
  const {db, site, report, pass} = await withReport();
  const listed = () => listObjectReports(db, site).map(statusOf);
  await pass();
  await report.sendBack('Метры');
  await pass();
  expect(listed()).toEqual(['возвращён']);
  report.queue();
  expect(listed()).toEqual(['отправлен']);
  // The second submission has not been attempted yet, so it is withdrawn on the spot, without a
  // pass.
  report.withdraw();
  expect(listed()).toEqual(['черновик']);
});

test('lines that the owner has edited show before he accepts, under his own total', async () => {
  const {member, db, deps, report, pass} = await withReport();
  await pass();
  const [view] = await member.team.myReports();
  // The edited line comes to 8 × 54 ₽ = 432 ₽, while the owner's total is 400 ₽. The first must
  // end up as fact and the second as billed.
  const lines = [{...view!.lines[0]!, owner_edited: true, lines: [{qty: 8, price: 54_00}]}];
  const myReports = () => Promise.resolve([{...view!, lines, total: 400_00}]);
  await refreshBrigadeReports(db, {...member.team, myReports}, brigadeReportWriter, deps);
  expect(report.head()).toMatchObject({
    total_fact: 432_00,
    total_billed: 400_00,
    accepted_at: null,
  });
});

// A lost answer means that the server has done what was asked and only the phone doesn't know.
// `withdraws` says when the member asks for the withdrawal, counted from that loss; an acceptance
// that comes before the withdrawal reaches the server wins.
test.each([
  {lost: 'submission', withdraws: 'never', accepted: false, ends: 'submitted'},
  {lost: 'submission', withdraws: 'never', accepted: true, ends: 'accepted'},
  {lost: 'submission', withdraws: 'after', accepted: false, ends: 'withdrawn'},
  {lost: 'submission', withdraws: 'after', accepted: true, ends: 'accepted'},
  {lost: 'withdrawal', withdraws: 'before', accepted: false, ends: 'withdrawn'},
])(
  'the answer to $lost is lost, he withdraws $withdraws, accepted $accepted: $ends on both sides',
  async ({lost, withdraws, accepted, ends}) => {
    const crew = await withReport();
    const {standIn, report, pass, finance} = crew;
    if (withdraws === 'before') {
      await pass();
      report.withdraw();
    }
    standIn.faults.loseAnswer(lost === 'submission' ? SUBMIT : WITHDRAW);
    // A network failure ends the pass without an error on the row, so that the next pass sends the
    // same submission or withdrawal again, under the same id.
    await expect(pass()).rejects.toMatchObject({kind: 'network'});
    if (withdraws === 'after') expect(report.withdraw()).toBe('withdrawing');
    if (accepted) await report.accept();
    await pass();

    // Exactly one report: the repeated submission has not made a second one.
    expect(await onServer(crew)).toEqual([ends]);
    expect(report.row()).toMatchObject({status: ends, error: null});
    expect(report.head().sent_at === null).toBe(ends === 'withdrawn');
    expect(finance().debt).toBe(accepted ? 540_00 : 0);
  },
);

test('withdrawals asked for while a submission is out are not lost', async () => {
  const crew = await billingMember();
  const {standIn, work, queued, draft, pass} = crew;
  work(1, {work_date: '2026-03-02'});
  work(10);
  const [first, second] = [await queued(march(1, 5)), draft(march(6, 10))];
  second.queue();
  const held = standIn.faults.hold(SUBMIT);
  const passing = pass();
  // By the time the request arrives, the first row is marked as attempted, so its withdrawal has
  // to go through the server. The second is still untouched and can be withdrawn at once; the
  // running pass reads its row again and skips it.
  await held.arrived;
  expect([first.withdraw(), second.withdraw()]).toEqual(['withdrawing', 'withdrawn']);
  held.release();
  await passing;
  // The late answer says 'submitted', which must not overwrite the wish to withdraw.
  expect(first.row().status).toBe('withdrawing');
  await pass();
  expect(await onServer(crew)).toEqual(['withdrawn']);
  expect([first.head().sent_at, second.head().sent_at]).toEqual([null, null]);
});

/** The submission hangs in the network until the phone has given it up. */
async function givenUp() {
  const crew = await withReport();
  const {standIn, report, pass} = crew;
  const arrive = standIn.faults.deliverLate(SUBMIT);
  await expect(pass()).rejects.toThrow();
  report.withdraw();
  // Five minutes are within the grace of ten, so a server that doesn't know the report proves
  // nothing yet. That pass leaves `updated_at` alone, and so the next one, at eleven minutes,
  // gives the submission up.
  wait(crew, 5 * MINUTE);
  await pass();
  expect(report.row()).toMatchObject({status: 'withdrawing', error: null});
  wait(crew, 6 * MINUTE);
  await pass();
  expect([report.row().status, report.head().sent_at]).toEqual(['withdrawn', null]);
  await arrive();
  return crew;
}

// Withdrawn reports are watched for seven days. On day 6 the late one is found, goes back to
// 'withdrawing' and is withdrawn on the server; on day 8 nobody looks for it, and it stays with
// the owner.
test.each([
  [6, 'withdrawn'],
  [8, 'submitted'],
])('a report that turns up %d days after its withdrawal ends %s', async (days, status) => {
  const crew = await givenUp();
  wait(crew, days * DAY);
  await crew.pass();
  await crew.pass();
  expect(await onServer(crew)).toEqual([status]);
});

test.each(['queued again', 'deleted'])(
  'one that the owner has accepted is his debt, though the draft was %s',
  async fate => {
    const {db, deps, report, pass, finance} = await givenUp();
    const {id} = report.row();
    await report.accept();
    if (fate === 'deleted') deleteDraft(db, report.id, deps);
    else report.queue();
    await pass();
    // The accepted submission is the one given up earlier, not a new one. A submission queued
    // meanwhile is withdrawn unsent, and a deleted draft is restored, since the debt needs its
    // report.
    expect(report.row()).toMatchObject({id, status: 'accepted'});
    expect([finance().debt, hasOutgoingReports(db)]).toEqual([540_00, false]);
  },
);

test('one that turns up late covers the work of its day, not what was recorded since', async () => {
  const {report, work, pass, finance} = await givenUp();
  work(1);
  await report.accept();
  await pass();
  // The ten metres accepted make 540 ₽ of debt; the metre recorded after the submission stays
  // unbilled at 54 ₽.
  expect(finance()).toMatchObject({debt: 540_00, unbilled: 54_00});
});
