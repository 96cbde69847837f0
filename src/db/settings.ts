import {and, eq, isNull} from 'drizzle-orm';
import type {ConsumablesMode} from '#/domain';
import {CONSUMABLES_MODES, settingsThatAre} from '#/domain';
import type {Database} from './database';
import type {ServiceDeps} from './deps';
import {stamp} from './deps';
import {settings} from './schema/records';
import {openSecret, sealSecret} from './secrets';

const SECRET: ReadonlySet<string> = new Set(settingsThatAre('secret'));

/** The value of a setting, or null; a cleared setting reads as the empty text. */
export function getSetting(db: Database, key: string): string | null {
  const row = db
    .select({value: settings.value})
    .from(settings)
    .where(and(eq(settings.key, key), isNull(settings.deleted_at)))
    .get();
  const value = row?.value ?? null;
  return value !== null && SECRET.has(key) ? openSecret(key, value) : value;
}

/** When the setting was last written. */
export function settingChangedAt(db: Database, key: string): string | null {
  const row = db.select().from(settings).where(eq(settings.key, key)).get();
  return row?.updated_at ?? null;
}

export function setSetting(db: Database, key: string, value: string, deps: ServiceDeps): void {
  const row = stamp(deps);
  // A cleared secret hides nothing, and clearing must work without the key store.
  const stored = value !== '' && SECRET.has(key) ? sealSecret(key, value) : value;
  db.insert(settings)
    .values({...row, key, value: stored})
    .onConflictDoUpdate({
      target: settings.key,
      set: {value: stored, updated_at: row.updated_at, deleted_at: null},
    })
    .run();
}

export function getConsumablesMode(db: Database): ConsumablesMode {
  const stored = getSetting(db, 'consumables_mode');
  return CONSUMABLES_MODES.find(mode => mode === stored) ?? 'items';
}
