/*
 * Checks that perhapsNotOpen gives its hint only while the member still works for an owner.
 */
import {expect, test} from 'vitest';
import {openBooks} from '../../../tests/books/books';
import {perhapsNotOpen} from './memberships';

test.each([
  ['works for an owner', {}, true],
  ['no longer does', {revoked_at: '2026-03-01T09:00:00.000Z'}, false],
])('an unknown object may be one of a crew for who %s', (_, link, isPerhaps) => {
  const {db, crewObject} = openBooks();
  expect(perhapsNotOpen(db)).toBeNull();
  crewObject(link);
  // A revoked link still yields a membership, but one neither active nor joined.
  expect(perhapsNotOpen(db) !== null).toBe(isPerhaps);
});
