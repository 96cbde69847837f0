import type {SQL} from 'drizzle-orm';
import {sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';

/**
 * The column as it stands, but not by way of its index. SQLite takes every index for a good one; where
 * most rows of the table have the value, or all are read, it is several times slower than doing without.
 */
export function unindexed(column: SQLiteColumn): SQL {
  return sql`+${column}`;
}
