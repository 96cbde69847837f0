import type {Database} from '#/db/database';
import {recordNow} from '#/ledger/trash/versions';
import {keyedAs} from '#/ui/forms/follow';
import type {Dated, ReadForm} from '#/widgets/forms/form-state';
import {withDate} from '#/widgets/forms/form-state';
import type {OpenedPurchase, PurchaseParams} from './purchase-record';
import {openPurchase} from './purchase-record';

/** The item was bought, or the document entered, on another screen. */
function isDoneElsewhere(before: OpenedPurchase, {buyId, jobId}: OpenedPurchase): boolean {
  return Boolean((before.buyId && !buyId) || (before.jobId && !jobId));
}

/** Reads what the form stands on, whenever the books have changed. */
export function readPurchase(
  db: Database,
  {editId, ...params}: PurchaseParams,
): ReadForm<Dated<OpenedPurchase>> {
  return (today, filled) => {
    const opened = editId
      ? openPurchase(db, {editId: recordNow(db, 'purchase', editId)}, today)
      : openPurchase(db, params, today);
    if (!opened || (filled && isDoneElsewhere(filled.opened, opened))) return null;
    const {start} = opened;
    const lines = filled
      ? keyedAs(
          start.lines,
          {start: filled.start.lines, current: filled.fields.lines},
          line => line.material_id,
        )
      : start.lines;
    return withDate({...opened, start: {...start, lines}});
  };
}
