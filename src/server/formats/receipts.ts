import {z} from 'zod';
import {inKopecks, orUnread, Read, wholeLines} from '#/content/answer-formats';
import {KnownMaterial, ToldDay} from '#/content/value-formats';

export const ReceiptContextSchema = z.object({
  materials: z.array(KnownMaterial),
  /** A receipt or delivery note, unless it is a product's packaging. */
  mode: z.enum(['document', 'package']).optional(),
  ...ToldDay,
});
export type ReceiptContext = z.infer<typeof ReceiptContextSchema>;

export const ReceiptItemSchema = z.object({
  name: Read.name,
  material_match: Read.match,
  qty: Read.qty,
  unit: Read.text,
  /** Null for one that couldn't be read: 0 is a gift. */
  price: Read.moneyOrNone,
  amount: Read.money,
  /** Of one that nobody has named a price of: by it a sum for all of them is shared. */
  usual_price: Read.moneyOrNone.optional(),
  confidence: Read.confidence,
  /** «Изоленты было не две, а пять»: what another telling had is corrected, and what it was, if he says so. */
  is_correction: orUnread(z.boolean(), false).optional(),
  was_qty: Read.qtyOrNone.optional(),
  /** «Не по тысяче двести, а по тысяче сто»: the old price, or the sum of all. */
  was_sum: Read.moneyOrNone.optional(),
  /** «Сегодня всего двести метров»: it holds what he told of that day before, too. */
  is_total: orUnread(z.boolean(), false).optional(),
  /** Of a line that wasn't bought on the day of the whole. */
  doc_date: Read.day.optional(),
  /** Of a line that was bought for another object than the others. */
  site: Read.textIfAny.optional(),
});
export type ReceiptItem = z.infer<typeof ReceiptItemSchema>;

/** A discount that is printed as a line of its own is no material: it shows as a total below the lines' sum. */
function goods(lines: unknown): unknown {
  const isDiscount = (line: Partial<ReceiptItem> | null) =>
    (line?.price ?? 0) < 0 || (line?.amount ?? 0) < 0;
  return Array.isArray(lines) ? lines.filter(line => !isDiscount(line as ReceiptItem)) : lines;
}

const MONEY = {whole: ['total', 'amount', 'was_sum'], rounded: ['price', 'usual_price']};

const purchase = {
  supplier: Read.textOrNone,
  doc_date: Read.day,
  total: Read.moneyOrNone,
  items: z.preprocess(goods, z.array(ReceiptItemSchema)),
  warnings: Read.texts,
};

/** «Взял на Садовую»: how he called the object that it is for, if he did. */
const site = Read.textIfAny.optional();

export const ReceiptResultSchema = inKopecks(
  MONEY,
  z.object({
    ...purchase,
    /** "fns": the tax service's record of a fiscal receipt. */
    source: orUnread(z.enum(['fns', 'photo', 'voice']).nullish(), null),
    transcript: orUnread(z.string().nullish(), null),
    site,
  }),
);
export type ReceiptResult = z.infer<typeof ReceiptResultSchema>;

/** The model's remarks say so, of all or of a part: «В чеке есть возврат». */
export const isOfReturn = ({warnings}: ReceiptResult): boolean =>
  warnings.some(remark => /(?:это|чек) [^.,:]*возврат/i.test(remark));

export const ReceiptQrRequestSchema = z.object({
  qr: z.string().min(10).max(300),
  context: ReceiptContextSchema,
});

export const VoiceReceiptLlmSchema = inKopecks(
  MONEY,
  z.object({transcript: Read.text, site, ...purchase}),
);

/** The model's matches for the lines of a fiscal receipt. */
export const ReceiptMatchResultSchema = z.object({
  matches: wholeLines(
    z.object({
      index: z.int().min(0),
      material_match: Read.match,
      unit: Read.text,
      confidence: Read.confidence,
    }),
  ),
  warnings: Read.texts,
});
