import {migrationTexts} from '#/db/migrations';
import {journal} from './journal';

interface Migration {
  when: number;
  text: string;
}

/** The query builder's own record: databases of earlier releases already hold it. */
export const RECORD_TABLE = `
CREATE TABLE IF NOT EXISTS __drizzle_migrations (
  id SERIAL PRIMARY KEY,
  hash text NOT NULL,
  created_at numeric
);`;

/** Each with its record; the marks between their statements are comments. */
export function migrationScript(migrations: readonly Migration[]): string {
  return migrations
    .flatMap(({when, text}) => [
      text,
      `INSERT INTO __drizzle_migrations (hash, created_at) VALUES ('', ${when});`,
    ])
    .join('\n');
}

/** What makes an empty file the app's database. */
export function newDatabaseScript(): string {
  const migrations = migrationScript(readMigrations(migrationTexts));
  return `PRAGMA journal_mode = WAL; BEGIN IMMEDIATE; ${RECORD_TABLE} ${migrations} COMMIT;`;
}

/** The whole set is read before anything runs, so that a hole in it changes nothing. */
export function readMigrations(texts: readonly (string | undefined)[]): Migration[] {
  return journal.entries.map(({idx, tag, when}) => {
    const text = texts[idx];
    if (!text) throw new Error(`Missing migration: ${tag}`);
    return {when, text};
  });
}
