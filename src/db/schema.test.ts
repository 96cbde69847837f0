import {is, SQL, sql} from 'drizzle-orm';
import type {SQLiteTable} from 'drizzle-orm/sqlite-core';
import {getTableConfig, SQLiteSyncDialect} from 'drizzle-orm/sqlite-core';
import {describe, expect, it} from 'vitest';
import {memoryDb} from '../../tests/support';
import type {Database} from './database';
import {schema} from './schema';

const tables = Object.values(schema).map(table => getTableConfig(table as SQLiteTable));

describe('a migrated database', () => {
  const db = memoryDb();

  it('holds the declared tables and no others', () => {
    const found = db.all<{name: string}>(sql`
      SELECT name FROM sqlite_master
      WHERE type = 'table' AND name NOT LIKE 'sqlite_%' AND name <> '__drizzle_migrations'
    `);
    expect(found.map(table => table.name).sort()).toEqual(tables.map(table => table.name).sort());
  });

  it.each(tables.map(table => [table.name, table] as const))(
    'has %s as declared',
    (name, table) => {
      // Columns are compared in order, too: one that a migration adds with ALTER TABLE comes last
      // in the table and must be declared last.
      expect(built(db, name)).toEqual(declared(table));
    },
  );
});

type TableConfig = ReturnType<typeof getTableConfig>;

function declared(table: TableConfig) {
  // A key over several columns stands in the table's own configuration, a single one at its
  // column. A column's place in it counts from 1, and 0 means outside, as in SQLite's `pk`.
  const key = table.primaryKeys[0]?.columns ?? table.columns.filter(column => column.primary);
  return {
    columns: table.columns.map(column => ({
      name: column.name,
      type: column.getSQLType(),
      required: column.notNull,
      initial: literal(column.default),
      key: key.findIndex(part => part.name === column.name) + 1,
    })),
    references: table.foreignKeys
      .map(foreignKey => {
        const {columns, foreignTable, foreignColumns} = foreignKey.reference();
        const target = getTableConfig(foreignTable).name;
        return `${columns[0]?.name} → ${target}.${foreignColumns[0]?.name}`;
      })
      .sort(),
    indexes: table.indexes
      .map(({config}) => ({
        name: config.name,
        unique: config.unique,
        columns: config.columns.map(column => (is(column, SQL) ? '' : column.name)),
        rows: config.where ? condition(config.where) : 'all',
      }))
      .sort(byName),
  };
}

function built(db: Database, table: string) {
  const columns = db.all<{
    name: string;
    type: string;
    notnull: number;
    dflt_value: string | null;
    pk: number;
  }>(sql`SELECT * FROM pragma_table_info(${table}) ORDER BY cid`);
  // A reference with another action, such as CASCADE, drops out here and then fails the comparison
  // as a missing one.
  const references = db.all<{from: string; table: string; to: string}>(
    sql`SELECT * FROM pragma_foreign_key_list(${table})
      WHERE on_update = 'NO ACTION' AND on_delete = 'NO ACTION'`,
  );
  // Origin `c` means made by CREATE INDEX. The indexes that SQLite makes for keys by itself have
  // no SQL text to read a condition from.
  const indexes = db.all<{name: string; unique: number; sql: string}>(
    sql`SELECT list.name, list."unique", sqlite_master.sql
      FROM pragma_index_list(${table}) AS list
      JOIN sqlite_master ON sqlite_master.name = list.name
      WHERE list.origin = 'c'`,
  );
  // An index's condition is what follows an upper-case WHERE with a space on both sides; a
  // migration that writes it otherwise is read as covering all rows.
  return {
    columns: columns.map(column => ({
      name: column.name,
      type: column.type.toLowerCase(),
      required: column.notnull === 1,
      initial: column.dflt_value,
      key: column.pk,
    })),
    references: references.map(({from, table: to, to: id}) => `${from} → ${to}.${id}`).sort(),
    indexes: indexes
      .map(index => ({
        name: index.name,
        unique: index.unique === 1,
        columns: db
          .all<{name: string}>(
            sql`SELECT name FROM pragma_index_info(${index.name}) ORDER BY seqno`,
          )
          .map(column => column.name),
        rows: index.sql.split(' WHERE ')[1]?.toLowerCase() ?? 'all',
      }))
      .sort(byName),
  };
}

/**
 * Gives a default as the migrations spell it: 'active' in quotes, 0 as 0, and a flag as false, so
 * DEFAULT 0 for a flag would not match.
 */
function literal(initial: unknown): string | null {
  if (initial === undefined) return null;
  return typeof initial === 'string' ? `'${initial}'` : JSON.stringify(initial);
}

/** Without the table's name and quotes, as the migrations write it. */
function condition(where: SQL): string {
  // Values passed as parameters would show up as question marks here, so conditions carry them in
  // their text. `"writeoffs"."cost" <> 0` becomes `cost <> 0`.
  const {sql: text} = new SQLiteSyncDialect().sqlToQuery(where);
  return text
    .replace(/"\w+"\./g, '')
    .replaceAll('"', '')
    .toLowerCase();
}

function byName(a: {name: string}, b: {name: string}): number {
  return a.name < b.name ? -1 : 1;
}
