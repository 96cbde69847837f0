import {and, between, desc, eq, gte, isNotNull, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {purchaseItems, purchases} from '#/db/schema/ledger';
import {llmJobs} from '#/db/schema/records';
import {storedJson} from '#/db/stored-json';
import type {Money, Quantity} from '#/domain';
import {isAboutSame, localNoon, normalizeName, parseFiscalQr, toIsoDate} from '#/domain';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import type {Purchase, PurchaseInput, PurchaseLine} from '#/ledger/buying/purchases';
import type {Job} from '#/ledger/jobs/jobs';
import {fiscalCode, getJob, jobContext, jobFiles, noteBooked} from '#/ledger/jobs/jobs';
import {totalToStore} from '#/ledger/limits';
import {summedQty} from '#/ledger/output/corrected-material';
import {standing} from '#/ledger/trash/versions';
import {ReceiptResultSchema} from '#/server/formats/receipts';

/** A crumpled paper comes out of a pocket weeks later. */
const DAYS_IN_POCKET = 30;

/**
 * The purchase in the books that has come of the same receipt: by its fiscal code, or by its day, supplier and
 * sum. A photographed one whose day didn't read stands under another. `job` is what the receipt is entered
 * from, if anything.
 */
export function bookedReceipt(
  db: Database,
  input: PurchaseInput,
  job: Job | null,
): Purchase | null {
  const sums = sumsOf(totalToStore(input.items), job?.result_json);
  const hasDay = job?.kind !== 'receipt' || isDated(job.result_json);
  const isSame = ({supplier, total, doc_date, source, llm_raw}: Purchase) =>
    mayBeSame(supplier, input.supplier) &&
    sumsOf(total, llm_raw).some(sum => sums.includes(sum)) &&
    (doc_date === input.doc_date || !hasDay || (source === 'receipt_llm' && !isDated(llm_raw)));
  const around = purchasesAround(db, input.doc_date, DAYS_IN_POCKET);
  return bookedByCode(db, job) ?? around.find(isSame) ?? null;
}

/**
 * The purchase of that day or one beside it with about the same sum or material, where only one of the two has
 * a paper, or both were told while neither was in the books. Who tells a purchase rounds its figures, and
 * forgets a line or the day.
 */
export function boughtAlready(
  db: Database,
  input: PurchaseInput,
  job: Job | null,
): Purchase | null {
  const hasPaper = job?.kind === 'receipt' || Boolean(input.photo_uris?.length);
  const entered = materialOf(input.items);
  const sums = sumsOf(totalToStore(input.items), job?.result_json);
  const isSame = ({id, photo_uri, llm_raw, created_at, supplier, total}: Purchase) => {
    const isBookedByPaper = photo_uri !== null || readReceipt(llm_raw)?.source === 'fns';
    const isToldTwice =
      !hasPaper && !isBookedByPaper && job !== null && created_at > job.created_at;
    if (hasPaper === isBookedByPaper && !isToldTwice) return false;
    const isOfSum = sumsOf(total, llm_raw).some(one => sums.some(sum => isAboutSame(one, sum)));
    if (isOfSum && mayBeSame(supplier, input.supplier)) return true;
    const isOfPurchase = and(eq(purchaseItems.purchase_id, id), isNull(purchaseItems.deleted_at));
    const booked = materialOf(db.select().from(purchaseItems).where(isOfPurchase).all());
    return (
      (!hasPaper && holdsAll(booked, entered)) || (!isBookedByPaper && holdsAll(entered, booked))
    );
  };
  return purchasesAround(db, input.doc_date, 1).find(isSame) ?? null;
}

/** Those of the very day come first. */
function purchasesAround(db: Database, day: string, days: number): Purchase[] {
  const [from, to] = [-days, days].map(shift => {
    const noon = localNoon(day);
    noon.setDate(noon.getDate() + shift);
    return toIsoDate(noon);
  });
  return db
    .select()
    .from(purchases)
    .where(and(between(purchases.doc_date, from!, to!), isNull(purchases.deleted_at)))
    .orderBy(desc(eq(purchases.doc_date, day)))
    .all();
}

type Material = ReadonlyMap<string, Quantity>;

/** A new material is in no purchase yet. */
const materialOf = (lines: readonly PurchaseLine[]): Material =>
  summedQty(lines.map(({material_id, qty}) => [material_id ?? '', qty]));

const holdsAll = (whole: Material, told: Material) =>
  [...told].every(([id, qty]) => id !== '' && isAboutSame(whole.get(id) ?? 0, qty));

/**
 * The job brought what stands in the books as this purchase, which keeps its photos if it has none. With `paper`
 * it becomes what is printed there.
 */
export function takeForBooked(
  tx: Database,
  jobId: string,
  purchaseId: string,
  deps: ServiceDeps,
  paper?: PurchaseInput,
): void {
  noteBooked(tx, jobId, purchaseId, deps);
  const job = getJob(tx, jobId);
  const photo_uris = job?.kind === 'receipt' ? jobFiles(job) : [];
  const booked = getPurchaseForEdit(tx, purchaseId);
  // A receipt that was read by its code has lines and no photo.
  if (!booked || booked.photos.length > 0 || (photo_uris.length === 0 && !paper)) return;
  const {doc_date, supplier} = booked.purchase;
  const {items} = booked;
  const said = paper
    ? {doc_date: paper.doc_date, supplier: paper.supplier || supplier, items: paper.items}
    : {doc_date, items};
  updatePurchase(tx, purchaseId, {...said, photo_uris, no_document: false}, deps);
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

/** «Стройдвор» is printed as «ООО "СТРОЙДВОР"», and whoever is in a hurry names nobody. */
function mayBeSame(one: string | null | undefined, other: string | null | undefined): boolean {
  const [short, long] = [one, other]
    .map(name => normalizeName(name ?? ''))
    .sort((a, b) => a.length - b.length);
  return long!.includes(short!);
}
