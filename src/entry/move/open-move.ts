/*
 * Works out the first state of the move form, either from a recorded move or from the parameters
 * of the route. Places that can't be found don't stop it: the source falls back to the warehouse
 * and the destination stays unchosen.
 */
import type {Database} from '#/db/database';
import {askedPlace} from '#/ledger/objects/place-to-store';
import {onOtherObjects} from '#/ledger/stock/elsewhere';
import type {StockMove} from '#/ledger/stock/moves';
import {getMove} from '#/ledger/stock/moves';
import {qtyToInput} from '#/ui/numbers/typed-numbers';
import type {MoveEntry} from './move-form';

/** The parameters of the route; an empty place is the warehouse. */
export interface MoveParams {
  editId?: string;
  materialId?: string;
  from?: string;
  to?: string;
  /** As typed. */
  qty?: string;
}

/** What the form starts from. */
export interface OpenedMove {
  edited: StockMove | null;
  date: string;
  start: MoveEntry;
}

/** Null when the move to edit is gone. */
export function openMove(
  db: Database,
  {editId, materialId, from, to, qty = ''}: MoveParams,
  today: string,
): OpenedMove | null {
  if (editId) {
    const edited = getMove(db, editId);
    return edited && openedForEdit(edited);
  }
  // A return to the warehouse with no source named: the first object that onOtherObjects lists for
  // the material is taken, or the warehouse if there is none. It needs the material, as without
  // one there is nothing to look for.
  const isBack = from === undefined && to === '' && materialId;
  const start = {
    material_id: materialId ?? null,
    from: isBack ? (onOtherObjects(db, null, materialId)[0]?.object ?? null) : askedPlace(db, from),
    to: to === '' ? null : (askedPlace(db, to) ?? undefined),
    qty,
  };
  return {edited: null, date: today, start};
}

function openedForEdit(edited: StockMove): OpenedMove {
  const {material_id, from_object_id: from, to_object_id: to, qty, move_date} = edited;
  return {edited, date: move_date, start: {material_id, from, to, qty: qtyToInput(qty)}};
}
