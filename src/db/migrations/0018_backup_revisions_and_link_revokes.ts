/*
 * Sets up the revision counter for backups and a table of revoked report links, then attaches
 * triggers to the data tables and to settings. The counter is a single row with id 1, inserted at
 * revision 1 before the triggers are created.
 */
import {backupTriggers, settingTriggers} from './backup-triggers';

/**
 * Covers only tables that exist by this migration. One created later has to be passed to
 * backupTriggers by its own migration, as 0026, 0028, 0030 and 0033 do.
 */
const TABLES = [
  'cash_ops',
  'consumption_norms',
  'llm_jobs',
  'materials',
  'object_works',
  'objects',
  'output_items',
  'output_photos',
  'outputs',
  'purchase_items',
  'purchases',
  'report_templates',
  'work_types',
  'writeoffs',
  'purchase_photos',
  'report_lines',
  'reports',
  'material_uses',
  'material_stock',
  'stock_moves',
  'trash',
  'buy_items',
];

// State of this phone and of the copies themselves: writing it leaves a backup up to date.
const UNCOUNTED_SETTINGS = [
  'device_token',
  'llm_endpoint',
  'backup_dir_uri',
  'backup_last_at',
  'backup_last_error',
  'backup_last_revision',
  'cloud_backup_last_revision',
  'cloud_backup_snapshot',
  'cloud_backup_key',
  'cloud_backup_consent_at',
  'cloud_backup_consent_version',
  'share_log',
  'cloud_backup_last_at',
  'cloud_backup_pending',
  'cloud_backup_wifi_only',
  'update_info',
  'update_checked_at',
  'update_dismissed_code',
  'import_consumed_ids',
  'account',
  'data_id_claimed',
  'auth_available',
  'evening_reminder',
  'ai_consent_sync',
];

/**
 * The triggers come last because SQLite refuses one on a missing table.
 */
export default `
CREATE TABLE backup_state (
  id integer PRIMARY KEY NOT NULL,
  revision integer DEFAULT 0 NOT NULL
);
--> statement-breakpoint
INSERT INTO backup_state (id, revision) VALUES (1, 1);
--> statement-breakpoint
CREATE TABLE report_link_revocations (
  link_id integer PRIMARY KEY NOT NULL,
  report_id text NOT NULL,
  created_at text NOT NULL
);
--> statement-breakpoint
${backupTriggers(...TABLES)}
--> statement-breakpoint
${settingTriggers(UNCOUNTED_SETTINGS)}
`;
