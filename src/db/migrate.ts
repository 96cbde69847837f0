import {sql} from 'drizzle-orm';
import type {Database} from './database';
import {immediately} from './immediately';
import {migrations} from './migrations';
import {migrationScript, RECORD_TABLE} from './migrations/script';
import {runScript} from './script';

/** How many migrations this release brings that the database hasn't seen. */
export function pendingMigrations(db: Database, shipped = migrations.length): number {
  const recorded = db.all(sql`SELECT 1 FROM sqlite_master WHERE name = '__drizzle_migrations'`);
  const applied = recorded.length > 0 ? recordedTimes(db).length : 0;
  return Math.max(0, shipped - applied);
}

/**
 * Brings the database to the current schema, or to its first `upTo` migrations.
 * One transaction holds the whole upgrade: a failure or a killed process leaves the file as it was.
 */
export function migrateTo(db: Database, upTo = migrations.length): void {
  immediately(db, tx => {
    runScript(tx, RECORD_TABLE);
    const last = Math.max(0, ...recordedTimes(tx));
    const pending = migrations.slice(0, upTo).filter(({when}) => when > last);
    if (pending.length > 0) runScript(tx, migrationScript(pending));
  });
}

function recordedTimes(db: Database): number[] {
  return db
    .all<{created_at: number}>(sql`SELECT created_at FROM __drizzle_migrations`)
    .map(row => Number(row.created_at));
}
