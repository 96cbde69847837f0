/*
 * Wires one BackupKeeper to the app's database, files and version as the module loads, and adds
 * the two steps that need the system's dialogs, sharing a copy and picking one.
 */
import type {PickedBackup} from '#/backup/archive/open';
import {appDb, expoDb, seedDeps} from '#/db/app-db';
import {databaseFiles} from '#/db/database-files';
import {appVersion} from '#/platform/app-info';
import {pickLargeDocument} from '#/platform/document-picker';
import * as files from '#/platform/files';
import {shareFile} from '#/platform/share';
import type {BackupSnapshot} from './due';
import {BackupKeeper} from './keeper';
import {booksWatch} from './replacement';

const ZIP = 'application/zip';

/**
 * Taken off the instance, these functions are called without it, so in BackupKeeper they must not
 * depend on the caller's `this`.
 */
export const {
  buildBackupZip,
  clearLeftovers,
  discardPicked,
  holdFile,
  markBackupDone,
  openBackupZip,
  restoreBackup,
  safetyCopyDate,
  startOver,
  undoRestore,
} = new BackupKeeper(
  {db: appDb, connection: expoDb, files, databases: databaseFiles, deps: seedDeps, appVersion},
  booksWatch,
);

/** The phone can't tell whether the copy was sent: it counts once the sheet has closed. */
export async function shareBackup(): Promise<void> {
  let snapshot: BackupSnapshot | undefined;
  const archive = await buildBackupZip(undefined, built => (snapshot = built));
  await shareFile(archive, {
    type: ZIP,
    uti: 'public.zip-archive',
    title: 'Резервная копия Zurade Doda',
  });
  // Not reached if building or sharing throws, so a failed attempt doesn't count as a copy.
  markBackupDone(snapshot);
}

/** Null when the user thought better of it. */
export async function pickBackup(): Promise<PickedBackup | null> {
  // The last type admits any file, so it is left to openBackupZip to tell whether this is a
  // backup.
  const archive = await pickLargeDocument([ZIP, 'application/octet-stream', '*/*']);
  return archive === null ? null : openBackupZip(archive);
}
