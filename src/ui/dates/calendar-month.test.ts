import {describe, expect, it, test} from 'vitest';
import {monthGrid, monthRange, shiftMonth} from './calendar-month';

describe('monthGrid', () => {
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

it('carries the year over', () => {
  expect(shiftMonth({year: 2025, month: 0}, -1)).toEqual({year: 2024, month: 11});
  expect(shiftMonth({year: 2025, month: 11}, 1)).toEqual({year: 2026, month: 0});
});
