import {drizzle} from 'drizzle-orm/expo-sqlite/driver';
import type {BaseSQLiteDatabase} from 'drizzle-orm/sqlite-core';
import type {SqlConnection} from './sql-connection';
import {schema} from './schema';

interface RunResult {
  changes: number;
  lastInsertRowId: number;
}

/** The query handle services take first: the open database, or a transaction of another service. */
export type Database = BaseSQLiteDatabase<'sync', RunResult, typeof schema>;

export function queryHandle(connection: SqlConnection): Database {
  // The driver asks no more of its client than SqlConnection offers.
  return drizzle(connection as unknown as Parameters<typeof drizzle>[0], {schema});
}
