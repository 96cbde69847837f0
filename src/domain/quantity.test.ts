/*
 * Checks how quantities are rounded to thousandths, shown with a decimal comma and grouped digits,
 * and read back from typed text. Tables pin the edge cases, and a property test chains rounding,
 * showing and reading. The rest covers word forms of units after numbers and in prices.
 */
import fc from 'fast-check';
import {expect, test} from 'vitest';
import {formatQty, parseQty, perUnit, pricePerUnit, qtyWithUnit, roundQty} from './quantity';

const NBSP = '\u00a0';

// Halves go up, towards zero for negatives: −2.5 thousandths become −2. `toBe` tells −0 from 0, so
// the last row needs the `+ 0` in `roundQty`.
test.each([
  [0.1 + 0.2, 0.3],
  [1.0015, 1.002],
  [-0.0025, -0.002],
  [0.5005, 0.5],
  [-0.0004, 0],
])('%d is kept as %d', (value, rounded) => {
  expect(roundQty(value)).toBe(rounded);
});

test.each([
  [2, '2'],
  [0.1 + 0.2, '0,3'],
  [1234.125, `1${NBSP}234,125`],
  [1000000, `1${NBSP}000${NBSP}000`],
  [-0.25, '\u22120,25'],
  [-0.0004, '0'],
])('%d is shown as %s', (qty, text) => {
  expect(formatQty(qty)).toBe(text);
});

test.each([
  ['1,5', 1.5],
  ['1.5', 1.5],
  [`1${NBSP}234,5`, 1234.5],
  ['-2', -2],
  ['1.000', 1],
  ['0,12345', 0.12345],
  ['1,000,5', null],
  [',5', null],
  ['5,', null],
  ['\u22122', null],
  ['2 шт', null],
  ['9'.repeat(400), null],
])('"%s" is read as %s', (text, qty) => {
  expect(parseQty(text)).toBe(qty);
});

// Starts at 0 because `formatQty` writes U+2212 for a minus, which `parseQty` refuses.
test('a quantity on the screen reads back as it was', () => {
  fc.assert(
    fc.property(fc.integer({min: 0, max: 10 ** 12}), thousandths => {
      const qty = roundQty(thousandths / 1000);
      expect(parseQty(formatQty(qty))).toBe(qty);
    }),
  );
});

test('a quantity and its unit stay on one line', () => {
  expect(qtyWithUnit(1234.5, 'м')).toBe(`1${NBSP}234,5${NBSP}м`);
});

// A fraction takes the "few" form. Units outside the table stay as they are; "constructor" would
// find an inherited member if the table were a plain object.
test.each([
  [1, 'точка', `1${NBSP}точка`],
  [3, 'точка', `3${NBSP}точки`],
  [95, 'точка', `95${NBSP}точек`],
  [1.5, 'точка', `1,5${NBSP}точки`],
  [12, 'рейс', `12${NBSP}рейсов`],
  [3, 'мешок', `3${NBSP}мешка`],
  [20, 'лист', `20${NBSP}листов`],
  [0.5, 'канистра', `0,5${NBSP}канистры`],
  [12, 'компл', `12${NBSP}компл`],
  [12, 'constructor', `12${NBSP}constructor`],
])('%d of the unit "%s" is written as %s', (qty, unit, text) => {
  expect(qtyWithUnit(qty, unit)).toBe(text);
});

test('a price is for one of its unit', () => {
  expect(['шт', 'точка'].map(perUnit)).toEqual(['за шт', 'за точку']);
  const costs = [9000, 0].map(price => pricePerUnit({price, unit: 'точка'}));
  expect(costs).toEqual(['90\u00a0₽ за точку', 'без цены, точка']);
});
