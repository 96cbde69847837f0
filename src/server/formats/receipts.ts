import {z} from 'zod';
import {
  CalendarDate,
  Confidence,
  KnownMaterial,
  Kopecks,
  Match,
  Quantity,
  Warnings,
} from '#/content/value-formats';

export const ReceiptContextSchema = z.object({
  materials: z.array(KnownMaterial),
  /** A receipt or delivery note, unless it is a product's packaging. */
  mode: z.enum(['document', 'package']).optional(),
});
export type ReceiptContext = z.infer<typeof ReceiptContextSchema>;

export const ReceiptItemSchema = z.object({
  name: z.string(),
  material_match: Match,
  qty: Quantity,
  unit: z.string(),
  price: Kopecks,
  amount: Kopecks,
  confidence: Confidence,
});
export type ReceiptItem = z.infer<typeof ReceiptItemSchema>;

const purchase = {
  supplier: z.string().nullable(),
  doc_date: CalendarDate.nullable(),
  total: Kopecks.nullable(),
  items: z.array(ReceiptItemSchema),
  warnings: Warnings,
};

export const ReceiptResultSchema = z.object({
  ...purchase,
  /** "fns": the tax service's record of a fiscal receipt. */
  source: z.enum(['fns', 'photo', 'voice']).nullish(),
  transcript: z.string().nullish(),
});
export type ReceiptResult = z.infer<typeof ReceiptResultSchema>;

export const ReceiptQrRequestSchema = z.object({
  qr: z.string().min(10).max(300),
  context: ReceiptContextSchema,
});

export const VoiceReceiptLlmSchema = z.object({transcript: z.string(), ...purchase});

/** The model's matches for the lines of a fiscal receipt. */
export const ReceiptMatchResultSchema = z.object({
  matches: z.array(
    z.object({
      index: z.int().min(0),
      material_match: Match,
      unit: z.string(),
      confidence: Confidence,
    }),
  ),
  warnings: Warnings,
});
