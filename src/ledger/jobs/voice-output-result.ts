import {z} from 'zod';
import {
  CalendarDate,
  Confidence,
  Kopecks,
  Match,
  Quantity,
  Warnings,
} from '#/content/value-formats';

export const VoiceOutputItemSchema = z.object({
  work_name: z.string(),
  work_match: Match,
  qty: Quantity,
  unit: z.string(),
  price: Kopecks,
  amount: Kopecks,
  confidence: Confidence,
  /** The price the user said aloud. */
  spoken_price: Kopecks.nullable(),
});

export const VoiceOutputWriteoffSchema = z.object({
  material_name: z.string(),
  material_match: Match,
  qty: Quantity,
  unit: z.string(),
  reason: z.string(),
});

export const VoiceOutputBuySchema = z.object({
  name: z.string(),
  material_match: Match,
  qty: Quantity.nullable(),
  unit: z.string().nullable(),
  who: z.enum(['self', 'customer']),
  due_date: CalendarDate.nullable(),
  note: z.string().nullable(),
});
export type VoiceOutputBuy = z.infer<typeof VoiceOutputBuySchema>;

/** Dictated work, with the material it took and what is to be bought. */
export const VoiceOutputResultSchema = z.object({
  transcript: z.string(),
  items: z.array(VoiceOutputItemSchema),
  writeoffs: z.array(VoiceOutputWriteoffSchema),
  buys: z.array(VoiceOutputBuySchema).default([]),
  warnings: Warnings,
});
export type VoiceOutputResult = z.infer<typeof VoiceOutputResultSchema>;
