/*
 * Works out what the form of a buy item starts from. With an id the stored item is turned into
 * form text; without one a blank entry is made, filled with what the route names and due tomorrow.
 * The result carries the stored row beside the fields, so a null item means a new entry, while a
 * null result means there is nothing to edit.
 */
import type {Database} from '#/db/database';
import {toIsoDate} from '#/domain';
import {findMaterial} from '#/entry/material/material-card';
import type {BuyRow} from '#/ledger/buying/buy-list';
import {getBuyItem} from '#/ledger/buying/buy-list';
import {askedPlace} from '#/ledger/objects/place-to-store';
import {qtyToInput} from '#/ui/numbers/typed-numbers';
import type {BuyEntry} from './buy-form';

/** The parameters of the route for one item. */
export interface BuyItemParams {
  id?: string;
  materialId?: string;
  who?: string;
  objectId?: string;
}

/** What the form starts from. */
export interface OpenedBuy {
  item: BuyRow | null;
  due: string | null;
  start: BuyEntry;
}

/** Null when the item to edit is gone. */
export function openBuy(
  db: Database,
  {id, materialId, who, objectId}: BuyItemParams,
  now: Date,
): OpenedBuy | null {
  if (id) {
    const item = getBuyItem(db, id);
    return item && openedForEdit(item);
  }
  // Counts in calendar days and lets Date carry over: 31 March gives day 32, which becomes 1
  // April. Adding 24 hours could miss the day when the clocks change.
  const tomorrow = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1);
  const start: BuyEntry = {
    who: who === 'customer' ? 'customer' : 'self',
    place: askedPlace(db, objectId),
    material_id: materialId && findMaterial(db, materialId) ? materialId : null,
    name: '',
    unit: '',
    qty: '',
    note: '',
  };
  return {item: null, due: toIsoDate(tomorrow), start};
}

/**
 * Nulls become empty text, because the fields hold strings; readBuy turns an empty unit back into
 * null. The due date stays outside start, as the form keeps it apart.
 */
function openedForEdit(item: BuyRow): OpenedBuy {
  const {who, object_id: place, material_id, qty, note} = item;
  const isKnown = material_id !== null;
  const start = {
    who,
    place,
    material_id,
    // A known material gives its own name and unit.
    name: isKnown ? '' : item.name,
    unit: isKnown ? '' : (item.unit ?? ''),
    qty: qty === null ? '' : qtyToInput(qty),
    note: note ?? '',
  };
  return {item, due: item.due_date, start};
}
