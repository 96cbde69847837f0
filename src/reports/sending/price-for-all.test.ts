import {expect, it} from 'vitest';
import type {Period} from '#/domain';
import {extraLine} from '#/domain';
import {reportPayments} from '#/ledger/bills/billing';
import {createCashOp} from '#/ledger/money/cash';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {startLines} from '#/reports/lines/draft-lines';
import {neverBilled} from '#/reports/lines/never-billed';
import {createReport} from '#/reports/records/records';
import {openReportBooks} from '../../../tests/books/report-books';
import {paidBeyond} from './price-for-all';
import {acceptVerbally, saveSentReport} from './sent-reports';

const [APRIL, MAY, TODAY] = ['2026-04-09', '2026-05-20', '2026-05-21'];

type Books = ReturnType<typeof openVisits>;

/** Mixers at 1 200 ₽ in the list, each with a hose for 250 ₽ from the van. */
function openVisits() {
  const books = openReportBooks(`${TODAY}T15:00:00.000Z`);
  const {db, deps, site, priced, work, material, buy} = books;
  const tap = priced('Смеситель', 1_200_00);
  const hose = material({name: 'Подводка', unit: 'шт'});
  buy(hose, 10, 250_00);
  const payment = {kind: 'in', category: 'customer_payment', object_id: site} as const;
  const pay = (op_date: string, amount: number) =>
    createCashOp(db, {...payment, op_date, amount}, deps);
  return {
    ...books,
    pay,
    visit: (day: string, paid: number) => {
      work(tap, 1, day, {writeoffs: [{material_id: hose, qty: 1}]});
      if (paid > 0) pay(day, paid);
    },
    draft: (more = 0) => {
      const extras = more > 0 ? [extraLine('Выезд', 'усл', 1, more)] : [];
      createReport(db, site, days => [...startLines(db, site, days), ...extras], deps);
    },
    bill: (send: typeof acceptVerbally | typeof saveSentReport, period: Period) => {
      const lines = startLines(db, site, period);
      send(db, {objectId: site, period, lines, format: 'pdf'}, deps);
    },
    beyond: () => paidBeyond(db, site, neverBilled(db, site, TODAY), TODAY),
  };
}

it.each<[string, (books: Books) => void, label: string, bills: number[], due: number]>([
  ['for a visit', b => b.visit(APRIL, 3_500_00), 'Это цена за всё', [3_500_00], 0],
  [
    'for a visit whose draft was looked at',
    b => (b.visit(APRIL, 3_500_00), b.draft()),
    'Это цена за всё',
    [3_500_00],
    0,
  ],
  [
    'once its work was accepted by word of mouth',
    b => (b.visit(APRIL, 3_500_00), b.bill(acceptVerbally, {from: APRIL, to: APRIL})),
    'Это цена за всё',
    [3_500_00],
    0,
  ],
  [
    'for the second visit, too',
    b => {
      b.visit(APRIL, 1_450_00);
      b.bill(acceptVerbally, {from: APRIL, to: APRIL});
      b.visit(MAY, 2_800_00);
    },
    'Это цена за всё',
    [1_450_00, 2_800_00],
    0,
  ],
  [
    'for an earlier visit, and nothing yet for the last one',
    b => (b.visit(APRIL, 3_500_00), b.draft(), b.visit(MAY, 0)),
    'Провести отдельно',
    [3_500_00],
    1_450_00,
  ],
])('makes what was paid the price for everything in one press: %s', (_, happens, ...right) => {
  const [label, bills, due] = right;
  const books = openVisits();
  const {db, deps, site} = books;
  happens(books);
  const {settle} = books.beyond()!;
  expect(settle?.label).toBe(label);
  settle?.book(deps);
  const settled = [...reportPayments(db, site).values()].filter(({status}) => status === 'paid');
  expect(settled.map(({billed}) => billed)).toEqual(bills);
  const {debt, unbilled} = getObjectFinance(db, site);
  const never = neverBilled(db, site, TODAY);
  expect([debt, unbilled > 0, never.due - never.received]).toEqual([0, due > 0, due]);
  expect(books.beyond()).toBeNull();
  const drafts = [...reportPayments(db, site).values()].filter(({status}) => status === 'draft');
  expect(drafts).toHaveLength(due > 0 ? 1 : 0);
});

it.each<[string, (books: Books) => void]>([
  [
    'in a bill that the customer holds',
    b => (b.visit(APRIL, 3_500_00), b.bill(saveSentReport, {from: APRIL, to: APRIL})),
  ],
  ['in a draft that brings it to its price', b => (b.visit(APRIL, 3_500_00), b.draft(2_050_00))],
  ['without any work', b => (b.pay(APRIL, 3_500_00), b.draft())],
])('only names what was paid beyond what is recorded: %s', (_, happens) => {
  const books = openVisits();
  happens(books);
  expect(books.beyond()).toMatchObject({text: expect.stringContaining('добавьте их') as unknown});
  expect(books.beyond()?.settle).toBeUndefined();
});
