/*
 * Inserts one row synchronously, with the stamp columns, the id among them, made from the given
 * deps; the types keep callers from passing them.
 */
import type {SQLiteTable} from 'drizzle-orm/sqlite-core';
import type {Database} from './database';
import type {ServiceDeps, Stamp} from './deps';
import {stamp} from './deps';

/** Gives the id of the new row. */
export function addRow<Table extends SQLiteTable>(
  db: Database,
  table: Table,
  values: Omit<Table['$inferInsert'], keyof Stamp>,
  deps: ServiceDeps,
): string {
  const row = {...stamp(deps), ...values} as Table['$inferInsert'] & Stamp;
  db.insert(table).values(row).run();
  return row.id;
}
