import type {Migration} from '#/db/migrations';
import {migrations} from '#/db/migrations';

/** The query builder's own record: databases of earlier releases already hold it. */
export const RECORD_TABLE = `
CREATE TABLE IF NOT EXISTS __drizzle_migrations (
  id SERIAL PRIMARY KEY,
  hash text NOT NULL,
  created_at numeric
);`;

/** Each with its record; the marks between their statements are comments. */
export function migrationScript(pending: readonly Migration[]): string {
  return pending
    .flatMap(({when, text}) => [
      text,
      `INSERT INTO __drizzle_migrations (hash, created_at) VALUES ('', ${when});`,
    ])
    .join('\n');
}

/** What makes an empty file the app's database. */
export function newDatabaseScript(): string {
  const schema = migrationScript(migrations);
  return `PRAGMA journal_mode = WAL; BEGIN IMMEDIATE; ${RECORD_TABLE} ${schema} COMMIT;`;
}
