import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {groupBy, qtyWithUnit} from '#/domain';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import {
  getPurchaseForEdit,
  PURCHASE_GONE,
  updatePurchase,
  updatePurchases,
} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput, PurchaseLine} from '#/ledger/buying/purchases';
import {getJob, jobFiles, jobResult, noteBooked} from '#/ledger/jobs/jobs';
import {materialForRevert} from '#/ledger/stock/materials';
import {withNewCards} from './new-cards';

/** The job brought what stands in the books as this purchase, which keeps its photos if it has none. */
export function takeForBooked(
  tx: Database,
  jobId: string,
  purchaseId: string,
  deps: ServiceDeps,
): string {
  noteBooked(tx, jobId, purchaseId, deps);
  const job = getJob(tx, jobId);
  const photo_uris = job?.kind === 'receipt' ? jobFiles(job) : [];
  const booked = getPurchaseForEdit(tx, purchaseId);
  if (!booked || booked.photos.length > 0 || photo_uris.length === 0) return purchaseId;
  const {doc_date} = booked.purchase;
  const input = {doc_date, items: booked.items, photo_uris, no_document: false};
  return updatePurchase(tx, purchaseId, input, deps);
}

/**
 * The told purchases become what their paper says. It goes where it was entered for, or else each line to where
 * its material was told to be. Gives the first of what stands then.
 */
export function takePaper(
  tx: Database,
  toldIds: readonly string[],
  paper: PurchaseInput,
  jobId: string | undefined,
  deps: ServiceDeps,
): string {
  const told = toldIds.flatMap(id => getPurchaseForEdit(tx, id) ?? []);
  const [first] = told;
  if (!first || told.length < toldIds.length) throw new DomainError(PURCHASE_GONE);
  const job = jobId ? getJob(tx, jobId) : null;
  const read = job?.kind === 'receipt' && jobResult(job) !== null;
  const said = {
    doc_date: paper.doc_date,
    supplier: paper.supplier || first.purchase.supplier,
    photo_uris: paper.photo_uris ?? (job ? jobFiles(job) : []),
    no_document: false,
    ...(paper.is_customer_supplied && {is_customer_supplied: true}),
    ...(read && {source: 'receipt_llm' as const, llm_raw: job.result_json}),
  };
  const placeOf = ({material_id}: PurchaseLine) =>
    paper.object_id ?? (told.find(holding(material_id)) ?? first).purchase.object_id;
  const parts = groupBy(withNewCards(tx, paper.items, deps), placeOf);
  const inputs = [...parts].map(([object_id, items]) => {
    const there = told.find(({purchase}) => purchase.object_id === object_id) ?? first;
    return {...said, object_id, items, replaces: there.purchase.id};
  });
  const replaced = new Set(inputs.map(({replaces}) => replaces));
  const others = toldIds.filter(id => !replaced.has(id));
  const [now] = updatePurchases(tx, inputs, others, deps);
  if (jobId) noteBooked(tx, jobId, now!, deps);
  return now!;
}

const holding = (materialId: string | null | undefined) => (one: PurchaseForEdit) =>
  one.items.some(({material_id}) => material_id === materialId);

/** What was told and doesn't stand on the paper. */
export function notOnPaper(
  db: Database,
  toldIds: readonly string[],
  paper: PurchaseInput,
): string[] {
  const printed = new Set(paper.items.map(({material_id}) => material_id));
  return toldIds
    .flatMap(id => getPurchaseForEdit(db, id)?.items ?? [])
    .filter(({material_id}) => !printed.has(material_id))
    .map(({material_id, qty}) => {
      const {name, unit} = materialForRevert(db, material_id);
      return `${name}, ${qtyWithUnit(qty, unit)}`;
    });
}
