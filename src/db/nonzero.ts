import type {SQL} from 'drizzle-orm';
import {sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';

/**
 * For sums: a zero adds nothing. The index for the costs of write-offs holds no zeros, so only a query that
 * says this is given it; for others SQLite would take it, too, and be slower.
 */
export function isNonzero(amount: SQLiteColumn): SQL {
  return sql`${amount} <> 0`;
}
