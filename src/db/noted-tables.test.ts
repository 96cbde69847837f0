/*
 * Checks on one in-memory database that a reading reports the tables its SQL names, and that
 * writes reach a listener in one call after the running code has ended.
 */
import {sql} from 'drizzle-orm';
import {expect, it, onTestFinished} from 'vitest';
import {fixedDeps, memoryDb} from '../../tests/support';
import {keptReading} from './kept-reading';
import {onOwnWrites, withTables} from './noted-tables';
import {objects, outputs} from './schema/ledger';
import {setSetting} from './settings';

const db = memoryDb();
db.run(sql`CREATE TABLE notes (note)`);

it.each<[string, () => unknown, string[]]>([
  [
    'joined and inner ones',
    () =>
      db.all(sql`SELECT (SELECT count(*) FROM main.materials) FROM objects o
        LEFT JOIN "outputs" ON object_id = o.id WHERE o.id IN (select object_id\nfrom cash_ops)`),
    ['cash_ops', 'materials', 'objects', 'outputs'],
  ],
  [
    'those of a transaction',
    () => db.transaction(tx => tx.select().from(outputs).all()),
    ['outputs'],
  ],
  [
    'those of a reading within',
    () => withTables(() => db.select().from(objects).all()),
    ['objects'],
  ],
])('notes the tables that a query reads: %s', (_, read, tables) => {
  expect([...withTables(read)[1]].sort()).toEqual(tables);
});

// The first `read()` runs outside `withTables` and fills what is kept; the second must name the
// table all the same.
it('notes them again when a reading was kept', () => {
  const read = keptReading(db, () => db.select().from(objects).all());
  read();
  expect(withTables(read)[1]).toContain('objects');
});

it('tells once of all that was written, after the work that wrote it', async () => {
  const told: string[][] = [];
  onTestFinished(onOwnWrites(tables => told.push([...tables].sort())));
  setSetting(db, 'haptics', '0', fixedDeps());
  db.transaction(tx => {
    // This test enters no object, so the update changes no row and `objects` is missing from what
    // is told.
    tx.run(sql`UPDATE OR IGNORE objects SET name = 'Дом'`);
    tx.run(sql`INSERT INTO notes VALUES ('Дом')`);
    tx.run(sql`DELETE FROM notes`);
    tx.all(sql`SELECT count(*) FROM outputs`);
  });
  expect(told).toEqual([]);
  // The timer of the first write was set before this one, so it has fired by the time this
  // resolves.
  await new Promise(resolve => setTimeout(resolve));
  expect(told).toEqual([['notes', 'settings']]);
});
