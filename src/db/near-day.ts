import type {SQL} from 'drizzle-orm';
import {between, sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';

/** Whether the column's day is at most so many days from the given one. */
export function isNearDay(column: SQLiteColumn, day: string, days: number): SQL {
  const shifted = (by: number) => sql`date(${day}, ${`${by} days`})`;
  return between(column, shifted(-days), shifted(days));
}
