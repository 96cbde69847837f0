import {expect, test} from 'vitest';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {overdueDebt} from './overdue-debt';

const FIRST_REPORT = '2026-03-01T09:00:00.000Z';

test.each([
  ['never paid, 13 days after the first report', '2026-03-14T20:59:00.000Z', {}, false],
  ['never paid, 14 days after the first report', '2026-03-14T21:00:00.000Z', {}, true],
  ['14 days after the last payment', '2026-03-24T09:00:00.000Z', {paid: 100}, true],
  ['13 days after the last payment', '2026-03-23T09:00:00.000Z', {paid: 100}, false],
  ['paid in full long ago', '2026-06-01T09:00:00.000Z', {paid: 500}, false],
])('a debt is overdue: %s', (_, now, {paid}: {paid?: number}, expected) => {
  const {db, object, report, payment} = openBilledBooks();
  const [other, indebted] = [object(), object()];
  const [first, second] = [FIRST_REPORT, '2026-03-05T09:00:00.000Z'];
  report(indebted, ['2026-02-01', '2026-02-28'], {sent_at: second, total_billed: 300});
  report(indebted, ['2026-01-01', '2026-01-31'], {sent_at: first, total_billed: 200});
  if (paid) payment(indebted, paid);

  const at = new Date(now);
  expect(overdueDebt(db, at, indebted)).toBe(expected);
  expect(overdueDebt(db, at)).toBe(expected);
  expect(overdueDebt(db, at, other)).toBe(false);
});
