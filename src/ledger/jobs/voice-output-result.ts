import {z} from 'zod';
import {inKopecks, orUnread, Read, wholeLines} from '#/content/answer-formats';
import {storedJson} from '#/db/stored-json';

/** Of a line that wasn't done on the day or object of the whole. */
const OwnPlace = {
  work_date: Read.day.optional(),
  site: Read.textIfAny.optional(),
};

/** «Вчера было не 22 метра, а 12»: what another telling had is corrected, and what it was, if he says so. */
const Correction = {
  is_correction: orUnread(z.boolean(), false).optional(),
  was_qty: Read.qtyOrNone.optional(),
};

/** «Всего вышло сорок восемь»: it holds what he told on the days before, too. */
const isTotal = orUnread(z.boolean(), false).optional();

const VoiceOutputItemSchema = z.object({
  ...OwnPlace,
  ...Correction,
  work_name: Read.name,
  work_match: Read.match,
  qty: Read.qty,
  unit: Read.text,
  price: Read.money,
  amount: Read.money,
  confidence: Read.confidence,
  /** The price the user said aloud. */
  spoken_price: Read.moneyOrNone,
  /** «Не в кухне, а в ванной». */
  was_room: Read.nameIfAny.optional(),
  /** «Не вчера, а в среду». */
  was_date: Read.day.optional(),
  /** «После обеда ещё семь»: on top of what he told before. */
  is_further: orUnread(z.boolean(), false).optional(),
  is_total: isTotal,
  /** Where it was done, if not all of it was done in one room. */
  room: Read.nameIfAny.optional(),
});

const VoiceOutputWriteoffSchema = z.object({
  ...OwnPlace,
  ...Correction,
  material_name: Read.name,
  material_match: Read.match,
  qty: Read.qty,
  unit: Read.text,
  reason: Read.text,
  /** Where it was used, if he says so. */
  room: Read.nameIfAny.optional(),
  is_total: isTotal,
});

const VoiceOutputBuySchema = z.object({
  ...Correction,
  /** For which it is wanted, if not for that of the whole. */
  site: Read.textIfAny.optional(),
  name: Read.name,
  material_match: Read.match,
  qty: Read.qtyOrNone,
  unit: Read.textOrNone,
  who: orUnread(z.enum(['self', 'customer']), 'self'),
  due_date: Read.day,
  note: Read.textOrNone,
});
export type VoiceOutputBuy = z.infer<typeof VoiceOutputBuySchema>;

const BoughtLineSchema = z.object({
  ...Correction,
  name: Read.name,
  material_match: Read.match,
  qty: Read.qty,
  unit: Read.text,
  /** «По тысяче сто», of one; older answers have none. */
  price: Read.moneyOrNone.optional(),
  amount: Read.money,
  /** Where he has named no sum of it. */
  usual_price: Read.moneyOrNone.optional(),
  /** «Клея сегодня всего пять мешков»: it holds what he told of that day before, too. */
  is_total: isTotal,
});

/** A payment, an expense or a purchase that was told beside the work: no dictated day books it. */
const ToldSumSchema = z.preprocess(
  given => (typeof given === 'string' ? {words: given} : given),
  z.object({
    words: Read.text,
    sum: Read.moneyOrNone.optional(),
    /** «В пятницу отдал», whenever the work was done. */
    day: Read.day.optional(),
    /** He has paid it himself. */
    is_expense: orUnread(z.boolean(), false).optional(),
    /** For which he has paid, as a bill calls it: «Контейнер». Older answers have none. */
    service: Read.nameIfAny.optional(),
    /** For which he has spent it, if not all that he told is of that object, or which the customer has paid for. */
    site: Read.textIfAny.optional(),
    /** Told with work of several objects, and for none of them. */
    is_for_none: orUnread(z.boolean(), false).optional(),
    /** By name: «Марина аванс дала». */
    payer: Read.textIfAny.optional(),
    /** «Катя оплатила счёт»: as much as that was. */
    is_bill: orUnread(z.boolean(), false).optional(),
    /** He took it back to the shop, which makes its purchase smaller. */
    is_return: orUnread(z.boolean(), false).optional(),
    /** «Перевела не 65, а 63 тысячи». */
    was_sum: Read.moneyOrNone.optional(),
    /** «Всего уже сто семь отдала»: with all that she has paid before. */
    is_total: isTotal,
    /** Of a purchase. */
    items: wholeLines(BoughtLineSchema).optional(),
  }),
);
export type ToldSum = z.infer<typeof ToldSumSchema>;

export const PLACES = ['room', 'site', 'work_date'] as const;
type Place = Partial<Record<(typeof PLACES)[number], string | null>>;

/** The room, the object or the day that every line names is that of the whole; a corrected work keeps its own room and day. */
function atOnePlace<Told extends Place & {items: (Place & {is_correction?: boolean})[]}>(
  told: Told,
): Told {
  return PLACES.reduce((whole, place) => {
    const [name, ...others] = new Set(whole.items.map(line => line[place] ?? whole[place]));
    if (!name || others.length > 0) return whole;
    if (place === 'room') return {...whole, room: name};
    if (place === 'work_date' && whole.items.every(line => line.is_correction)) return whole;
    return {...whole, [place]: name, items: whole.items.map(({[place]: _, ...line}) => line)};
  }, told);
}

/** Dictated work, with the material it took and what is to be bought. */
export const VoiceOutputResultSchema = inKopecks(
  {whole: ['spoken_price', 'sum', 'was_sum'], rounded: ['price', 'amount', 'usual_price']},
  z.object({
    transcript: Read.text,
    /** Where the user has named the day of the work: «вчера». */
    work_date: Read.day.optional(),
    items: z.array(VoiceOutputItemSchema),
    writeoffs: wholeLines(VoiceOutputWriteoffSchema),
    buys: wholeLines(VoiceOutputBuySchema),
    paid: wholeLines(ToldSumSchema).optional(),
    bought: wholeLines(ToldSumSchema).optional(),
    /** Told in the same breath, and asked about with the work of their own objects. */
    sums_elsewhere: wholeLines(z.object({sum: z.number(), object_id: z.string()})).optional(),
    /** «На Садовой»: how he called the object, if he did. */
    site: Read.textIfAny.optional(),
    /** Where all of it was done: «кухня». */
    room: Read.nameIfAny.optional(),
    warnings: Read.texts,
  }),
)
  // What nobody has named the app works out by its norms.
  .transform(told => ({
    ...told,
    writeoffs: told.writeoffs.filter(line => !/^по норм/i.test(line.reason)),
  }))
  .transform(atOnePlace);
export type VoiceOutputResult = z.infer<typeof VoiceOutputResultSchema>;
type ToldWorks = Pick<VoiceOutputResult, 'items' | 'writeoffs'>;

/** What the answer tells of from which a record was made; nothing where it was typed. */
export function toldWorks({llm_raw}: {llm_raw: string | null}): ToldWorks {
  const told = llm_raw ? VoiceOutputResultSchema.safeParse(storedJson(llm_raw)).data : undefined;
  return told ?? {items: [], writeoffs: []};
}

const OF_ONE = ' (об одном из объектов: ';

/** Whose paint or discount it is, the answer may not say. */
export const ofOneOf = (remark: string, objects: readonly string[]): string =>
  `${remark}${OF_ONE}${objects.join(', ')})`;

/** As it was remarked: the names behind it tell nothing of whose it is. */
export const withoutObjects = (remark: string): string => remark.split(OF_ONE)[0]!;

/** What was promised to the customer, or agreed with him: no record has it, and his bill reminds of it. */
export const isForBill = (remark: string): boolean => /скидк|заказчи/i.test(remark);
