/*
 * Turns an archive into an unpacked folder that a restore can use, or into an error with nothing
 * kept. Unpacking comes first, then the manifest is read from the folder, and last its file count
 * is compared with what was unpacked. There is one folder for all picks, so opening an archive
 * clears away the one before.
 */
import {BackupError} from '#/backup/backup-error';
import type {BackupDevice} from '#/backup/device';
import {clearUp, entryIn, openFolder, removeScratch} from '#/backup/device';
import {DB_ENTRY} from './entries';
import type {BackupManifest} from './manifest';
import {DAMAGED_MANIFEST, readManifest} from './manifest';
import {closing, gathering} from './pieces';
import {unpackZip} from './unpack-zip';

/** An archive that is unpacked and verified, and waits for the user's decision. */
export interface PickedBackup {
  manifest: BackupManifest;
  dir: string;
}

/** Unpacks the archive into the one scratch folder, and deletes the archive in every case. */
export async function openArchive(
  device: BackupDevice,
  archive: string,
  limit?: number,
): Promise<PickedBackup> {
  const {files, databases} = device;
  const dir = openFolder(files);
  // The database entry is written through `databases`, where `readManifest` later looks for it.
  const openWriter = (name: string) =>
    (name === DB_ENTRY ? databases : files).openWriter(entryIn(files, dir, name)).then(gathering);
  try {
    await removeScratch(device, dir);
    const names = await closing(await files.openReader(archive), source =>
      unpackZip(source, openWriter, limit),
    );
    const manifest = await readManifest(device, dir);
    // Only attachments have a slash in their names; the manifest and the database aren't counted.
    checkComplete(manifest, names.filter(name => name.includes('/')).length);
    return {manifest, dir};
  } catch (error) {
    await clearUp(() => removeScratch(device, dir));
    throw error;
  } finally {
    await clearUp(() => files.removeFile(archive));
  }
}

export function checkComplete({files}: BackupManifest, count: number): void {
  if (typeof files !== 'number') throw new BackupError(DAMAGED_MANIFEST);
  if (count !== files)
    throw new BackupError(`в копии ${count} файлов из ${files} - архив неполный`);
}
