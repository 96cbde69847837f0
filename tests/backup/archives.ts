/*
 * Reads backup archives in memory and makes changed ones for tests. Changes to the manifest or the
 * database end in withEntries, which zips all entries anew, so the archive passed in stays as it
 * was.
 */
import {strFromU8, strToU8, unzipSync, zipSync} from 'fflate';
import {DB_ENTRY, MANIFEST_ENTRY} from '#/backup/archive/entries';
import type {SqlConnection} from '#/db/sql-connection';
import {memoryConnection, snapshotOf} from '../sqlite';

/** The archive with other entries; null takes one out. */
export function withEntries(
  archive: Uint8Array,
  changes: Record<string, Uint8Array | string | null>,
) {
  // The changes are spread last and so win over entries of the same name. With entries a and c,
  // the changes {a: null, b: "x"} leave c and b.
  const entries = Object.entries({...unzipSync(archive), ...changes}).flatMap(([name, content]) =>
    content === null ? [] : [[name, typeof content === 'string' ? strToU8(content) : content]],
  );
  return zipSync(Object.fromEntries(entries) as Record<string, Uint8Array>, {level: 1});
}

export function manifestOf(archive: Uint8Array): object {
  return JSON.parse(strFromU8(unzipSync(archive)[MANIFEST_ENTRY]!)) as object;
}

export function withManifest(archive: Uint8Array, changes: object): Uint8Array {
  // The merge is shallow: a nested object in the changes replaces the whole old one.
  const manifest = JSON.stringify({...manifestOf(archive), ...changes});
  return withEntries(archive, {[MANIFEST_ENTRY]: manifest});
}

function inDatabase<T>(archive: Uint8Array, work: (connection: SqlConnection) => T): T {
  const connection = memoryConnection(unzipSync(archive)[DB_ENTRY]);
  try {
    return work(connection);
  } finally {
    connection.closeSync();
  }
}

export function queryArchive(archive: Uint8Array, sql: string) {
  return inDatabase(archive, connection => connection.getAllSync(sql));
}

/** The archive after the statements have run on its database. */
export function withStatements(archive: Uint8Array, sql: string): Uint8Array {
  const database = inDatabase(archive, connection => {
    // With foreign keys off, the statements may leave rows that refer to nothing.
    connection.execSync(`PRAGMA foreign_keys = OFF; ${sql}`);
    // The snapshot has to be taken here, before inDatabase closes the connection.
    return snapshotOf(connection);
  });
  return withEntries(archive, {[DB_ENTRY]: database});
}
