/*
 * Defines what a valid trade preset is and infers the TypeScript types from the same schemas.
 * Fields are checked one by one, then the preset's refinement checks relations between rows: keys
 * unique within a list, and norms that point at existing works and materials. Those problems are
 * added as issues with a path to the row, so one parse can report several.
 */
import {z} from 'zod';
import {WORK_UNITS} from '#/domain';

/**
 * A key cannot contain a slash, which keeps joined pairs such as `laying/cable` unambiguous.
 */
export const KeySchema = z.string().regex(/^[a-z0-9_]+$/, 'ключ: латиница, цифры, _');
/**
 * Versions start at 1, which leaves 0 free to mean that nothing is stored yet.
 */
export const VersionSchema = z.int().min(1);
/**
 * Whole numbers only; zero is allowed.
 */
export const PriceSchema = z.int().min(0).max(100_000_000);

export const PresetWorkTypeSchema = z.object({
  key: KeySchema,
  name: z.string().min(1),
  unit: z.enum(WORK_UNITS),
  default_price: PriceSchema,
});
export type PresetWorkType = z.infer<typeof PresetWorkTypeSchema>;

export const PresetMaterialSchema = z.object({
  key: KeySchema,
  name: z.string().min(1),
  unit: z.string().min(1),
  is_consumable: z.boolean(),
  low_stock_threshold: z.number().positive().optional(),
});
export type PresetMaterial = z.infer<typeof PresetMaterialSchema>;

/**
 * `qty_per_unit` is the material for one unit of work: at 1.05, laying 10 m takes 10.5 m of cable.
 * Zero is refused.
 */
export const PresetNormSchema = z.object({
  work_key: KeySchema,
  material_key: KeySchema,
  qty_per_unit: z.number().positive(),
});
export type PresetNorm = z.infer<typeof PresetNormSchema>;

/** A trade: its starter price list, its materials and how much of them a unit of work takes. */
export const PresetSchema = z
  .object({
    key: KeySchema,
    version: VersionSchema,
    title: z.string().min(1),
    description: z.string().min(1),
    prices_note: z.string().optional(),
    work_types: z.array(PresetWorkTypeSchema).min(1),
    materials: z.array(PresetMaterialSchema),
    consumption_norms: z.array(PresetNormSchema),
  })
  .superRefine((preset, context) => {
    // Works and materials are checked apart, so a work and a material may share a key.
    reportRepeatedKeys(preset.work_types, ['work_types'], context);
    reportRepeatedKeys(preset.materials, ['materials'], context);
    reportBrokenNorms(preset, context);
  });
export type Preset = z.infer<typeof PresetSchema>;

/**
 * Reports each repeat, not the first occurrence: keys a, b, a give one issue, at position 2.
 * `path` is the location of the list, so that lists at different places can use the same check.
 */
export function reportRepeatedKeys(
  rows: readonly {key: string}[],
  path: readonly string[],
  context: z.RefinementCtx,
): void {
  const seen = new Set<string>();
  for (const [position, {key}] of rows.entries()) {
    if (seen.has(key)) {
      context.addIssue({
        code: 'custom',
        message: `дубль ключа ${key}`,
        path: [...path, position, 'key'],
      });
    }
    seen.add(key);
  }
}

/**
 * One norm can raise several issues, since an unknown work, an unknown material and a repeated
 * pair are tested independently.
 */
function reportBrokenNorms(
  preset: {
    work_types: PresetWorkType[];
    materials: PresetMaterial[];
    consumption_norms: PresetNorm[];
  },
  context: z.RefinementCtx,
): void {
  const works = new Set(preset.work_types.map(work => work.key));
  const materials = new Set(preset.materials.map(material => material.key));
  const pairs = new Set<string>();
  for (const [position, norm] of preset.consumption_norms.entries()) {
    const problem = (message: string, ...field: string[]) =>
      context.addIssue({
        code: 'custom',
        message,
        path: ['consumption_norms', position, ...field],
      });
    const pair = `${norm.work_key}/${norm.material_key}`;
    if (!works.has(norm.work_key)) problem(`нет работы ${norm.work_key}`, 'work_key');
    if (!materials.has(norm.material_key)) {
      problem(`нет материала ${norm.material_key}`, 'material_key');
    }
    // No field is passed because the pair as a whole repeats; the path ends at the norm's
    // position.
    if (pairs.has(pair)) problem(`дубль нормы ${pair}`);
    pairs.add(pair);
  }
}
