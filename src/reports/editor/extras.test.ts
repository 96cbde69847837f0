import {beforeEach, expect, it} from 'vitest';
import {storeContentBundle} from '#/content/pack-store';
import type {Database} from '#/db/database';
import {setSetting} from '#/db/settings';
import {extraLine, formatRub} from '#/domain';
import {createCashOp, deleteCashOp, updateCashOp} from '#/ledger/money/cash';
import {setObjectStatus} from '#/ledger/objects/objects';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {createReport} from '#/reports/records/records';
import {saveSentReport} from '#/reports/sending/sent-reports';
import {
  countedAlready,
  isJobOver,
  listExtraChoices,
  paidBeyondBills,
  rememberExtra,
  roundedUp,
} from './extras';
import {chargedExpenseWarning, unbilledExpenses} from './unbilled-expenses';

const deps = fixedDeps('2026-03-31T09:00:00.000Z');
let db: Database;

beforeEach(() => {
  db = memoryDb();
  const trip = {key: 'trip', name: 'Выезд', unit: 'выезд', mode: 'fixed' as const};
  const supply = {key: 'supply', name: 'Доставка', unit: 'усл', percent: 10};
  const items = [trip, {...supply, mode: 'percent_materials' as const}];
  const payload = {key: 'standard', version: 1, items};
  const pack = {kind: 'report_extras' as const, key: 'standard', version: 1, payload};
  storeContentBundle(db, {packs: [pack]}, deps);
});

const remember = (name: string, price: number, unit = 'усл', percent?: number) =>
  rememberExtra(db, {name, unit, price, percent}, deps);
const offered = () =>
  listExtraChoices(db).map(({name, unit, price, percent, mine}) =>
    mine ? [name, unit, price ?? `${percent} %`] : [name, price, percent],
  );

const TRIP = ['Выезд', null, null];
const SUPPLY = ['Доставка', null, 10];

it('offers what was billed before in place of the proposal of that name, but a price for no percent', () => {
  expect(offered()).toEqual([TRIP, SUPPLY]);
  remember(' доставка ', 5_000_00);
  remember('Подъём', 0, 'Усл');
  remember('Подъём', 700_00);
  remember('ПОДЪЁМ', 800_00, ' усл ');
  expect(offered()).toEqual([
    ['ПОДЪЁМ', 'усл', 800_00],
    ['Подъём', 'Усл', 0],
    ['доставка', 'усл', 5_000_00],
    TRIP,
    SUPPLY,
  ]);
  remember('Доставка', 500_00, 'усл', 12);
  remember('Выезд', 700_00, 'выезд');
  expect(offered()).toEqual([
    ['Выезд', 'выезд', 700_00],
    ['Доставка', 'усл', '12 %'],
    ['ПОДЪЁМ', 'усл', 800_00],
    ['Подъём', 'Усл', 0],
  ]);
});

it('remembers the last twelve', () => {
  remember('Доставка', 1);
  for (let price = 1; price <= 12; price += 1) remember(`Строка ${price}`, price);
  expect(offered()).toHaveLength(14);
  expect(offered().slice(11)).toEqual([['Строка 1', 'усл', 1], TRIP, SUPPLY]);
});

it('passes over what is damaged', () => {
  const unit = 'усл';
  const entries = [null, 5, {name: 'a', price: 1}, {name: 'b', unit, price: 12.5}];
  const sound = {name: 'c', unit, price: 3};
  const stored = JSON.stringify([...entries, {...sound, price: -1}, sound]);
  setSetting(db, 'report_extras_mine', stored, deps);
  expect(offered()).toEqual([['c', unit, 3], TRIP, SUPPLY]);
  setSetting(db, 'report_extras_mine', '{', deps);
  expect(offered()).toEqual([TRIP, SUPPLY]);
});

it.each<[string, number, number, number, boolean]>([
  ['Аванс получен', 1, -20_000_00, 21_850_00, true],
  ['Предоплата', 2, -10_000_00, 20_000_00, true],
  ['Возврат за брак', 1, -5_000_00, 4_999_00, false],
  ['Скидка постоянному заказчику', 1, -500_00, 21_850_00, false],
  ['Туалет · Скидка до договорной цены', 1, -500_00, 21_850_00, false],
  ['Доставка', 1, 500_00, 21_850_00, false],
])('%s: %i × %i may be of the %i that are counted already: %s', (name, qty, price, amount, may) => {
  const {db, deps, site: object_id} = openReportBooks();
  const line = extraLine(name, 'усл', qty, price);
  expect(countedAlready(db, object_id, line)).toEqual([]);
  const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-04-01'} as const;
  createCashOp(db, {...payment, amount, object_id}, deps);
  expect(countedAlready(db, object_id, line)).toHaveLength(may ? 1 : 0);
});

it.each([
  [1_388_34, 1_500_00, 111_66],
  [388_34, 500_00, 111_66],
  [1_000_00, 1_500_00, 500_00],
  [1_450_00, 1_500_00, 0],
  [20_000_00, 50_000_00, 0],
  [1_500_00, 1_388_34, 0],
])('of a bill of %i and %i paid, %i may be a price that was rounded up', (bill, amount, up) => {
  const {db, deps, site: object_id} = openReportBooks();
  const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-04-01'} as const;
  createCashOp(db, {...payment, amount, object_id}, deps);
  expect(roundedUp(paidBeyondBills(db, object_id), bill)).toBe(up);
});

it.each<[string, {paid?: string[]; works?: string[]; isDone?: boolean}, boolean]>([
  ['a visit paid on its day', {}, true],
  [
    'two such visits',
    {works: ['2026-03-10', '2026-03-17'], paid: ['2026-03-10', '2026-03-17']},
    true,
  ],
  ['work that goes on after a payment', {works: ['2026-03-10', '2026-03-11']}, false],
  ['a payment before the work', {paid: ['2026-03-02']}, false],
  ['a payment without work', {works: []}, false],
  ['a finished object', {works: ['2026-03-10', '2026-03-11'], isDone: true}, true],
])('takes what is paid beyond the work for no advance: %s', (_, story, isOver) => {
  const {works = ['2026-03-10'], paid = ['2026-03-10'], isDone = false} = story;
  const {db, deps, site, priced, work} = openReportBooks();
  const tap = priced('Смеситель', 1_200_00);
  for (const day of works) work(tap, 1, day);
  const payment = {kind: 'in', category: 'customer_payment', amount: 3_500_00} as const;
  for (const op_date of paid) createCashOp(db, {...payment, op_date, object_id: site}, deps);
  if (isDone) setObjectStatus(db, site, 'done', deps);
  expect(isJobOver(db, site, MARCH)).toBe(isOver);
  expect(roundedUp(3_500_00, 1_200_00, isOver)).toBe(isOver ? 2_300_00 : 0);
});

it('offers nothing again that was charged as one sum, or that was entered anew since', () => {
  const {db, deps, site} = openReportBooks();
  const op = {kind: 'out', category: 'other', op_date: '2026-03-10', object_id: site} as const;
  const pay = (note: string, amount: number) => createCashOp(db, {...op, note, amount}, deps);
  pay('Руслану за день', 2_500_00);
  const delivery = pay('Доставка', 800_00);
  const lines = [
    extraLine('Доставка', 'усл', 1, 800_00),
    extraLine('Прочие расходы', 'усл', 1, 500_00),
  ];
  createReport(db, site, () => lines, deps, MARCH);
  deps.at('2026-04-06T09:10:00.000Z');
  for (const taxi of [300_00, 200_00]) pay('Такси', taxi);
  deps.at('2026-04-06T09:20:00.000Z');
  saveSentReport(db, {objectId: site, period: MARCH, lines, format: 'pdf'}, deps);
  deps.at('2026-04-07T09:10:00.000Z');
  deleteCashOp(db, delivery, deps);
  deps.at('2026-04-07T09:20:00.000Z');
  pay('Доставка', 800_00);
  expect(unbilledExpenses(db, site, {from: '2026-04-01', to: '2026-04-07'}, [])).toEqual([]);
});

it('names what a report charges for an expense that is about to change', () => {
  const {db, deps, site} = openReportBooks();
  const op = {kind: 'out', category: 'other', op_date: '2026-03-10', object_id: site} as const;
  const id = createCashOp(db, {...op, note: 'вывоз мусора', amount: 4_000_00}, deps);
  expect(chargedExpenseWarning(db, id)).toBeNull();
  const lines = [
    extraLine('Выезд', 'усл', 1, 900_00),
    extraLine('Вывоз мусора', 'усл', 1, 4_000_00),
  ];
  createReport(db, site, () => lines, deps, MARCH);
  const charged = `В отчёте за 01.03.2026 - 31.03.2026 заказчику выставлено «Вывоз мусора» на ${formatRub(4_000_00)}. Если в этой сумме и этот расход, после правки исправьте её`;
  expect(chargedExpenseWarning(db, id)).toBe(`${charged}.`);
  saveSentReport(db, {objectId: site, period: MARCH, lines, format: 'pdf'}, deps);
  expect(chargedExpenseWarning(db, id)).toBe(`${charged} и отправьте новую версию.`);
});

it('offers an expense that was another object’s when the last report was begun', () => {
  const {db, deps, site, object} = openReportBooks();
  const op = {kind: 'out', category: 'other', op_date: '2026-03-10', amount: 420_00} as const;
  const taxi = createCashOp(db, {...op, note: 'Такси', object_id: object('Дача')}, deps);
  const lines = [extraLine('Выезд', 'усл', 1, 900_00)];
  deps.at('2026-04-06T09:10:00.000Z');
  saveSentReport(db, {objectId: site, period: MARCH, lines, format: 'pdf'}, deps);
  deps.at('2026-04-07T09:10:00.000Z');
  updateCashOp(db, taxi, {...op, note: 'Такси', object_id: site}, deps);
  const april = {from: '2026-04-01', to: '2026-04-05'};
  expect(unbilledExpenses(db, site, april, [])).toMatchObject([{amount: 420_00}]);
});

it('offers no expense again that was entered and charged while its report was a draft', () => {
  const {db, deps, site} = openReportBooks();
  const lines = [extraLine('Доставка', 'усл', 1, 800_00)];
  createReport(db, site, () => lines, deps, MARCH);
  deps.at('2026-04-06T09:10:00.000Z');
  const op = {kind: 'out', category: 'other', op_date: '2026-03-10', object_id: site} as const;
  createCashOp(db, {...op, note: 'доставка', amount: 800_00}, deps);
  saveSentReport(db, {objectId: site, period: MARCH, lines, format: 'pdf'}, deps);
  const april = {from: '2026-04-01', to: '2026-04-05'};
  expect(unbilledExpenses(db, site, april, [])).toEqual([]);
  createCashOp(db, {...op, note: 'доставка', amount: 1_900_00}, deps);
  expect(unbilledExpenses(db, site, april, [])).toMatchObject([{amount: 1_900_00}]);
});

it('names what was spent on the object in the days of a report that charges none of it', () => {
  const {db, deps, site, object} = openReportBooks();
  const pay = (note: string, amount: number, object_id = site) => {
    const op = {kind: 'out', category: 'other', op_date: '2026-03-10', object_id} as const;
    return createCashOp(db, {...op, note, amount}, deps);
  };
  pay('Доставка по городу', 1200_00);
  pay('контейнер под мусор', 2500_00);
  pay('контейнер под мусор', 1500_00);
  pay('доставка дверей', 900_00);
  pay('', 300_00);
  pay('Руслану за день', 2500_00);
  const parking = pay('Парковка', 50_00);
  pay('Вернул за лишнее', 500_00);
  pay('Доставка', 700_00, object('Дача'));
  const unbilled = (charged: string, period = MARCH) =>
    unbilledExpenses(db, site, period, [extraLine(charged, 'усл', 1, 900_00)]).map(
      ({name, amount}) => `${name} ${amount / 100}`,
    );
  const [city, waste, doors, rest] = [
    ...['Доставка по городу 1200', 'Контейнер под мусор 4000'],
    ...['Доставка дверей 900', 'Прочие расходы 2850'],
  ];
  expect(unbilled('Выезд')).toEqual([city, waste, doors, rest]);
  expect(unbilled('Доставка')).toEqual([waste, rest]);
  expect(unbilled('Доставка дверей')).toEqual([city, waste, rest]);
  expect(unbilled('Вывоз мусора')).toEqual([city, doors, rest]);
  // One of both containers was charged when only that had come.
  expect(unbilled('Контейнер под мусор')).toEqual([city, 'Контейнер под мусор 3100', doors, rest]);
  const april = {from: '2026-04-01', to: '2026-04-05'};
  expect(unbilled('Выезд', april)).toEqual([]);
  const lines = [extraLine('Выезд', 'усл', 1, 900_00)];
  saveSentReport(db, {objectId: site, period: MARCH, lines, format: 'pdf'}, deps);
  deps.at('2026-04-06T09:00:00.000Z');
  pay('Доставка манипулятор', 6000_00);
  expect(unbilled('Выезд', april)).toEqual(['Доставка манипулятор 6000']);
  deps.at('2026-04-06T09:10:00.000Z');
  // Neither is lost once an earlier report goes out anew.
  saveSentReport(db, {objectId: site, period: MARCH, lines, format: 'pdf'}, deps);
  expect(unbilled('Выезд', april)).toEqual(['Доставка манипулятор 6000']);
  // What that report has passed over is no new expense once it is put right.
  deps.at('2026-04-06T09:30:00.000Z');
  const op = {kind: 'out', category: 'other', op_date: '2026-03-10', object_id: site} as const;
  const corrected = updateCashOp(db, parking, {...op, note: 'Стоянка', amount: 350_00}, deps);
  expect(unbilled('Выезд', april)).toEqual(['Доставка манипулятор 6000', 'Прочие расходы 300']);
  deps.at('2026-04-06T10:00:00.000Z');
  updateCashOp(db, corrected, {...op, note: 'Стоянка', amount: 50_00}, deps);
  expect(unbilled('Выезд', april)).toEqual(['Доставка манипулятор 6000']);
});
