/*
 * Validates content packs by kind and describes their payloads. `parsePack` looks up the schema by
 * the kind's name and returns either a typed pack or a list of issue texts, so a bad payload is a
 * result and not an exception. The kinds, their type and the run-time check all derive from
 * PACK_PAYLOAD_SCHEMAS, so a new entry there extends the three together.
 */
import {z} from 'zod';
import {
  KeySchema,
  PresetSchema,
  PriceSchema,
  reportRepeatedKeys,
  VersionSchema,
} from './preset-format';

export const ReportExtraSchema = z.object({
  key: KeySchema,
  name: z.string().min(1).max(120),
  unit: z.string().min(1).max(16),
  mode: z.enum(['fixed', 'percent_materials']),
  price: PriceSchema.optional(),
  percent: z.number().min(0).max(100).optional(),
});

/** Lines that a customer report can carry besides works and materials. */
export const ReportExtrasSchema = z
  .object({
    key: KeySchema,
    version: VersionSchema,
    items: z.array(ReportExtraSchema).min(1).max(30),
  })
  .superRefine(({items}, context) => {
    reportRepeatedKeys(items, ['items'], context);
    for (const [position, {mode, percent}] of items.entries()) {
      // Compares with undefined because 0 is a valid percent and must not be reported as missing.
      if (mode !== 'percent_materials' || percent !== undefined) continue;
      context.addIssue({
        code: 'custom',
        message: 'для percent_materials нужен percent',
        path: ['items', position, 'percent'],
      });
    }
  });

/** When the hints of the home screen show. */
export const InsightsConfigSchema = z.object({
  key: KeySchema,
  version: VersionSchema,
  max_cards: z.int().min(1).max(10),
  debt_days: z.int().min(1).max(365),
  writeoff_window_days: z.int().min(1).max(90),
  evening_hour: z.int().min(12).max(23),
});
export type InsightsConfig = z.infer<typeof InsightsConfigSchema>;

export const PACK_PAYLOAD_SCHEMAS = {
  preset: PresetSchema,
  report_extras: ReportExtrasSchema,
  insights: InsightsConfigSchema,
};
type PackKind = keyof typeof PACK_PAYLOAD_SCHEMAS;

/**
 * `kind` does not narrow `payload`: its type is the union of all payloads, so a reader who needs
 * one of them must narrow it separately.
 */
export interface ContentPack {
  kind: PackKind;
  key: string;
  version: number;
  payload: z.infer<(typeof PACK_PAYLOAD_SCHEMAS)[PackKind]>;
}

/**
 * Testing `pack` for null is enough for TypeScript to tell the two cases apart.
 */
type ParsedPack = {pack: ContentPack; issues: []} | {pack: null; issues: string[]};

export function parsePack(
  kind: string,
  key: string,
  version: number,
  payload: unknown,
): ParsedPack {
  if (!hasSchema(kind)) return {pack: null, issues: [`для вида ${kind} ещё нет схемы`]};
  const result = PACK_PAYLOAD_SCHEMAS[kind].safeParse(payload);
  // The pack carries the parsed data, not the input, so fields unknown to the schema are gone. Key
  // and version come from the arguments.
  return result.success
    ? {pack: {kind, key, version, payload: result.data}, issues: []}
    : {pack: null, issues: issueTexts(result.error)};
}

/**
 * Own properties only: with `in`, an inherited name such as `toString` would pass for a kind.
 */
function hasSchema(kind: string): kind is PackKind {
  return Object.hasOwn(PACK_PAYLOAD_SCHEMAS, kind);
}

/**
 * The path ['items', 2, 'percent'] reads `items.2.percent: …`; an issue on the root has an empty
 * path, so its text starts with the colon.
 */
export function issueTexts(error: z.ZodError): string[] {
  return error.issues.map(({path, message}) => `${path.join('.')}: ${message}`);
}
