import {BackupError, TOO_NEW} from '#/backup/backup-error';
import type {BackupDevice} from '#/backup/device';
import {isTime} from '#/backup/due';
import {DB_ENTRY, MANIFEST_ENTRY} from './entries';
import {closing} from './pieces';
import {zipLibrary} from './zip-library';

export const FORMAT = 'varnek-kelo-backup';
export const FORMAT_VERSION = 2;

const MAX_MANIFEST_BYTES = 2 ** 20;

/** A restore replaces this text wherever the books hold it. */
const FOLDER_ADDRESS = /^file:\/\/.*\/$/;

const FOREIGN = 'это не резервная копия Zurade Doda';
export const DAMAGED_MANIFEST = 'резервная копия повреждена (manifest)';

export interface BackupManifest {
  format: typeof FORMAT;
  format_version: number;
  app_version: string;
  migrations: number;
  created_at: string;
  /** The documents folder of the phone that made the copy. */
  document_uri: string;
  /** How many attachments the archive holds. */
  files: number;
  /** How many more the records name: they were gone from the phone by then, or found no room. */
  missing?: number;
}

/** The manifest of the archive that was unpacked into the folder. */
export async function readManifest(
  {files, databases}: BackupDevice,
  folder: string,
): Promise<BackupManifest> {
  const uri = files.fileIn(folder, MANIFEST_ENTRY);
  if (!files.exists(uri) || !databases.exists(files.fileIn(folder, DB_ENTRY))) {
    throw new BackupError(FOREIGN);
  }
  const bytes = await closing(await files.openReader(uri), file => {
    if (file.size > MAX_MANIFEST_BYTES) throw new BackupError(DAMAGED_MANIFEST);
    return file.read(0, file.size);
  });
  const manifest = (parsed(bytes) ?? {}) as Record<keyof BackupManifest, unknown>;
  const {format, format_version, document_uri, created_at} = manifest;
  if (format !== FORMAT || typeof document_uri !== 'string' || !FOLDER_ADDRESS.test(document_uri)) {
    throw new BackupError(FOREIGN);
  }
  if (Number(format_version) > FORMAT_VERSION) throw new BackupError(TOO_NEW);
  if (!isTime(created_at)) throw new BackupError(DAMAGED_MANIFEST);
  return manifest as BackupManifest;
}

function parsed(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(zipLibrary().strFromU8(bytes));
  } catch {
    throw new BackupError(DAMAGED_MANIFEST);
  }
}
