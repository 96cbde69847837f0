import {eq} from 'drizzle-orm';
import type {SQLiteColumn, SQLiteTable} from 'drizzle-orm/sqlite-core';
import type {Database} from './database';

/** One row with all its columns, be it live or deleted. */
export function findRow<Table extends SQLiteTable & {id: SQLiteColumn}>(
  db: Database,
  table: Table,
  id: string,
): Table['$inferSelect'] | undefined {
  return db
    .select()
    .from(table as SQLiteTable)
    .where(eq(table.id, id))
    .get();
}
