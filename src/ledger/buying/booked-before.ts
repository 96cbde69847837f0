import type {SQL} from 'drizzle-orm';
import {and, isNull} from 'drizzle-orm';
import {z} from 'zod';
import {Read} from '#/content/answer-formats';
import type {Database} from '#/db/database';
import {isNearDay} from '#/db/near-day';
import {isOneOf} from '#/db/one-of';
import {purchaseItems, purchases} from '#/db/schema/ledger';
import {storedJson} from '#/db/stored-json';
import {daysBetween, groupBy, localDay} from '#/domain';
import type {Job} from '#/ledger/jobs/jobs';
import {fiscalCode, isPackage, jobsAnswered} from '#/ledger/jobs/jobs';
import {totalToStore} from '#/ledger/limits';
import {standing} from '#/ledger/trash/versions';
import type {Purchase, PurchaseInput, PurchaseLine} from './purchases';
import type {Bought, BoughtMaterial} from './same-purchase';
import {
  boughtKey,
  boughtMaterials,
  comesToMore,
  holdsAll,
  isDelivered,
  isSamePaper,
  isSameReceipt,
  isWholeOf,
  likest,
  toldOnPaper,
} from './same-purchase';

/** A paper comes out of a pocket days later, and so does a purchase that is typed again. */
export const DAYS_APART = 7;

/** Sacks are bought by the week. */
const HABIT_DAYS = 4 * DAYS_APART;

type Entry = Pick<
  Purchase,
  | 'id'
  | 'object_id'
  | 'supplier'
  | 'doc_date'
  | 'total'
  | 'llm_raw'
  | 'created_at'
  | 'is_customer_supplied'
>;

interface Known extends Entry, Bought {
  /** Or photographed. */
  told_at?: string;
}

/** What stands in the books of a purchase that is to be entered. */
export interface BookedBefore {
  /**
   * The same paper; what was told or seen of the paper that is entered; a part of what is told again; or what is much
   * like it.
   */
  what: 'receipt' | 'told' | 'part' | 'similar';
  purchases: readonly [Entry, ...Entry[]];
}

/** A purchase that is booked before another one. */
export type PurchaseAhead = PurchaseInput &
  Omit<Entry, 'total' | 'llm_raw' | 'is_customer_supplied'>;

/**
 * `job` is what the purchase is entered from, if anything; those `leftOut` are known to be others, and those `ahead`
 * will stand in the books by then.
 */
export function bookedBefore(
  db: Database,
  input: PurchaseInput,
  job: Job | null = null,
  leftOut: readonly string[] = [],
  ahead: readonly PurchaseAhead[] = [],
): BookedBefore | null {
  const entered = boughtBy(input, job);
  const isCustomers = input.is_customer_supplied === true;
  const coming = ahead.map(one => {
    const is_customer_supplied = one.is_customer_supplied === true;
    const total = totalToStore(one.items);
    return {...one, is_customer_supplied, total, llm_raw: null, ...boughtBy(one, null)};
  });
  const isOfPayer = (one: Entry) => one.is_customer_supplied === isCustomers;
  const readAll = (days: number) => [
    ...readBought(db, isNearDay(purchases.doc_date, input.doc_date, days)),
    ...coming.filter(one => daysBetween(one.day, entered.day) <= days),
  ];
  const others = new Set(standing(db, 'purchase', leftOut));
  // What was told in one breath for two days or objects was sorted into a purchase each.
  const isBeside = ({told_at, doc_date, object_id}: Known) =>
    job?.kind === 'voice_receipt' &&
    told_at === job.created_at &&
    (doc_date !== entered.day || object_id !== entered.place);
  const isOther = (one: Known) => others.has(one.id) || isBeside(one);
  const near = readAll(DAYS_APART).filter(one => !isOther(one));
  const known = near.filter(isOfPayer);
  const papers = known.filter(one => one.hasPaper);
  const similar =
    likest(entered, entered.hasPaper ? papers : known) ?? comesBackTo(known, entered, job);
  const what = similar && isSamePaper(entered, similar) ? 'receipt' : 'similar';
  // The other part of a split one has the lines that it lacks.
  const isSplit = papers.some(one => one !== similar && one.created_at === similar?.created_at);
  if (what === 'receipt' && !isSplit && isWholeOf(entered, similar!)) {
    return {what: 'told', purchases: [similar!]};
  }
  // The other half of one receipt has its sum, and may have been told, too.
  const told = what === 'similar' && entered.hasPaper ? known.filter(one => !one.hasPaper) : [];
  const [first, ...more] = toldOnPaper(entered, told);
  if (!first && !similar) {
    // One paper, whoever has paid it.
    const [paid] = near.filter(one => !isOfPayer(one) && isSameReceipt(entered, one));
    return paid ? {what: 'similar', purchases: [paid]} : null;
  }
  if (isHabit(entered, readAll(HABIT_DAYS).filter(isOfPayer))) return null;
  if (first) return {what: 'told', purchases: [first, ...more]};
  if (!similar) return null;
  const isOfDay = similar.day === entered.day && similar.place === entered.place;
  const isToldAgain = isOfDay && job?.kind === 'voice_receipt' && !similar.hasPaper;
  if (isToldAgain && holdsAll(entered, similar)) return {what: 'part', purchases: [similar]};
  const isOrder = similar.day !== entered.day && similar.hasPaper && isDelivered(similar, entered);
  // The receipt of an order takes its place, with the delivery; for the same sum, as much may have been bought again.
  const ofOrder = comesToMore(entered, similar) ? 'told' : 'receipt';
  return {what: isOrder ? ofOrder : what, purchases: [similar]};
}

/** What was bought alike on several other days is bought once more. */
function isHabit(entered: Bought, known: readonly Bought[]): boolean {
  const alike = known.filter(one => boughtKey(one) === boughtKey(entered));
  const days = new Set(alike.map(({day}) => day));
  return days.size > 1 && !days.has(entered.day);
}

/** Whoever tells on a later day of material that he bought on one corrects that purchase, or has forgotten it. */
function comesBackTo(known: readonly Known[], entered: Bought, job: Job | null) {
  if (job?.kind !== 'voice_receipt') return undefined;
  const {day} = entered;
  const isMeant = ({doc_date, told_at, created_at}: Known) => {
    const isToldLater = localDay(told_at ?? created_at) !== localDay(job.created_at);
    return doc_date === day && isToldLater;
  };
  const isShared = ({key}: BoughtMaterial) => entered.materials.some(one => one.key === key);
  return known.filter(one => isMeant(one) && one.materials.some(isShared)).at(-1);
}

/** The purchases in the books with their lines. */
export function purchasesWithLines(db: Database, which: SQL | undefined) {
  const found = db
    .select()
    .from(purchases)
    .where(and(which, isNull(purchases.deleted_at)))
    .orderBy(purchases.doc_date, purchases.created_at)
    .all();
  const ids = found.map(({id}) => id);
  const isTheirs = and(isOneOf(purchaseItems.purchase_id, ids), isNull(purchaseItems.deleted_at));
  const lines = db.select().from(purchaseItems).where(isTheirs).all();
  const linesOf = groupBy(lines, line => line.purchase_id);
  return found.map(purchase => ({purchase, lines: linesOf.get(purchase.id) ?? []}));
}

/** Those with all by which they are compared: to look for what they were read from takes long in big books. */
export function readBought(db: Database, which: SQL | undefined): (Purchase & Known)[] {
  const found = purchasesWithLines(db, which);
  // The receipts of two like purchases may have been answered alike.
  const jobs = jobsAnswered(
    db,
    found.map(({purchase}) => purchase),
  );
  return found.map(({purchase: one, lines}) => {
    const {source, photo_uri, llm_raw: read} = one;
    const answered = jobs.get(read) ?? [];
    const codes = answered.flatMap(job => fiscalCode(job) ?? []);
    const isLabel = answered.some(isPackage);
    const isReceipt = source === 'receipt_llm' && !isLabel;
    const paper = {isReceipt, hasPhoto: photo_uri !== null && !isLabel, read, codes};
    const told_at = answered.at(-1)?.created_at;
    return {...one, told_at, ...compared(one, lines, paper)};
  });
}

interface Paper {
  isReceipt: boolean;
  hasPhoto: boolean;
  read: string | null;
  codes: readonly string[];
}

function boughtBy(
  {doc_date, supplier: shop, items, photo_uris, object_id = null}: PurchaseInput,
  job: Job | null,
): Bought {
  const supplier = shop?.trim() || null;
  const isLabel = job !== null && isPackage(job);
  return compared({doc_date, supplier, object_id, total: totalToStore(items)}, items, {
    isReceipt: job?.kind === 'receipt' && !isLabel,
    hasPhoto: Boolean(photo_uris?.length) && !isLabel,
    read: job?.result_json ?? null,
    codes: [fiscalCode(job) ?? []].flat(),
  });
}

/** Only the device that has read a paper knows what was printed. */
const Printed = z.object({total: Read.moneyOrNone, doc_date: Read.day});

/** A crew's purchase names the crew before the shop: «Бригада «Юг»: Леруа». */
const CREW = /^Бригада(?: «.*?»)?(?:: |$)/;

function compared(
  {
    doc_date,
    supplier,
    object_id,
    total,
  }: Pick<Purchase, 'doc_date' | 'supplier' | 'object_id' | 'total'>,
  lines: readonly PurchaseLine[],
  {isReceipt, hasPhoto, read, codes}: Paper,
): Bought {
  const printed = isReceipt ? Printed.safeParse(storedJson(read)).data : null;
  return {
    day: doc_date,
    isDated: printed?.doc_date !== null,
    supplier: supplier?.replace(CREW, '') || null,
    place: object_id,
    sums: [total, printed?.total ?? 0].filter(sum => sum > 0),
    materials: boughtMaterials(lines),
    hasPaper: isReceipt || hasPhoto,
    codes,
  };
}
