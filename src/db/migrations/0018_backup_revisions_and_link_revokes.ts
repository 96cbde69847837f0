import {backupTriggers} from './backup-triggers';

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
]
  .map(key => `'${key}'`)
  .join(', ');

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
CREATE TRIGGER backup_dirty_settings_insert AFTER INSERT ON settings
WHEN NEW.key NOT IN (${UNCOUNTED_SETTINGS})
BEGIN
  UPDATE backup_state SET revision = revision + 1 WHERE id = 1;
END;
--> statement-breakpoint
CREATE TRIGGER backup_dirty_settings_update AFTER UPDATE ON settings
WHEN NEW.key NOT IN (${UNCOUNTED_SETTINGS})
  AND (NEW.value IS NOT OLD.value OR NEW.deleted_at IS NOT OLD.deleted_at OR NEW.key IS NOT OLD.key)
BEGIN
  UPDATE backup_state SET revision = revision + 1 WHERE id = 1;
END;
--> statement-breakpoint
CREATE TRIGGER backup_dirty_settings_delete AFTER DELETE ON settings
WHEN OLD.key NOT IN (${UNCOUNTED_SETTINGS})
BEGIN
  UPDATE backup_state SET revision = revision + 1 WHERE id = 1;
END;
`;
