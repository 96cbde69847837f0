/*
 * Lays out the SQLite tables through which the books are synced with a server and shared between
 * their owner and a crew member. Local changes wait in an outbox keyed by entity and record id;
 * known server revisions and held-back rows use the same key, so the three can be matched record
 * by record. Payouts, hand-overs, member reports and returns start as 'queued' with `attempted` 0
 * on the side that sends them, while the crew member's copies of payouts and hand-overs have no
 * default status or revision. Foreign keys tie local links, works and sent reports to the ledger;
 * other ids are plain text that the database doesn't check.
 */
import {sql} from 'drizzle-orm';
import {
  index,
  integer,
  primaryKey,
  real,
  sqliteTable,
  text,
  uniqueIndex,
} from 'drizzle-orm/sqlite-core';
import {mergedAt} from './columns';
import {objects, objectWorks} from './ledger';
import {reports} from './records';

// Tables beginning with `_team_` are this phone's bookkeeping of crew work; those beginning with
// `brigade_` are data that backups carry. None has soft deletion: an unwanted row is removed.

// The sync engine.

/** One row, with `id` 1. */
export const teamState = sqliteTable('_team_state', {
  id: integer().primaryKey().notNull(),
  account: integer(),
  space: text(),
  space_confirmed: integer().notNull().default(0),
  cursor: integer().notNull().default(0),
  sequence: integer().notNull().default(0),
  suppressed: integer().notNull().default(0),
  armed: integer().notNull().default(0),
  status: text().notNull().default('ok'),
  last_error: text(),
  attempts: integer().notNull().default(0),
  retry_at: text(),
  conflict: text(),
  member_account: integer(),
  member_local: integer().notNull().default(0),
  payouts: integer().notNull().default(0),
  labor_filled: integer().notNull().default(0),
  handovers: integer().notNull().default(0),
  member_handovers: integer().notNull().default(0),
  settling: integer().notNull().default(0),
  clash: text(),
  restored: integer().notNull().default(0),
  /** 1 when another device of these books has ever entered anything, be it lost by now. */
  other_device: integer().notNull().default(0),
  /** Till when it passes for one in use; null once it has been silent for so long. */
  other_device_until: text(),
  /** 1 once a pull of an empty space has come to its end, which leaves no cursor to tell of it. */
  pulled: integer().notNull().default(0),
  /** Records that were changed on both sides, of which the user is still to be told how it ended. */
  settled: text(),
});

/** The outbox: one row a changed record. */
export const teamDirty = sqliteTable(
  '_team_dirty',
  {
    entity: text().notNull(),
    record_id: text().notNull(),
    seq: integer().notNull(),
    body: text().notNull(),
  },
  t => [
    primaryKey({columns: [t.entity, t.record_id]}),
    index('_team_dirty_deleted_idx')
      .on(t.entity)
      .where(sql`json_valid(${t.body}) AND ${t.body} ->> '$.deleted'`),
  ],
);

/** The one batch that is on its way. */
export const teamPending = sqliteTable('_team_pending', {
  id: integer().primaryKey().notNull(),
  batch: text().notNull(),
});

/**
 * A record has one row here, so a newer revision must update it: inserting another for the same
 * entity and id fails. `data` is the base for comparing two sides: if it says a=1, b=1, this phone
 * a=2, b=1 and the server a=1, b=3, then each side changed another field and a=2, b=3 loses
 * nothing. Where it is null there is no such base.
 */
export const teamVersions = sqliteTable(
  '_team_versions',
  {
    entity: text().notNull(),
    record_id: text().notNull(),
    revision: integer().notNull(),
    /** 1 when the server has the record from this phone. */
    made_here: integer().notNull().default(0),
    /** What the record says at that revision, where changes of different fields may both stand. */
    data: text(),
  },
  t => [primaryKey({columns: [t.entity, t.record_id]})],
);

/** Outbox rows held back from sending. */
export const teamQuarantine = sqliteTable(
  '_team_quarantine',
  {
    entity: text().notNull(),
    record_id: text().notNull(),
    seq: integer().notNull(),
    reason: text().notNull(),
  },
  t => [primaryKey({columns: [t.entity, t.record_id]})],
);

/**
 * `local_uri` is required, so a file gets its row once its place on the device is known, while
 * `sha256` may be null and a reader has to allow for a missing hash. As `file_id` alone is the
 * key, a file has one local place at a time.
 */
export const teamFiles = sqliteTable('_team_files', {
  file_id: text().primaryKey().notNull(),
  local_uri: text().notNull(),
  sha256: text(),
});

/** Triggers set aside while migrations run. */
export const teamTriggerStash = sqliteTable('_team_trigger_stash', {
  name: text().primaryKey().notNull(),
  sql: text().notNull(),
});

// The owner's side.

export const teamInbox = sqliteTable(
  '_team_inbox',
  {
    request_id: text().primaryKey().notNull(),
    space: text().notNull(),
    member_id: text().notNull(),
    object_id: text(),
    kind: text().notNull(),
    status: text().notNull(),
    date: text(),
    view: text().notNull(),
    fetched_at: text().notNull(),
  },
  t => [index('_team_inbox_object_idx').on(t.object_id)],
);

/** What the server has last said of the owner's crews: it stands there without a network, too. */
export const teamAnswers = sqliteTable('_team_answers', {
  what: text().primaryKey().notNull(),
  space: text().notNull(),
  day: text().notNull(),
  answer: text().notNull(),
});

/** Crew requests and web commands that have become ledger records here. */
export const teamApplied = sqliteTable('_team_applied', {
  request_id: text().primaryKey().notNull(),
  records: text().notNull(),
  reported_at: text(),
  created_at: text().notNull(),
  gen: integer().notNull().default(0),
  member_id: text(),
  brigade: text(),
});

/**
 * The command's id is the key, so the same command can't be entered twice by a plain insert. Its
 * outcome (`status`, `error`, `records`) is kept apart from `reported`, which starts at 0: a
 * command may be done here before that has been told. `status` has no default and must come with
 * the insert. The one index is by object, so a search by `next_at` or `status` reads the whole
 * table.
 */
export const teamCommands = sqliteTable(
  '_team_commands',
  {
    id: text().primaryKey().notNull(),
    kind: text().notNull(),
    object_id: text(),
    status: text().notNull(),
    error: text(),
    records: text(),
    attempts: integer().notNull().default(0),
    next_at: text(),
    reported: integer().notNull().default(0),
    created_at: text().notNull(),
    updated_at: text().notNull(),
  },
  t => [index('_team_commands_object_idx').on(t.object_id)],
);

/**
 * An insert that leaves out `kind`, `status`, `rev` and `attempted` makes a 'give' that is
 * 'queued' at revision 0 and not yet attempted; any other kind must be named. The index begins
 * with `member_id`: it serves a search by member, or by member and object, but not by object
 * alone. `source_object_id` may be null, whereas `object_id` is required.
 */
export const teamHandovers = sqliteTable(
  '_team_handovers',
  {
    id: text().primaryKey().notNull(),
    space: text().notNull(),
    member_id: text().notNull(),
    brigade: text(),
    kind: text().notNull().default('give'),
    object_id: text().notNull(),
    source_object_id: text(),
    lines: text().notNull(),
    note: text(),
    status: text().notNull().default('queued'),
    rev: integer().notNull().default(0),
    member_note: text(),
    reason: text(),
    error: text(),
    attempted: integer().notNull().default(0),
    applied_at: text(),
    created_at: text().notNull(),
    updated_at: text().notNull(),
  },
  t => [index('_team_handovers_member_idx').on(t.member_id, t.object_id)],
);

/**
 * `cash_op_id` is required, so the id of the cash operation must be known before the payout is
 * written. Its index isn't unique: a search by operation has to reckon with several rows.
 * `report_id` and `batch_id` are optional, so a payout can stand without either. An edit has its
 * own columns, `edit_pending` and `edit_base`, beside `status`, which lets a payout keep its
 * status while an edit waits.
 */
export const teamPayouts = sqliteTable(
  '_team_payouts',
  {
    id: text().primaryKey().notNull(),
    space: text().notNull(),
    member_id: text().notNull(),
    brigade: text(),
    object_id: text().notNull(),
    report_id: text(),
    batch_id: text(),
    amount: integer().notNull(),
    pay_date: text().notNull(),
    note: text(),
    cash_op_id: text().notNull(),
    rev: integer().notNull().default(0),
    status: text().notNull().default('queued'),
    via: text().notNull().default('phone'),
    cancel_reason: text(),
    error: text(),
    attempted: integer().notNull().default(0),
    created_at: text().notNull(),
    updated_at: text().notNull(),
    edit_pending: integer().notNull().default(0),
    edit_base: text(),
  },
  t => [
    index('_team_payouts_member_idx').on(t.member_id),
    index('_team_payouts_cash_idx').on(t.cash_op_id),
  ],
);

/**
 * Keyed by the request, so applying the same request again can't add its labor a second time
 * through a plain insert. It also means that a request has one figure, for one object and one
 * date; a changed figure has to update the row.
 */
export const brigadeLabor = sqliteTable(
  'brigade_labor',
  {
    request_id: text().primaryKey().notNull(),
    object_id: text().notNull(),
    labor_date: text().notNull(),
    labor: integer().notNull(),
    member_id: text(),
    created_at: text().notNull(),
  },
  t => [index('brigade_labor_object_idx').on(t.object_id)],
);

/** A crew member's reserve of a material on an object is the sum of `qty`. */
export const brigadeGiven = sqliteTable(
  'brigade_given',
  {
    id: text().primaryKey().notNull(),
    member_id: text().notNull(),
    object_id: text().notNull(),
    material_id: text().notNull(),
    part: text().notNull(),
    qty: real().notNull(),
    source: text().notNull(),
    ref_id: text().notNull(),
    move_id: text(),
    created_at: text().notNull(),
    merged_at: mergedAt(),
  },
  t => [
    index('brigade_given_place_idx').on(t.object_id, t.material_id),
    index('brigade_given_ref_idx').on(t.ref_id),
    index('brigade_given_move_idx').on(t.move_id),
  ],
);

// The crew member's side.

export const teamMemberObjects = sqliteTable(
  '_team_member_objects',
  {
    account: integer().notNull(),
    space: text().notNull(),
    object_id: text().notNull(),
    space_name: text().notNull(),
    brigade: text(),
    name: text().notNull(),
    address: text(),
    view: text(),
    fetched_at: text().notNull(),
  },
  t => [primaryKey({columns: [t.account, t.space, t.object_id]})],
);

/**
 * `id` is the draft's own and `request_id` isn't unique, so several drafts may share a request.
 * `rev` has no default, unlike in the payout and hand-over tables: null means that no revision is
 * known, which differs from 0. The first index serves searches by account, by account and space,
 * or by all three; the second finds a draft by `record_entity` and `local_id`, not by `record_id`.
 */
export const teamDrafts = sqliteTable(
  '_team_drafts',
  {
    id: text().primaryKey().notNull(),
    request_id: text().notNull(),
    account: integer().notNull(),
    space: text().notNull(),
    object_id: text().notNull(),
    kind: text().notNull(),
    body: text().notNull(),
    status: text().notNull().default('draft'),
    reject_reason: text(),
    error: text(),
    created_at: text().notNull(),
    updated_at: text().notNull(),
    record_entity: text(),
    record_id: text(),
    rev: integer(),
    local_id: text(),
  },
  t => [
    index('_team_drafts_account_idx').on(t.account, t.space, t.object_id),
    index('_team_drafts_record_idx').on(t.record_entity, t.local_id),
  ],
);

/** Local objects that mirror an owner's. */
export const brigadeLinks = sqliteTable(
  'brigade_links',
  {
    object_id: text()
      .primaryKey()
      .notNull()
      .references(() => objects.id),
    account: integer().notNull(),
    space: text().notNull(),
    owner_object_id: text().notNull(),
    space_name: text().notNull(),
    brigade: text(),
    rates_at: text(),
    revoked_at: text(),
    disabled_at: text(),
    created_at: text().notNull(),
    updated_at: text().notNull(),
    color: integer(),
    member_id: text(),
    material_terms: text().notNull().default('compensate'),
  },
  t => [uniqueIndex('brigade_links_owner_uq').on(t.space, t.owner_object_id)],
);

/**
 * Maps a local work to its remote one. The key makes this one remote id a work, but nothing keeps
 * two works from naming the same `remote_id`, so a search that way may find several. Because of
 * the reference, where foreign keys are enforced this row has to go before its work can be
 * deleted. `object_id` is held here too, which spares a join when selecting by object.
 */
export const brigadeWorks = sqliteTable('brigade_works', {
  object_work_id: text()
    .primaryKey()
    .notNull()
    .references(() => objectWorks.id),
  object_id: text().notNull(),
  space: text().notNull(),
  remote_id: text().notNull(),
});

/**
 * The key is the material alone, so a local material can't be tied to two spaces at once: a second
 * space needs a material of its own. Name and unit are kept with the mapping and can be read even
 * if the material itself is renamed or gone, as there is no foreign key.
 */
export const brigadeMaterials = sqliteTable('brigade_materials', {
  material_id: text().primaryKey().notNull(),
  space: text().notNull(),
  remote_id: text().notNull(),
  name: text().notNull(),
  unit: text().notNull(),
});

/** One row each time a member's report is sent to the owner. */
export const brigadeReports = sqliteTable(
  'brigade_reports',
  {
    id: text().primaryKey().notNull(),
    report_id: text()
      .notNull()
      .references(() => reports.id),
    object_id: text().notNull(),
    account: integer().notNull(),
    space: text().notNull(),
    owner_object_id: text().notNull(),
    period_from: text().notNull(),
    period_to: text().notNull(),
    request_ids: text().notNull(),
    status: text().notNull().default('queued'),
    attempted: integer().notNull().default(0),
    works_total: integer().notNull().default(0),
    materials_total: integer().notNull().default(0),
    total: integer().notNull().default(0),
    lines: text(),
    return_reason: text(),
    accepted_at: text(),
    error: text(),
    created_at: text().notNull(),
    updated_at: text().notNull(),
  },
  t => [
    index('brigade_reports_report_idx').on(t.report_id),
    index('brigade_reports_object_idx').on(t.object_id),
  ],
);

/**
 * `id` alone is the key, so revision 2 of a payout has to update the row of revision 1 and can't
 * stand beside it. Neither `rev` nor `status` has a default: whoever writes the row must know
 * both. `seen_at` is apart from `status`, so marking a notice as seen needn't touch the state of
 * the payout.
 */
export const brigadePayouts = sqliteTable(
  'brigade_payouts',
  {
    id: text().primaryKey().notNull(),
    space: text().notNull(),
    object_id: text().notNull(),
    cash_op_id: text().notNull(),
    report_id: text(),
    rev: integer().notNull(),
    status: text().notNull(),
    amount: integer().notNull(),
    pay_date: text().notNull(),
    cancel_reason: text(),
    notice: text(),
    seen_at: text(),
    updated_at: text().notNull(),
  },
  t => [
    index('brigade_payouts_object_idx').on(t.object_id),
    index('brigade_payouts_cash_idx').on(t.cash_op_id),
  ],
);

/**
 * `received_at` and `applied_at` are separate and both may be null, so a hand-over can be received
 * without being applied yet. `note` and `member_note` are apart as well: writing the one leaves
 * the other alone. As with payouts, a later revision updates the same row.
 */
export const brigadeHandovers = sqliteTable(
  'brigade_handovers',
  {
    id: text().primaryKey().notNull(),
    space: text().notNull(),
    object_id: text().notNull(),
    rev: integer().notNull(),
    status: text().notNull(),
    lines: text().notNull(),
    note: text(),
    member_note: text(),
    reason: text(),
    received_at: text(),
    applied_at: text(),
    notice: text(),
    seen_at: text(),
    created_at: text().notNull(),
    updated_at: text().notNull(),
  },
  t => [index('brigade_handovers_object_idx').on(t.object_id)],
);

/**
 * Unlike the two tables above, a return starts on this phone, hence the defaults: an insert needs
 * the id, space, object, lines and both times, and the rest comes out as 'queued', revision 0, not
 * attempted. `error` and `reason` are kept apart, so setting one doesn't wipe the other.
 */
export const brigadeReturns = sqliteTable(
  'brigade_returns',
  {
    id: text().primaryKey().notNull(),
    space: text().notNull(),
    object_id: text().notNull(),
    lines: text().notNull(),
    note: text(),
    status: text().notNull().default('queued'),
    rev: integer().notNull().default(0),
    error: text(),
    reason: text(),
    attempted: integer().notNull().default(0),
    restored_at: text(),
    notice: text(),
    created_at: text().notNull(),
    updated_at: text().notNull(),
  },
  t => [index('brigade_returns_object_idx').on(t.object_id)],
);

// Objects that an earlier release moved out to a crew; only old databases hold such marks.

export const razuTransferMarkers = sqliteTable(
  'razu_transfer_markers',
  {
    id: text().primaryKey().notNull(),
    object_id: text().notNull(),
    space_id: text().notNull(),
    phase: text().notNull(),
    source_fingerprint: text().notNull(),
    archive_json: text().notNull(),
    backup_uri: text().notNull(),
    workspace_uri: text().notNull(),
    receipt_json: text(),
    created_at: text().notNull(),
    updated_at: text().notNull(),
  },
  t => [
    uniqueIndex('razu_transfer_one_live_object')
      .on(t.object_id)
      .where(sql`phase IN ('applied', 'active', 'rolling_back')`),
  ],
);

/**
 * The partial index allows an object one mark in phase 'prepared' and any number in other phases.
 * A second 'prepared' mark fails until the first changes phase or is removed, even if it names
 * another space, since `space_id` is not in the index.
 */
export const razuReturnMarks = sqliteTable(
  'razu_return_marks',
  {
    id: text().primaryKey().notNull(),
    space_id: text().notNull(),
    object_id: text().notNull(),
    digest: text().notNull(),
    phase: text().notNull(),
    payload_json: text().notNull(),
    updated_at: text().notNull(),
  },
  t => [
    uniqueIndex('razu_return_one_pending_object')
      .on(t.object_id)
      .where(sql`phase = 'prepared'`),
  ],
);
