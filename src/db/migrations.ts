import m0000 from './migrations/0000_init';
import m0001 from './migrations/0001_purchase_photos';
import m0002 from './migrations/0002_llm_jobs_wait_until';
import m0003 from './migrations/0003_customer_supplied';
import m0004 from './migrations/0004_reports';
import m0005 from './migrations/0005_report_links';
import m0006 from './migrations/0006_customer_stock_by_object';
import m0007 from './migrations/0007_report_editor';
import m0008 from './migrations/0008_reusable_materials';
import m0009 from './migrations/0009_job_draft';
import m0010 from './migrations/0010_stock_by_place';
import m0011 from './migrations/0011_drop_customer_stock';
import m0012 from './migrations/0012_purchase_no_document';
import m0013 from './migrations/0013_object_dates';
import m0014 from './migrations/0014_trash';
import m0015 from './migrations/0015_buy_list';
import m0016 from './migrations/0016_report_docs';
import m0017 from './migrations/0017_output_note';
import m0018 from './migrations/0018_backup_revisions_and_link_revokes';
import m0019 from './migrations/0019_razu_local_transfer';
import m0020 from './migrations/0020_razu_return_marks';
import m0021 from './migrations/0021_team_queue';
import m0022 from './migrations/0022_team_status';
import m0023 from './migrations/0023_team_requests';
import m0024 from './migrations/0024_team_commands';
import m0025 from './migrations/0025_report_zones';
import m0026 from './migrations/0026_brigade_links';
import m0027 from './migrations/0027_brigade_link_color';
import m0028 from './migrations/0028_brigade_reports';
import m0029 from './migrations/0029_brigade_inbox';
import m0030 from './migrations/0030_brigade_payouts';
import m0031 from './migrations/0031_payout_edit';
import m0032 from './migrations/0032_material_terms';
import m0033 from './migrations/0033_handovers';
import m0034 from './migrations/0034_member_handovers';
import m0035 from './migrations/0035_job_error_kind';
import m0036 from './migrations/0036_settled_clashes';
import m0037 from './migrations/0037_changes_by_material';
import m0038 from './migrations/0038_sums_by_object';
import m0039 from './migrations/0039_made_here';
import m0040 from './migrations/0040_unrecorded_stock';
import m0041 from './migrations/0041_place_in_order';
import m0042 from './migrations/0042_stock_by_records';
import m0043 from './migrations/0043_phone_settings';
import m0044 from './migrations/0044_restored_books';
import m0045 from './migrations/0045_notifications_asked';

/** The text of each migration, at its place in the journal. */
export const migrationTexts: readonly string[] = [
  m0000,
  m0001,
  m0002,
  m0003,
  m0004,
  m0005,
  m0006,
  m0007,
  m0008,
  m0009,
  m0010,
  m0011,
  m0012,
  m0013,
  m0014,
  m0015,
  m0016,
  m0017,
  m0018,
  m0019,
  m0020,
  m0021,
  m0022,
  m0023,
  m0024,
  m0025,
  m0026,
  m0027,
  m0028,
  m0029,
  m0030,
  m0031,
  m0032,
  m0033,
  m0034,
  m0035,
  m0036,
  m0037,
  m0038,
  m0039,
  m0040,
  m0041,
  m0042,
  m0043,
  m0044,
  m0045,
];
