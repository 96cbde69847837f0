import type {BackupFiles} from '#/backup/device';
import {entryIn} from '#/backup/device';
import {FILE_FOLDERS} from '#/platform/file-folders';

/** The files that lie directly in the attachment folders under `root`, by their names in an archive. */
export function attachmentsIn(files: BackupFiles, root: string): string[] {
  return FILE_FOLDERS.flatMap(folder =>
    files
      .listFiles(entryIn(files, root, folder))
      .map(uri => `${folder}/${decodeURIComponent(uri.slice(uri.lastIndexOf('/') + 1))}`),
  );
}
