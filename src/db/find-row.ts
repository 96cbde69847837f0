import {and, eq, isNull} from 'drizzle-orm';
import type {SQLiteColumn, SQLiteTable} from 'drizzle-orm/sqlite-core';
import type {Database} from './database';
import type {RecordTable} from './has-rows';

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

/** The same, unless it is deleted. */
export function findLive<Table extends RecordTable & {id: SQLiteColumn}>(
  db: Database,
  table: Table,
  id: string,
): Table['$inferSelect'] | null {
  const found = db
    .select()
    .from(table as SQLiteTable)
    .where(and(eq(table.id, id), isNull(table.deleted_at)))
    .get();
  return found ?? null;
}
