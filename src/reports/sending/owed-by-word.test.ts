/*
 * Work on a bill accepted by word is changed or deleted through changeWork, and the tests check
 * what becomes of the bill's sum, its days and the customer's debt. openJob makes the usual books:
 * two records in March, one bill, and a payment if asked for. Other tests build their own books
 * where the days matter, and move the clock with deps.at before an edit, because a bill never
 * follows its work to a day that is still ahead. Sums are in kopecks.
 */
import {expect, it} from 'vitest';
import {formatRub} from '#/domain';
import {createCashOp} from '#/ledger/money/cash';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {asSaved, deleteOutput, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {createManualWriteoffs} from '#/ledger/stock/writeoff-booking';
import {recordNow} from '#/ledger/trash/versions';
import {startLines} from '#/reports/lines/draft-lines';
import {changedReports} from '#/reports/lines/report-changes';
import {isHeld, liveReport, sentPeriods} from '#/reports/records/records';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {changeWork, owedByWordWarning} from './owed-by-word';
import type {ReportFormat} from './sent-reports';
import {acceptVerbally, saveSentReport} from './sent-reports';

/** Five metres of pipe for 1 500 ₽ each, a boiler for 8 000 ₽ with a hose, accepted by word for 15 750 ₽. */
function openJob(paid = 0) {
  const books = openReportBooks();
  const {db, deps, site, priced, work, material, buy} = books;
  const hose = material({name: 'Подводка', unit: 'шт'});
  buy(hose, 10, 250_00);
  const metre = priced('Труба', 1_500_00, 'м');
  const pipe = work(metre, 5, '2026-03-22');
  const writeoffs = [{material_id: hose, qty: 1}];
  const boiler = work(priced('Бойлер', 8_000_00), 1, '2026-03-23', {writeoffs});
  const bill = {objectId: site, period: MARCH, lines: startLines(db, site, MARCH)};
  const id = acceptVerbally(db, bill, deps, '2026-04-02');
  // Paid only after acceptance, so the bill is first owed in full and then by 15 750 ₽ less this
  // payment.
  if (paid > 0) {
    const payment = {kind: 'in', category: 'customer_payment', object_id: site} as const;
    createCashOp(db, {...payment, op_date: '2026-04-05', amount: paid}, deps);
  }
  // Deleting inside changeWork puts the record and its bill into one transaction; deleteOutput
  // alone would leave the bill as it was.
  const remove = (work: string) => changeWork(db, work, tx => deleteOutput(tx, work, deps), deps);
  return {
    ...{...books, metre, pipe, boiler, id, remove},
    warning: (work: string) => owedByWordWarning(db, work),
    // Enters the pipe again with the same metre price, so just the quantity and the day can alter
    // the bill.
    correct: (qty: number, work_date = '2026-03-22') => {
      const {output} = getOutputForEdit(db, pipe)!;
      const items = [{object_work_id: metre, qty}];
      const input = {...output, work_date, items, writeoffs: []};
      changeWork(db, pipe, tx => void updateOutput(tx, pipe, input, deps), deps);
    },
    debt: () => getObjectFinance(db, site).debt,
  };
}

type Job = ReturnType<typeof openJob>;

// From 15 750 ₽, the boiler with its hose takes off 8 250 ₽ and one metre of pipe 1 500 ₽. In the
// last case 8 250 ₽ is still owed and exactly that much goes, which is the most that may be taken
// off by itself.
it.each<[string, number, (job: Job) => void, number]>([
  ['a record deleted', 0, job => job.remove(job.boiler), 7_500_00],
  ['one after the other', 0, job => (job.correct(4), job.remove(job.boiler)), 6_000_00],
  ['a quantity lowered', 0, job => job.correct(4), 14_250_00],
  ['partly paid', 7_500_00, job => job.remove(job.boiler), 0],
])('goes down with its records while it is owed: %s', (_, paid, change, debt) => {
  const job = openJob(paid);
  const {db, site, id, pipe, warning} = job;
  // Read before the change, to show that lowering the bill keeps its dates of sending and
  // acceptance.
  const {accepted_at, sent_at} = liveReport(db, id);
  expect(warning(pipe)).toContain('отчёт и долг уменьшатся сами');
  change(job);
  expect(job.debt()).toBe(debt);
  expect(changedReports(db, site)).toEqual([]);
  expect(liveReport(db, id)).toMatchObject({accepted_at, sent_at});
});

it('stays owed for work that was done on a day after its own', () => {
  const {db, deps, site, correct, debt} = openJob();
  deps.at('2026-04-05T10:00:00.000Z');
  // The pipe leaves 22 March, which is no edge of the bill, so its start stays and only its end
  // stretches to 1 April.
  correct(5, '2026-04-01');
  expect(debt()).toBe(15_750_00);
  expect(sentPeriods(db, site)).toMatchObject([{from: MARCH.from, to: '2026-04-01'}]);
  expect(changedReports(db, site)).toEqual([]);
});

// Five sockets for 600 ₽ make 3 000 ₽, paid in full, so here only the days can move and never the
// sum.
it.each<ReportFormat>(['link', 'verbal'])('goes with its work to the right day: %s', format => {
  const {db, deps, site, priced, work} = openReportBooks('2026-04-12T18:00:00.000Z');
  const socket = priced('Розетка', 600_00);
  const [call, later] = [work(socket, 4, '2026-04-12'), work(socket, 1, '2026-04-12')];
  const period = {from: '2026-04-12', to: '2026-04-12'};
  const bill = {objectId: site, period, lines: startLines(db, site, period), format};
  const id = saveSentReport(db, bill, deps);
  const payment = {kind: 'in', category: 'customer_payment', object_id: site} as const;
  createCashOp(db, {...payment, op_date: period.to, amount: 3_000_00}, deps);
  const sent = getObjectFinance(db, site);
  const redate = (record: string, work_date: string, at: string) => {
    deps.at(`2026-04-13T${at}:00.000Z`);
    // An edit may leave the record under a newer id, and the second and third moves of the same
    // record must start from the current one.
    const now = recordNow(db, 'output', record);
    const input = {...asSaved(getOutputForEdit(db, now)!), work_date};
    changeWork(db, now, tx => void updateOutput(tx, now, input, deps), deps);
  };
  // The other record still stands on 12 April, so the bill keeps that day and grows to 11–12
  // April.
  redate(call, '2026-04-11', '18:00');
  // A mistyped month takes it nowhere.
  redate(later, '2026-05-11', '18:01');
  // 11 April is already within the bill, so coming back from May changes none of its days.
  redate(later, '2026-04-11', '18:02');
  expect(sentPeriods(db, site)).toEqual([{id, from: '2026-04-11', to: '2026-04-12'}]);
  expect(getObjectFinance(db, site)).toEqual(sent);
  expect(changedReports(db, site)).toEqual([]);
  expect(isHeld(liveReport(db, id))).toBe(format === 'link');
});

const APRIL_2 = '2026-04-02';
const APRIL_3 = '2026-04-03';

// In the first case the bill stretches to 20 March–3 April while one room is still on 3 April,
// then shrinks to 20 March once that day is empty. In the second it reaches back to 3 March and
// returns to 2–3 April with the record.
it.each<[string, first: string, moves: [record: 0 | 1, day: string][], days: [string, string]]>([
  [
    'two rooms that were done earlier',
    APRIL_3,
    [
      [0, '2026-03-20'],
      [1, '2026-03-20'],
    ],
    ['2026-03-20', '2026-03-20'],
  ],
  [
    'a month that was mistyped',
    APRIL_2,
    [
      [1, '2026-03-03'],
      [1, APRIL_3],
    ],
    [APRIL_2, APRIL_3],
  ],
])('keeps no days between where its work was and is: %s', (_, first, moves, [from, to]) => {
  const {db, deps, site, priced, work} = openReportBooks();
  const socket = priced('Розетка', 600_00);
  const records = [work(socket, 4, first), work(socket, 2, APRIL_3)];
  const period = {from: first, to: APRIL_3};
  const lines = startLines(db, site, period);
  const id = saveSentReport(db, {objectId: site, period, lines, format: 'pdf'}, deps);
  for (const [at, [record, work_date]] of moves.entries()) {
    // The index completes the hour, 10:00 and then 11:00, so each move is made later than the one
    // before.
    deps.at(`2026-04-05T1${at}:00:00.000Z`);
    const now = recordNow(db, 'output', records[record]!);
    const input = {...asSaved(getOutputForEdit(db, now)!), work_date};
    changeWork(db, now, tx => void updateOutput(tx, now, input, deps), deps);
  }
  expect(sentPeriods(db, site)).toEqual([{id, from, to}]);
});

// Reaching 3 April would put 1 April inside the bill, where the glue was spent and isn't billed
// yet. isFree refuses such days, so the bill keeps March.
it('takes no days on which material has yet to be billed', () => {
  const {db, deps, site, material, buy, correct} = openJob();
  const glue = material({name: 'Клей', unit: 'кг'});
  buy(glue, 10, 500_00);
  const spent = {material_id: glue, qty: 2, object_id: site, for_date: '2026-04-01'};
  createManualWriteoffs(db, [spent], deps);
  deps.at('2026-04-05T10:00:00.000Z');
  correct(5, '2026-04-03');
  expect(sentPeriods(db, site)).toMatchObject([MARCH]);
});

// The first deletion lowers the bill to 8 250 ₽. The second would leave it at zero, which
// lowerBill refuses, so changeWork hands the object to dropGoneWork.
it('goes with the last of its records', () => {
  const {db, site, pipe, boiler, remove, debt} = openJob();
  remove(pipe);
  remove(boiler);
  expect(debt()).toBe(0);
  expect(sentPeriods(db, site)).toEqual([]);
});

it('keeps what is paid, or has grown, until the user sends a new version', () => {
  const paid = openJob(10_000_00);
  expect(paid.warning(paid.pipe)).toContain(`ещё ${formatRub(5_750_00)}`);
  // This takes off 8 250 ₽ while 5 750 ₽ is owed: part of it is already paid, so the bill stays
  // and is listed as changed.
  paid.remove(paid.boiler);
  expect(paid.debt()).toBe(5_750_00);
  expect(changedReports(paid.db, paid.site)).toHaveLength(1);

  const grown = openJob();
  // Six metres would make 17 250 ₽, and a bill never goes up by itself. From then on it differs
  // from the records, so there is no warning, and deleting the boiler doesn't lower it either.
  grown.correct(6);
  expect(grown.debt()).toBe(15_750_00);
  expect(grown.warning(grown.boiler)).toBeNull();
  grown.remove(grown.boiler);
  expect(grown.debt()).toBe(15_750_00);
});
