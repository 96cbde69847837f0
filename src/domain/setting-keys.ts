/**
 * What sets a setting apart from ordinary data of the books:
 * - `personal`: kept in the personal database, whichever workspace is open;
 * - `secret`: encrypted at rest;
 * - `phone`: backups leave it out, a restore leaves it alone, and no change of it makes a backup due;
 * - `uncounted`: a change of it makes no backup due, though backups carry it;
 * - `lasting`: a start over leaves it.
 */
type SettingTrait = 'personal' | 'secret' | 'uncounted' | 'phone' | 'lasting';

/** Every setting of the app; a new one is described here and nowhere else. */
const TRAITS = {
  razu_auth_epoch: ['personal', 'phone', 'lasting'],
  razu_identity: ['personal', 'phone', 'lasting'],
  razu_brigade_names: ['personal', 'phone', 'lasting'],
  razu_brigade_map: ['personal', 'phone', 'lasting'],
  razu_team_notice: ['personal', 'phone', 'lasting'],
  razu_team_pending: ['personal', 'phone', 'lasting'],
  razu_team_proposals: ['personal'],
  razu_member_crews: ['personal', 'phone'],
  razu_team_member_hint: ['personal', 'phone', 'lasting'],
  razu_brigade_invites: ['personal', 'phone', 'lasting'],
  consumables_mode: [],
  profile_name: ['personal'],
  profile_phone: ['personal'],
  llm_endpoint: ['personal', 'phone', 'lasting'],
  device_token: ['personal', 'secret', 'phone', 'lasting'],
  active_preset: [],
  theme_mode: ['personal', 'lasting'],
  text_scale: ['personal'],
  text_weight: ['personal'],
  haptics: ['personal'],
  report_extras_mine: [],
  update_info: ['phone', 'lasting'],
  update_checked_at: ['phone', 'lasting'],
  update_dismissed_code: ['phone', 'lasting'],
  update_channel: [],
  link_comments_hidden: [],
  cloud_backup_consent_version: ['phone', 'lasting'],
  audit_dismissed: [],
  accepted_prices: [],
  materials_apart: [],
  replaced_prices: [],
  import_consumed_ids: ['phone', 'lasting'],
  backup_dir_uri: ['phone', 'lasting'],
  backup_last_at: ['phone'],
  backup_last_revision: ['phone'],
  cloud_backup_last_revision: ['phone'],
  cloud_backup_snapshot: ['phone'],
  backup_last_error: ['phone'],
  cloud_backup_key: ['secret', 'phone'],
  cloud_backup_consent_at: ['phone'],
  cloud_backup_last_at: ['phone'],
  cloud_backup_pending: ['phone'],
  cloud_backup_wifi_only: ['phone', 'lasting'],
  data_id: [],
  data_id_claimed: ['phone', 'lasting'],
  in_account: [],
  auth_available: ['personal', 'phone', 'lasting'],
  account: ['personal', 'phone', 'lasting'],
  account_names: ['personal', 'phone', 'lasting'],
  guide_dismissed: [],
  insights_hidden: [],
  evening_reminder: ['personal', 'phone', 'lasting'],
  buy_reminder: ['personal'],
  receipt_email: [],
  share_log: ['uncounted'],
  ai_consent_version: ['personal'],
  ai_consent_at: ['personal'],
  ai_consent_sync: ['personal', 'uncounted'],
  output_drafts: [],
  price_import: [],
  price_pages: [],
  price_lines: [],
  report_intros: [],
  reports_handed_over: [],
  feedback_draft: [],
  notify_prefs: ['personal', 'phone'],
  notify_pending: ['personal', 'phone'],
  notifications_asked: ['personal', 'phone', 'lasting'],
  push_registered: ['personal', 'phone', 'lasting'],
  warehouse_groups: ['personal'],
  source_asked: ['phone', 'lasting'],
  taken_shares: ['phone', 'lasting'],
  photo_errand: ['phone', 'lasting'],
  team_unpriced: ['phone'],
  stock_explained: [],
  crews_continued: [],
  former_crews: [],
  crew_material_names: [],
  decided_for_crews: [],
  team_unsummed: ['phone'],
  books_replaced_at: ['phone', 'lasting'],
  held_files: ['phone', 'lasting'],
  backup_missing_files: ['phone'],
  cloud_backup_key_unsaved: ['phone'],
  cloud_backup_last_error: ['phone'],
  cloud_backup_missing_files: ['phone'],
  backup_phone_at: ['phone'],
  backup_phone_revision: ['phone'],
} satisfies Record<string, readonly SettingTrait[]>;

export type SettingKey = keyof typeof TRAITS;

export const SETTING_KEYS = Object.keys(TRAITS) as readonly SettingKey[];

export function settingsThatAre(trait: SettingTrait): readonly SettingKey[] {
  return SETTING_KEYS.filter(key => (TRAITS[key] as readonly SettingTrait[]).includes(trait));
}
