import {eq} from 'drizzle-orm';
import type {SQLiteColumn, SQLiteTable, SQLiteUpdateSetSource} from 'drizzle-orm/sqlite-core';
import type {Database} from './database';

/** Sets these columns of one row, be it live or deleted. */
export function changeRow<Table extends SQLiteTable & {id: SQLiteColumn}>(
  db: Database,
  table: Table,
  id: string,
  values: SQLiteUpdateSetSource<Table>,
): void {
  db.update(table).set(values).where(eq(table.id, id)).run();
}
