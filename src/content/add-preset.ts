import {eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {stamp} from '#/db/deps';
import {consumptionNorms, materials, workTypes} from '#/db/schema/ledger';
import {getSetting, setSetting} from '#/db/settings';
import {storageOrder} from '#/db/storage-order';
import type {KnownWork} from '#/domain';
import {kopecks, WorkIndex} from '#/domain';
import {EMPTY_PRESET} from './onboarding';
import {readCachedPreset} from './pack-store';
import type {PresetMaterial, PresetNorm, PresetWorkType} from './preset-format';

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
    const norms = addNorms(tx, preset.consumption_norms, works.ids, cards.ids, deps);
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
      there?.id ?? (gone ? bringBack(tx, gone.id, deps) : createWork(tx, work, deps)),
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

function createWork(
  tx: Database,
  {key, name, unit, default_price}: PresetWorkType,
  deps: ServiceDeps,
): string {
  const row = {...stamp(deps), name, unit, default_price: kopecks(default_price), preset_key: key};
  tx.insert(workTypes).values(row).run();
  return row.id;
}

function addMaterials(tx: Database, cards: readonly PresetMaterial[], deps: ServiceDeps): Added {
  const live = tx
    .select()
    .from(materials)
    .where(isNull(materials.deleted_at))
    .orderBy(storageOrder(materials))
    .all();
  const added: Added = {ids: new Map(), count: 0};
  for (const {key, name, unit, is_consumable, low_stock_threshold = null} of cards) {
    const there =
      live.find(card => card.preset_key === key) ??
      live.find(card => card.unit === unit && materialKey(card.name) === materialKey(name));
    if (there) {
      added.ids.set(key, there.id);
      continue;
    }
    const row = {...stamp(deps), name, unit, is_consumable, low_stock_threshold, preset_key: key};
    tx.insert(materials).values(row).run();
    added.ids.set(key, row.id);
    added.count++;
  }
  return added;
}

/** «Кабель 3×1,5» is also written with an asterisk or a letter. */
function materialKey(name: string): string {
  return name.toLowerCase().replaceAll('ё', 'е').replace(/[×*х]/g, 'x').replace(/\s+/g, ' ').trim();
}

/** Gives the number of new norms; one that is there keeps its quantity. */
function addNorms(
  tx: Database,
  norms: readonly PresetNorm[],
  workIds: ReadonlyMap<string, string>,
  materialIds: ReadonlyMap<string, string>,
  deps: ServiceDeps,
): number {
  const pair = (norm: {work_type_id: string; material_id: string}) =>
    `${norm.work_type_id}/${norm.material_id}`;
  const live = tx.select().from(consumptionNorms).where(isNull(consumptionNorms.deleted_at)).all();
  const known = new Set(live.map(pair));
  const missing = norms.flatMap(({work_key, material_key, qty_per_unit}) => {
    const [work_type_id, material_id] = [workIds.get(work_key), materialIds.get(material_key)];
    if (!work_type_id || !material_id) return [];
    const norm = {...stamp(deps), work_type_id, material_id, qty_per_unit};
    if (known.has(pair(norm))) return [];
    known.add(pair(norm));
    return norm;
  });
  if (missing.length > 0) tx.insert(consumptionNorms).values(missing).run();
  return missing.length;
}
