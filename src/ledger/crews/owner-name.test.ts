/*
 * Checks which owner names are refused, how blanks are collapsed before the length is measured,
 * and which space names count as no name.
 */
import {expect, test} from 'vitest';
import {cleanOwnerName, ownerDisplayName} from './owner-name';

const UNSEEN = 'Имя для бригады: без служебных символов и переводов строки';
const LENGTH = 'Имя для бригады: от 1 до 80 символов';

test('a name is measured once its blanks are collapsed', () => {
  expect(cleanOwnerName('  ИП \u00a0 Петров\u2003')).toBe('ИП Петров');
  // 78 letters, one blank and one letter make 80, though 84 characters came in.
  expect(cleanOwnerName(`${'я'.repeat(78)}    я `)).toHaveLength(80);
});

// Trimming would drop the trailing line break, so the raw text must be checked first.
test.each([
  ...[...'\n\t\u0085\u2029\u202e\u2066\ufeff'].map(mark => [`Иван${mark}`, UNSEEN]),
  ['   ', LENGTH],
  ['я'.repeat(81), LENGTH],
])('the name %j is refused', (name, message) => {
  expect(() => cleanOwnerName(name)).toThrow(message);
});

test.each([
  [' Петров ', 'Петров'],
  ['Объекты бригады', null],
  ['  ', null],
  [null, null],
])('the owner of the space %j is shown as %j', (name, shown) => {
  expect(ownerDisplayName(name)).toBe(shown);
});
