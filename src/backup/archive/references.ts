import {MIGRATION_JOURNAL, REQUEST_DRAFTS} from '#/backup/scope';
import type {SqlRunner} from '#/backup/sql-runner';
import {columnsOf, tablesOf} from '#/backup/sql-runner';
import {isRecord} from '#/db/json-members';
import {storedJson} from '#/db/stored-json';
import {quote} from '#/sync/capture/statements';

const FILE = 'file://';

const ROWS_AT_ONCE = 2000;

/** Their files come and go while the rows stay. */
const LOOSE_TABLES = ['llm_jobs', 'settings', REQUEST_DRAFTS];

export interface Reference {
  uri: string;
  table: string;
  /** A live record has this file as its own. */
  isNeeded: boolean;
  /** When the row was last changed. */
  at: string;
}

/** The addresses of all files that rows name, deleted rows included. */
export function referencedFiles(runner: SqlRunner): Set<string> {
  const uris = new Set<string>();
  for (const table of tablesOf(runner).filter(name => name !== MIGRATION_JOURNAL)) {
    for (const found of referencesIn(runner, table)) for (const {uri} of found) uris.add(uri);
  }
  return uris;
}

/** Those of each so many rows: to search years of texts at once would hold the screen. */
export function* referencesIn(runner: SqlRunner, table: string): Generator<Reference[]> {
  for (const texts of textsNamingFiles(runner, table)) {
    yield texts.flatMap(({column, value, isLive, at}) => {
      const isHeld = isLive && !LOOSE_TABLES.includes(table);
      const content = isUriName(column) ? value : storedJson(value);
      return addressesIn(content, column).map(({key, uri}) => {
        // Under another key it may be anybody's words, such as a customer's comment.
        return {uri, table, isNeeded: isHeld && isUriName(key), at};
      });
    });
  }
}

/** Rows that name files in the folder `from` name them in `to` afterwards. */
export function readdressFiles(runner: SqlRunner, table: string, from: string, to: string): void {
  const {columns, rows} = scannedIn(runner, table);
  for (const column of columns.map(quote)) {
    runner.run(
      `UPDATE ${quote(table)} SET ${column} = replace(${column}, ?, ?)
       WHERE ${rows} AND instr(${column}, ?)`,
      [from, to, from],
    );
  }
}

/** A job whose file is gone can't be recognised any more. Gives the number of jobs changed. */
export function dropMissingJobPayloads(runner: SqlRunner, uris: Iterable<string>): number {
  const waits = `status IN ('pending', 'processing')`;
  return runner.all(
    `UPDATE llm_jobs SET
       payload_uri = NULL,
       error = CASE WHEN ${waits} THEN 'Запись не сохранилась на телефоне' ELSE error END,
       status = CASE WHEN ${waits} THEN 'failed' ELSE status END
     WHERE payload_uri IN (SELECT value FROM json_each(?))
     RETURNING id`,
    [JSON.stringify([...uris])],
  ).length;
}

function isUriName(name: string): boolean {
  return name === 'uri' || name.endsWith('_uri');
}

/** The columns of a table that can name files, and the rows in which they can, as SQL. */
function scannedIn(runner: SqlRunner, table: string) {
  const names = columnsOf(runner, table).map(({name}) => name);
  const live = names.includes('deleted_at') ? 'deleted_at IS NULL' : '1';
  const at = names.includes('updated_at') ? 'updated_at' : `''`;
  if (table === 'settings')
    return {columns: ['value'], rows: `key IN ('output_drafts', 'price_pages')`, live, at};
  const columns = names.filter(
    name => isUriName(name) || name.endsWith('_json') || name === 'body',
  );
  return {columns, rows: '1', live, at};
}

function* textsNamingFiles(runner: SqlRunner, table: string) {
  const {columns, rows, live, at} = scannedIn(runner, table);
  if (columns.length === 0) return;
  // JSON may spell the slashes with backslashes.
  const mayName = columns.map(column => `instr(${quote(column)}, 'file:')`).join(' OR ');
  const newest = `SELECT ifnull(max(rowid), 0) AS row FROM ${quote(table)}`;
  const {row: last} = runner.all<{row: number}>(newest)[0]!;
  for (let after = 0; after < last; after += ROWS_AT_ONCE) {
    yield runner
      .all(
        `SELECT ${columns.map(quote).join()}, ${live} AS "is live", ${at} AS "changed at" FROM ${quote(table)}
         WHERE rowid > ? AND rowid <= ? AND ${rows} AND (${mayName})`,
        [after, after + ROWS_AT_ONCE],
      )
      .flatMap(row =>
        columns.flatMap(column => {
          const value = row[column];
          if (typeof value !== 'string') return [];
          return [{column, value, isLive: row['is live'] === 1, at: String(row['changed at'])}];
        }),
      );
  }
}

/** An element of a list stands under the list's key. */
function addressesIn(content: unknown, key: string): {key: string; uri: string}[] {
  if (typeof content === 'string') return content.startsWith(FILE) ? [{key, uri: content}] : [];
  if (Array.isArray(content)) return content.flatMap(element => addressesIn(element, key));
  if (!isRecord(content)) return [];
  return Object.entries(content).flatMap(([name, member]) => addressesIn(member, name));
}
