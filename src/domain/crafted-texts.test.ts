/*
 * Feeds very long texts to the parsers of names, units, zones and price tables, and checks both
 * the result and, through the test timeout, that reading them stays fast.
 */
import {expect, test} from 'vitest';
import {parsePastedTable} from './price-table';
import {readTemplate, TEMPLATE_ID_HEADER} from './price-table-template';
import {zoneKey} from './report-model';
import {normalizeWorkName} from './work-names';
import {normalizeUnit} from './work-units';

// Each of these takes milliseconds; read in quadratic time it outlasts the test's timeout by far.

const DOTS = `${'.'.repeat(200_000)}м`;

test('a run of dots in front of a letter is read at once', () => {
  expect(normalizeUnit(DOTS)).toBeNull();
  expect(normalizeWorkName(DOTS)).toBe('м');
  expect(zoneKey(DOTS)).toBe(DOTS);
});

test('a pasted cell is cut', () => {
  const rows = parsePastedTable(`${DOTS};350`);
  // The name is cut to 500 characters, and the price after it is still read: 350 ₽ is 350_00
  // kopecks.
  expect(rows.map(({name, price}) => [name.length, price])).toEqual([[500, 350_00]]);
});

test('a template whose prices share one long text is read at once', () => {
  const row = ['Розетка', 'шт', '1 '.repeat(250_000)];
  // All 19 000 rows are the same array, so the half-million-character price is held in memory
  // once.
  const grid = [['', '', '', TEMPLATE_ID_HEADER], ...Array<string[]>(19_000).fill(row)];
  expect(readTemplate(grid)?.filter(({price}) => price === null)).toHaveLength(19_000);
});
