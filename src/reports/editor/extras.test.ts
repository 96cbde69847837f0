/*
 * Checks the charges offered for a report and the reckoning of what the customer has already paid.
 * The first tests share a fresh database with a pack of two proposals; those about payments open
 * books of their own, whose `db` and `deps` hide the outer ones. Each of these records work or
 * payments first and then asks the functions of `extras.ts`, which read everything from the
 * database.
 */
import {beforeEach, expect, it} from 'vitest';
import {storeContentBundle} from '#/content/pack-store';
import type {Database} from '#/db/database';
import {setSetting} from '#/db/settings';
import {extraLine} from '#/domain';
import {createCashOp} from '#/ledger/money/cash';
import {setObjectStatus} from '#/ledger/objects/objects';
import {startLines} from '#/reports/lines/draft-lines';
import {createReport} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {MARCH, openReportBooks} from '../../../tests/books/report-books';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {
  alreadyPaid,
  countedAlready,
  isJobOver,
  paidAsPrice,
  listExtraChoices,
  paidBeyondBills,
  rememberExtra,
  roundedUp,
} from './extras';

const deps = fixedDeps('2026-03-31T09:00:00.000Z');
let db: Database;

// One proposal is fixed and has no price, the other is a percent of the material. The tests of the
// list need one of each, since an own line hides them by different rules.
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
/**
 * Own lines show their unit and proposals don't, so the shape of a row tells where it came from.
 */
const offered = () =>
  listExtraChoices(db).map(({name, unit, price, percent, mine}) =>
    mine ? [name, unit, price ?? `${percent} %`] : [name, price, percent],
  );

const TRIP = ['Выезд', null, null];
const SUPPLY = ['Доставка', null, 10];

it('offers what was billed before in place of the proposal of that name, but a price for no percent', () => {
  expect(offered()).toEqual([TRIP, SUPPLY]);
  // Matches the proposal «Доставка» once trimmed and in lower case, but a fixed price doesn't hide
  // a percent, so both are offered.
  remember(' доставка ', 5_000_00);
  // The case of a unit counts, unlike that of a name: «Усл» and «усл» make two lines.
  remember('Подъём', 0, 'Усл');
  remember('Подъём', 700_00);
  // Same key as the line before, so it takes its place, with the new spelling and price.
  remember('ПОДЪЁМ', 800_00, ' усл ');
  expect(offered()).toEqual([
    ['ПОДЪЁМ', 'усл', 800_00],
    ['Подъём', 'Усл', 0],
    ['доставка', 'усл', 5_000_00],
    TRIP,
    SUPPLY,
  ]);
  // With a percent of its own the line now hides the proposal too, and replaces the remembered
  // «доставка» at 5 000 ₽.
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
  // Remembered first, so the twelve that follow push it out and the proposal stands alone again.
  remember('Доставка', 1);
  for (let price = 1; price <= 12; price += 1) remember(`Строка ${price}`, price);
  // Twelve own lines and two proposals; the limit applies only to the own ones.
  expect(offered()).toHaveLength(14);
  expect(offered().slice(11)).toEqual([['Строка 1', 'усл', 1], TRIP, SUPPLY]);
});

it('passes over what is damaged', () => {
  const unit = 'усл';
  // Each fails one check of `isExtra`: no object, no unit, or a price that isn't a whole number of
  // kopecks. The negative price below fails as well, and only the sound entry is left.
  const entries = [null, 5, {name: 'a', price: 1}, {name: 'b', unit, price: 12.5}];
  const sound = {name: 'c', unit, price: 3};
  const stored = JSON.stringify([...entries, {...sound, price: -1}, sound]);
  setSetting(db, 'report_extras_mine', stored, deps);
  expect(offered()).toEqual([['c', unit, 3], TRIP, SUPPLY]);
  // Text that can't be parsed counts as an empty list, so the proposals are still offered.
  setSetting(db, 'report_extras_mine', '{', deps);
  expect(offered()).toEqual([TRIP, SUPPLY]);
});

// The whole amount of the line is compared: 2 × 10 000 ₽ equals the 20 000 ₽ received and still
// counts, while 5 000 ₽ is more than 4 999 ₽ and can't be from that money. The word for a discount
// excuses a line anywhere in its name, even after a room.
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
  // Nothing has been received yet, so no line can repeat it.
  expect(countedAlready(db, object_id, line)).toEqual([]);
  const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-04-01'} as const;
  createCashOp(db, {...payment, amount, object_id}, deps);
  expect(countedAlready(db, object_id, line)).toHaveLength(may ? 1 : 0);
});

// The surplus may be up to half of the bill, the half included: 500 ₽ on 1 000 ₽ passes, 30 000 ₽
// on 20 000 ₽ doesn't. The 50 ₽ on 1 450 ₽ are within the half, but too little to be worth
// reminding of.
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
  // No bill was sent in these books, so the whole payment is beyond the bills.
  expect(roundedUp(paidBeyondBills(db, object_id), bill)).toBe(up);
});

// The sent bills are 10 000 ₽ and 20 000 ₽. Of 45 000 ₽, 15 000 ₽ are left beyond them and come
// off whichever bill is asked about, on top of its own part. 25 000 ₽ settle the first and leave
// 15 000 ₽ for the second, the only one open. With 4 000 ₽ both stay open, and nothing is taken
// off.
it.each([
  ['an advance', 45_000_00, [25_000_00, 35_000_00, 15_000_00]],
  ['a part of the last bill', 25_000_00, [0, 15_000_00, 0]],
  ['what leaves two bills open', 4_000_00, [0, 0, 0]],
])('%s comes off the bill that it can only be for', (_, amount, counted) => {
  const {db, deps, site: object_id, priced, work} = openReportBooks('2026-04-16T09:00:00.000Z');
  const bills = [10, 20, 5].map((qty, i) => {
    const day = `2026-04-0${i + 1}`;
    work(priced(`Работа ${i}`, 1_000_00), qty, day);
    const period = {from: day, to: day};
    const lines = startLines(db, object_id, period);
    const id = createReport(db, object_id, () => lines, deps, period);
    // The third report stays a draft, so it adds nothing to what the customer owes.
    if (i < 2) sendReport(db, id, {period, lines, format: 'pdf'}, deps);
    return id;
  });
  const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-04-04'} as const;
  createCashOp(db, {...payment, amount, object_id}, deps);
  expect(bills.map(id => alreadyPaid(db, {id, object_id}))).toEqual(counted);
});

// For an active object each day of work needs a payment of the same day, and there must be at
// least one such day; a finished object needs neither.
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
  // 2 300 ₽ beyond a bill of 1 200 ₽ is far above the half, so it passes as part of the price only
  // once the job is over.
  expect(roundedUp(3_500_00, 1_200_00, isOver)).toBe(isOver ? 2_300_00 : 0);
});

// The bill is 75 × 600 ₽ = 45 000 ₽. `paidAsPrice` goes back from the latest payment until the
// surplus is covered. With 58 000 ₽ and 2 000 ₽ the surplus is 15 000 ₽, the later payment covers
// 2 000 ₽ of it, and the rest reaches the advance: 0. With 30 000 ₽ and 16 000 ₽ the surplus of 1
// 000 ₽ lies within the later payment, so the advance is never reached.
it.each<[string, [day: string, sum: number, note?: string][], price: number, isDone?: boolean]>([
  ['nothing said', [['2026-03-02', 60_000_00]], 15_000_00],
  ['an advance', [['2026-03-02', 60_000_00, 'аванс']], 0],
  ['an advance on the day of the work', [['2026-03-10', 60_000_00, 'Аванс']], 0],
  ['a little more after it', [['2026-03-02', 58_000_00, 'аванс'], ['2026-03-11', 2_000_00]], 0], // prettier-ignore
  ['a rest that was rounded up', [['2026-03-02', 30_000_00, 'аванс'], ['2026-03-11', 16_000_00]], 1_000_00], // prettier-ignore
  ['an advance, and no more work', [['2026-03-02', 60_000_00, 'аванс']], 15_000_00, true],
])('takes no advance for the price of everything: %s', (_, payments, price, isDone = false) => {
  const {db, deps, site, priced, work} = openReportBooks();
  work(priced('Штукатурка стен', 600_00, 'м²'), 75);
  for (const [op_date, amount, note] of payments) {
    const payment = {kind: 'in', category: 'customer_payment', object_id: site} as const;
    createCashOp(db, {...payment, op_date, amount, ...(note && {note})}, deps);
  }
  if (isDone) setObjectStatus(db, site, 'done', deps);
  const paid = paidBeyondBills(db, site);
  // An advance on the day of the work doesn't make the job over, because `isJobOver` leaves such
  // payments out.
  const isOver = isJobOver(db, site, MARCH);
  expect(paidAsPrice(db, site, {paid, billed: 45_000_00, isOver})).toBe(price);
});
