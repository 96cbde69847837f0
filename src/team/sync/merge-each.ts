import type {Database} from '#/db/database';
import {immediately} from '#/db/immediately';
import {failureReason} from './failures';

/**
 * Merges a page of the server's rows and counts those that changed something. A row that fails is
 * skipped with a warning: it stops no other, and comes again with the next list.
 */
export function mergeEach<Row extends {id: string}>(
  db: Database,
  warning: string,
  rows: readonly Row[],
  merge: (tx: Database, row: Row) => boolean,
): number {
  return immediately(db, page => {
    let changed = 0;
    for (const row of rows) {
      try {
        if (page.transaction(tx => merge(tx, row))) changed++;
      } catch (error) {
        console.warn(warning, row.id, failureReason(error));
      }
    }
    return changed;
  });
}
