import type {SQL} from 'drizzle-orm';
import {sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';

/**
 * For sums: a zero adds nothing. The indexes for sums hold no zeros, so only a query that says this is
 * given them; for others SQLite would take them, too, and be slower.
 */
export function isNonzero(amount: SQLiteColumn): SQL {
  return sql`${amount} <> 0`;
}
