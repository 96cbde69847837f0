import {and, eq, gte, isNotNull, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {purchases} from '#/db/schema/ledger';
import {llmJobs} from '#/db/schema/records';
import {storedJson} from '#/db/stored-json';
import type {Money} from '#/domain';
import {localNoon, normalizeName, parseFiscalQr} from '#/domain';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import type {Purchase, PurchaseInput} from '#/ledger/buying/purchases';
import type {Job} from '#/ledger/jobs/jobs';
import {fiscalCode, getJob, jobContext, jobFiles, noteBooked} from '#/ledger/jobs/jobs';
import {totalToStore} from '#/ledger/limits';
import {standing} from '#/ledger/trash/versions';
import {ReceiptResultSchema} from '#/server/formats/receipts';

/**
 * The purchase in the books that has come of the same receipt: by its fiscal code, or by its day, supplier and
 * sum. `job` is what the receipt is entered from, if anything.
 */
export function bookedReceipt(
  db: Database,
  input: PurchaseInput,
  job: Job | null,
): Purchase | null {
  const ofDay = db
    .select()
    .from(purchases)
    .where(and(eq(purchases.doc_date, input.doc_date), isNull(purchases.deleted_at)))
    .all();
  const sums = sumsOf(totalToStore(input.items), job?.result_json);
  const isSame = ({supplier, total, llm_raw}: Purchase) =>
    mayBeSame(supplier, input.supplier) && sumsOf(total, llm_raw).some(sum => sums.includes(sum));
  return bookedByCode(db, job) ?? ofDay.find(isSame) ?? null;
}

/** The job brought what stands in the books as this purchase, which keeps its photos if it has none. */
export function takeForBooked(
  tx: Database,
  jobId: string,
  purchaseId: string,
  deps: ServiceDeps,
): void {
  noteBooked(tx, jobId, purchaseId, deps);
  const job = getJob(tx, jobId);
  const photo_uris = job?.kind === 'receipt' ? jobFiles(job) : [];
  const booked = getPurchaseForEdit(tx, purchaseId);
  if (!booked || booked.photos.length > 0 || photo_uris.length === 0) return;
  const {doc_date} = booked.purchase;
  const document = {doc_date, items: booked.items, photo_uris, no_document: false};
  updatePurchase(tx, purchaseId, document, deps);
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
  const printed = ReceiptResultSchema.safeParse(storedJson(read ?? null)).data?.total;
  return [total, printed ?? 0].filter(sum => sum > 0);
}

/** «Стройдвор» is printed as «ООО "СТРОЙДВОР"», and whoever is in a hurry names nobody. */
function mayBeSame(one: string | null | undefined, other: string | null | undefined): boolean {
  const [short, long] = [one, other]
    .map(name => normalizeName(name ?? ''))
    .sort((a, b) => a.length - b.length);
  return long!.includes(short!);
}
