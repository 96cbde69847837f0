/*
 * Checks which workdays count as missed, against a fixed today and two worked days. Months are
 * counted from zero, so 2 is March.
 */
import {expect, test} from 'vitest';
import {missedWorkdays} from './missed-workdays';

// 2 March 2026 is a Monday.
const today = new Date(2026, 2, 11, 23, 59);
/**
 * The 3rd and the 10th drop out of March as worked, the 9th as the Monday after the holiday on the
 * 8th, and the 11th as today, even at 23:59.
 */
const worked = new Set(['2026-03-03', '2026-03-10']);

test.each<[name: string, month: number, firstEver: string | null, missed: number[]]>([
  [
    'weekdays before today, but for the Monday after a holiday on a Sunday',
    2,
    '2026-01-15',
    [2, 4, 5, 6],
  ],
  ['none before the first output ever', 2, '2026-03-05', [5, 6]],
  ['none while there is no output at all', 2, null, []],
  ['none in a month to come', 3, '2026-01-15', []],
  [
    'a whole month in the past, but for the holiday',
    1,
    '2026-01-15',
    [2, 3, 4, 5, 6, 9, 10, 11, 12, 13, 16, 17, 18, 19, 20, 24, 25, 26, 27],
  ],
])('%s', (_, month, firstEver, missed) => {
  const days = missedWorkdays(worked, 2026, month, today, firstEver);
  expect(days.map(day => Number(day.slice(8)))).toEqual(missed);
  expect(days.every(day => day.startsWith(`2026-0${month + 1}-`))).toBe(true);
});
