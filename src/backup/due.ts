import {eq, min, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {objects} from '#/db/schema/ledger';
import {backupState} from '#/db/schema/records';
import {getSetting, setSetting} from '#/db/settings';
import {storedJson} from '#/db/stored-json';
import type {SettingKey} from '#/domain';
import {DAY_MS, isRecent} from '#/domain';
import {identityChangedAt} from '#/server/identity/account-store';
import {DATA_TABLES, hasEnteredSince, REPLACED_AT, replacedAt} from './entered-since';
import {DEVICE_SETTINGS} from './scope';

export const AUTO_BACKUP_INTERVAL_MS = DAY_MS;
export const BACKUP_STALE_DAYS = 3;

/** What one archive holds. */
export interface BackupSnapshot {
  revision: number;
  created_at: string;
  /** How many files of its records were gone from the phone, or found no room. */
  missing?: number;
}

/** A ZIP file that left the phone, one in a folder of the phone's own, or the encrypted copy on the server. */
type BackupKind = 'local' | 'phone' | 'cloud';

/** What the phone remembers of the copies of a kind. */
const RECORDS = {
  local: {
    time: 'backup_last_at',
    revision: 'backup_last_revision',
    missing: 'backup_missing_files',
    error: 'backup_last_error',
  },
  phone: {
    time: 'backup_phone_at',
    revision: 'backup_phone_revision',
    missing: 'backup_missing_files',
    error: 'backup_last_error',
  },
  cloud: {
    time: 'cloud_backup_last_at',
    revision: 'cloud_backup_last_revision',
    missing: 'cloud_backup_missing_files',
    error: 'cloud_backup_last_error',
  },
} satisfies Record<BackupKind, Record<string, SettingKey>>;

const ALL_KINDS = ['local', 'phone', 'cloud'] as const;

const LONGEST_ERROR: Record<BackupKind, number> = {local: 300, phone: 300, cloud: 250};

const NO_DATA_SETTINGS = [...DEVICE_SETTINGS, 'share_log', 'ai_consent_sync'];
const USER_DATA = [
  ...DATA_TABLES.map(table => sql`${sql.identifier(table)}`),
  sql`(select * from settings where key not in ${NO_DATA_SETTINGS})`,
];

/** Triggers raise it with every change of what a copy carries. */
export function dataRevision(db: Database): number {
  return db.select().from(backupState).where(eq(backupState.id, 1)).get()?.revision ?? 0;
}

export function captureBackupSnapshot(db: Database, createdAt: string): BackupSnapshot {
  return {revision: dataRevision(db), created_at: createdAt};
}

export function parseBackupSnapshot(text: string | null | undefined): BackupSnapshot | null {
  const {revision, created_at, missing} = (storedJson(text) ?? {}) as Record<string, unknown>;
  if (typeof revision !== 'number' || !Number.isSafeInteger(revision) || revision < 0) return null;
  if (!isTime(created_at)) return null;
  return {revision, created_at, ...(typeof missing === 'number' && {missing})};
}

export function isTime(value: unknown): value is string {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value));
}

/** Changed books are copied once a day, unchanged ones never again. */
export function shouldCreateBackup(db: Database, kind: BackupKind, now: string): boolean {
  const keys = RECORDS[kind];
  const delivered = getSetting(db, keys.revision);
  if (!delivered) return true;
  if (delivered === String(dataRevision(db))) return false;
  return isDayAgo(getSetting(db, keys.time), now);
}

export function isDayAgo(moment: string | null, now: string): boolean {
  return !isRecent(moment, Date.parse(now), AUTO_BACKUP_INTERVAL_MS);
}

/** A copy is as old as the books in it, however long it was on its way. */
export function recordBackupDelivered(
  db: Database,
  kind: BackupKind,
  snapshot: BackupSnapshot | null | undefined,
  deps: ServiceDeps,
): void {
  const keys = RECORDS[kind];
  db.transaction(tx => {
    setSetting(tx, keys.time, snapshot?.created_at ?? deps.now(), deps);
    setSetting(tx, keys.revision, snapshot ? String(snapshot.revision) : '', deps);
    const missing = String(snapshot?.missing ?? '');
    if ((getSetting(tx, keys.missing) ?? '') !== missing) {
      setSetting(tx, keys.missing, missing, deps);
    }
    setSetting(tx, keys.error, '', deps);
  });
}

/** Shown until a later copy of the same kind has been delivered. */
export function noteBackupFailure(
  db: Database,
  kind: BackupKind,
  message: string,
  deps: ServiceDeps,
): void {
  setSetting(db, RECORDS[kind].error, message.slice(0, LONGEST_ERROR[kind]), deps);
}

/** What there is to tell of the copies of a kind. */
export function lastCopy(db: Database, kind: BackupKind) {
  const {time, missing, error} = RECORDS[kind];
  return {
    at: getSetting(db, time) || null,
    missing: getSetting(db, missing) || null,
    error: getSetting(db, error) || null,
  };
}

/** A copy in a folder of the phone is lost with it, and so is one on the server until the user has its key. */
const safeKinds = (db: Database): readonly BackupKind[] =>
  getSetting(db, 'cloud_backup_key_unsaved') ? ['local'] : ['local', 'cloud'];

/** Of whichever of these kinds; by default of those that outlast the phone. */
export function lastDeliveryAt(
  db: Database,
  kinds: readonly BackupKind[] = safeKinds(db),
): string | null {
  return latest(kinds.map(kind => getSetting(db, RECORDS[kind].time)));
}

/** No copy holds the books as they have just become: these kinds are due. */
export function forgetDeliveries(
  db: Database,
  deps: ServiceDeps,
  kinds: readonly BackupKind[] = ALL_KINDS,
): void {
  for (const kind of kinds) {
    const {time, revision, missing} = RECORDS[kind];
    for (const key of [time, revision, missing]) setSetting(db, key, '', deps);
  }
}

/** Reads every row of the books. */
export function dataChangedAt(db: Database): string | null {
  const latest = USER_DATA.map(
    rows =>
      db.all<{at: string | null}>(sql`select max(updated_at) as at from ${rows}`)[0]!.at ?? '',
  );
  return latest.sort().at(-1) || null;
}

export function backupAgeDays(lastAt: string | null | undefined, now: string): number | null {
  if (!isTime(lastAt)) return null;
  return Math.max(0, Math.floor((Date.parse(now) - Date.parse(lastAt)) / DAY_MS));
}

/** Whether a copy that outlasts the phone holds the books as they are. */
export function isCopied(db: Database): boolean {
  const revision = String(dataRevision(db));
  return safeKinds(db).some(kind => getSetting(db, RECORDS[kind].revision) === revision);
}

/** For how many days changes have gone without a copy, once that is worth a warning. */
export function staleBackupDays(
  db: Database,
  lastAt: string | null | undefined,
  now: string,
): number | null {
  const days = backupAgeDays(lastAt || arrivedAt(db, now), now);
  if (days === null || days <= BACKUP_STALE_DAYS) return null;
  const hasChanged = safeKinds(db).some(kind => getSetting(db, RECORDS[kind].revision))
    ? !isCopied(db)
    : hasEnteredSince(db, lastAt || replacedAt(db, now) || '');
  return hasChanged ? days : null;
}

/** A restore or a new start has forgotten the copies that were made before it. */
export function areCopiesForgotten(db: Database): boolean {
  return lastDeliveryAt(db, ALL_KINDS) === null && Boolean(getSetting(db, REPLACED_AT));
}

/** The age of the latest copy, or for how many days replaced books have had none. */
export function daysWithoutCopy(db: Database, now: string): number {
  const days = areCopiesForgotten(db)
    ? staleBackupDays(db, null, now)
    : backupAgeDays(lastDeliveryAt(db, ALL_KINDS), now);
  return days ?? 0;
}

/** When books that have no copy came to this phone: by a first entry, a restore or an account. */
function arrivedAt(db: Database, now: string): string | null {
  const [first] = db
    .select({at: min(objects.created_at)})
    .from(objects)
    .all();
  if (!first?.at) return null;
  return latest([first.at, replacedAt(db, now), identityChangedAt(db)]);
}

function latest(times: readonly (string | null)[]): string | null {
  return times.filter(isTime).sort().at(-1) ?? null;
}
