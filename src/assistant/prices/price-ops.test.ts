/*
 * Checks the price arithmetic, the proposed lines and their doubts, the reading of typed figures,
 * the name search and the tick helpers. The tests are plain calls on small rows built in place,
 * with no database. Prices are whole kopecks throughout, while rounding steps are rubles.
 */
import {describe, expect, it, test} from 'vitest';
import {askedOp, roundingExample} from './asked-op';
import type {BulkRow, PriceOp} from './price-ops';
import {
  applyOp,
  applyOps,
  bulkDoubts,
  bulkLines,
  filterRows,
  MAX_BULK_PRICE,
  opLabel,
  pctOf,
} from './price-ops';
import {allSelected, toggleAll, toggleLines} from '#/ui/kit/selection';

// A step of 10 rubles is 1_000 kopecks, so 43_700 is 43.7 steps and becomes 44_000, and 400 is
// lifted to one whole step. 45 less 10 % is 40.5, which rounds up to 41; 100 less 99.99 % rounds
// to 0, which is no price.
test.each<[price: number, op: PriceOp, next: number | null]>([
  [43_700, {kind: 'up', pct: 10}, 48_070],
  [43_700, {kind: 'up', pct: 7.5}, 46_978],
  [45, {kind: 'down', pct: 10}, 41],
  [100, {kind: 'down', pct: 99.99}, null],
  [0, {kind: 'up', pct: 10}, null],
  [MAX_BULK_PRICE, {kind: 'up', pct: 0.01}, null],
  [43_700, {kind: 'round', step: 10}, 44_000],
  [400, {kind: 'round', step: 10}, 1_000],
  [25_050, {kind: 'round', step: 1}, 25_100],
  [0, {kind: 'round', step: 10}, null],
  [0, {kind: 'set', price: 45_000}, 45_000],
  [45_000, {kind: 'set', price: 0}, null],
  [0, {kind: 'base'}, 9_000],
])('%i kopecks after %o are %s', (price, op, next) => {
  // The base of 9_000 goes to every case, but only the 'base' operation uses it.
  expect(applyOp(price, op, 9_000)).toBe(next);
});

// 43_700 plus 7 % is 46_759, or 9.35 steps of 5_000, hence 45_000. The second chain has no base,
// so its first operation gives null and the raise is never tried.
it('chains operations, and stops at one that gives no price', () => {
  const raise = {kind: 'up', pct: 7} as const;
  expect(applyOps(43_700, [raise, {kind: 'round', step: 50}])).toBe(45_000);
  expect(applyOps(43_700, [{kind: 'base'}, raise])).toBeNull();
});

const row = (key: string, price: number, base: number | null = null): BulkRow => ({
  key,
  workTypeId: `type-${key}`,
  objectWorkId: key,
  name: key,
  unit: 'м',
  price,
  base,
});

// Row d is not selected, and 'gone' has no row. Row a drops out when its base or the set price
// equals its own 100, and b can't be raised from 0.
it('proposes only what is selected and changes', () => {
  const rows = [row('a', 100, 100), row('b', 0, 500), row('c', 700, 900), row('d', 700, 900)];
  const changes = (op: PriceOp) =>
    bulkLines(rows, new Set(['a', 'b', 'c', 'gone']), op).map(({key, from, to}) => [key, from, to]);
  expect(changes({kind: 'base'})).toEqual([
    ['b', 0, 500],
    ['c', 700, 900],
  ]);
  expect(changes({kind: 'up', pct: 100})).toEqual([
    ['a', 100, 200],
    ['c', 700, 1_400],
  ]);
  expect(changes({kind: 'set', price: 100})).toHaveLength(2);
});

// The literals are grouped as rubles_kopecks: 800_00 is 800 rubles. The third case is a big change
// from the present price, yet raises no doubt because 850 is near the base of 800.
test.each<[what: string, price: number, base: number | null, to: number, isAsked: boolean]>([
  ['a digit too many', 800_00, null, 8_000_00, true],
  ['a digit too few', 800_00, 800_00, 80_00, true],
  ['the slip put right', 8_000_00, 800_00, 850_00, false],
  ['a rise of a price that is far from the default one', 8_000_00, 800_00, 8_800_00, false],
])('asks before it writes many prices: %s', (_, price, base, to, isAsked) => {
  const lines = bulkLines([row('a', price, base)], new Set(['a']), {kind: 'set', price: to});
  expect(bulkDoubts(lines)).toHaveLength(isAsked ? 1 : 0);
  // All lines start ticked, so toggling clears them, and unticked lines raise no doubts.
  expect(bulkDoubts(toggleLines(lines))).toEqual([]);
});

// A fall of 100 % would leave no price, so it is refused although a rise of 100 % is fine.
test.each<[text: string, up: number | null, down: number | null]>([
  [' 7,5\u00a0%', 7.5, 7.5],
  ['99,99', 99.99, 99.99],
  ['100', 100, null],
  ['500', 500, null],
  ['500,01', null, null],
  ['0,001', null, null],
  ['0', null, null],
  ['-5', null, null],
  ['', null, null],
])('the percent «%s» is %s up and %s down', (text, up, down) => {
  expect([pctOf(text, 'up'), pctOf(text, 'down')]).toEqual([up, down]);
});

// Punctuation becomes spaces on both sides, so '3 2' matches '3×2,5' part by part. '?!' leaves no
// words and filters nothing, while '1. ' leaves the word '1', which neither name holds.
test.each([
  ['РОЗЁТКА', ['Розетка двойная']],
  ['каб прокл', ['Прокладка кабеля 3×2,5']],
  ['прокл кабел', ['Прокладка кабеля 3×2,5']],
  ['3 2', ['Прокладка кабеля 3×2,5']],
  ['?!', ['Розетка двойная', 'Прокладка кабеля 3×2,5']],
  ['1. ', []],
])('«%s» finds %j', (query, found) => {
  const rows = [{name: 'Розетка двойная'}, {name: 'Прокладка кабеля 3×2,5'}];
  expect(filterRows(rows, query).map(({name}) => name)).toEqual(found);
});

// An empty price gives neither an operation nor an error, while an empty percent gives the error.
describe('the question for a figure', () => {
  const figures = {pct: '', step: '50', price: ''};
  test.each([
    ['up', figures, null, 'Процент - от 0,01 до 500'],
    ['down', {...figures, pct: '100'}, null, 'Процент - от 0,01 до 99'],
    ['set', figures, null, null],
    ['set', {...figures, price: '0'}, null, 'Цена - рубли больше нуля, например 450 или 450,50'],
    ['set', {...figures, price: '450,50'}, {kind: 'set', price: 45_050}, null],
    ['round', figures, {kind: 'round', step: 50}, null],
  ] as const)('%s %j', (action, typed, op, error) => {
    expect(askedOp(action, typed)).toEqual({op, error});
  });

  it('names the operation and shows what rounding does', () => {
    expect(opLabel({kind: 'down', pct: 7.5})).toBe('− 7,5\u00a0%');
    // The non-breaking spaces are replaced so that the expected text can use plain ones.
    expect(roundingExample(100).replaceAll('\u00a0', ' ')).toBe('Например, 437 ₽ → 400 ₽');
  });
});

describe('ticks', () => {
  it('take and clear the shown works and leave the hidden ones', () => {
    const taken = toggleAll(['a', 'b'], new Set(['b', 'hidden']));
    expect(taken).toEqual(new Set(['b', 'hidden', 'a']));
    expect(toggleAll(['a', 'b'], taken)).toEqual(new Set(['hidden']));
    // An empty list doesn't count as all selected, even though no item in it is missing.
    expect(allSelected([], taken)).toBe(false);
  });

  it('go on for all lines unless all are on', () => {
    const ticks = (...on: boolean[]) => on.map((value, index) => ({key: String(index), on: value}));
    expect(toggleLines(ticks(true, false))).toEqual(ticks(true, true));
    expect(toggleLines(ticks(true, true))).toEqual(ticks(false, false));
  });
});
