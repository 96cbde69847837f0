import type {Database} from '#/db/database';
import {immediately} from '#/db/immediately';
import {failureReason} from './failures';

/** Told why a row was skipped, after that row's changes are rolled back. */
type Skipped<Row> = (tx: Database, row: Row, reason: string) => void;

export function warnAs(subject: string): Skipped<{id: string}> {
  return (_, {id}, reason) => console.warn(subject, id, reason);
}

/**
 * Merges a page of the server's rows and counts those that changed something. A row that fails is
 * skipped: it stops no other, and comes again with the next list.
 */
export function mergeEach<Row>(
  db: Database,
  rows: readonly Row[],
  merge: (tx: Database, row: Row) => boolean,
  skipped: Skipped<Row>,
): number {
  return immediately(db, page => {
    let changed = 0;
    for (const row of rows) {
      try {
        if (page.transaction(tx => merge(tx, row))) changed++;
      } catch (error) {
        skipped(page, row, failureReason(error));
      }
    }
    return changed;
  });
}
