import type {Database} from '#/db/database';
import type {BookedBefore} from '#/ledger/buying/booked-before';
import {bookedBefore} from '#/ledger/buying/booked-before';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import type {RecordedWork} from '#/ledger/output/recorded-work';
import {recordedWork} from '#/ledger/output/recorded-work';
import {cardsByName} from '#/ledger/stock/cards-by-name';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {crewNote, priceLineOf} from './booking';
import {idsOf} from './id-budget';
import type {MaterialChoices} from './material-choice';
import {entersBooks, genOf, itemLines, workLines} from './request-terms';

/**
 * What stands in the books already of the work that a crew has sent: an old phone may send a day that was
 * entered anew on the next one, and the owner may have entered it himself.
 */
export function recordedBefore(db: Database, request: OwnerRequest): RecordedWork | null {
  const {id, kind, object_id, date} = request;
  if (kind !== 'work' || !object_id || !date) return null;
  const items = workLines(request).map(line => ({
    object_work_id: priceLineOf(db, object_id, line),
    qty: line.qty,
  }));
  return recordedWork(db, {
    ...{object_id, work_date: date, note: crewNote(request), items, writeoffs: []},
    // Another device of the owner's may have booked this very request.
    left_out: idsOf({id, gen: genOf(request)}),
  });
}

/** A crew's purchase as it would enter the books now, if it does. */
export function purchaseSent(
  db: Database,
  request: OwnerRequest,
  choices: MaterialChoices = {},
): PurchaseInput | null {
  const {kind, date, customer, files} = request;
  if (kind !== 'purchase' || !date || !entersBooks(request)) return null;
  const cards = cardsByName(db);
  const items = itemLines(request).map(({ref, name, unit, qty, price}, key) => {
    const named = {name: name ?? '', unit: unit ?? ''};
    const choice = choices[key];
    const chosen = choice && 'existing' in choice ? choice.existing : cards.named(named)[0];
    return {material_id: ref ?? chosen, new_material: {...named, is_consumable: false}, qty, price};
  });
  const photo_uris = files.map(file => file.id);
  return {doc_date: date, items, is_customer_supplied: customer, photo_uris};
}

/** The same of a purchase: the owner may have photographed its paper, or told of it. */
export function boughtBefore(
  db: Database,
  request: OwnerRequest,
  purchase: PurchaseInput,
): BookedBefore | null {
  return bookedBefore(db, purchase, null, idsOf({id: request.id, gen: genOf(request)}));
}
