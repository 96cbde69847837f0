/*
 * Checks the way between a field's text and its number: reading quantities and amounts, writing
 * them back, and naming what is wrong. Blank and unreadable texts both have a null value, so the
 * kind must tell them apart.
 */
import {expect, it} from 'vitest';
import {lineAmount, parseQty, parseRubles} from '#/domain';
import {numberFault, qtyToInput, readAmount, readQty, totalOrNone} from './typed-numbers';

const blank = {kind: 'blank', value: null};
const bad = {kind: 'bad', value: null};
const value = (number: number) => ({kind: 'value', value: number});

it.each([
  ['', blank],
  [' ', blank],
  ['12,5', value(12.5)],
  ['12+8', value(20)],
  ['0', value(0)],
  ['-5', value(-5)],
  ['12,5,0', bad],
  ['12+', bad],
  ['много', bad],
])('reads the quantity «%s»', (text, read) => {
  expect(readQty(text)).toEqual(read);
});

// A sum is worked out in rubles first: 100+50,5 is 150,5, or 15050 kopecks. 1,255+1 gives 2,255,
// which has more decimals than kopecks allow.
it.each([
  ['', blank],
  ['1 500,50', value(150050)],
  ['100+50,5', value(15050)],
  ['1,255+1', bad],
  ['9'.repeat(400), bad],
  ['99999999999999999999', bad],
])('reads the amount «%s» in kopecks', (text, read) => {
  expect(readAmount(text)).toEqual(read);
});

it('writes a stored quantity so that the field reads it back', () => {
  expect(qtyToInput(12.125)).toBe('12,125');
  expect(readQty(qtyToInput(0.5))).toEqual(value(0.5));
});

// Only a `RangeError` becomes null, here from a barcode typed as a quantity; a `TypeError` must
// still come through.
it('gives no total beyond what money can hold, and hides no other fault', () => {
  const barcode = 4_607_000_000_000;
  expect(totalOrNone(() => lineAmount(2, 9000))).toBe(18000);
  expect(totalOrNone(() => lineAmount(barcode, 9000))).toBeNull();
  expect(() =>
    totalOrNone(() => {
      throw new TypeError('no list');
    }),
  ).toThrow('no list');
});

// The same text can be right for one parser and wrong for another: 2,555 is a quantity but no
// amount. A blank field has no fault.
it.each([
  [' ', parseQty, null],
  ['2,555', parseQty, null],
  ['35 м', parseQty, 'введите только число'],
  ['2,555', parseRubles, 'лишние цифры после запятой'],
  ['9'.repeat(20), parseRubles, 'слишком большое число'],
])('says what is wrong with «%s»', (text, parse, fault) => {
  expect(numberFault(text, parse)).toBe(fault);
});
