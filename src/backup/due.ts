import {eq, min, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {objects} from '#/db/schema/ledger';
import {backupState} from '#/db/schema/records';
import {getSetting, setSetting} from '#/db/settings';
import {storedJson} from '#/db/stored-json';
import {DEVICE_SETTINGS} from './scope';

const DAY_MS = 86_400_000;

export const AUTO_BACKUP_INTERVAL_MS = DAY_MS;
export const BACKUP_STALE_DAYS = 3;

/** What one archive holds. */
export interface BackupSnapshot {
  revision: number;
  created_at: string;
  /** How many files of its records were gone from the phone. */
  missing?: number;
}

/** A ZIP file that left the phone, or the encrypted copy on the server. */
export type BackupKind = 'local' | 'cloud';

const DELIVERY_KEYS = {
  local: {time: 'backup_last_at', revision: 'backup_last_revision'},
  cloud: {time: 'cloud_backup_last_at', revision: 'cloud_backup_last_revision'},
} satisfies Record<BackupKind, object>;

const KINDS = Object.keys(DELIVERY_KEYS) as BackupKind[];

export const MISSING_FILES = 'backup_missing_files';

const LAST_ERROR = 'backup_last_error';
const ON_SERVER = 'копия на сервер: ';
const LONGEST_ERROR: Record<BackupKind, number> = {local: 300, cloud: 250};

export const DATA_TABLES = [
  'objects',
  'outputs',
  'output_items',
  'output_photos',
  'writeoffs',
  'purchases',
  'purchase_items',
  'purchase_photos',
  'cash_ops',
  'materials',
  'work_types',
  'object_works',
  'consumption_norms',
  'material_stock',
  'stock_moves',
  'reports',
  'report_lines',
  'material_uses',
  'trash',
  'buy_items',
  'llm_jobs',
  'report_templates',
] as const;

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
  const keys = DELIVERY_KEYS[kind];
  const delivered = getSetting(db, keys.revision);
  if (!delivered) return true;
  if (delivered === String(dataRevision(db))) return false;
  const age = Date.parse(now) - Date.parse(getSetting(db, keys.time) ?? '');
  return Number.isNaN(age) || age < 0 || age >= AUTO_BACKUP_INTERVAL_MS;
}

export function recordBackupDelivered(
  db: Database,
  kind: BackupKind,
  snapshot: BackupSnapshot | null | undefined,
  deps: ServiceDeps,
): void {
  const keys = DELIVERY_KEYS[kind];
  db.transaction(tx => {
    setSetting(tx, keys.time, deps.now(), deps);
    setSetting(tx, keys.revision, snapshot ? String(snapshot.revision) : '', deps);
    const missing = String(snapshot?.missing ?? '');
    // A change of it counts among those of the books.
    if ((getSetting(tx, MISSING_FILES) ?? '') !== missing) {
      setSetting(tx, MISSING_FILES, missing, deps);
    }
    forgetFailure(tx, kind, deps);
  });
}

/** Shown until a later copy of the same kind has been delivered. */
export function noteBackupFailure(
  db: Database,
  kind: BackupKind,
  message: string,
  deps: ServiceDeps,
): void {
  const text = message.slice(0, LONGEST_ERROR[kind]);
  setSetting(db, LAST_ERROR, kind === 'cloud' ? ON_SERVER + text : text, deps);
}

export function forgetFailure(db: Database, kind: BackupKind, deps: ServiceDeps): void {
  const isOnServer = getSetting(db, LAST_ERROR)?.startsWith(ON_SERVER) ?? false;
  if (isOnServer === (kind === 'cloud')) setSetting(db, LAST_ERROR, '', deps);
}

/** Of whichever kind. */
export function lastDeliveryAt(db: Database): string | null {
  const times = KINDS.map(kind => getSetting(db, DELIVERY_KEYS[kind].time));
  return times.filter(isTime).sort().at(-1) ?? times[0]!;
}

/** No copy holds the books that have just been restored: both kinds are due. */
export function forgetDeliveries(db: Database, deps: ServiceDeps): void {
  const {local, cloud} = DELIVERY_KEYS;
  for (const key of [local.time, cloud.time, local.revision, cloud.revision]) {
    setSetting(db, key, '', deps);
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

/** For how many days changes have gone without a copy, once that is worth a warning. */
export function staleBackupDays(
  db: Database,
  lastAt: string | null | undefined,
  now: string,
): number | null {
  const days = backupAgeDays(lastAt ?? firstObjectAt(db), now);
  if (days === null || days <= BACKUP_STALE_DAYS) return null;
  const delivered = KINDS.flatMap(kind => getSetting(db, DELIVERY_KEYS[kind].revision) || []);
  const hasChanged =
    delivered.length > 0
      ? !delivered.includes(String(dataRevision(db)))
      : hasChangedAfter(db, lastAt ?? '');
  return hasChanged ? days : null;
}

function firstObjectAt(db: Database): string | null {
  return db
    .select({at: min(objects.created_at)})
    .from(objects)
    .all()[0]!.at;
}

/** Stops at the first change: the home screen asks. */
function hasChangedAfter(db: Database, moment: string): boolean {
  return USER_DATA.some(
    rows => db.all(sql`select 1 from ${rows} where updated_at > ${moment} limit 1`).length > 0,
  );
}
