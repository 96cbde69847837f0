/*
 * Writes the parts of a preset into the ledger tables. Works and materials go in first, and each
 * insert returns the new row's id; the caller collects these ids by preset key and hands both maps
 * to `addPresetNorms`. No function here opens a transaction, so making the steps atomic is up to
 * the caller.
 */
import {isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {stamp} from '#/db/deps';
import {consumptionNorms, materials, workTypes} from '#/db/schema/ledger';
import {kopecks} from '#/domain';
import type {PresetMaterial, PresetNorm, PresetWorkType} from './preset-format';

export function insertPresetWork(
  tx: Database,
  {key, name, unit, default_price}: PresetWorkType,
  deps: ServiceDeps,
): string {
  // The id exists before the insert, so it can be returned without reading the row back.
  const row = {...stamp(deps), name, unit, default_price: kopecks(default_price), preset_key: key};
  tx.insert(workTypes).values(row).run();
  return row.id;
}

export function insertPresetMaterial(
  tx: Database,
  {key, name, unit, is_consumable, low_stock_threshold}: PresetMaterial,
  deps: ServiceDeps,
): string {
  const row = {...stamp(deps), name, unit, is_consumable, low_stock_threshold, preset_key: key};
  tx.insert(materials).values(row).run();
  return row.id;
}

/** Gives the number of new norms; one that is there keeps its quantity. */
export function addPresetNorms(
  tx: Database,
  norms: readonly PresetNorm[],
  workIds: ReadonlyMap<string, string>,
  materialIds: ReadonlyMap<string, string>,
  deps: ServiceDeps,
): number {
  // Norms are compared by row ids, so two preset keys that lead to the same rows count as one
  // norm.
  const pair = (norm: {work_type_id: string; material_id: string}) =>
    `${norm.work_type_id}/${norm.material_id}`;
  // Deleted norms are not loaded, so they do not count as present.
  const live = tx.select().from(consumptionNorms).where(isNull(consumptionNorms.deleted_at)).all();
  const known = new Set(live.map(pair));
  const missing = norms.flatMap(({work_key, material_key, qty_per_unit}) => {
    const [work_type_id, material_id] = [workIds.get(work_key), materialIds.get(material_key)];
    // Thrown while the list is still being built, so an unknown key stops the call before it
    // inserts a norm.
    if (!work_type_id || !material_id) {
      throw new Error(`Норма ссылается на неизвестный ключ: ${work_key}/${material_key}`);
    }
    const norm = {work_type_id, material_id, qty_per_unit};
    if (known.has(pair(norm))) return [];
    // Recorded at once, so a repeat later in the same list is skipped too.
    known.add(pair(norm));
    return {...stamp(deps), ...norm};
  });
  // Drizzle throws on an empty list of values, hence the guard.
  if (missing.length > 0) tx.insert(consumptionNorms).values(missing).run();
  return missing.length;
}
