import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {kopecksToInput} from '#/domain';
import {closeBuyByPurchase, getBuyItem, setBuyDone} from '#/ledger/buying/buy-list';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {jobFiles, liveJob} from '#/ledger/jobs/jobs';
import {getObject} from '#/ledger/objects/objects';
import {qtyToInput} from '#/ui/numbers/typed-numbers';
import type {PurchaseEntry} from './purchase-form';
import {withNewLine} from './purchase-form';

/** The parameters of the route. */
export interface PurchaseParams {
  objectId?: string;
  buyId?: string;
  editId?: string;
  /** The failed recognition job that is entered by hand here. */
  jobId?: string;
}

/** What the form starts from, read once. */
export interface OpenedPurchase {
  edited: PurchaseForEdit | null;
  /** The item of the buy list that the form was opened for. */
  buyId: string | null;
  date: string;
  start: PurchaseEntry;
}

/** Null when the purchase to edit is gone. */
export function openPurchase(
  db: Database,
  {objectId, buyId, editId, jobId}: PurchaseParams,
  today: string,
): OpenedPurchase | null {
  if (editId) {
    const edited = getPurchaseForEdit(db, editId);
    return edited && openedForEdit(edited);
  }
  const item = buyId ? getBuyItem(db, buyId) : null;
  const place = item?.object_id ?? objectId;
  const start = {
    place: place && getObject(db, place) ? place : null,
    supplier: '',
    lines: withNewLine([]),
    photos: jobId ? documentOf(db, jobId) : [],
    fromCustomer: item?.who === 'customer',
    noDocument: false,
  };
  if (item) {
    const qty = item.qty === null ? '' : qtyToInput(item.qty);
    start.lines = start.lines.map(line => ({...line, material_id: item.material_id, qty}));
  }
  return {edited: null, buyId: item?.id ?? null, date: today, start};
}

/** The user copies from the receipt that wasn't recognised, and the purchase keeps it. */
function documentOf(db: Database, jobId: string): string[] {
  const job = liveJob(db, jobId);
  return job?.kind === 'receipt' && job.status === 'failed' ? jobFiles(job) : [];
}

function openedForEdit(edited: PurchaseForEdit): OpenedPurchase {
  const {purchase, items, photos} = edited;
  const start = {
    place: purchase.object_id,
    supplier: purchase.supplier ?? '',
    lines: items.map(({material_id, qty, price}, key) => ({
      key,
      material_id,
      qty: qtyToInput(qty),
      price: kopecksToInput(price),
    })),
    photos,
    fromCustomer: purchase.is_customer_supplied,
    noDocument: purchase.no_document,
  };
  return {edited, buyId: null, date: purchase.doc_date, start};
}

/** A new purchase also ticks off what it brought on the buy list. */
export function savePurchase(
  db: Database,
  {edited, buyId}: Pick<OpenedPurchase, 'edited' | 'buyId'>,
  input: PurchaseInput,
  deps: ServiceDeps,
): string {
  if (edited) return updatePurchase(db, edited.purchase.id, input, deps);
  return db.transaction(tx => {
    const id = createManualPurchase(tx, input, deps);
    closeBuyByPurchase(tx, id, deps);
    if (buyId) setBuyDone(tx, buyId, true, deps, id);
    return id;
  });
}
