import {z} from 'zod';
import type {BackupSnapshot} from '#/backup/due';
import {forgetDeliveries, noteBackupFailure, parseBackupSnapshot} from '#/backup/due';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getJsonSetting, getSetting, setSetting} from '#/db/settings';
import {CONSENT_VERSION} from './consent';
import type {PendingUpload} from './transfer';

const PendingSchema = z.object({
  upload_id: z.string(),
  chunk_bytes: z.int().positive(),
  total: z.int().positive(),
  size: z.int(),
});

/** Set from the moment a key is shown until the user has said that he has it. */
const UNSAVED = 'cloud_backup_key_unsaved';

/** An upload that broke off, and the books it carries. */
export interface BrokenUpload {
  upload: PendingUpload;
  snapshot: BackupSnapshot;
}

export function storedKey(db: Database): string | null {
  return getSetting(db, 'cloud_backup_key') || null;
}

/** The key under which copies are sent, or null while the cloud copy is off. */
export function enabledKey(db: Database): string | null {
  return getSetting(db, 'cloud_backup_consent_at') ? storedKey(db) : null;
}

/**
 * Whether the copies of this phone went under a key that only its user knows by now: a start over takes it
 * away and leaves the version of the consent.
 */
export function hadKey(db: Database): boolean {
  return !storedKey(db) && Boolean(getSetting(db, 'cloud_backup_consent_version'));
}

/** A key that the user may not have yet: he could have left the screen that showed it, or the app ended. */
export function unsavedKey(db: Database): string | null {
  return getSetting(db, UNSAVED) ? enabledKey(db) : null;
}

export function markKeySaved(db: Database, isSaved: boolean, deps: ServiceDeps): void {
  if (!getSetting(db, UNSAVED) !== isSaved) setSetting(db, UNSAVED, isSaved ? '' : '1', deps);
}

export function consentIsOld(db: Database): boolean {
  return (Number(getSetting(db, 'cloud_backup_consent_version')) || 1) < CONSENT_VERSION;
}

export function storeConsent(db: Database, deps: ServiceDeps): void {
  setSetting(db, 'cloud_backup_consent_version', String(CONSENT_VERSION), deps);
  setSetting(db, 'cloud_backup_consent_at', deps.now(), deps);
}

export function isWifiOnly(db: Database): boolean {
  return getSetting(db, 'cloud_backup_wifi_only') !== '0';
}

/** Of the copy that was packed last and has not arrived. */
export function storedSnapshot(db: Database): BackupSnapshot | null {
  return parseBackupSnapshot(getSetting(db, 'cloud_backup_snapshot'));
}

/** A damaged record counts as none. */
export function brokenUpload(db: Database): BrokenUpload | null {
  const upload = PendingSchema.safeParse(getJsonSetting(db, 'cloud_backup_pending')).data;
  const snapshot = storedSnapshot(db);
  return upload && snapshot ? {upload, snapshot} : null;
}

/** Also in the transaction that replaces the books: after a kill nobody else tells the runner. */
export function clearPendingUpload(db: Database, deps: ServiceDeps): void {
  const keys = ['cloud_backup_pending', 'cloud_backup_snapshot'];
  // A needless write before a build makes the screens read again, and wait for its snapshot.
  if (keys.some(key => getSetting(db, key))) clear(db, keys, deps);
}

/** What was delivered under one key can't be had with another. */
export function clearCloudDelivery(db: Database, deps: ServiceDeps): void {
  db.transaction(tx => {
    forgetDeliveries(tx, deps, ['cloud']);
    noteBackupFailure(tx, 'cloud', '', deps);
  });
}

/** The choice of networks stays. */
export function clearCloudSettings(db: Database, deps: ServiceDeps): void {
  const keys = ['cloud_backup_key', 'cloud_backup_consent_at', 'cloud_backup_consent_version'];
  db.transaction(tx => {
    clear(tx, keys, deps);
    clearCloudDelivery(tx, deps);
    markKeySaved(tx, true, deps);
  });
}

function clear(db: Database, keys: readonly string[], deps: ServiceDeps): void {
  for (const key of keys) setSetting(db, key, '', deps);
}
