/*
 * Turns a typed recovery key into an opened backup: the key is checked and expanded into the
 * derived keys, the decrypted copy is written to a cache file, and that file goes to the archive
 * opener. The file has a fixed name, so two calls at once would write over each other; callers
 * must run them one after another.
 */
import type {PickedBackup} from '#/backup/archive/open';
import {closing} from '#/backup/archive/pieces';
import {readableFailure} from '#/backup/backup-error';
import type {BackupFiles} from '#/backup/device';
import type {BackupKeeper} from '#/backup/keeper';
import type {CloudApi} from './cloud-api';
import type {BackupCrypto} from './recovery-key';
import {deriveKeys, typedKey} from './recovery-key';
import type {OnProgress} from './transfer';
import {downloadCopy} from './transfer';

const MOST_UNPACKED_BYTES = 2 ** 31;

interface DownloadServices extends Pick<BackupKeeper, 'openBackupZip'> {
  api: CloudApi;
  crypto: BackupCrypto;
  files: BackupFiles;
}

/** Fetches and opens the newest copy of a key; no file of it stays after a failure. */
export async function fetchCloudCopy(
  {api, crypto, files, openBackupZip}: DownloadServices,
  typed: string,
  onProgress?: OnProgress,
): Promise<{picked: PickedBackup; key: string}> {
  // Stands before the `try`, so a malformed key fails before any request or file.
  const key = typedKey(typed);
  const keys = await deriveKeys(crypto, key);
  const archive = files.fileIn(files.cache, 'cloud-restore.zip');
  try {
    await closing(await files.openWriter(archive), file =>
      downloadCopy(api, crypto, keys, plain => file.write(plain), {onProgress}),
    );
  } catch (error) {
    files.removeFile(archive);
    throw readableFailure(error);
  }
  return {picked: await openBackupZip(archive, MOST_UNPACKED_BYTES), key};
}
