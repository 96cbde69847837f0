import {eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {teamFiles} from '#/db/schema/team';
import {FILE_REFERENCE} from '#/domain/file-reference';
import type {WireRecord} from '#/server/formats/team-records';
import {FILE_COLUMNS, FILE_FIELDS} from '#/sync/capture/fields';
import {withoutCapture} from '#/sync/capture/state';
import type {Slice} from '#/sync/pass/pull/slices';

// Records never wait for their files. Till a file comes, the rows name it as the server does, and so does
// its line among the files that both sides are known to hold.

export function filesNamedBy(records: readonly Pick<WireRecord, 'data'>[]): string[] {
  const named = records.flatMap(({data}) => FILE_FIELDS.map(field => data[field]));
  const references = named.filter(
    (value): value is string => typeof value === 'string' && value.startsWith(FILE_REFERENCE),
  );
  return [...new Set(references)].map(reference => reference.slice(FILE_REFERENCE.length));
}

/**
 * The space holds what its records name. Of a record that stands alike on both sides, as in a restored copy,
 * the phone has the file already.
 */
export function expectFiles(tx: Database, {entity, records}: Slice): void {
  const files = FILE_COLUMNS.filter(column => column.entity === entity).flatMap(({field}) =>
    records.flatMap(({id, updated_at, data}) => {
      const [file] = filesNamedBy([{data: {[field]: data[field]}}]);
      return file === undefined ? [] : [[file, field, id, updated_at]];
    }),
  );
  if (files.length === 0) return;
  const table = sql.identifier(entity);
  const field = sql.identifier(files[0]![1]!);
  tx.run(sql`
    INSERT INTO _team_files (file_id, local_uri)
    SELECT file.value ->> 0, coalesce(here.${field}, ${FILE_REFERENCE} || (file.value ->> 0))
    FROM json_each(${JSON.stringify(files)}) file LEFT JOIN ${table} here
      ON here.id = file.value ->> 2 AND here.updated_at = file.value ->> 3 AND here.${field} GLOB 'file:*'
    WHERE 1 ON CONFLICT DO NOTHING`);
}

/** Those of a restored copy: nobody has looked yet whether they came with it. */
export function unseenFiles(db: Database): string[] {
  return db
    .values<[string]>(
      sql`SELECT file_id FROM _team_files WHERE sha256 IS NULL AND local_uri GLOB 'file:*'`,
    )
    .flat();
}

/** For a file that the phone has lost. */
export function expectAgain(tx: Database, id: string): void {
  const isIt = eq(teamFiles.file_id, id);
  const lost = tx.select().from(teamFiles).where(isIt).get();
  if (!lost) return;
  renameFile(tx, lost.local_uri, FILE_REFERENCE + id);
  tx.update(teamFiles)
    .set({local_uri: FILE_REFERENCE + id})
    .where(isIt)
    .run();
}

/** The files that live rows name and the phone lacks, those of the newest records first. */
export function comingFiles(db: Database): string[] {
  const rows = FILE_COLUMNS.map(
    ({entity, field}) => `SELECT ${field} AS file, created_at FROM ${entity}
      WHERE ${field} GLOB '${FILE_REFERENCE}*' AND deleted_at IS NULL`,
  );
  return db
    .values<[string]>(
      sql`SELECT file FROM (${sql.raw(rows.join(' UNION ALL '))})
      GROUP BY file ORDER BY max(created_at) DESC`,
    )
    .map(([reference]) => reference.slice(FILE_REFERENCE.length));
}

/** Whether a live row names the file, here already or not. */
export function isFileNamed(db: Database, id: string): boolean {
  const known = db.select().from(teamFiles).where(eq(teamFiles.file_id, id)).get();
  if (!known) return false;
  return FILE_COLUMNS.some(
    ({entity, field}) =>
      db.all(sql`
        SELECT 1 FROM ${sql.identifier(entity)}
        WHERE ${sql.identifier(field)} = ${known.local_uri} AND deleted_at IS NULL LIMIT 1`)
        .length > 0,
  );
}

/** Once the file is here, the rows name it as any other of the phone. */
export function showFile(tx: Database, id: string, uri: string): void {
  renameFile(tx, FILE_REFERENCE + id, uri);
}

/** No news to the server. */
function renameFile(tx: Database, from: string, to: string): void {
  withoutCapture(tx, () => {
    for (const {entity, field} of FILE_COLUMNS) {
      const column = sql.identifier(field);
      tx.run(sql`UPDATE ${sql.identifier(entity)} SET ${column} = ${to} WHERE ${column} = ${from}`);
    }
  });
}
