import {isNotNull} from 'drizzle-orm';
import type {Preset, PresetMaterial, PresetNorm, PresetWorkType} from '#/content/preset-format';
import {addRow} from '#/db/add-row';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {stamp} from '#/db/deps';
import {consumptionNorms, materials, workTypes} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import {hiddenBrigadeMaterials} from '#/ledger/crews/links';
import {liveNorms, secondNorms} from '#/ledger/prices/norms';
import {worksByName} from '#/ledger/prices/works-by-name';
import {cardsByName} from '#/ledger/stock/cards-by-name';
import {idSince} from '#/ledger/successors';
import {reviveWork} from '#/ledger/trash/revive';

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

/**
 * Adds what the books lack of a trade's works, materials and norms, inside the caller's transaction.
 * What is there stays as the user has it; a work that he removed comes back, at his price.
 */
export function applyPreset(tx: Database, preset: Preset, deps: ServiceDeps): AddedCounts {
  const works = addWorks(tx, preset.work_types, deps);
  const cards = addMaterials(tx, preset.materials, deps);
  const norms = addNorms(tx, preset.consumption_norms, works.ids, cards.ids, deps);
  return {works: works.count, materials: cards.count, norms};
}

function addWorks(tx: Database, rows: readonly PresetWorkType[], deps: ServiceDeps): Added {
  const {id, preset_key, deleted_at} = workTypes;
  const ofPresets = tx
    .select({id, preset_key, deleted_at})
    .from(workTypes)
    .where(isNotNull(preset_key))
    .orderBy(isNotNull(deleted_at), storageOrder(workTypes))
    .all();
  const works = worksByName(tx);
  const markBrought = (workTypeId: string, key: string) =>
    changeRow(tx, workTypes, workTypeId, {preset_key: key, updated_at: deps.now()});
  const added: Added = {ids: new Map(), count: 0};
  for (const {key, ...row} of rows) {
    const own = ofPresets.find(work => work.preset_key === key);
    const there = inPlaceOf(tx, own) ?? works.named(row);
    if (there) {
      if (!own) markBrought(there, key);
      added.ids.set(key, there);
      continue;
    }
    const back = own ? reviveWork(tx, own.id, deps) : works.bringBack(row, deps);
    added.ids.set(key, back ?? works.add({...row, preset_key: key}, deps));
    added.count++;
  }
  return added;
}

type Brought = Pick<typeof workTypes.$inferSelect, 'id' | 'deleted_at'>;

/** What a trade has brought before, or what the user has merged that into. */
function inPlaceOf(tx: Database, own: Brought | undefined): string | null {
  if (!own) return null;
  const id = idSince(tx, own.id);
  return own.deleted_at === null || id !== own.id ? id : null;
}

function addMaterials(tx: Database, rows: readonly PresetMaterial[], deps: ServiceDeps): Added {
  const {id, preset_key, deleted_at} = materials;
  // What another owner has handed over can't stand in the user's norms.
  const handedOver = hiddenBrigadeMaterials(tx, null);
  const ofPresets = tx
    .select({id, preset_key, deleted_at})
    .from(materials)
    .where(isNotNull(preset_key))
    .orderBy(isNotNull(deleted_at), storageOrder(materials))
    .all()
    .filter(card => !handedOver.has(card.id));
  const cards = cardsByName(tx);
  const added: Added = {ids: new Map(), count: 0};
  for (const {key, ...card} of rows) {
    const own = ofPresets.find(known => known.preset_key === key);
    const there = inPlaceOf(tx, own) ?? cards.named(card)[0];
    if (!there) added.count++;
    added.ids.set(key, there ?? addRow(tx, materials, {...card, preset_key: key}, deps));
  }
  return added;
}

/** One that is there keeps its quantity, and no work gets a second one for what it takes already. */
function addNorms(
  tx: Database,
  norms: readonly PresetNorm[],
  workIds: ReadonlyMap<string, string>,
  materialIds: ReadonlyMap<string, string>,
  deps: ServiceDeps,
): number {
  const pair = (norm: {work_type_id: string; material_id: string}) =>
    `${norm.work_type_id}/${norm.material_id}`;
  const brought = norms.map(({work_key, material_key, qty_per_unit}) => {
    const [work_type_id, material_id] = [workIds.get(work_key), materialIds.get(material_key)];
    if (!work_type_id || !material_id) {
      throw new Error(`Норма ссылается на неизвестный ключ: ${work_key}/${material_key}`);
    }
    return {work_type_id, material_id, qty_per_unit};
  });
  const known = new Set([...liveNorms(tx), ...secondNorms(tx, brought).keys()].map(pair));
  const missing = brought.flatMap(norm => {
    if (known.has(pair(norm))) return [];
    known.add(pair(norm));
    return {...stamp(deps), ...norm};
  });
  if (missing.length > 0) tx.insert(consumptionNorms).values(missing).run();
  return missing.length;
}
