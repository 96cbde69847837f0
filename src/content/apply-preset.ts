/*
 * Writes a trade into the books in three steps: works, then materials, then the norms that link
 * them. The first two steps return maps from preset keys to row ids, and the norms are added
 * through these maps. A key may stand for a row that was there before, so norms can attach to the
 * user's own works and materials.
 */
import {eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {materials, workTypes} from '#/db/schema/ledger';
import type {KnownWork} from '#/domain';
import {WorkIndex} from '#/domain';
import {signature} from './merge-presets';
import type {Preset, PresetMaterial, PresetWorkType} from './preset-format';
import {addPresetNorms, insertPresetMaterial, insertPresetWork} from './preset-rows';

/**
 * Adds a trade's works, materials and norms to the books, inside the caller's transaction.
 * What is there already stays as the user has it.
 */
export function applyPreset(tx: Database, preset: Preset, deps: ServiceDeps): void {
  const workIds = addWorkTypes(tx, preset.work_types, deps);
  const materialIds = addMaterials(tx, preset.materials, deps);
  addPresetNorms(tx, preset.consumption_norms, workIds, materialIds, deps);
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
      const id = insertPresetWork(tx, row, deps);
      // A later row of the same preset that matches this one then shares its id instead of being
      // inserted twice.
      known.add({id, name: row.name, unit: row.unit, preset_key: row.key});
      ids.set(row.key, id);
      continue;
    }
    const work = match.ref;
    if (!work.preset_key) {
      // Set in memory too, so that the first key stays: if rows a and b both match one work
      // without a key, it takes a, and both keys lead to its id.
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
    // Units are trimmed here and in the lookup below, so 'шт ' and 'шт' are the same.
    bySignature.set(signature({name, unit: unit.trim()}), id);
    if (preset_key) byPresetKey.set(preset_key, id);
  }
  const ids = new Map<string, string>();
  for (const row of rows) {
    const {key, name, unit} = row;
    const sign = signature({name, unit: unit.trim()});
    // The key goes before the name, so a material that the user has renamed is still found.
    let id = byPresetKey.get(key) ?? bySignature.get(sign);
    if (!id) {
      id = insertPresetMaterial(tx, row, deps);
      byPresetKey.set(key, id);
      bySignature.set(sign, id);
    }
    ids.set(key, id);
  }
  return ids;
}
