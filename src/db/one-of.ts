import type {SQL} from 'drizzle-orm';
import {sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';

/** For long lists: one parameter, and one statement however many there are. */
export function isOneOf(column: SQLiteColumn | SQL, values: readonly (string | number)[]): SQL {
  return sql`${column} in (select value from json_each(${JSON.stringify(values)}))`;
}
