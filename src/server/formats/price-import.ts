import {z} from 'zod';
import {
  Confidence,
  KnownMaterial,
  KnownWork,
  Kopecks,
  Match,
  Warnings,
} from '#/content/value-formats';

const MOST_FILES = 10;
/** The numbers of the files in which a row was found. */
const Sources = z.array(z.int().min(1)).max(MOST_FILES);

export const PriceImportContextSchema = z.object({
  works: z.array(KnownWork),
  materials: z.array(KnownMaterial),
  units: z.array(z.string().max(20)).max(40).optional(),
});
export type PriceImportContext = z.infer<typeof PriceImportContextSchema>;

export const PriceImportWorkSchema = z.object({
  name: z.string(),
  /** The heading under which the work stands in the document. */
  section: z.string().nullish(),
  work_match: Match,
  unit: z.string(),
  price: Kopecks,
  confidence: Confidence,
});

/** One of several prices that the files give for the same work. */
export const PriceImportVariantSchema = z.object({
  price: Kopecks,
  src: Sources,
  count: z.int().min(1),
});

export const PriceImportResultWorkSchema = PriceImportWorkSchema.extend({
  src: Sources.optional(),
  variants: z.array(PriceImportVariantSchema).max(20).optional(),
});

export const PriceImportMaterialSchema = z.object({
  name: z.string(),
  material_match: Match,
  unit: z.string(),
  confidence: Confidence,
});

export const PriceImportNormSchema = z.object({
  work_name: z.string(),
  material_name: z.string(),
  qty_per_unit: z.number().positive(),
});

export const PriceImportResultSchema = z.object({
  works: z.array(PriceImportResultWorkSchema),
  materials: z.array(PriceImportMaterialSchema),
  norms: z.array(PriceImportNormSchema),
  warnings: Warnings,
  files: z
    .array(z.object({n: z.int().min(1), name: z.string()}))
    .max(MOST_FILES)
    .optional(),
});
export type PriceImportResult = z.infer<typeof PriceImportResultSchema>;

export const PriceImportLlmWorkSchema = PriceImportWorkSchema.extend({src: Sources});

export const PriceImportLlmResultSchema = PriceImportResultSchema.omit({files: true}).extend({
  works: z.array(PriceImportLlmWorkSchema),
});

/** The code with which price lists are sent from a computer. */
export const ImportSessionSchema = z.object({
  code: z.string().regex(/^\d{6}$/),
  display: z.string(),
  expires_at: z.iso.datetime({offset: true}),
  url: z.string(),
});
export type ImportSession = z.infer<typeof ImportSessionSchema>;

export const ImportPendingSchema = z.object({
  results: z.array(z.object({id: z.int(), created_at: z.string(), result: z.unknown()})),
});
