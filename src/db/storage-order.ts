import {sql} from 'drizzle-orm';
import type {SQL} from 'drizzle-orm';
import type {SQLiteTable} from 'drizzle-orm/sqlite-core';

/** Rows as they were written. Without it the index that SQLite picks decides. */
export function storageOrder(table: SQLiteTable): SQL {
  return sql`${table}.rowid`;
}
