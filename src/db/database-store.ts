import type {OpenReader, OpenWriter} from '#/platform/open-files';
import type {SqlConnection} from './sql-connection';

/**
 * Databases beside the live one, under "file://" addresses. On the phone they are files like any
 * other; in a browser they lie in SQLite's own pool, where the file layer doesn't see them.
 */
export interface DatabaseStore {
  exists(uri: string): boolean;
  /** With its journals; does nothing when there is none. */
  remove(uri: string): void;
  /** The same for a large one, which a browser takes a while to let go of. */
  removeInBackground(uri: string): Promise<void>;
  /** A database at `to` is removed first. The time of writing stays. */
  rename(from: string, to: string): void;
  /** Milliseconds since 1970. */
  writtenAt(uri: string): number;
  /** Of a database that exists, for `ATTACH`. */
  pathOf(uri: string): string;
  /** Removes a database at the address, and gives the path at which SQLite may make the new one. */
  pathForNew(uri: string): string;
  /** A connection of its own, without change events. */
  connect(uri: string): SqlConnection;
  openReader(uri: string): Promise<OpenReader>;
  openWriter(uri: string): Promise<OpenWriter>;
  /** Writes a consistent copy of the connection's whole database to the address, without holding the screen. */
  snapshot(connection: SqlConnection, uri: string): Promise<void>;
}

/** What SQLite adds to a database's name for the files that belong to it. */
export const JOURNAL_ENDINGS = ['-journal', '-wal', '-shm'];

/** The statement that writes a compact, consistent copy of the whole database to the address. */
export function snapshotStatement(store: DatabaseStore, uri: string): string {
  return `VACUUM INTO '${store.pathForNew(uri).replaceAll("'", "''")}'`;
}
