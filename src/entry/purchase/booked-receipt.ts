import {and, between, eq, gte, isNotNull, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {purchaseItems, purchases} from '#/db/schema/ledger';
import {llmJobs} from '#/db/schema/records';
import {storedJson} from '#/db/stored-json';
import type {Money} from '#/domain';
import {crewInNote, localNoon, parseFiscalQr, toIsoDate} from '#/domain';
import type {Purchase, PurchaseInput} from '#/ledger/buying/purchases';
import type {Job} from '#/ledger/jobs/jobs';
import {fiscalCode, jobContext} from '#/ledger/jobs/jobs';
import {totalToStore} from '#/ledger/limits';
import {standing} from '#/ledger/trash/versions';
import {ReceiptResultSchema} from '#/server/formats/receipts';
import type {Bought} from './told-purchases';
import {
  daysBetween,
  holdsAll,
  isOfSum,
  isSurelyOn,
  materialOf,
  mayBeSameShop,
  toldOnPaper,
} from './told-purchases';

/** A crumpled paper comes out of a pocket weeks later, and one of a purchase that was told within days. */
const DAYS_IN_POCKET = 30;
const DAYS_SINCE_TOLD = 7;

/** What stands in the books of a purchase that is to be entered. */
export interface BookedBefore {
  /**
   * The same receipt; purchases without a paper of their own, which the entered one is; or one that is much like
   * it, where no paper is entered.
   */
  what: 'receipt' | 'told' | 'similar';
  purchases: readonly [Purchase, ...Purchase[]];
  /** Of told ones: whether they can hardly be others than what is entered. */
  isSure?: boolean;
}

/** `job` is what the purchase is entered from, if anything. */
export function bookedBefore(
  db: Database,
  input: PurchaseInput,
  job: Job | null,
): BookedBefore | null {
  const isPaper = job?.kind === 'receipt' || Boolean(input.photo_uris?.length);
  const hasDay = job?.kind !== 'receipt' || isDated(job.result_json);
  const entered: Bought = {
    doc_date: input.doc_date,
    supplier: input.supplier,
    sums: sumsOf(totalToStore(input.items), job?.result_json),
    material: materialOf(input.items),
  };
  const known = purchasesAround(db, input.doc_date, DAYS_IN_POCKET);
  const receipt =
    bookedByCode(db, job) ??
    known.find(one => (hasPaper(one) || !isPaper) && isSameReceipt(one, entered, hasDay));
  if (receipt && (hasPaper(receipt) || !isPaper)) return {what: 'receipt', purchases: [receipt]};

  const days = isPaper && !hasDay ? DAYS_SINCE_TOLD : 1;
  const isPaidAlike = (one: Purchase) =>
    one.is_customer_supplied === Boolean(input.is_customer_supplied);
  const near = known
    .filter(one => isPaidAlike(one) && daysBetween(one.doc_date, input.doc_date) <= days)
    .map(one => ({...one, ...boughtWith(db, one)}));
  if (isPaper) {
    if (receipt) return {what: 'told', purchases: [receipt], isSure: true};
    const told = toldOnPaper(
      entered,
      near.filter(one => !hasPaper(one)),
    );
    const [first, ...others] = told;
    const isSure = isSurelyOn(entered, told);
    return first ? {what: 'told', purchases: [first, ...others], isSure} : null;
  }
  const similar = near.find(one => {
    if (hasPaper(one)) return toldOnPaper(one, [entered]).length > 0;
    // Both were told while neither was in the books.
    const isToldTwice = job !== null && one.created_at > job.created_at;
    const isAlike = isOfSum(one, entered) || holdsAll(one, entered) || holdsAll(entered, one);
    return isToldTwice && isAlike;
  });
  return similar ? {what: 'similar', purchases: [similar]} : null;
}

/** By its day, supplier and sum; a photographed one whose day didn't read stands under another. */
function isSameReceipt(one: Purchase, entered: Bought, hasDay: boolean): boolean {
  const {total, doc_date, source, llm_raw, supplier} = one;
  return (
    // A crew's purchase names the crew and no shop.
    (crewInNote(supplier) !== null || mayBeSameShop(one, entered)) &&
    sumsOf(total, llm_raw).some(sum => entered.sums.includes(sum)) &&
    (doc_date === entered.doc_date || !hasDay || (source === 'receipt_llm' && !isDated(llm_raw)))
  );
}

const hasPaper = ({photo_uri, llm_raw}: Purchase): boolean =>
  photo_uri !== null || readReceipt(llm_raw)?.source === 'fns';

function boughtWith(
  db: Database,
  {id, total, llm_raw}: Purchase,
): Pick<Bought, 'sums' | 'material'> {
  const isOfPurchase = and(eq(purchaseItems.purchase_id, id), isNull(purchaseItems.deleted_at));
  const lines = db.select().from(purchaseItems).where(isOfPurchase).all();
  return {sums: sumsOf(total, llm_raw), material: materialOf(lines)};
}

/** The nearest days come first. */
function purchasesAround(db: Database, day: string, days: number): Purchase[] {
  const [from, to] = [-days, days].map(shift => {
    const noon = localNoon(day);
    noon.setDate(noon.getDate() + shift);
    return toIsoDate(noon);
  });
  const distance = ({doc_date}: Purchase) => daysBetween(doc_date, day);
  return db
    .select()
    .from(purchases)
    .where(and(between(purchases.doc_date, from!, to!), isNull(purchases.deleted_at)))
    .all()
    .sort((one, other) => distance(one) - distance(other));
}

function bookedByCode(db: Database, job: Job | null): Purchase | null {
  const code = fiscalCode(job);
  const printedOn = code && parseFiscalQr(code)?.docDate;
  if (!printedOn) return null;
  const since = new Date(localNoon(printedOn).setHours(0)).toISOString();
  const consumed = db
    .select({context_json: llmJobs.context_json})
    .from(llmJobs)
    .where(
      and(
        eq(llmJobs.kind, 'receipt'),
        isNotNull(llmJobs.deleted_at),
        gte(llmJobs.created_at, since),
      ),
    )
    .all();
  const ids = consumed.flatMap(other => {
    const context = jobContext(other);
    return (context?.kind === 'receipt' && context.qr === code && context.purchase_id) || [];
  });
  const [id] = standing(db, 'purchase', ids);
  return id ? db.select().from(purchases).where(eq(purchases.id, id)).get()! : null;
}

/** What was booked, of which some lines may have been left out or gone elsewhere, and what was printed. */
function sumsOf(total: Money, read: string | null | undefined): Money[] {
  return [total, readReceipt(read)?.total ?? 0].filter(sum => sum > 0);
}

const readReceipt = (read: string | null | undefined) =>
  ReceiptResultSchema.safeParse(storedJson(read ?? null)).data;

const isDated = (read: string | null | undefined) => Boolean(readReceipt(read)?.doc_date);
