/*
 * Checks that isAlike treats a field missing there as null, yet still tells real values apart.
 */
import {expect, test} from 'vitest';
import {isAlike} from './later-change';

test.each([
  [{note: null}, {}, true],
  [{note: 'Кухня'}, {}, false],
  [{note: null}, {note: 'Кухня'}, false],
])('%o here is all that %o says there: %s', (here, there, alike) => {
  expect(isAlike({data: here, deleted: false}, {data: there, deleted: false})).toBe(alike);
});
