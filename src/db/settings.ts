import {and, eq, isNull} from 'drizzle-orm';
import type {ConsumablesMode} from '#/domain';
import {CONSUMABLES_MODES, settingsThatAre} from '#/domain';
import type {Database} from './database';
import type {ServiceDeps} from './deps';
import {stamp} from './deps';
import {DomainError} from './domain-error';
import {settings} from './schema/records';
import {openSecret, sealSecret} from './secrets';
import {storedJson} from './stored-json';

const PERSONAL: ReadonlySet<string> = new Set(settingsThatAre('personal'));
const SECRET: ReadonlySet<string> = new Set(settingsThatAre('secret'));

/** The value of a setting, or null; a cleared setting reads as the empty text. */
export function getSetting(db: Database, key: string): string | null {
  const row = settingAuthority(db, key)
    .select({value: settings.value})
    .from(settings)
    .where(and(eq(settings.key, key), isNull(settings.deleted_at)))
    .get();
  const value = row?.value ?? null;
  return value !== null && SECRET.has(key) ? openSecret(key, value) : value;
}

/** What a setting holds as JSON; null when it is empty or damaged. */
export function getJsonSetting(db: Database, key: string): unknown {
  return storedJson(getSetting(db, key));
}

/** When the setting was last written. */
export function settingChangedAt(db: Database, key: string): string | null {
  const row = settingAuthority(db, key).select().from(settings).where(eq(settings.key, key)).get();
  return row?.updated_at ?? null;
}

export function setSetting(db: Database, key: string, value: string, deps: ServiceDeps): void {
  const row = stamp(deps);
  // A cleared secret hides nothing, and clearing must work without the key store.
  const stored = value !== '' && SECRET.has(key) ? sealSecret(key, value) : value;
  settingAuthority(db, key)
    .insert(settings)
    .values({...row, key, value: stored})
    .onConflictDoUpdate({
      target: settings.key,
      set: {value: stored, updated_at: row.updated_at, deleted_at: null},
    })
    .run();
}

export function setJsonSetting(db: Database, key: string, value: unknown, deps: ServiceDeps): void {
  setSetting(db, key, JSON.stringify(value), deps);
}

/** Where the setting holds the value already, nothing is written: a write wakes those who follow the books. */
export function setIfChanged(db: Database, key: string, value: string, deps: ServiceDeps): void {
  if ((getSetting(db, key) ?? '') !== value) setSetting(db, key, value, deps);
}

export function getConsumablesMode(db: Database): ConsumablesMode {
  const stored = getSetting(db, 'consumables_mode');
  return CONSUMABLES_MODES.find(mode => mode === stored) ?? 'items';
}

/** Settings of the phone and its owner, not of the books of one workspace. */
export function isDeviceSetting(key: string): boolean {
  return PERSONAL.has(key) || key.startsWith('ai_consent_') || key.startsWith('razu_');
}

const personalOf = new WeakMap<Database, Database>();
const boundOf = new WeakMap<Database, Database>();

/** The database that holds a setting. */
export function settingAuthority(db: Database, key: string): Database {
  return (isDeviceSetting(key) && personalOf.get(db)) || db;
}

/** A handle of the workspace through which device settings are those of the personal database. */
export function withDeviceAuthority(workspace: Database, personal: Database): Database {
  const bound = personalOf.has(workspace) ? workspace : boundOf.get(workspace);
  if (!bound) {
    const made = bind(workspace, personal);
    boundOf.set(workspace, made);
    return made;
  }
  if (personalOf.get(bound) !== personal) {
    throw new DomainError('База уже связана с другим личным контуром');
  }
  return bound;
}

export function isWorkspaceDb(db: Database): boolean {
  return personalOf.has(db);
}

function bind<Handle extends Database>(handle: Handle, personal: Database): Handle {
  const bound = Object.create(handle) as Handle;
  bound.transaction = (work, config) => handle.transaction(tx => work(bind(tx, personal)), config);
  personalOf.set(bound, personal);
  return bound;
}
