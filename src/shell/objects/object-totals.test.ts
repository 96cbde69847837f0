/*
 * Pins down the totals card and the caption of a single object's debt. Money goes in as kopecks
 * and is compared as formatted roubles, so 500_000 is expected as 5 000 ₽.
 */
import {expect, test} from 'vitest';
import {debtCaption, totalCells} from './object-totals';

const finance = {billed: 500_000, received: 100_000, margin: 200_000, debt: 400_000};
const advance = {billed: 0, received: 900_000, margin: -50_000, debt: -900_000};

// Small advances are judged object by object: two of 60 ₽ make no advance cell although they come
// to 120 ₽, and beside one of 9 000 ₽ the small one is left out of the sum.
test.each([
  [[finance], ['5 000 ₽ plus', '1 000 ₽', '2 000 ₽', 'Заказчики должны 4 000 ₽ plus']],
  [
    [finance, advance],
    [
      '5 000 ₽ plus',
      '10 000 ₽',
      '1 500 ₽',
      'Заказчики должны 4 000 ₽ plus',
      'Мы должны (аванс) −9 000 ₽ minus',
    ],
  ],
  [
    [
      {...advance, debt: -60_00},
      {...advance, debt: -60_00},
    ],
    ['0 ₽ neutral', '18 000 ₽', '−1 000 ₽', 'Заказчики должны 0 ₽ neutral'],
  ],
  [
    [advance, {...advance, debt: -60_00}],
    [
      '0 ₽ neutral',
      '18 000 ₽',
      '−1 000 ₽',
      'Заказчики должны 0 ₽ neutral',
      'Мы должны (аванс) −9 000 ₽ minus',
    ],
  ],
  [[], ['0 ₽ neutral', '0 ₽', '0 ₽', 'Заказчики должны 0 ₽ neutral']],
])('adds the shown objects up %#', (finances, expected) => {
  // Only the cells of what is owed keep their label, as the advance cell may be absent; the others
  // are told by position.
  const cells = totalCells(finances).map(({label, value, tone}) => {
    const figure = [value.replaceAll('\u00a0', ' '), tone].filter(Boolean).join(' ');
    return label.includes('олжны') ? `${label} ${figure}` : figure;
  });
  expect(cells).toEqual(expected);
});

// Any debt other than zero decides the caption by its sign, even 12 kopecks; unbilled work matters
// only at zero.
test.each([
  [0, 0, 'рассчитались'],
  [0, 600_00, 'долга пока нет'],
  [-100_00, 600_00, 'мы должны'],
  [100_00, 0, 'долг нам'],
  [72_00, 0, 'долг нам'],
  [-12, 0, 'мы должны'],
])('a debt of %d beside %d of unbilled work: %s', (debt, unbilled, caption) => {
  expect(debtCaption({debt, due: unbilled, received: 0})).toBe(caption);
});

// With 8 304 ₽ due and 6 500 ₽ received, 1 804 ₽ is still open, so the object is not settled.
test.each([
  ['for all of it', 6_500_00, 'рассчитались'],
  ['but for the material', 8_304_00, 'долга пока нет'],
])('work that was paid without a bill, %s', (_, due, caption) => {
  expect(debtCaption({debt: 0, due, received: 6_500_00})).toBe(caption);
});
