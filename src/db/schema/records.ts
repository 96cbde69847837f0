/*
 * Declares the SQLite tables for reports, settings, content packs, LLM jobs, the trash and the
 * backup counter. Lines hang on a report, and a report on an object, through foreign keys. The
 * spread `recordColumns` bring the stamps, such as `created_at` and `deleted_at`, that some
 * indexes use.
 */
import {index, integer, real, sqliteTable, text, uniqueIndex} from 'drizzle-orm/sqlite-core';
import {
  CONTENT_PACK_KINDS,
  LLM_JOB_KINDS,
  LLM_JOB_STATUSES,
  RENDER_MODES,
  SERVER_ERROR_KINDS,
} from '#/domain/enumerations';
import {flag, recordColumns} from './columns';
import {objects} from './ledger';

export const reports = sqliteTable(
  'reports',
  {
    ...recordColumns,
    object_id: text()
      .notNull()
      .references(() => objects.id),
    period_from: text().notNull(),
    period_to: text().notNull(),
    total_fact: integer().notNull(),
    total_billed: integer().notNull(),
    sent_at: text(),
    format: text(),
    link_id: integer(),
    link_url: text(),
    link_status: text(),
    accepted_by: text(),
    accepted_at: text(),
    comments_json: text(),
    edited_at: text(),
    split_zones: integer(),
    sent_words: text(),
  },
  t => [index('reports_object_idx').on(t.object_id)],
);

/**
 * Name, unit and prices are the line's own, so it can be read without `source_id`, which may be
 * null and has no foreign key. Quantities are real but prices integers: 1.5 at 333 makes 499.5,
 * which needs rounding to stay whole.
 */
export const reportLines = sqliteTable(
  'report_lines',
  {
    ...recordColumns,
    report_id: text()
      .notNull()
      .references(() => reports.id),
    kind: text({enum: ['work', 'material', 'extra']}).notNull(),
    source_id: text(),
    name: text().notNull(),
    unit: text().notNull(),
    qty_fact: real().notNull(),
    qty_billed: real().notNull(),
    price_fact: integer().notNull(),
    price_billed: integer().notNull(),
    is_adjusted: flag(),
    price_overridden: flag(),
    is_stock: flag(),
    zone: text(),
  },
  t => [index('report_lines_report_idx').on(t.report_id)],
);

export const reportTemplates = sqliteTable('report_templates', {
  ...recordColumns,
  name: text().notNull(),
  source_file_uri: text(),
  mapping_json: text().notNull(),
  render_mode: text({enum: RENDER_MODES}).notNull().default('device'),
});

/**
 * The unique index counts soft-deleted rows too: a key that comes back has to revive its old row,
 * as a second insert would fail.
 */
export const settings = sqliteTable(
  'settings',
  {
    ...recordColumns,
    key: text().notNull(),
    value: text(),
  },
  t => [uniqueIndex('settings_key_uq').on(t.key)],
);

/**
 * `version` is not part of the unique index, so version 2 of a pack must take the place of version
 * 1 in its row.
 */
export const contentPacks = sqliteTable(
  'content_packs',
  {
    ...recordColumns,
    kind: text({enum: CONTENT_PACK_KINDS}).notNull(),
    key: text().notNull(),
    version: integer().notNull(),
    payload_json: text().notNull(),
    fetched_at: text().notNull(),
  },
  t => [uniqueIndex('content_packs_kind_key_uq').on(t.kind, t.key)],
);

/**
 * `deleted_at` leads the second index so that live jobs, where it is null, can be read in order of
 * `created_at` without a sort.
 */
export const llmJobs = sqliteTable(
  'llm_jobs',
  {
    ...recordColumns,
    kind: text({enum: LLM_JOB_KINDS}).notNull(),
    payload_uri: text(),
    context_json: text(),
    status: text({enum: LLM_JOB_STATUSES}).notNull().default('pending'),
    attempts: integer().notNull().default(0),
    result_json: text(),
    error: text(),
    wait_until: text(),
    draft_json: text(),
    error_kind: text({enum: SERVER_ERROR_KINDS}),
  },
  t => [
    index('llm_jobs_status_idx').on(t.status),
    index('llm_jobs_live_idx').on(t.deleted_at, t.created_at),
  ],
);

/**
 * `record_id` and `object_id` are no foreign keys, so an entry can outlast the records it names.
 */
export const trash = sqliteTable(
  'trash',
  {
    ...recordColumns,
    kind: text().notNull(),
    record_id: text().notNull(),
    record_date: text(),
    label: text().notNull(),
    amount: integer(),
    object_id: text(),
    restored_at: text(),
    restored_id: text(),
  },
  t => [index('trash_deleted_idx').on(t.created_at)],
);

/** One row: how many changes the data that a backup carries has seen. */
export const backupState = sqliteTable('backup_state', {
  id: integer().primaryKey().notNull(),
  revision: integer().notNull().default(0),
});

/**
 * With `link_id` as the key a link has one row at most, and without a reference to `reports` that
 * row can outlive its report.
 */
export const reportLinkRevocations = sqliteTable('report_link_revocations', {
  link_id: integer().primaryKey().notNull(),
  report_id: text().notNull(),
  created_at: text().notNull(),
});
