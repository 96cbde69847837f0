/*
 * Pins the calendar helpers to tables of edge cases, with one round trip over random days. Moments
 * are built from local parts, so those cases hold in whatever zone the tests run; the one that
 * starts from a UTC timestamp depends on the zone. Where a result hangs on today, the test passes
 * it in instead of reading the clock.
 */
import fc from 'fast-check';
import {expect, test} from 'vitest';
import {
  bookDay,
  formatDate,
  formatMonth,
  isIsoDate,
  isYearDoubtful,
  maskRuDate,
  withYear,
  monthPeriod,
  parseRuDate,
  toIsoDate,
  writeoffDay,
} from './dates';

// The pattern refuses a wrong shape first, then the month's length decides: 1900 is divisible by
// 100 but not by 400, so it has no 29 February.
test.each([
  ['2024-02-29', true],
  ['2000-02-29', true],
  ['1900-02-29', false],
  ['2023-02-29', false],
  ['2025-04-31', false],
  ['2025-12-31', true],
  ['2025-13-01', false],
  ['2025-00-10', false],
  ['2025-01-00', false],
  ['2025-1-01', false],
  ['2025-01-01T00:00', false],
])('%s is a calendar date: %s', (text, real) => {
  expect(isIsoDate(text)).toBe(real);
});

// Doubt covers ages of 365 to 379 days: 12 March 2025 is exactly 365 days back, 13 March only 364.
test.each([
  ['2026-03-12', false],
  ['2025-03-13', false],
  ['2025-03-12', true],
  ['2025-03-01', true],
  ['2025-02-10', false],
  ['2024-03-10', false],
])('on 12 March 2026 the year of %s is in doubt: %s', (day, isDoubtful) => {
  expect(isYearDoubtful(day, new Date(2026, 2, 12, 18))).toBe(isDoubtful);
});

// Five hours are taken off: 04:59 becomes 23:59 of the day before, 05:00 becomes midnight of the
// same day.
test.each([
  [new Date(2026, 2, 1, 4, 59), '2026-02-28'],
  [new Date(2026, 2, 1, 5), '2026-03-01'],
])('the books are at %s on %s', (moment, day) => {
  expect(bookDay(moment)).toBe(day);
});

// Holds only where local time is at least an hour and a half ahead of UTC, as in Moscow.
test('a day is the day on the local calendar', () => {
  // Half past one at night in Moscow is still the day before in Greenwich.
  const created_at = '2025-02-28T22:30:00.000Z';
  expect(toIsoDate(new Date(created_at))).toBe('2025-03-01');
  expect(formatMonth(new Date(created_at))).toBe('март 2025');
  expect(writeoffDay({for_date: null, created_at})).toBe('2025-03-01');
  expect(writeoffDay({for_date: '2025-02-10', created_at})).toBe('2025-02-10');
});

test.each([
  [new Date(2024, 1, 15), '2024-02-01', '2024-02-29'],
  [new Date(2025, 2, 31, 23, 59), '2025-03-01', '2025-03-31'],
  [new Date(2025, 10, 1), '2025-11-01', '2025-11-30'],
  [new Date(2025, 11, 31), '2025-12-01', '2025-12-31'],
])('the month of %s', (moment, from, to) => {
  expect(monthPeriod(moment)).toEqual({from, to});
});

test.each([
  [' 29.02.2024 ', '2024-02-29'],
  ['31.04.2025', null],
  ['7.3.2025', null],
  ['07.03.25', null],
  ['2025-03-07', null],
])('"%s" is read as %s', (text, date) => {
  expect(parseRuDate(text)).toBe(date);
});

test('a date on the screen reads back as it was', () => {
  expect(formatDate('2025-03-07')).toBe('07.03.2025');
  // An invalid date would give NaN for its parts, and reading back needs a year of four digits.
  const days = fc.date({min: new Date(1900, 0, 1), max: new Date(2100, 0, 1), noInvalidDate: true});
  fc.assert(
    fc.property(days, day => {
      const date = toIsoDate(day);
      expect(isIsoDate(date)).toBe(true);
      expect(parseRuDate(formatDate(date))).toBe(date);
    }),
  );
});

// Points are rebuilt from at most eight digits, so a trailing one vanishes; a lone digit before it
// gets its zero first.
test.each([
  ['12', '12'],
  ['1203', '12.03'],
  ['12.', '12'],
  ['4.', '04'],
  ['04.9.', '04.09'],
  ['120320', '12.03.20'],
  ['12.03.2025x9', '12.03.2025'],
])('"%s" typed becomes "%s"', (typed, masked) => {
  expect(maskRuDate(typed)).toBe(masked);
});

// With today at 10 December 2026, 24.12 would lie ahead and falls back to 2025, unless that is
// allowed or the year was typed.
test.each([
  ['05.11', false, '05.11.2026'],
  ['05.11.', false, '05.11.2026'],
  ['24.12', false, '24.12.2025'],
  ['24.12', true, '24.12.2026'],
  ['24.12.26', false, '24.12.2026'],
  ['24.1', false, '24.01.2026'],
  ['24', false, '24'],
  ['24.12.2026', false, '24.12.2026'],
])('a date typed without its whole year: %s', (text, mayLieAhead, full) => {
  expect(withYear(text, '2026-12-10', mayLieAhead)).toBe(full);
});
