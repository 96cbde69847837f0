import {sql} from 'drizzle-orm';
import {expect, it} from 'vitest';
import {memoryDb} from '../../tests/support';
import {keptReading} from './kept-reading';
import {withTables} from './noted-tables';
import {objects, outputs} from './schema/ledger';

const db = memoryDb();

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

it('notes them again when a reading was kept', () => {
  const read = keptReading(db, () => db.select().from(objects).all());
  read();
  expect(withTables(read)[1]).toContain('objects');
});
