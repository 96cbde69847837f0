/*
 * Checks how long an output counts as today's for the twin of an own object.
 */
import {expect, it} from 'vitest';
import {getObject} from '#/ledger/objects/objects';
import {openWorkBooks} from '../../../../tests/books/work-books';
import {shareObject} from '../../../../tests/team/shared-object';
import {readCrewData} from './crew-data';

// At 00:40 the work of the 10th still counts as today's; by 08:00 it no longer does.
it.each([
  ['2026-03-10T20:00', 1],
  ['2026-03-11T00:40', 1],
  ['2026-03-11T08:00', 0],
])('at %s the work of the day that went into the own object: %i', (moment, count) => {
  const {db, object, priced, work} = openWorkBooks();
  // The twin is found by name, so the own object takes the shared one's.
  const own = object(shareObject(db).name);
  work(own, priced(own));
  expect(readCrewData(db, getObject(db, own)!, new Date(moment)).twin?.today).toBe(count);
});
