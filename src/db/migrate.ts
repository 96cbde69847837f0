import {sql} from 'drizzle-orm';
import type {Database} from './database';
import {migrationTexts} from './migrations';
import {journal} from './migrations/journal';

interface Migration {
  when: number;
  statements: string[];
}

/** How many migrations this release brings that the database hasn't seen. */
export function pendingMigrations(db: Database, shipped = journal.entries.length): number {
  const recorded = db.all(sql`SELECT 1 FROM sqlite_master WHERE name = '__drizzle_migrations'`);
  const applied = recorded.length > 0 ? recordedTimes(db).length : 0;
  return Math.max(0, shipped - applied);
}

/**
 * Brings the database to the current schema, or to its first `upTo` migrations.
 * One transaction holds the whole upgrade: a failure or a killed process leaves the file as it was.
 */
export function migrateTo(db: Database, upTo = journal.entries.length): void {
  const migrations = readMigrations(migrationTexts).slice(0, upTo);
  db.transaction(
    tx => {
      // The query builder's own record: databases of earlier releases already hold it.
      tx.run(sql`
        CREATE TABLE IF NOT EXISTS __drizzle_migrations (
          id SERIAL PRIMARY KEY,
          hash text NOT NULL,
          created_at numeric
        )
      `);
      const last = Math.max(0, ...recordedTimes(tx));
      for (const {when, statements} of migrations) {
        if (when <= last) continue;
        for (const statement of statements) tx.run(sql.raw(statement));
        tx.run(sql`INSERT INTO __drizzle_migrations (hash, created_at) VALUES ('', ${when})`);
      }
    },
    {behavior: 'immediate'},
  );
}

/** The whole set is read before anything runs, so that a hole in it changes nothing. */
export function readMigrations(texts: readonly (string | undefined)[]): Migration[] {
  return journal.entries.map(({idx, tag, when}) => {
    const text = texts[idx];
    if (!text) throw new Error(`Missing migration: ${tag}`);
    return {when, statements: text.split('--> statement-breakpoint')};
  });
}

function recordedTimes(db: Database): number[] {
  return db
    .all<{created_at: number}>(sql`SELECT created_at FROM __drizzle_migrations`)
    .map(row => Number(row.created_at));
}
