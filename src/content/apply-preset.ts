import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {stamp} from '#/db/deps';
import {consumptionNorms, materials, workTypes} from '#/db/schema/ledger';
import type {KnownWork} from '#/domain';
import {kopecks, WorkIndex} from '#/domain';
import {signature} from './merge-presets';
import type {Preset, PresetMaterial, PresetWorkType} from './preset-format';

/**
 * Adds a trade's works, materials and norms to the books, inside the caller's transaction.
 * What is there already stays as the user has it.
 */
export function applyPreset(tx: Database, preset: Preset, deps: ServiceDeps): void {
  const workIds = addWorkTypes(tx, preset.work_types, deps);
  const materialIds = addMaterials(tx, preset.materials, deps);

  for (const {work_key, material_key, qty_per_unit} of preset.consumption_norms) {
    const work_type_id = workIds.get(work_key);
    const material_id = materialIds.get(material_key);
    if (!work_type_id || !material_id) {
      throw new Error(`Норма ссылается на неизвестный ключ: ${work_key}/${material_key}`);
    }
    const known = tx
      .select({id: consumptionNorms.id})
      .from(consumptionNorms)
      .where(
        and(
          eq(consumptionNorms.work_type_id, work_type_id),
          eq(consumptionNorms.material_id, material_id),
          isNull(consumptionNorms.deleted_at),
        ),
      )
      .get();
    if (known) continue;
    tx.insert(consumptionNorms)
      .values({...stamp(deps), work_type_id, material_id, qty_per_unit})
      .run();
  }
}

/** The work type that each key of the preset stands for. */
function addWorkTypes(
  tx: Database,
  rows: readonly PresetWorkType[],
  deps: ServiceDeps,
): Map<string, string> {
  const {id, name, unit, preset_key} = workTypes;
  const known = new WorkIndex<KnownWork & {preset_key: string | null}>(
    tx
      .select({id, name, unit, preset_key})
      .from(workTypes)
      .where(isNull(workTypes.deleted_at))
      .all(),
  );
  const ids = new Map<string, string>();

  for (const row of rows) {
    const match = known.match(row);
    if (match.kind !== 'same') {
      const work = {
        ...stamp(deps),
        name: row.name,
        unit: row.unit,
        default_price: kopecks(row.default_price),
        preset_key: row.key,
      };
      tx.insert(workTypes).values(work).run();
      known.add(work);
      ids.set(row.key, work.id);
      continue;
    }
    const work = match.ref;
    if (!work.preset_key) {
      work.preset_key = row.key;
      tx.update(workTypes)
        .set({preset_key: row.key, updated_at: deps.now()})
        .where(eq(workTypes.id, work.id))
        .run();
    }
    ids.set(row.key, work.id);
  }
  return ids;
}

/** The material that each key of the preset stands for. */
function addMaterials(
  tx: Database,
  rows: readonly PresetMaterial[],
  deps: ServiceDeps,
): Map<string, string> {
  const byPresetKey = new Map<string, string>();
  const bySignature = new Map<string, string>();
  const live = tx.select().from(materials).where(isNull(materials.deleted_at)).all();
  for (const {id, name, unit, preset_key} of live) {
    bySignature.set(signature({name, unit: unit.trim()}), id);
    if (preset_key) byPresetKey.set(preset_key, id);
  }
  const ids = new Map<string, string>();
  for (const {key, name, unit, is_consumable, low_stock_threshold = null} of rows) {
    const sign = signature({name, unit: unit.trim()});
    let id = byPresetKey.get(key) ?? bySignature.get(sign);
    if (!id) {
      const material = {...stamp(deps), name, unit, is_consumable, low_stock_threshold};
      tx.insert(materials)
        .values({...material, preset_key: key})
        .run();
      id = material.id;
      byPresetKey.set(key, id);
      bySignature.set(sign, id);
    }
    ids.set(key, id);
  }
  return ids;
}
