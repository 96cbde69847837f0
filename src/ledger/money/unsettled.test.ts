/*
 * Checks three questions put to the cash ledger: which closed objects still have money to settle,
 * whether a customer's payment belongs to another object, and whether an expense is really a
 * customer's payment. Every case opens its own books, books work, reports and payments through the
 * helpers, and then asks the function with an operation that is not itself saved. Amounts are in
 * kopecks, with the last two digits set apart, so 48_640_00 is 48,640 roubles. Debts come from
 * work less payments, so the order of bookings before each question matters.
 */
import {expect, test} from 'vitest';
import {createCashOp} from '#/ledger/money/cash';
import {setObjectStatus} from '#/ledger/objects/objects';
import {openBilledBooks} from '../../../tests/books/billed-books';
import type {CashInput} from './cash';
import {owedOnOther, perhapsPaid, unsettledObjects} from './unsettled';

test('closed objects are unsettled while their customer owes for work, billed or not, or has paid too much', () => {
  const {db, deps, object, work, report} = openBilledBooks('2026-04-05T09:00:00.000Z');
  // Every object has work for 1,000 roubles. Paying 950 leaves 50, too little to remind of, while
  // 400 leaves 600 and 1,500 is 500 too much, and both count. The unpaid one still in work is left
  // out by its status alone.
  const stories = [
    {name: 'в работе', paid: 0, isOpen: true},
    {name: 'не оплачен', paid: 0},
    {name: 'без отчёта', paid: 400_00, isUnbilled: true},
    {name: 'оплачен без отчёта', paid: 1_000_00, isUnbilled: true},
    {name: 'оплачен с округлением', paid: 950_00},
    {name: 'переплачен', paid: 1_500_00},
  ];
  const names = new Map<string, string>();
  for (const {name, paid, isUnbilled, isOpen} of stories) {
    const site = object(name);
    names.set(site, name);
    work(site, '2026-03-10', 1_000_00);
    if (!isUnbilled) {
      report(site, ['2026-03-01', '2026-03-31'], {
        sent_at: '2026-04-01T09:00:00.000Z',
        total_billed: 1_000_00,
      });
    }
    const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-04-02'} as const;
    // A story with nothing paid gets no operation at all, rather than one of zero.
    if (paid > 0) createCashOp(db, {...payment, amount: paid, object_id: site}, deps);
    if (!isOpen) setObjectStatus(db, site, 'done', deps);
  }
  // The order of the ids is not promised, so this compares without it. It would let extra objects
  // pass, which is why the length is checked as well.
  expect(unsettledObjects(db).map(id => names.get(id))).toEqual(
    expect.arrayContaining(['не оплачен', 'без отчёта', 'переплачен']),
  );
  expect(unsettledObjects(db)).toHaveLength(3);
});

// The third column says where the payment is entered, the last one whose debt should be found.
// 48,639.50 still finds the debt of 48,640, because half a rouble is within the tolerance. 3,170
// is owed by two objects, and an ambiguous match counts as none.
test.each<[string, paid: number, on: 'new' | 'owing' | 'billed', other: string | null]>([
  ['on an object that owes nothing', 48_640_00, 'new', 'Дача'],
  ['without its kopecks', 48_639_50, 'new', 'Дача'],
  ['on one that owes another sum', 48_640_00, 'billed', 'Дача'],
  ['on the object that owes it', 48_640_00, 'owing', null],
  ['for one of its own bills', 7_310_00, 'billed', null],
  ['a sum that nobody owes', 48_700_00, 'new', null],
  ['a round one', 30_000_00, 'new', 'Склад'],
  ['a sum that two others owe', 3_170_00, 'new', null],
])('a payment is just what another object owes: %s', (_, amount, on, other) => {
  const {db, object, work, report} = openBilledBooks('2026-04-05T09:00:00.000Z');
  // Gives an object one day of work and one sent report for each total, from 10 March on. The
  // index becomes the last digit of the day, so at most ten totals fit.
  const owing = (name: string, ...totals: number[]) => {
    const site = object(name);
    for (const [at, total] of totals.entries()) {
      const day = `2026-03-1${at}`;
      work(site, day, total);
      report(site, [day, day], {sent_at: `${day}T16:00:00.000Z`, total_billed: total});
    }
    return site;
  };
  // «Офис» owes 11,470 in two bills, so a payment there can equal one bill without equalling the
  // whole debt.
  const sites = {
    new: object('Баня'),
    owing: owing('Дача', 48_640_00),
    billed: owing('Офис', 7_310_00, 4_160_00),
  };
  owing('Склад', 30_000_00);
  for (const name of ['Гараж', 'Котельная']) owing(name, 3_170_00);
  const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-04-05'} as const;
  const found = owedOnOther(db, {...payment, amount, object_id: sites[on]});
  expect(found?.name ?? null).toBe(other);
});

// 45,000 against 45,120 leaves 120, which may be rounded off. A smaller part needs the customer's
// name in the comment, and even the name doesn't help when 60,000 exceeds the debt. A row without
// a third value expects nothing to be found.
test.each<[string, payment: Partial<CashInput>, owed?: number]>([
  ['all but what he rounds off', {amount: 45_000_00}, 45_120_00],
  ['a part, in his name', {amount: 20_000_00, note: 'от Олега'}, 45_120_00],
  ['a part', {amount: 20_000_00}],
  ['more than he owes, in his name', {amount: 60_000_00, note: 'от Олега'}],
  ['an advance of about as much', {amount: 45_000_00, note: 'аванс'}],
  ['of its own customer', {amount: 45_000_00, note: 'Игорь'}],
])('a payment may be of the customer of another object: %s', (_, change, owed) => {
  const {db, object, work} = openBilledBooks('2026-04-05T09:00:00.000Z');
  work(object('Дом А', {customer_name: 'Олег'}), '2026-03-10', 45_120_00);
  const object_id = object('Дом Б', {customer_name: 'Игорь'});
  // With 40,000 owed here, a payment of 45,000 is 5,000 ahead, and only a payment that is ahead
  // may be matched to a rounded debt elsewhere.
  work(object_id, '2026-03-10', 40_000_00);
  const op = {kind: 'in', category: 'customer_payment', op_date: '2026-04-05'} as const;
  const found = owedOnOther(db, {...op, amount: 0, object_id, ...change});
  expect(found).toEqual(owed ? {name: 'Дом А', owed} : null);
  // Now this object owes 100,000 and can take the whole payment, so the rounded match must vanish.
  // A match by name doesn't depend on that and stays as it was.
  work(object_id, '2026-03-11', 60_000_00);
  const isNamed = change.note === 'от Олега';
  expect(owedOnOther(db, {...op, amount: 0, object_id, ...change})).toEqual(isNamed ? found : null);
});

// 24,000 is near 25,000, but a debt of whole thousands is never taken as rounded off.
test.each([
  ['entered again', 19_000_00, 19_000_00],
  ['that comes ahead, beside a round debt', 24_000_00, 25_000_00],
])('a payment %s is of no other customer', (_, amount, owed) => {
  const {db, deps, object, work} = openBilledBooks('2026-04-05T09:00:00.000Z');
  work(object('Полевая 2'), '2026-03-10', owed);
  const object_id = object('Южная 4');
  const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-04-05'} as const;
  // Equal sums mark the first row: the same payment was already entered here a day earlier, so the
  // repeat must not be assigned to «Полевая 2», which owes just as much.
  if (amount === owed) {
    work(object_id, '2026-03-10', amount);
    createCashOp(db, {...payment, amount, object_id, op_date: '2026-04-04'}, deps);
  }
  expect(owedOnOther(db, {...payment, amount, object_id})).toBeNull();
});

// Each row changes an expense of 1,500 for fuel on the object of a customer who owes 4,138.95. A
// sum near the debt is enough while the category is still fuel, or is «other» without a comment;
// his name is enough for a part. 4,200 in his name passes too, being only 61.05 over.
test.each<[string, Partial<CashInput>, 'owing' | null]>([
  ['the very debt', {amount: 4_138_95}, 'owing'],
  ['the debt in round figures', {amount: 4_100_00}, 'owing'],
  ['the debt, without an object', {amount: 4_138_95, object_id: null}, 'owing'],
  ['a part of it in his name', {note: 'Павел отдал'}, 'owing'],
  ['a part of it', {}, null],
  ['petrol on the way to him', {note: 'бензин до Павла'}, null],
  ['the debt as something else', {category: 'other', amount: 4_138_95}, 'owing'],
  ['something else that is named', {category: 'other', amount: 4_138_95, note: 'вывоз'}, null],
  ['tools for as much', {category: 'tools', amount: 4_138_95}, null],
  ['any sum, without an object', {object_id: null}, null],
  ['a part in his name, without an object', {object_id: null, note: 'Павел'}, 'owing'],
  [
    'about the debt in his name, as something else without an object',
    {category: 'other', amount: 4_200_00, object_id: null, note: 'от Павла'},
    'owing',
  ],
  ['more than he owes', {amount: 9_000_00, object_id: null, note: 'Павел'}, null],
  ['petrol, without an object', {object_id: null, note: 'бензин до Павла'}, null],
])('an expense may be the payment of a customer who owes: %s', (_, change, expected) => {
  const {db, object, work, report} = openBilledBooks('2026-04-05T09:00:00.000Z');
  const owing = object('Чехова', {customer_name: 'Павел'});
  work(owing, '2026-03-10', 4_138_95);
  const sent = {sent_at: '2026-03-10T16:00:00.000Z', total_billed: 4_138_95};
  report(owing, ['2026-03-10', '2026-03-10'], sent);
  const fuel = {kind: 'out', category: 'fuel', amount: 1_500_00, op_date: '2026-04-05'} as const;
  const found = perhapsPaid(db, {...fuel, object_id: owing, ...change});
  // Turns the word in the table into the real id, which is known only now, and leaves null as it
  // is.
  expect(found).toBe(expected && owing);
  expect(perhapsPaid(db, {...fuel, object_id: object('Баня'), note: 'Павел'})).toBeNull();
  // Her object has no work and so no debt: on a chosen object, the customer's name is enough by
  // itself.
  const ahead = {object_id: object('Дача', {customer_name: 'Ольга'}), note: 'Ольга'};
  expect(perhapsPaid(db, {...fuel, ...ahead, category: 'other'})).toBe(ahead.object_id);
});
