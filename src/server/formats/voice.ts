import {z} from 'zod';
import {
  CalendarDate,
  Confidence,
  KnownMaterial,
  KnownWork,
  Kopecks,
  Match,
  Quantity,
  Warnings,
} from '#/content/value-formats';

export const VoiceOutputContextSchema = z.object({
  works: z.array(KnownWork),
  materials: z.array(KnownMaterial.extend({stock: z.number()})),
  norms: z.array(z.object({work_id: z.string(), material_id: z.string(), qty_per_unit: Quantity})),
  today: CalendarDate.optional(),
  weekday: z.string().max(20).optional(),
});
export type VoiceOutputContext = z.infer<typeof VoiceOutputContextSchema>;

export const VoicePricesContextSchema = z.object({works: z.array(KnownWork)});
export type VoicePricesContext = z.infer<typeof VoicePricesContextSchema>;

export const VoicePriceSchema = z.object({
  work_name: z.string(),
  work_match: Match,
  unit: z.string(),
  price: Kopecks,
  confidence: Confidence,
});

export const VoicePricesResultSchema = z.object({
  transcript: z.string(),
  prices: z.array(VoicePriceSchema),
  warnings: Warnings,
});
export type VoicePricesResult = z.infer<typeof VoicePricesResultSchema>;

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
