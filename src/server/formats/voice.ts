/*
 * Shapes for what goes along with a voice request and for what comes back. The contexts list the
 * works, materials or presets that speech can be matched with, and the results for prices and
 * trades carry the transcript beside what was understood.
 */
import {z} from 'zod';
import {inKopecks, Read} from '#/content/answer-formats';
import {KnownMaterial, KnownWork, Quantity, ToldDay} from '#/content/value-formats';

/**
 * The norms point to works and materials by id; the shape doesn't check that those ids occur in
 * the two lists.
 */
export const VoiceOutputContextSchema = z.object({
  works: z.array(KnownWork),
  materials: z.array(KnownMaterial.extend({stock: z.number()})),
  norms: z.array(z.object({work_id: z.string(), material_id: z.string(), qty_per_unit: Quantity})),
  /** By the names that they have in the object's records. */
  rooms: z.array(z.string()).optional(),
  ...ToldDay,
});
export type VoiceOutputContext = z.infer<typeof VoiceOutputContextSchema>;

export const VoicePricesContextSchema = z.object({works: z.array(KnownWork)});
export type VoicePricesContext = z.infer<typeof VoicePricesContextSchema>;

export const VoicePriceSchema = z.object({
  work_name: Read.name,
  work_match: Read.match,
  unit: Read.text,
  price: Read.money,
  confidence: Read.confidence,
});

/**
 * `price` is named here by its key, so renaming it in VoicePriceSchema means renaming it here too.
 */
export const VoicePricesResultSchema = inKopecks(
  {whole: ['price']},
  z.object({
    transcript: Read.text,
    prices: z.array(VoicePriceSchema),
    warnings: Read.texts,
  }),
);
export type VoicePricesResult = z.infer<typeof VoicePricesResultSchema>;

/**
 * Up to 50 presets are offered and up to 10 come back. The result holds plain strings, so its
 * shape alone doesn't prove that they were among the keys offered.
 */
export const SpecialtyContextSchema = z.object({
  presets: z.array(z.object({key: z.string(), title: z.string(), description: z.string()})).max(50),
});
export type SpecialtyContext = z.infer<typeof SpecialtyContextSchema>;

/** The trades that the user says he works in. */
export const SpecialtyResultSchema = z.object({
  transcript: z.string(),
  presets: z.array(z.string()).max(10),
  /** What matched no preset. */
  unmatched: z.string().nullable(),
});
export type SpecialtyResult = z.infer<typeof SpecialtyResultSchema>;

export const AssistantVoiceResultSchema = z.object({text: z.string()});
