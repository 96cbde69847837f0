import {and, eq, isNull, notInArray} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {materials, workTypes} from '#/db/schema/ledger';
import {brigadeMaterials} from '#/db/schema/team';
import {getSetting, setSetting} from '#/db/settings';
import {storageOrder} from '#/db/storage-order';
import type {KnownWork} from '#/domain';
import {namesakeKey, WorkIndex} from '#/domain';
import {EMPTY_PRESET} from './onboarding';
import {readCachedPreset} from './pack-store';
import type {PresetMaterial, PresetWorkType} from './preset-format';
import {addPresetNorms, insertPresetMaterial, insertPresetWork} from './preset-rows';

/** What was created or brought back. */
export interface AddedCounts {
  works: number;
  materials: number;
  norms: number;
}

/** What a trade brought: the id that each of its keys stands for, and how many of them are new. */
interface Added {
  ids: Map<string, string>;
  count: number;
}

/** The trades whose works were added, in that order. */
export function addedPresetKeys(db: Database): Set<string> {
  const stored = (getSetting(db, 'active_preset') ?? '').split(',');
  return new Set(stored.filter(key => key !== '' && key !== EMPTY_PRESET));
}

/** Adds what the books lack of a trade; the user's names, units and prices stay. */
export function addPresetWorks(db: Database, key: string, deps: ServiceDeps): AddedCounts {
  return db.transaction(tx => {
    const preset = readCachedPreset(tx, key);
    const works = addWorks(tx, preset.work_types, deps);
    const cards = addMaterials(tx, preset.materials, deps);
    const norms = addPresetNorms(tx, preset.consumption_norms, works.ids, cards.ids, deps);
    const keys = addedPresetKeys(tx).add(key);
    setSetting(tx, 'active_preset', [...keys].join(','), deps);
    return {works: works.count, materials: cards.count, norms};
  });
}

/** A work that the user removed comes back, unless another one has taken its place. */
function addWorks(tx: Database, works: readonly PresetWorkType[], deps: ServiceDeps): Added {
  const stored = tx.select().from(workTypes).orderBy(storageOrder(workTypes)).all();
  const live = stored.filter(work => work.deleted_at === null);
  const removed = stored.filter(work => work.deleted_at !== null);
  const known = new WorkIndex<KnownWork>(live);
  const added: Added = {ids: new Map(), count: 0};
  for (const work of works) {
    const isItsOwn = ({preset_key}: {preset_key: string | null}) => preset_key === work.key;
    const match = known.match(work);
    const there = live.find(isItsOwn) ?? (match.kind === 'same' ? match.ref : null);
    const gone = removed.find(isItsOwn);
    if (!there) added.count++;
    added.ids.set(
      work.key,
      there?.id ?? (gone ? bringBack(tx, gone.id, deps) : insertPresetWork(tx, work, deps)),
    );
  }
  return added;
}

function bringBack(tx: Database, workTypeId: string, deps: ServiceDeps): string {
  tx.update(workTypes)
    .set({deleted_at: null, updated_at: deps.now()})
    .where(eq(workTypes.id, workTypeId))
    .run();
  return workTypeId;
}

function addMaterials(tx: Database, cards: readonly PresetMaterial[], deps: ServiceDeps): Added {
  // What another owner has handed over can't stand in the user's norms.
  const handedOver = tx.select({id: brigadeMaterials.material_id}).from(brigadeMaterials);
  const live = tx
    .select()
    .from(materials)
    .where(and(isNull(materials.deleted_at), notInArray(materials.id, handedOver)))
    .orderBy(storageOrder(materials))
    .all();
  const added: Added = {ids: new Map(), count: 0};
  for (const material of cards) {
    const {key} = material;
    const there =
      live.find(card => card.preset_key === key) ??
      live.find(card => namesakeKey(card) === namesakeKey(material));
    if (!there) added.count++;
    added.ids.set(key, there?.id ?? insertPresetMaterial(tx, material, deps));
  }
  return added;
}
