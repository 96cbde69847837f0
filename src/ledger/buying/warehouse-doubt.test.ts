/*
 * Checks when a purchase without a place draws the warning that the owner won't hear of it.
 */
import {expect, test} from 'vitest';
import {createObject} from '#/ledger/objects/objects';
import {openBooks} from '../../../tests/books/books';
import {openMemberBooks} from '../../../tests/team/member-books';
import {warehouseDoubt} from './warehouse-doubt';

test('a purchase for the warehouse is doubted where a crew member has none but an owner’s objects', () => {
  const {db, deps, site} = openMemberBooks();
  const doubt = (place: string | null, books = db) =>
    warehouseDoubt(books, [{id: null, name: 'Грунтовка'}], place, '2026-03-10');
  expect([doubt(null), doubt(site)]).toEqual([expect.stringContaining('заказчик не узнает'), null]);
  // One object of the member's own ends the doubt, as forOwner warns only where every object is an
  // owner's.
  createObject(db, {name: 'Дача'}, deps);
  expect([doubt(null), doubt(null, openBooks().db)]).toEqual([null, null]);
});
