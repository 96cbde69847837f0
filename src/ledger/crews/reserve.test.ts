/*
 * Checks the ledger of material handed to crews through signed entries: additions come in above
 * zero, write-offs, returns and cancellations below it, and what a crew holds is their sum. Each
 * test opens its own books and adds entries through one helper, then reads the sums back through
 * the query functions. Entries accumulate within a test, so an expectation depends on all the
 * calls before it.
 */
import {expect, test} from 'vitest';
import {openBooks} from '../../../tests/books/books';
import type {GivenEntry} from './reserve';
import {
  addGiven,
  dropWriteoffGiven,
  givenRowsOf,
  givenSummary,
  hasReserve,
  memberHasGiven,
  reservedOwnTotal,
  reserveOf,
} from './reserve';

function crewBooks() {
  const books = openBooks();
  const site = books.object();
  const cable = books.material();
  // Fields in `entry` override the defaults, 5 own units handed to ivan. Each call takes a new id,
  // so repeats add up unless a test fixes the id.
  const give = (entry: Partial<GivenEntry>) =>
    addGiven(
      books.db,
      {
        id: books.deps.newId(),
        member_id: 'ivan',
        object_id: site,
        material_id: cable,
        part: 'own',
        qty: 5,
        source: 'handover',
        ref_id: 'handover',
        ...entry,
      },
      books.deps.now(),
    );
  return {...books, site, cable, give};
}

test('a crew holds what it was given less what left it, each part and member apart', () => {
  const {db, site, cable, give} = crewBooks();
  give({});
  give({qty: 2, part: 'customer'});
  give({qty: 4, member_id: 'petr'});
  give({qty: -2, source: 'writeoff', ref_id: 'request'});
  // Takes ivan's customer part to 2 - 3 = -1, which `reserveOf` reports as 0.
  give({qty: -3, source: 'return', part: 'customer'});
  expect(reserveOf(db, site, cable)).toEqual({own: 7, customer: 0});
  expect(reserveOf(db, site, cable, 'ivan')).toEqual({own: 3, customer: 0});
  expect(reserveOf(db, null, cable)).toEqual({own: 0, customer: 0});
  expect(reservedOwnTotal(db, cable)).toBe(7);

  // Deletes only the write-off rows of that request, so ivan's 5 - 2 becomes 5 again.
  dropWriteoffGiven(db, 'request');
  expect(reserveOf(db, site, cable, 'ivan').own).toBe(5);
});

test('the same event counts once, and a quantity too small to store not at all', () => {
  const {db, give} = crewBooks();
  give({id: 'event'});
  give({id: 'event', qty: 9});
  // Rounds to zero, so `addGiven` returns before inserting.
  give({qty: 0.0004});
  expect(givenRowsOf(db, 'handover').map(row => row.qty)).toEqual([5]);
  expect(givenRowsOf(db, 'handover', 'return')).toEqual([]);
});

test('an account stays open until it is back at zero, from either side', () => {
  const {db, cable, give} = crewBooks();
  expect(hasReserve(db, cable)).toBe(false);
  give({});
  // The two accounts sum to zero together, but `hasReserve` groups by member, so neither hides the
  // other.
  give({qty: -5, member_id: 'petr', source: 'writeoff'});
  expect(hasReserve(db, cable)).toBe(true);
  give({qty: -5, source: 'return'});
  // Leaves petr at -0.001, still beyond the 0.0005 tolerance.
  give({qty: 4.999, member_id: 'petr'});
  expect(hasReserve(db, cable)).toBe(true);
  give({qty: 0.001, member_id: 'petr'});
  expect(hasReserve(db, cable)).toBe(false);
});

test('the summary tells what became of given material, by name', () => {
  const {db, site, cable, material, give} = crewBooks();
  give({});
  give({qty: -2, source: 'writeoff'});
  give({qty: -1, source: 'cancel'});
  give({qty: 1, part: 'customer', material_id: material({name: 'ёлка', unit: 'шт'})});
  // No card has this id, so the summary falls back to 'Материал' and an empty unit.
  give({qty: 1, material_id: 'gone', object_id: 'other'});
  const cableLine = {
    member_id: 'ivan',
    object_id: site,
    material_id: cable,
    name: 'Кабель',
    unit: 'м',
    given: 5,
    written: 2,
    returned: 0,
    cancelled: 1,
    own: 2,
    customer: 0,
    balance: 2,
  };
  expect(givenSummary(db, {objectId: site})).toEqual([
    expect.objectContaining({name: 'ёлка', own: 0, customer: 1, balance: 1}),
    cableLine,
  ]);
  // Russian order puts ё before К, though its character code is higher.
  expect(givenSummary(db).map(({name, unit}) => [name, unit])).toEqual([
    ['ёлка', 'шт'],
    ['Кабель', 'м'],
    ['Материал', ''],
  ]);
  expect(givenSummary(db, {memberId: 'petr'})).toEqual([]);
});

test('a member has given material until all of it is gone', () => {
  const {db, site, give} = crewBooks();
  give({});
  give({member_id: 'petr'});
  give({member_id: 'petr', qty: -5, source: 'return'});
  expect(['ivan', 'petr', 'oleg'].filter(member => memberHasGiven(db, member))).toEqual(['ivan']);
  expect([site, 'garage'].filter(id => memberHasGiven(db, 'ivan', [id]))).toEqual([site]);
});
