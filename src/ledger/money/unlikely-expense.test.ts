/*
 * Books a few fuel expenses, then checks whether `unlikelyExpense` asks about a new one before it
 * is booked.
 */
import {expect, test} from 'vitest';
import {openBooks} from '../../../tests/books/books';
import type {CashInput} from './cash';
import {createCashOp, deleteCashOp} from './cash';
import {unlikelyExpense} from './unlikely-expense';

const FUEL = {kind: 'out', category: 'fuel', op_date: '2026-03-10'} as const;

// The dearest of three is 1 700 ₽, and five times that is 8 500 ₽: 16 500 ₽ is above it, 5 000 ₽
// isn't. One earlier expense of 15 000 ₽ lifts the bound to 75 000 ₽.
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
  // If the deleted 16 500 ₽ counted, the bound would be 82 500 ₽ and the first case would get no
  // question.
  const text = unlikelyExpense(db, {...FUEL, amount: 16_500_00, ...op});
  expect(text?.replaceAll('\u00a0', ' ') ?? null).toBe(
    isAsked ? '«Топливо»: 16 500 ₽, а больше 1 700 ₽ за раз ещё не было.' : null,
  );
});
