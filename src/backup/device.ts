import {DB_ENTRY} from '#/backup/archive/entries';
import type {Database} from '#/db/database';
import type {DatabaseStore} from '#/db/database-store';
import type {ServiceDeps} from '#/db/deps';
import type {SqlConnection} from '#/db/sql-connection';
import type * as platformFiles from '#/platform/files';

export type BackupFiles = Pick<
  typeof platformFiles,
  | 'cache'
  | 'documents'
  | 'exists'
  | 'fileIn'
  | 'fileSize'
  | 'freeBytes'
  | 'listFiles'
  | 'moveFile'
  | 'openReader'
  | 'openWriter'
  | 'removeFile'
  | 'removeFolder'
>;

/** All that copies and restores need of the phone. */
export interface BackupDevice {
  db: Database;
  /** The connection under `db`. */
  connection: SqlConnection;
  files: BackupFiles;
  databases: DatabaseStore;
  deps: ServiceDeps;
  appVersion: string;
}

/** The address in `folder` of what an archive calls `name`. */
export function entryIn(files: BackupFiles, folder: string, name: string): string {
  return files.fileIn(folder, ...name.split('/'));
}

export function buildFolder({cache, fileIn}: BackupFiles): string {
  return fileIn(cache, 'backup');
}

export function openFolder({cache, fileIn}: BackupFiles): string {
  return fileIn(cache, 'restore');
}

/** Removes the scratch folder of a build or an open, with the database that may lie apart from it. */
export async function removeScratch({files, databases}: BackupDevice, folder: string) {
  await databases.removeInBackground(files.fileIn(folder, DB_ENTRY));
  await files.removeFolder(folder);
}

/** Clearing up never decides how the work ended: what stays is cleared at the next start. */
export async function clearUp(work: () => void | Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    console.warn('backup: not cleared up', error);
  }
}
