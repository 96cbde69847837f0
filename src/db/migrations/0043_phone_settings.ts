/*
 * Replaces the settings triggers from 0018 with ones built from a longer list of uncounted keys.
 * That list keeps every key 0018 had, so no setting starts to count that did not before.
 */
import {settingTriggers} from './backup-triggers';

// No copy brings them back, or nobody would miss them.
export const UNCOUNTED_SETTINGS = [
  'razu_auth_epoch',
  'razu_identity',
  'razu_brigade_names',
  'razu_brigade_map',
  'razu_team_notice',
  'razu_team_pending',
  'razu_member_crews',
  'razu_team_member_hint',
  'razu_brigade_invites',
  'llm_endpoint',
  'device_token',
  'update_info',
  'update_checked_at',
  'update_dismissed_code',
  'cloud_backup_consent_version',
  'import_consumed_ids',
  'backup_dir_uri',
  'backup_last_at',
  'backup_last_revision',
  'cloud_backup_last_revision',
  'cloud_backup_snapshot',
  'backup_last_error',
  'cloud_backup_key',
  'cloud_backup_consent_at',
  'cloud_backup_last_at',
  'cloud_backup_pending',
  'cloud_backup_wifi_only',
  'data_id_claimed',
  'auth_available',
  'account',
  'evening_reminder',
  'share_log',
  'ai_consent_sync',
  'notify_prefs',
  'notify_pending',
  'push_registered',
  'source_asked',
  'taken_shares',
  'photo_errand',
  'team_unpriced',
  'team_unsummed',
  'books_replaced_at',
  'held_files',
  'backup_missing_files',
  'cloud_backup_key_unsaved',
  'cloud_backup_last_error',
  'cloud_backup_missing_files',
  'backup_phone_at',
  'backup_phone_revision',
];

/**
 * Turns insert into DROP TRIGGER backup_dirty_settings_insert. There is no IF EXISTS, so the
 * triggers from 0018 must be in place.
 */
export const DROPPED = ['insert', 'update', 'delete']
  .map(operation => `DROP TRIGGER backup_dirty_settings_${operation};`)
  .join('\n--> statement-breakpoint\n');

/**
 * The old triggers go first, since they would otherwise still act on keys the new list leaves out.
 * The last step clears a stored backup error only if it begins with the given prefix.
 */
export default `
${DROPPED}
--> statement-breakpoint
${settingTriggers(UNCOUNTED_SETTINGS)}
--> statement-breakpoint
UPDATE settings SET value = '' WHERE key = 'backup_last_error' AND value LIKE 'копия на сервер: %';
`;
