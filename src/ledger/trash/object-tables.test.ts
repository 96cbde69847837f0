import {sql} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {memoryDb} from '../../../tests/support';
import {DELETED_WITH, KEEPING} from './object-tables';

/** Stock keeps an object by what lies there, a wish outlives it, and the trash only names it. */
const OTHERS = ['material_stock', 'buy_items', 'trash'];

// What the exchange with crews holds of an object isn't deleted with it.
test('every table of an object’s rows says what becomes of them when it is deleted', () => {
  const tables = memoryDb()
    .values<[string]>(
      sql`SELECT DISTINCT t.name FROM sqlite_schema t JOIN pragma_table_info(t.name) c
      WHERE t.type = 'table' AND c.name LIKE '%object_id'
        AND t.name NOT GLOB '_team_*' AND t.name NOT GLOB 'brigade_*'
        AND t.name NOT GLOB 'razu_*'`,
    )
    .flat();
  const gone = DELETED_WITH.objects.map(([table]) => table);
  expect(tables.sort()).toEqual([...new Set([...KEEPING, ...gone, ...OTHERS])].sort());
});
