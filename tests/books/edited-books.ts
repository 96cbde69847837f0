/*
 * Builds books around one material, `cable`, and a clock that is put an hour ahead before a
 * purchase, write-off, move or edit is made, so the times given to `deps.at` rise with the order
 * of calls. `edit` changes a purchase by its id, while `payments` and `booked` read back the rows
 * that aren't marked deleted.
 */
import {isNull} from 'drizzle-orm';
import {cashOps, writeoffs} from '#/db/schema/ledger';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {createMove} from '#/ledger/stock/moves';
import type {PlaceId} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {openWorkBooks} from './work-books';

/** Books of one material in which an hour passes between one record and the next. */
export function editBooks() {
  const books = openWorkBooks();
  const {db, deps, material} = books;
  const cable = material();
  // Read once and counted on from here: a time that a test sets itself through `deps.at` gives way
  // to this count at the next `later`.
  let hour = Date.parse(deps.now());
  const later = () => deps.at(new Date((hour += 3_600_000)).toISOString());

  const buy = (
    qty: number,
    price: number,
    place: PlaceId = null,
    input: Partial<PurchaseInput> = {},
  ) => {
    later();
    return books.buy(cable, qty, price, place, input);
  };
  const writeOff = (qty: number, object_id: PlaceId = null) => {
    later();
    return createManualWriteoff(db, {material_id: cable, qty, object_id}, deps);
  };
  const move = (qty: number, from_object_id: PlaceId, to_object_id: PlaceId) => {
    later();
    // The day of the move stays fixed; only the clock in `deps` goes on.
    const places = {from_object_id, to_object_id, move_date: '2026-03-10'};
    return createMove(db, {material_id: cable, qty, ...places}, deps);
  };
  /** The same purchase with some of it changed; `line` changes its first line. */
  const edit = (
    id: string,
    change: Partial<PurchaseInput> = {},
    line: {qty?: number; price?: number} = {},
  ) => {
    later();
    const {purchase, items, photos} = getPurchaseForEdit(db, id)!;
    const [first, ...others] = items;
    const lines = [{...first!, ...line}, ...others];
    // The update is handed a whole purchase, so photos and untouched lines go along. As `change`
    // is spread last, `items` in it replaces whatever `line` did.
    const same = {...purchase, photo_uris: photos, items: lines};
    return updatePurchase(db, id, {...same, ...change}, deps);
  };
  const payments = () => db.select().from(cashOps).where(isNull(cashOps.deleted_at)).all();
  const booked = () => db.select().from(writeoffs).where(isNull(writeoffs.deleted_at)).all();
  return {...books, cable, later, buy, writeOff, move, edit, payments, booked};
}

export type EditBooks = ReturnType<typeof editBooks>;
