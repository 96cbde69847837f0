/*
 * An object gets a visit on the first day and another job weeks later, and the tests check whether
 * what the customer paid in between is recognised as the price of the visit. calledAgain builds
 * those books; paidWithoutBill judges them, and billPaidJob gives the visit a bill of its own
 * while the open draft goes on with the later job. The outcome is read from the payments by bill,
 * the cash records and the object's debt. The last test is about two sent bills, one of which
 * still charges work that has moved to the other.
 */
import {expect, it} from 'vitest';
import type {Period} from '#/domain';
import {createCashOp, listCashOps} from '#/ledger/money/cash';
import {reportPayments} from '#/ledger/bills/billing';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {asSaved, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {leaveOut} from '#/reports/editor/line-changes';
import {startLines} from '#/reports/lines/draft-lines';
import {billedLines} from '#/reports/lines/edited-lines';
import {
  createReport,
  getReportHead,
  liveReport,
  periodOf,
  reportsOfDays,
} from '#/reports/records/records';
import {openReportDesk} from '#/reports/session/task-runner';
import {openReportBooks} from '../../../tests/books/report-books';
import {quietScreen} from '../../../tests/books/report-screen';
import {changeWork} from './owed-by-word';
import {billPaidJob, chargedAlready, paidJobNote, paidWithoutBill} from './paid-without-bill';
import {acceptVerbally, saveSentReport, sendReport} from './sent-reports';

/**
 * The days are 34 apart, well over the 14 after which new work counts as another job.
 */
const [FIRST, TODAY] = ['2026-02-04', '2026-03-10'];

type Payments = readonly (readonly [day: string, amount: number, note?: string])[];

/** A visit on the first day, and another job later. */
function calledAgain({price = 2_700_00, cable = 0, payments = [] as Payments, next = TODAY}) {
  const books = openReportBooks(`${FIRST}T09:00:00.000Z`);
  const {db, deps, site, priced, work, material, buy} = books;
  const used = material();
  // Cable costs 50 ₽ a unit and is bought on the day of the visit, so 100 of it adds 5 000 ₽ to
  // that job and 10 adds 500 ₽.
  if (cable > 0) buy(used, cable, 50_00, site, {doc_date: FIRST});
  const writeoffs = cable > 0 ? [{material_id: used, qty: cable}] : [];
  work(priced('Выезд', price), 1, FIRST, {writeoffs});
  const payment = {kind: 'in', category: 'customer_payment', object_id: site} as const;
  for (const [op_date, amount, note] of payments) {
    createCashOp(db, {...payment, op_date, amount, note}, deps);
  }
  // The visit and its payments are entered while the clock is still on the first day; only the
  // next job is entered today.
  deps.at(`${TODAY}T15:00:00.000Z`);
  work(priced('Щит', 6_000_00), 1, next);
  return books;
}

// Rows without sums expect no such job. With 100 of cable the visit comes to 7 700 ₽: 7 000 ₽ is
// taken as its price, 700 ₽ short, while 2 700 ₽ leaves too much open. Paid with 6 700 ₽ more
// today, both jobs are covered (13 700 ₽), and nothing needs a bill apart.
it.each<[string, Parameters<typeof calledAgain>[0], paid?: number, beyond?: number]>([
  ['just that', {payments: [[FIRST, 2_700_00]]}, 2_700_00, 0],
  ['a round sum', {payments: [[FIRST, 3_000_00]]}, 3_000_00, 300_00],
  ['a price of its own, or an advance', {payments: [[FIRST, 10_000_00]]}, 10_000_00, 7_300_00],
  ['an advance', {payments: [['2026-02-05', 10_000_00]]}],
  ['what he calls a deposit', {payments: [[FIRST, 3_000_00, 'Задаток']]}],
  ['a part', {payments: [[FIRST, 1_000_00]]}],
  ['the work without most of its material', {cable: 100, payments: [[FIRST, 2_700_00]]}],
  ['less, or ahead for material', {cable: 100, payments: [[FIRST, 7_000_00]]}, 7_000_00, -700_00],
  [
    'the rest with the next job',
    {
      cable: 100,
      payments: [
        [FIRST, 7_000_00],
        [TODAY, 6_700_00],
      ],
    },
  ],
  ['each day', {payments: [[FIRST, 2_700_00]], next: '2026-02-05'}],
  ['nothing for a free visit', {price: 0}],
])('knows an earlier job that was paid for on the doorstep: %s', (_, story, paid, beyond) => {
  const {db, site} = calledAgain(story);
  const job = paidWithoutBill(db, site, {from: FIRST, to: TODAY});
  expect([job?.paid, job?.beyond]).toEqual([paid, beyond]);
  // Only the user knows what was paid ahead.
  expect(job ? /Если это цена за всё/.test(paidJobNote(job)) : false).toBe((beyond ?? 0) > 0);
});

const [VISIT, CABLE] = [
  [FIRST, 2_700_00],
  ['2026-02-09', 500_00],
] as const;

// The visit and its 10 of cable are listed at 3 200 ₽, and its bill is made for what was paid
// instead. Where 2 700 ₽, 500 ₽ and 1 000 ₽ came one after another, the sums paid by each day are
// 2 700, 3 200 and 4 200 ₽. The one closest to the list wins, so the last 1 000 ₽ is left for the
// next job.
it.each<[string, Payments, billed: number, owed: number, ahead: number, cable?: number]>([
  ['for the work alone', [VISIT], 2_700_00, 0, 0],
  ['and later for its material', [VISIT, CABLE], 3_200_00, 0, 0],
  ['in round figures', [[FIRST, 3_500_00]], 3_500_00, 0, 0],
  ['far above the list', [[FIRST, 9_000_00]], 9_000_00, 0, 0],
  ['and ahead for the next one', [VISIT, CABLE, ['2026-03-05', 1_000_00]], 3_200_00, 0, 1_000_00],
  [
    'and ahead for the next one on its day',
    [VISIT, [FIRST, 3_000_00, 'аванс за щит']],
    2_700_00,
    0,
    3_000_00,
  ],
])('bills a job apart that was paid on the doorstep: %s', (...story) => {
  const [, payments, billed, owed, ahead, cable = 10] = story;
  const {db, deps, site} = calledAgain({cable, payments});
  const id = createReport(db, site, period => startLines(db, site, period), deps);
  const desk = openReportDesk(db, {objectId: site, id}, deps, quietScreen());
  // He has switched it off before he reads of the other way.
  const {lines} = desk.session();
  desk.tell({type: 'linesEdited', lines: leaveOut(lines, lines[0]!)});
  desk.saveNow();
  // Given the draft's id, it also moves the draft's start to the day after the visit.
  billPaidJob(db, site, periodOf(getReportHead(db, id)!), deps, id);
  // The draft was changed in the books behind the open desk, which has to read it again before its
  // lines are checked and sent.
  desk.reload();
  const {lines: left, dropped} = desk.session();
  expect([left.map(({name}) => name), dropped]).toEqual([['Щит'], []]);

  const period = periodOf(getReportHead(db, id)!);
  // Asked again for the days that are left, it finds nothing, so the same job can't be billed
  // apart twice.
  expect(paidWithoutBill(db, site, period)).toBeNull();
  sendReport(db, id, {period, lines: billedLines(desk.session()), format: 'pdf'}, deps);
  // The draft comes first because it was made first, though its days are later.
  expect([...reportPayments(db, site).values()]).toMatchObject([
    {billed: 6_000_00, paid: ahead},
    {billed, paid: billed - owed},
  ]);
  expect(getObjectFinance(db, site).debt).toBe(6_000_00 - ahead + owed);
});

it('leaves an earlier bill what was paid for it', () => {
  const second = '2026-02-20';
  const {db, deps, site, priced, work} = calledAgain({payments: [VISIT, [second, 900_00]]});
  const period = {from: FIRST, to: FIRST};
  acceptVerbally(db, {objectId: site, period, lines: startLines(db, site, period)}, deps);
  // 20 February is 18 days before the next job, so this work counts as an earlier job too, now
  // that the visit has its bill.
  work(priced('Замок', 900_00), 1, second);
  const id = createReport(db, site, days => startLines(db, site, days), deps);
  billPaidJob(db, site, periodOf(getReportHead(db, id)!), deps, id);
  const [bill] = reportsOfDays(db, site, {from: '2026-02-05', to: second});
  const paidFor = listCashOps(db, {objectId: site}).map(({report_id}) => report_id);
  // Tying stops once the 900 ₽ of the second job is used up, so the payment for the visit isn't
  // drawn to the new bill.
  expect(paidFor).toEqual([bill!.id, null]);
});

it('counts for that job all parts of its price, whatever was spent between them', () => {
  const {db, deps, site} = calledAgain({});
  const id = createReport(db, site, days => startLines(db, site, days), deps);
  const payment = {kind: 'in', category: 'customer_payment', object_id: site} as const;
  // The draft had gone out as the bill of that job, and was taken back.
  createCashOp(db, {...payment, amount: 2_000_00, op_date: FIRST, report_id: id}, deps);
  const expense = {kind: 'out', category: 'other', object_id: site, op_date: '2026-02-05'} as const;
  // A hundred expenses stand between the two parts of the price, so the older part is found only
  // if they don't crowd it out.
  for (let amount = 1; amount <= 100; amount++) createCashOp(db, {...expense, amount}, deps);
  createCashOp(db, {...payment, amount: 700_00, op_date: '2026-02-06'}, deps);
  billPaidJob(db, site, periodOf(getReportHead(db, id)!), deps, id);
  // Read anew, since the draft now starts after the visit; with the old days it would charge the
  // visit again.
  const period = periodOf(getReportHead(db, id)!);
  sendReport(db, id, {period, lines: startLines(db, site, period), format: 'pdf'}, deps);
  // The 2 000 ₽ was tied to the draft and still goes to the visit's bill, because payments of the
  // draft itself may be taken over. With 700 ₽ more, that bill is paid in full.
  expect([...reportPayments(db, site).values()]).toMatchObject([
    {billed: 6_000_00, paid: 0},
    {billed: 2_700_00, paid: 2_700_00},
  ]);
});

it('names another bill that still charges the work of this one, until its new version is out', () => {
  const {db, deps, site, priced, work} = openReportBooks('2026-04-16T18:00:00.000Z');
  const socket = priced('Розетка', 450_00);
  const [first, second] = [
    {from: '2026-04-01', to: '2026-04-14'},
    {from: '2026-04-15', to: '2026-04-16'},
  ];
  const moved = work(socket, 10, '2026-04-01');
  work(socket, 5, '2026-04-02');
  work(socket, 4, '2026-04-16');
  // Sent as a link, a bill isn't lowered by changeWork, so the first one goes on charging what has
  // left it.
  const bill = (period: Period) => {
    const lines = startLines(db, site, period);
    return saveSentReport(db, {objectId: site, period, lines, format: 'link'}, deps);
  };
  const bills = [first, second].map(bill);
  const input = {...asSaved(getOutputForEdit(db, moved)!), work_date: '2026-04-15'};
  deps.at('2026-04-16T19:00:00.000Z');
  // The first bill can't follow the work to 15 April, because the second one has that day.
  changeWork(db, moved, tx => void updateOutput(tx, moved, input, deps), deps);
  const asked = () =>
    bills.map(id => {
      const report = liveReport(db, id);
      return chargedAlready(db, report, periodOf(report));
    });
  // The first bill charges 15 sockets, 6 750 ₽, and has 5 left, 2 250 ₽. The note stands at the
  // second bill, which would charge the other ten once more; the first is itself the one to be
  // sent anew. In the pattern \s also matches a no-break space.
  expect(asked()).toEqual([
    [],
    [expect.stringMatching(/за 01.*в нём 6\s750\s₽.*2\s250\s₽.*лишнее/)],
  ]);
  bill(first);
  expect(asked()).toEqual([[], []]);
});
