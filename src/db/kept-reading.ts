import {sql} from 'drizzle-orm';
import {toIsoDate} from '#/domain';
import type {Database} from './database';
import {noteTables, withTables} from './noted-tables';
import {WRITTEN_ROWS} from './sql-connection';

/** A costly reading that is repeated only once anything was written, or in another hour. */
export function keptReading<T>(db: Database, read: (now: Date) => T): () => T {
  let kept: {state: string; value: T; tables: ReadonlySet<string>} | null = null;
  return () => {
    const now = new Date();
    const state = [toIsoDate(now), now.getHours(), writtenRows(db)].join(' ');
    if (kept?.state !== state) {
      const [value, tables] = withTables(() => read(now));
      kept = {state, value, tables};
    }
    noteTables(kept.tables);
    return kept.value;
  };
}

/** Grows with every write: while it stands still, whatever was read still holds. */
export function writtenRows(db: Database): number {
  return db.all<{rows: number}>(sql.raw(WRITTEN_ROWS))[0]!.rows;
}
