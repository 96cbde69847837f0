/*
 * Fills a small in-memory database until the engine refuses, then checks both the message and the
 * rollback.
 */
import {sql} from 'drizzle-orm';
import {expect, it} from 'vitest';
import {memoryConnection} from '../../tests/sqlite';
import {queryHandle} from './database';
import {engineMessage} from './engine-message';

it('says that the disk is full and keeps nothing of the transaction that filled it', () => {
  const connection = memoryConnection();
  connection.execSync('CREATE TABLE notes (note); PRAGMA max_page_count = 10');
  const db = queryHandle(connection);
  const fillDisk = () =>
    db.transaction(tx =>
      tx.transaction(nested => {
        // Ends only when an insert throws at the limit of 10 pages; the error then has to leave
        // the nested transaction and the outer one.
        for (;;) nested.run(sql`INSERT INTO notes VALUES (randomblob(1000))`);
      }),
    );
  let problem: unknown;
  try {
    fillDisk();
  } catch (error) {
    problem = error;
  }
  expect(engineMessage(problem)).toBe('database or disk is full');
  expect(db.all(sql`SELECT * FROM notes`)).toEqual([]);
});
