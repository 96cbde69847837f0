import {formatDate, toIsoDate} from '#/domain';

export const AUTO_BACKUP_KEEP = 7;

const PREFIX = 'varnek-kelo-автокопия-';
const AUTO_NAME = new RegExp(`^${PREFIX}(\\d{2})\\.(\\d{2})\\.(\\d{4})-(\\d{4})\\.zip$`);

export function autoBackupName(at: Date): string {
  const time = String(at.getHours() * 100 + at.getMinutes()).padStart(4, '0');
  return `${PREFIX}${formatDate(toIsoDate(at))}-${time}.zip`;
}

/** Digits that sort as the times of the copies do; null for any file but an automatic copy. */
export function autoBackupKey(name: string): string | null {
  return AUTO_NAME.test(name) ? name.replace(AUTO_NAME, '$3$2$1$4') : null;
}

/** The automatic copies after the newest `keep`. */
export function autoBackupsToDelete(names: readonly string[], keep = AUTO_BACKUP_KEEP): string[] {
  return names
    .filter(name => autoBackupKey(name) !== null)
    .sort((a, b) => Number(autoBackupKey(b)) - Number(autoBackupKey(a)))
    .slice(keep);
}

/** The folder's path as its user knows it, without the name of the volume. */
export function backupFolderLabel(uri: string | null | undefined): string | null {
  if (!uri) return null;
  const path = decoded(uri.split('/tree/').at(-1)!);
  return path.replace(/^primary:/, '').replace(/^[^:]+:/, '') || path;
}

/** The storage of an Android phone, its card included; other apps keep their folders elsewhere. */
export function liesOnPhone(folder: string): boolean {
  return folder.startsWith('content://com.android.');
}

/** The address comes from another app, and the card must be drawn whatever it holds. */
function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
