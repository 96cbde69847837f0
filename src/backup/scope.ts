import {settingsThatAre} from '#/domain';
import {quote} from '#/sync/capture/statements';
import type {SqlRunner} from './sql-runner';
import {countRows, hasColumn, tablesOf} from './sql-runner';

/** A copy leaves them out, and a restore leaves the phone's own in place. */
export const DEVICE_SETTINGS: readonly string[] = settingsThatAre('phone');

export const START_OVER_KEEP: readonly string[] = settingsThatAre('lasting');

/** A copy says by this setting that an account holds its books, too. */
export const IN_ACCOUNT = 'in_account';

export const MIGRATION_JOURNAL = '__drizzle_migrations';

/** A copy has these tables empty, and a restore leaves the phone's own rows in place. */
export const EMPTIED_TABLES = [
  'razu_return_marks',
  'razu_transfer_markers',
  'backup_state',
  'report_link_revocations',
];

const PHONE_TABLES = [MIGRATION_JOURNAL, 'content_packs', ...EMPTIED_TABLES];

/** A team table with rows of the books: without them a member's records would be new work. */
export const REQUEST_DRAFTS = '_team_drafts';

/**
 * Gives and payouts that are booked, and that the server may never have heard of. It can't rebuild
 * them as it does the others, and without its row such an entry could be neither sent nor cancelled.
 */
export const UNSENT_ROWS: Readonly<Record<string, string>> = {
  _team_handovers: `status IN ('queued', 'cancel_queued', 'failed')`,
  _team_payouts: `status = 'queued'`,
};

export function isTeamTable(table: string): boolean {
  return table.startsWith('_team_');
}

export function isRestoredTable(table: string): boolean {
  if (table === REQUEST_DRAFTS) return true;
  return !PHONE_TABLES.includes(table) && !table.startsWith('_razu_') && !isTeamTable(table);
}

export function restorableTables(runner: SqlRunner, schema = 'main'): string[] {
  // In an old schema no draft is tied to a record yet.
  const tiesDrafts = hasColumn(runner, REQUEST_DRAFTS, 'record_id', schema);
  return tablesOf(runner, schema)
    .filter(table => (table === REQUEST_DRAFTS ? tiesDrafts : isRestoredTable(table)))
    .sort();
}

export const ALL_ROWS = '1';

/** The rows of a table that travel with the books, as a condition in SQL; the others are the phone's. */
export function travellingRows(table: string): string {
  if (table === 'settings') return `key NOT IN (${DEVICE_SETTINGS.map(key => `'${key}'`).join()})`;
  if (table === REQUEST_DRAFTS) return 'record_id IS NOT NULL';
  return isRestoredTable(table) ? ALL_ROWS : (UNSENT_ROWS[table] ?? '0');
}

/** Stands for the version of a database's schema. */
export function migrationCount(runner: SqlRunner, schema = 'main'): number {
  if (!tablesOf(runner, schema).includes(MIGRATION_JOURNAL)) return 0;
  return countRows(runner, `${quote(schema)}.${MIGRATION_JOURNAL}`);
}
