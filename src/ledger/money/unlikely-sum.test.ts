/*
 * Checks when `unlikelySum` asks about a sum before it is booked, and when it keeps silent. Each
 * case fills fresh books with what was paid before and then passes a new operation that isn't
 * stored itself. What the sum is measured by differs: the dearest expense of the category, a
 * helper's usual pay, the customers' payments so far, or the amount told in the note. For an edit,
 * the stored operation goes in as the third argument.
 */
import {expect, test} from 'vitest';
import {formatRub} from '#/domain';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {openBooks} from '../../../tests/books/books';
import type {CashInput} from './cash';
import {createCashOp, deleteCashOp, getCashOp} from './cash';
import {unlikelySum} from './unlikely-sum';

const FUEL = {kind: 'out', category: 'fuel', op_date: '2026-03-10'} as const;

test.each<[string, Partial<CashInput>, before: number[], isAsked: boolean]>([
  ['a digit too many', {}, [1500_00, 1600_00, 1700_00], true],
  ['a long journey', {amount: 5000_00}, [1500_00, 1600_00, 1700_00], false],
  ['of another category', {category: 'tools'}, [1500_00, 1600_00, 1700_00], false],
  ['money that came in', {kind: 'in', category: 'other'}, [1500_00, 1600_00, 1700_00], false],
  ['with few to compare', {}, [1500_00, 1600_00], false],
  ['as much as once before', {}, [1500_00, 1600_00, 15_000_00], false],
])('an expense far above all others is asked about: %s', (_, op, before, isAsked) => {
  const {db, deps} = openBooks();
  for (const amount of before) createCashOp(db, {...FUEL, amount}, deps);
  // A slip that was taken back tells nothing.
  deleteCashOp(db, createCashOp(db, {...FUEL, amount: 16_500_00}, deps), deps);
  const text = unlikelySum(db, {...FUEL, amount: 16_500_00, ...op});
  expect(text?.replaceAll('\u00a0', ' ') ?? null).toBe(
    isAsked ? '«Топливо»: 16 500 ₽, а больше 1 700 ₽ за раз ещё не было.' : null,
  );
});

// The question names the usual 3 000 ₽, not the highest pay of 9 000 ₽. Five times the usual, 15
// 000 ₽, still passes, and so does a sum that he has already got once.
test.each<[string, note: string, rubles: number, before: number, isAsked: boolean]>([
  ['a zero too many', 'Миша', 30_000, 9000, true],
  ['a week at once', 'Мише за неделю', 15_000, 9000, false],
  ['somebody else', 'Бригаде Коли', 30_000, 9000, false],
  ['as much as once before', 'Миша', 30_000, 30_000, false],
])('a helper’s pay is measured by what he mostly gets: %s', (_, note, rubles, before, isAsked) => {
  const {db, deps} = openBooks();
  const pay = {kind: 'out', category: 'other', op_date: '2026-03-10'} as const;
  // The name stands in several forms and with other words beside it, and these payments must still
  // be found as one helper's.
  for (const note of ['Мише', 'Миша', 'Мише отдал']) {
    createCashOp(db, {...pay, note, amount: 3000_00}, deps);
  }
  createCashOp(db, {...pay, note: 'Мише за три дня', amount: before * 100}, deps);
  // This shares the category but is no pay of his. If it counted, 30 000 ₽ would no longer be
  // above all that came before.
  createCashOp(db, {...pay, note: 'Ремонт машины', amount: 60_000_00}, deps);
  const text = unlikelySum(db, {...pay, note, amount: rubles * 100});
  expect(text?.replaceAll('\u00a0', ' ') ?? null).toBe(
    isAsked ? '«Миша»: 30 000 ₽, а обычно 3 000 ₽.' : null,
  );
});

interface Advance {
  owed?: number;
  before?: number[];
  edited?: number;
  amount?: number;
  note?: string;
  isSecond?: boolean;
}

// The dearest payment so far is 30 000 ₽. On a new object 100 000 ₽ passes as an advance, but
// where the customer has paid already it is asked about, and only 60 000 ₽ passes.
test.each<[string, Advance, boolean]>([
  ['a digit too many', {}, true],
  ['a larger object', {amount: 100_000_00}, false],
  ['of who has paid there before', {amount: 100_000_00, isSecond: true}, true],
  ['for the material of a larger object', {amount: 60_000_00, isSecond: true}, false],
  ['with few to compare', {before: [30_000_00]}, false],
  ['beside a debt, which is what it is compared with', {owed: 60_000_00}, false],
  ['beside a debt, but told as one', {owed: 60_000_00, note: 'аванс'}, true],
  ['typed into one that was right', {edited: 50_000_00}, true],
  ['that stands so already', {edited: 500_000_00}, false],
])('an advance far above all payments is asked about: %s', (_, said, isAsked) => {
  const {db, deps, object, work} = openBilledBooks();
  const {owed = 0, before = [2000_00, 12_000_00, 30_000_00], amount = 500_000_00, note} = said;
  const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-03-10'} as const;
  const known = object();
  // Earlier payments are booked on `known`, so a second payment has to go to that same object,
  // while a first advance gets one without any.
  const site = said.isSecond ? known : object();
  for (const amount of before) createCashOp(db, {...payment, object_id: known, amount}, deps);
  if (owed > 0) work(site, '2026-03-09', owed);
  const input = {...payment, object_id: site, amount, note};
  // The edited operation is really booked, so its old amount is in the books, too, when the new
  // one is judged.
  const edited = said.edited
    ? getCashOp(db, createCashOp(db, {...input, amount: said.edited}, deps))
    : null;
  const text = unlikelySum(db, input, edited);
  expect(text).toBe(
    isAsked
      ? `«Оплата заказчика»: ${formatRub(amount)}, а больше ${formatRub(30_000_00)} за раз ещё не было.`
      : null,
  );
});

test('a sum that was told aloud is asked about where only a hundredth of it has come', () => {
  // The books are empty, so the question can come only from the note: 10 ₽ is a hundredth of the
  // thousand it tells of.
  const {db} = openBooks();
  const asked = (amount: number) => unlikelySum(db, {...FUEL, amount, note: 'на бензин тысячу'});
  expect(asked(10_00)).toContain('В комментарии «на бензин тысячу», а вписано 10');
  expect(asked(1000_00)).toBeNull();
});
