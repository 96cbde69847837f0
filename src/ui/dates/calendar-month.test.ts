/*
 * Checks the month arithmetic behind the calendar: the grid of weeks, the range of a month, the
 * targets of the arrows and the step over a year's end. The dates are fixed, so the results don't
 * depend on the day of the run.
 */
import {describe, expect, it, test} from 'vitest';
import {laterMonths, monthGrid, monthRange, monthsAround, shiftMonth} from './calendar-month';

describe('monthGrid', () => {
  // The numbers are year, 0-based month, weeks, blanks before, days, blanks after. September 2024
  // starts on a Sunday: 6 blanks and 30 days make 36 cells, hence 6 weeks with 6 blanks at the
  // end.
  test.each([
    ['begins on a Monday and fills its weeks', 2021, 1, 4, 0, 28, 0],
    ['a leap February from Thursday', 2024, 1, 5, 3, 29, 3],
    ['begins on a Sunday', 2024, 8, 6, 6, 30, 6],
  ])('%s', (_, year, month, weeks, before, days, after) => {
    const grid = monthGrid(year, month);
    expect(grid.map(week => week.length)).toEqual(Array<number>(weeks).fill(7));
    expect(grid.flat()).toEqual([
      ...Array<null>(before).fill(null),
      ...Array.from({length: days}, (__, index) => index + 1),
      ...Array<null>(after).fill(null),
    ]);
  });
});

it('gives the first and the last day of a month', () => {
  expect(monthRange({year: 2024, month: 1})).toEqual({from: '2024-02-01', to: '2024-02-29'});
});

describe('the arrows of a month', () => {
  const today = new Date(2026, 2, 13);
  // Takes and gives months as `YYYY-MM`, numbered from 1, hence the `month - 1`; a null arrow
  // stays null.
  const lead = (shown: string, laterDays: string[] = []) => {
    const [year = 0, month = 0] = shown.split('-').map(Number);
    const {previous, next} = monthsAround({year, month: month - 1}, today, laterDays);
    return [previous, next].map(view => view && monthRange(view).from.slice(0, 7));
  };
  // Out of order and with two days in one month on purpose: the stops must come out sorted, and
  // March 2062 must count once.
  const mistyped = ['2062-03-13', '2026-08-02', '2062-03-01'];

  // The current month is a stop even without records, so August leads back to March.
  test.each([
    ['2026-01', ['2025-12', '2026-02']],
    ['2026-03', ['2026-02', '2026-08']],
    ['2026-08', ['2026-03', '2062-03']],
    ['2062-03', ['2026-08', null]],
  ])('from %s lead to every month with records: %j', (shown, months) => {
    expect(lead(shown, mistyped)).toEqual(months);
  });

  it('end at the current month when nothing lies after it', () => {
    expect(lead('2026-03')).toEqual(['2026-02', null]);
    expect(laterMonths(today).from).toBe('2026-04-01');
  });
});

it('carries the year over', () => {
  expect(shiftMonth({year: 2025, month: 0}, -1)).toEqual({year: 2024, month: 11});
  expect(shiftMonth({year: 2025, month: 11}, 1)).toEqual({year: 2026, month: 0});
});
