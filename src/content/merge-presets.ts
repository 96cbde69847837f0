/*
 * Folds several trades into one. Rows of each preset go through a MergedRows collector, which
 * returns a map from the preset's own keys to the merged ones; the norms are then rewritten
 * through these maps, so both `take` calls must come before the norm loop. Preset order matters,
 * because the first row or norm stored is the one kept.
 */
import {namesakeKey} from '#/domain';
import type {Preset, PresetMaterial, PresetNorm, PresetWorkType} from './preset-format';

interface Row {
  key: string;
  name: string;
  unit: string;
}

/** One trade out of several, without duplicates; where they differ, the earlier one holds. */
export function mergePresets(presets: readonly Preset[]): Preset {
  const [first] = presets;
  if (!first) throw new Error('нет пресетов для объединения');
  if (presets.length === 1) return first;

  const works = new MergedRows<PresetWorkType>();
  const materials = new MergedRows<PresetMaterial>();
  const norms = new Map<string, PresetNorm>();
  for (const preset of presets) {
    const workKeys = works.take(preset.work_types);
    const materialKeys = materials.take(preset.materials);
    for (const norm of preset.consumption_norms) {
      const work_key = workKeys.get(norm.work_key);
      const material_key = materialKeys.get(norm.material_key);
      // A norm whose work or material is not among its own preset's rows has nothing to point at
      // and is left out.
      if (work_key === undefined || material_key === undefined) continue;
      // Norms with different keys can meet on one pair after the mapping, so duplicates are sought
      // by merged keys.
      const pair = `${work_key}/${material_key}`;
      if (!norms.has(pair)) norms.set(pair, {...norm, work_key, material_key});
    }
  }
  return {
    key: presets.map(preset => preset.key).join('__'),
    version: Math.max(...presets.map(preset => preset.version)),
    title: presets.map(preset => preset.title).join(' + '),
    description: presets.map(preset => preset.description).join(' '),
    work_types: works.rows,
    materials: materials.rows,
    consumption_norms: [...norms.values()],
  };
}

class MergedRows<T extends Row> {
  /**
   * Supplies the output, in insertion order; `byName` indexes the same row objects.
   */
  private readonly byKey = new Map<string, T>();
  private readonly byName = new Map<string, T>();

  get rows(): T[] {
    return [...this.byKey.values()];
  }

  /** Adds the rows of one preset; the result says which key each of its keys has become. */
  take(rows: readonly T[]): Map<string, string> {
    const keys = new Map<string, string>();
    for (const row of rows) keys.set(row.key, (this.equalOf(row) ?? this.add(row)).key);
    return keys;
  }

  /**
   * A name match wins over a key match. A shared key counts only with the same unit, so `laying`
   * in metres and `laying` in pieces stay two works.
   */
  private equalOf(row: T): T | undefined {
    const namesake = this.byKey.get(row.key);
    return (
      this.byName.get(namesakeKey(row)) ?? (namesake?.unit === row.unit ? namesake : undefined)
    );
  }

  private add(row: T): T {
    let key = row.key;
    // Looks for the first free suffix: `laying` becomes `laying_2`, or `laying_3` if that is taken
    // too.
    for (let n = 2; this.byKey.has(key); n++) key = `${row.key}_${n}`;
    const kept = {...row, key};
    this.byKey.set(key, kept);
    // The renamed copy is indexed, so later namesakes are mapped to the new key and not to the
    // original one.
    this.byName.set(namesakeKey(kept), kept);
    return kept;
  }
}
