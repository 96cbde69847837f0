import {and, eq, isNull, lt} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {stamp} from '#/db/deps';
import {contentPacks} from '#/db/schema/records';
import {storageOrder} from '#/db/storage-order';
import type {ContentBundle} from './bundle-format';
import type {Preset} from './preset-format';
import {PresetSchema} from './preset-format';

/** Stores the packs that are newer than the stored ones and returns how many they were. */
export function storeContentBundle(
  db: Database,
  {packs}: Pick<ContentBundle, 'packs'>,
  deps: ServiceDeps,
): number {
  let stored = 0;
  for (const {kind, key, version, payload} of packs) {
    const row = stamp(deps);
    const content = {version, payload_json: JSON.stringify(payload), fetched_at: row.updated_at};
    const {changes} = db
      .insert(contentPacks)
      .values({...row, kind, key, ...content})
      .onConflictDoUpdate({
        target: [contentPacks.kind, contentPacks.key],
        set: {...content, updated_at: row.updated_at, deleted_at: null},
        // Deleted rows count too: only a higher version brings a pack back.
        setWhere: lt(contentPacks.version, version),
      })
      .run();
    stored += changes;
  }
  return stored;
}

/** Stores the shipped packs; trades reach the price list only when the user picks them. */
export function ensureSeeded(
  db: Database,
  bundle: ContentBundle,
  deps: ServiceDeps,
): {packsUpdated: number; appliedPreset: null} {
  const packsUpdated = db.transaction(tx => storeContentBundle(tx, bundle, deps));
  return {packsUpdated, appliedPreset: null};
}

export function readCachedPreset(db: Database, key: string): Preset {
  const stored = db
    .select({payload: contentPacks.payload_json})
    .from(contentPacks)
    .where(and(isLivePreset, eq(contentPacks.key, key)))
    .get();
  if (!stored) throw new Error(`Пресет ${key} не найден в content_packs`);
  return PresetSchema.parse(JSON.parse(stored.payload));
}

/** The trades in the order in which they were first stored: as shipped, later ones last. */
export function listCachedPresets(db: Database): Preset[] {
  return db
    .select({payload: contentPacks.payload_json})
    .from(contentPacks)
    .where(isLivePreset)
    .orderBy(storageOrder(contentPacks))
    .all()
    .map(({payload}) => PresetSchema.parse(JSON.parse(payload)));
}

const isLivePreset = and(eq(contentPacks.kind, 'preset'), isNull(contentPacks.deleted_at));
