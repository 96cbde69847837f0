/*
 * Condenses the team tables into a short hash that can be compared with an earlier one. Each table
 * is reduced to one text by an SQL query that is built from its columns and then cached; the state
 * row adds a few chosen fields. The texts are joined in a fixed order and hashed. Big tables and
 * long columns are measured rather than read out, so a change that keeps the measures equal goes
 * unseen.
 */
import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';

interface FingerprintColumn {
  name: string;
  /** As declared, in capitals. */
  type: string;
}

const STATE = '_team_state';
const OUTBOX = '_team_dirty';

/** With the outbox's row count, `sequence` stands for the outbox; `cursor` stands for the versions. */
const STATE_FIELDS = [
  'cursor',
  'status',
  'last_error',
  'retry_at',
  'member_local',
  'payouts',
  'handovers',
  'member_handovers',
  'sequence',
];
/**
 * The state table is skipped here because teamFingerprint reads its chosen fields separately.
 */
const LEFT_OUT = [STATE, '_team_trigger_stash', '_team_versions'];
const BY_TOTALS = ['_team_pending', '_team_files', '_team_applied', 'brigade_labor'];
const NEVER_COUNTED = ['fetched_at', 'updated_at', 'synced_at', 'checked_at'];
const BY_LENGTH = ['view', 'body', 'records', 'payload', 'snapshot', 'lines', 'data', 'sql'];

/**
 * Names are put into raw SQL, so a table or column with any other character in its name is passed
 * over.
 */
const PLAIN_NAME = /^\w+$/;
const NUMERIC = /INT|REAL|NUM|DOUBLE|FLOAT/;

/**
 * Queries are kept by table name while the module is loaded, which assumes that a table's columns
 * stay the same meanwhile.
 */
const aggregates = new Map<string, string>();
let failures = 0;

/** A short text that changes when what team screens show may have changed. */
export function teamFingerprint(db: Database): string {
  const tables = teamTables(db).map(table => `|${table}=${textOf(db, aggregateOf(db, table))}`);
  // In SQLite, joining with NULL gives NULL, so one unset field would otherwise blank out all the
  // others.
  const fields = STATE_FIELDS.map(field => `coalesce(${field}, '')`).join(` || ',' || `);
  const state = textOf(db, `SELECT ${fields} AS text FROM ${STATE} WHERE id = 1`);
  return fnv1a(state + tables.join('')).toString(16);
}

/** When it can't be told whether anything changed, it counts as changed. */
export function safeTeamFingerprint(db: Database): string {
  try {
    return teamFingerprint(db);
  } catch {
    return `error:${++failures}`;
  }
}

/** Gives one row with the column `text`. */
export function fingerprintSql(table: string, columns: readonly FingerprintColumn[]): string {
  if (columns.length === 0) return `SELECT count(*) AS text FROM "${table}"`;
  if (BY_TOTALS.includes(table)) {
    // For a text and an INT column with the rows ('ab', 100) and ('c', 200) this gives 2:9:300,
    // which is the row count, the total length of the values and the sum of the numbers.
    const totals = [
      columns.map(({name}) => `coalesce(length("${name}"), 0)`).join(' + '),
      ...columns.filter(({type}) => NUMERIC.test(type)).map(({name}) => `"${name}"`),
    ].map(value => ` || ':' || coalesce(sum(${value}), 0)`);
    return `SELECT count(*)${totals.join('')} AS text FROM "${table}"`;
  }
  // A length of -1 tells NULL from an empty text, and quote keeps NULL apart from the word in
  // quotes.
  const row = columns
    .map(({name}) =>
      BY_LENGTH.includes(name) ? `coalesce(length("${name}"), -1)` : `quote("${name}")`,
    )
    .join(` || ',' || `);
  // Sorting the lines keeps the order of storage from changing the text.
  return `SELECT count(*) || ':' || coalesce(group_concat(line, '|'), '') AS text
    FROM (SELECT ${row} AS line FROM "${table}" ORDER BY line)`;
}

function teamTables(db: Database): string[] {
  // GLOB takes the underscore literally, while LIKE would match any character there.
  return db
    .all<{name: string}>(
      sql`SELECT name FROM sqlite_master
          WHERE type = 'table' AND (name GLOB '_team_*' OR name GLOB 'brigade_*') ORDER BY name`,
    )
    .map(table => table.name)
    .filter(name => PLAIN_NAME.test(name) && !LEFT_OUT.includes(name));
}

function aggregateOf(db: Database, table: string): string {
  let query = aggregates.get(table);
  if (query === undefined) {
    // Before its first sync the outbox holds all the books: too much to add up at every look.
    query = fingerprintSql(table, table === OUTBOX ? [] : countedColumns(db, table));
    aggregates.set(table, query);
  }
  return query;
}

function countedColumns(db: Database, table: string): FingerprintColumn[] {
  return db
    .all<FingerprintColumn>(sql`SELECT name, upper(type) AS type FROM pragma_table_info(${table})`)
    .filter(({name}) => PLAIN_NAME.test(name) && !NEVER_COUNTED.includes(name));
}

function textOf(db: Database, query: string): string {
  return String(db.all<{text: string | number}>(sql.raw(query))[0]?.text ?? '');
}

function fnv1a(text: string): number {
  let hash = 2166136261;
  for (let index = 0; index < text.length; index++) {
    // Math.imul keeps the low 32 bits, which an ordinary product of this size could lose to
    // rounding.
    hash = Math.imul(hash ^ text.charCodeAt(index), 16777619);
  }
  return hash >>> 0;
}
