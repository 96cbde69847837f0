import {z} from 'zod';
import {inKopecks, orUnread, Read, wholeLines} from '#/content/answer-formats';
import {KnownMaterial, KnownWork, Kopecks} from '#/content/value-formats';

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
  name: Read.text,
  /** The heading under which the work stands in the document. */
  section: Read.textIfAny,
  /** The heading over that one. */
  chapter: Read.textIfAny,
  /** The one of several price columns that the price stands in. */
  column: Read.textIfAny,
  work_match: Read.match,
  unit: Read.text,
  price: Read.money,
  confidence: Read.confidence,
});

/** One of several prices that the files give for the same work. */
export const PriceImportVariantSchema = z.object({
  price: Kopecks,
  src: Sources,
  count: z.int().min(1),
});

export const PriceImportResultWorkSchema = PriceImportWorkSchema.extend({
  src: orUnread(Sources.optional(), undefined),
  variants: z.array(PriceImportVariantSchema).max(20).optional(),
});

export const PriceImportMaterialSchema = z.object({
  name: z.string(),
  material_match: Read.match,
  unit: Read.text,
  confidence: Read.confidence,
});

export const PriceImportNormSchema = z.object({
  work_name: z.string(),
  material_name: z.string(),
  qty_per_unit: z.number().positive(),
});

export const PRICE_MONEY = {whole: ['price']};

const besideWorks = {
  materials: wholeLines(PriceImportMaterialSchema),
  norms: wholeLines(PriceImportNormSchema),
  warnings: Read.texts,
};

export const PriceImportResultSchema = inKopecks(
  PRICE_MONEY,
  z.object({
    works: z.array(PriceImportResultWorkSchema),
    ...besideWorks,
    files: z
      .array(z.object({n: z.int().min(1), name: z.string()}))
      .max(MOST_FILES)
      .optional(),
  }),
);
export type PriceImportResult = z.infer<typeof PriceImportResultSchema>;

export const PriceImportLlmWorkSchema = PriceImportWorkSchema.extend({src: orUnread(Sources, [])});

export const PriceImportLlmResultSchema = inKopecks(
  PRICE_MONEY,
  z.object({works: z.array(PriceImportLlmWorkSchema), ...besideWorks}),
);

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
