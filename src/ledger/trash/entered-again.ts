/*
 * Before a deleted record is brought back, this looks for one in the books that seems to be the
 * same entry made again. The record is restored in a rehearsal just to read it as its form would,
 * and the search then runs on the books without it. Its kind follows from which of the three
 * readers finds it.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {findRow} from '#/db/find-row';
import {rehearse} from '#/db/immediately';
import {cashOps} from '#/db/schema/ledger';
import type {RepeatedEntry} from '#/domain';
import type {BookedBefore} from '#/ledger/buying/booked-before';
import {bookedBefore} from '#/ledger/buying/booked-before';
import {getPurchaseForEdit} from '#/ledger/buying/purchase-edits';
import type {CashOp} from '#/ledger/money/cash';
import {opLike, paidBefore} from '#/ledger/money/paid-before';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import type {RecordedWork} from '#/ledger/output/recorded-work';
import {recordedWork} from '#/ledger/output/recorded-work';
import {restoreFromTrash} from './restore';

/** What stands in the books of a deleted record, as its form would find it. */
interface EnteredAgain {
  /**
   * Only the field of the record's own kind is set; null in it means that nothing similar was
   * found.
   */
  work?: RecordedWork | null;
  bought?: BookedBefore | null;
  paid?: CashOp | null;
  /** The deleted one. */
  entry: Pick<RepeatedEntry, 'date' | 'object_id' | 'amount'>;
}

/** Raises what speaks against bringing the record back. */
export function enteredAgain(
  db: Database,
  trashId: string,
  deps: ServiceDeps,
): EnteredAgain | null {
  // The restored row doesn't outlast the rehearsal. Searching inside it would let the record be
  // found as its own repeat.
  const {work, bought, paid} = rehearse(db, tx => {
    const id = restoreFromTrash(tx, trashId, deps);
    return {
      work: getOutputForEdit(tx, id),
      bought: getPurchaseForEdit(tx, id),
      paid: findRow(tx, cashOps, id),
    };
  });
  if (work) {
    const {object_id, work_date: date, total: amount, note} = work.output;
    const entered = {...work, object_id, work_date: date, note};
    return {work: recordedWork(db, entered), entry: {date, object_id, amount}};
  }
  if (bought) {
    const {purchase, items, photos: photo_uris} = bought;
    const {doc_date: date, object_id, total: amount} = purchase;
    const entered = {...purchase, items, photo_uris};
    return {bought: bookedBefore(db, entered), entry: {date, object_id, amount}};
  }
  // A record of another kind, such as a work type, has nothing to compare.
  if (!paid) return null;
  const {op_date: date, object_id, amount} = paid;
  // A like operation comes first; the wider question is asked only when there is none.
  return {paid: opLike(db, paid) ?? paidBefore(db, paid), entry: {date, object_id, amount}};
}
