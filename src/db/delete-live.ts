import type {SQL} from 'drizzle-orm';
import {and, isNull} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from './database';
import type {RecordTable} from './has-rows';

/** What goes together bears the very same time: by that the trash and other devices know it. */
export function deleteLive(
  tx: Database,
  table: RecordTable & {updated_at: SQLiteColumn},
  which: SQL | undefined,
  now: string,
): void {
  tx.update(table)
    .set({deleted_at: now, updated_at: now})
    .where(and(which, isNull(table.deleted_at)))
    .run();
}
