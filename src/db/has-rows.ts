/*
 * Answers whether a table holds a row that meets a condition, fetching one constant at most
 * instead of the row itself. The live check adds its deletion filter and leaves the query to the
 * general one.
 */
import type {SQL} from 'drizzle-orm';
import {and, isNull, sql} from 'drizzle-orm';
import type {SQLiteColumn, SQLiteTable} from 'drizzle-orm/sqlite-core';
import type {Database} from './database';

export type RecordTable = SQLiteTable & {deleted_at: SQLiteColumn};

export function hasLive(db: Database, table: RecordTable, condition?: SQL): boolean {
  // and() drops an undefined condition, so without one the deletion filter stands alone.
  return hasAny(db, table, and(condition, isNull(table.deleted_at)));
}

/** Deleted rows count too. */
export function hasAny(db: Database, table: SQLiteTable, condition?: SQL): boolean {
  const found = sql<number>`1`;
  return db.select({found}).from(table).where(condition).limit(1).all().length > 0;
}
