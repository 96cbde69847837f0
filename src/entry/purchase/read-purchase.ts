import type {Database} from '#/db/database';
import {recordNow} from '#/ledger/trash/versions';
import {keyedAs} from '#/ui/forms/follow';
import type {Dated, ReadForm} from '#/widgets/forms/form-state';
import {withDate} from '#/widgets/forms/form-state';
import type {OpenedPurchase, PurchaseParams} from './purchase-record';
import {LESS_WANTED, openPurchase} from './purchase-record';

/** Reads what the form stands on, whenever the books have changed. */
export function readPurchase(
  db: Database,
  {editId, ...params}: PurchaseParams,
): ReadForm<Dated<OpenedPurchase>> {
  return (today, filled) => {
    const recordId = editId && recordNow(db, 'purchase', editId);
    const opened = openPurchase(db, {...params, editId: recordId}, today);
    if (!opened) return null;
    if (!filled) return withDate(opened);
    const {start} = opened;
    // Its item of the buy list or its document is gone, and the purchase goes on without the mark there.
    if (opened.doubt) {
      return withDate({...opened, start: {...filled.start, photos: start.photos}});
    }
    const lines = keyedAs(
      start.lines,
      {start: filled.start.lines, current: filled.fields.lines},
      line => line.material_id,
    );
    const {wanted} = filled.opened;
    const isLess = Boolean(wanted && opened.wanted && opened.wanted < wanted);
    const doubt = isLess ? LESS_WANTED : null;
    return withDate({...opened, wanted, doubt, start: {...start, lines}});
  };
}
