import {attachmentsIn} from '#/backup/archive/attachments';
import {breathe} from '#/backup/archive/pieces';
import type {BackupFiles} from '#/backup/device';
import {entryIn} from '#/backup/device';

/**
 * A phone replaces a file by deleting it first, and the old books may name it. So its successor
 * waits here, where the system never clears up and where the next start finds it.
 */
function waitingFolder({documents, fileIn}: BackupFiles): string {
  return fileIn(documents, 'backup', 'incoming');
}

/** Moves the attachments of an unpacked archive into the documents folder. */
export async function moveIn(files: BackupFiles, dir: string, names: readonly string[]) {
  for (const name of names) {
    const target = entryIn(files, files.documents, name);
    let source = entryIn(files, dir, name);
    if (files.exists(target)) {
      const waiting = entryIn(files, waitingFolder(files), name);
      await files.moveFile(source, waiting);
      source = waiting;
    }
    await files.moveFile(source, target);
    await breathe();
  }
}

/** Fills the gap that an interrupted replacement left; a successor that isn't needed may be torn. */
export async function finishMovingIn(files: BackupFiles): Promise<void> {
  const folder = waitingFolder(files);
  for (const name of attachmentsIn(files, folder)) {
    const target = entryIn(files, files.documents, name);
    if (!files.exists(target)) await files.moveFile(entryIn(files, folder, name), target);
  }
  await files.removeFolder(folder);
}
