/*
 * Holds the tables that a start over empties, and those searched for new entries, against the
 * tables a copy really carries, so that a new table of the books can't be left out of either list
 * unnoticed.
 */
import {expect, test} from 'vitest';
import {connectionOf} from '../../tests/sqlite';
import {memoryDb} from '../../tests/support';
import {DATA_TABLES} from './entered-since';
import {WIPED_TABLES} from './restore/reset-all-data';
import {REQUEST_DRAFTS, restorableTables} from './scope';
import {sqlRunner} from './sql-runner';

/**
 * Of these two only some rows travel with the books, so they are not compared.
 */
const APART = ['settings', REQUEST_DRAFTS];

test('every table of a copy is emptied by a start over, and what is entered there counts as new', () => {
  const copied = restorableTables(sqlRunner(connectionOf(memoryDb())));
  const books = copied.filter(table => !APART.includes(table));
  expect(WIPED_TABLES).toEqual(expect.arrayContaining(books));
  // The rest is the server's word on a crew's work.
  expect(DATA_TABLES).toEqual(
    expect.arrayContaining(books.filter(table => !table.startsWith('brigade_'))),
  );
});
