import {z} from 'zod';

const Kopecks = z.int().min(0);
const Quantity = z.number().min(0);
const Confidence = z.number().min(0).max(1);
const CalendarDate = z.string().regex(/^\d{4}-\d{2}-\d{2}$/);
/** The id of one of the works or materials that went out with the request. */
const Match = z.string().nullable();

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
  warnings: z.array(z.string()),
});
