/*
 * Checks how a bill's prices follow a percentage markup and how a typed price opts out of it.
 * Lines come from `factLines` or `extraLine`, pass through the markup functions, and are compared
 * whole, so an unwanted change to another field fails too. Prices are whole kopecks.
 */
import {describe, expect, it, test} from 'vitest';
import {extraLine, factLines} from './report-lines';
import type {ReportLine} from './report-lines';
import {
  applySectionMarkup,
  markupPrice,
  overrideLinePrice,
  resetLinePrice,
} from './report-lines-markup';

function fact(kind: 'work' | 'material', qty: number, price: number): ReportLine {
  return factLines([{name: 'Розетка', unit: 'шт', qty, price}], kind)[0]!;
}

// Fractions of a kopeck are rounded: 105 × 110 / 100 = 115.5 gives 116. Both ends of the range,
// −100 and 500, are allowed.
test.each([
  [900, 10, 990],
  [900, 0, 900],
  [105, 10, 116],
  [900, -100, 0],
  [900, 500, 5400],
])('%d kopecks with %d %% are %d', (price, percent, marked) => {
  expect(markupPrice(price, percent)).toBe(marked);
});

// NaN fails every comparison, so it is refused only because the range check is a negated "inside".
test.each([-100.5, 500.5, NaN, Infinity])('a markup of %d %% is refused', percent => {
  const refusal = new RangeError(`Наценка вне диапазона: ${percent}`);
  expect(() => markupPrice(900, percent)).toThrow(refusal);
  expect(() => applySectionMarkup([fact('work', 2, 900)], 'work', percent)).toThrow(refusal);
  expect(() => resetLinePrice(fact('work', 2, 900), percent)).toThrow(refusal);
});

describe('applySectionMarkup', () => {
  it('prices the lines of its section and keeps what the editor added to them', () => {
    const work = {...fact('work', 2, 900), uid: 7};
    const material = {...fact('material', 2, 900), uid: 8};
    const marked = applySectionMarkup([work, material], 'work', 10);
    expect(marked).toEqual([{...work, price_billed: 990, is_adjusted: true}, material]);
    // The markup starts from the fact price, not from the last billed one, so 0 % undoes the 10 %.
    expect(applySectionMarkup(marked, 'work', 0)).toEqual([work, material]);
  });

  it('starts from the average price where the material went out for nothing', () => {
    const free = fact('material', 3, 0);
    expect(applySectionMarkup([{...free, price_base: 800}], 'material', 10)).toMatchObject([
      {price_billed: 880, is_adjusted: true},
    ]);
    // With no base price the line is skipped before the percent is checked, so even 600 doesn't
    // throw.
    expect(applySectionMarkup([free], 'material', 600)).toEqual([free]);
  });
});

test('a typed price holds against markups until it is given up', () => {
  const typed = overrideLinePrice(fact('work', 2, 900), 1500);
  expect(typed).toMatchObject({price_billed: 1500, price_overridden: true, is_adjusted: true});
  expect(applySectionMarkup([typed], 'work', 10)).toEqual([typed]);
  expect(resetLinePrice(typed, 10)).toMatchObject({price_billed: 990, price_overridden: false});

  // An extra line is skipped for its kind, the material for having no price to start from.
  const unpriced = [extraLine('Доставка', 'усл', 1, 5000), fact('material', 3, 0)];
  for (const line of unpriced) expect(resetLinePrice(line, 10)).toEqual(line);
});
