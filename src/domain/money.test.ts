/*
 * Fixes how money behaves as whole kopecks: what is refused, how products are rounded, and how
 * amounts are written and read. Bad numbers throw in the calculating functions, while parseRubles
 * answers null to bad text. The last test sends random amounts through both ways of writing and
 * back through parseRubles.
 */
import fc from 'fast-check';
import {describe, expect, it, test} from 'vitest';
import {
  formatRub,
  kopecks,
  kopecksToInput,
  lineAmount,
  parseRubles,
  rublesToKopecks,
  sumKopecks,
} from './money';

const NBSP = '\u00a0';
// Past 10^15 kopecks the fifteen digits of the rounding no longer hold every kopeck.
const amount = fc.integer({min: -(10 ** 14), max: 10 ** 14});

describe('kopecks', () => {
  // 2 ** 53 is whole, but it is the first integer past the safe range.
  it.each([1.5, NaN, Infinity, 2 ** 53])('refuses %s', value => {
    expect(() => kopecks(value)).toThrow(
      new RangeError(`Деньги должны быть целыми копейками, получено: ${value}`),
    );
  });

  it('passes whole amounts up to the ends of the range', () => {
    expect(kopecks(-(2 ** 53 - 1))).toBe(-(2 ** 53 - 1));
  });
});

// Halves go up below zero, too: −151.5 becomes −151. In the last row −0.1 rounds to −0, which
// `toBe` would tell from 0.
test.each([
  [0.333, 300, 100],
  [1.5, 101, 152],
  [1.5, -101, -151],
  [1.005, 100, 101],
  [0.001, -100, 0],
])('%s at %i kopecks cost %i', (qty, price, cost) => {
  expect(lineAmount(qty, price)).toBe(cost);
});

test('rubles become kopecks without the noise of binary fractions', () => {
  expect([0.29, 1.005, -0.5, 19.99].map(rublesToKopecks)).toEqual([29, 101, -50, 1999]);
  expect(() => rublesToKopecks(NaN)).toThrow(new RangeError('Некорректная сумма в рублях: NaN'));
  // 1e20 is finite and passes the first check; the product is refused by `kopecks`.
  expect(() => rublesToKopecks(1e20)).toThrow(/целыми копейками/);
});

test('a sum stops where it would lose a kopeck', () => {
  expect(sumKopecks([])).toBe(0);
  expect(sumKopecks([150, -200, 1])).toBe(-49);
  // The total would fit, but each step is checked, and the first two amounts already leave the
  // range.
  expect(() => sumKopecks([2 ** 53 - 1, 2, -2])).toThrow(RangeError);
});

test.each([
  [0, `0${NBSP}₽`],
  [5, `0,05${NBSP}₽`],
  [100, `1${NBSP}₽`],
  [-1, `\u22120,01${NBSP}₽`],
  [-12350, `\u2212123,50${NBSP}₽`],
  [123456, `1${NBSP}234,56${NBSP}₽`],
  [100000000, `1${NBSP}000${NBSP}000${NBSP}₽`],
  [2 ** 53 - 1, `90${NBSP}071${NBSP}992${NBSP}547${NBSP}409,91${NBSP}₽`],
])('%i kopecks are shown as %s', (value, text) => {
  expect(formatRub(value)).toBe(text);
});

test.each([
  ['12,5', 1250],
  [`1 234,56${NBSP}₽`, 123456],
  ['1\u202f234.5', 123450],
  ['-5', -500],
  ['-0', 0],
  ['007', 700],
  ['12,345', null],
  ['\u22125', null],
  ['1,2,3', null],
  ['5,', null],
  [',5', null],
  ['', null],
  ['1e3', null],
  ['99999999999999999999', null],
])('"%s" is read as %s', (text, value) => {
  expect(parseRubles(text)).toBe(value);
});

test('an amount in a field and an amount on the screen read back as they were', () => {
  expect([150000, 12345, 12350, -500].map(kopecksToInput)).toEqual([
    '1500',
    '123,45',
    '123,5',
    '-5',
  ]);
  fc.assert(
    fc.property(amount, value => {
      expect(parseRubles(kopecksToInput(value))).toBe(value);
      // Only the magnitude, since formatRub writes the minus as U+2212 and parseRubles refuses
      // that sign.
      expect(parseRubles(formatRub(Math.abs(value)))).toBe(Math.abs(value));
    }),
  );
});
