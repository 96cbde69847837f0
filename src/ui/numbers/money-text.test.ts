/*
 * Checks how money is taken apart, signed and compared for display, down to the exact spaces and
 * minus signs.
 */
import {describe, expect, it} from 'vitest';
import {formatRub} from '#/domain';
import {compareCaption, debtView, share, splitMoney} from './money-text';

describe('splitMoney', () => {
  // `formatRub` takes kopecks, so 123450 is 1 234,50 ₽. The spaces inside the rubles are kept as
  // they came.
  it.each([
    [formatRub(123450), {sign: '', rub: '1\u00a0234', kop: ',50'}],
    [formatRub(-500000), {sign: '−', rub: '5\u00a0000', kop: ''}],
    ['+200 ₽', {sign: '+', rub: '200', kop: ''}],
    [' 1\u202f000,5 ₽ ', {sign: '', rub: '1\u202f000', kop: ',5'}],
    ['12,5 м', null],
    ['3 000 ₽ в месяц', null],
    ['₽', null],
  ])('takes «%s» apart', (text, parts) => {
    expect(splitMoney(text)).toEqual(parts);
  });
});

it.each([
  [500000, '+5\u00a0000\u00a0₽', 'plus'],
  [-500000, '−5\u00a0000\u00a0₽', 'minus'],
  [0, '0\u00a0₽', 'neutral'],
])('shows a debt of %i', (amount, text, tone) => {
  expect(debtView(amount, formatRub)).toEqual({text, tone});
});

// The month is an index from 0. The change is divided by the size of the previous figure, so from
// −100 to 50 is +150 %. From 200 to 25 is −87.5, which `Math.round` takes up to −87.
it.each([
  [150, 100, 0, '+50\u00a0% к январю'],
  [50, -100, 4, '+150\u00a0% к маю'],
  [100, 100, 11, '±0\u00a0% к декабрю'],
  [25, 200, 7, '−87\u00a0% к августу'],
  [100, 0, 7, null],
])('compares %i with %i', (current, previous, month, caption) => {
  expect(compareCaption(current, previous, month)).toBe(caption);
});

it('keeps a share within the whole', () => {
  expect([share(1, 4), share(5, 4), share(-1, 4), share(1, 0)]).toEqual([0.25, 1, 0, 0]);
});
