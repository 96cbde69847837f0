/*
 * Checks path comparison across spellings, including '100%.db', whose stray percent sign makes
 * decoding throw and leaves the path undecoded.
 */
import {expect, test} from 'vitest';
import {sameDatabasePath} from './database-path';

test.each([
  ['file:///data/my%20app/kelo.db', '/data/my app/kelo.db', true],
  ['/data/100%.db', 'file:///data/100%.db', true],
  ['/data/kelo.db', '/data/other.db', false],
])('%s and %s name one file: %s', (a, b, same) => {
  expect(sameDatabasePath(a, b)).toBe(same);
});
