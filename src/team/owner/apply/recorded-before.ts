import type {Database} from '#/db/database';
import {sumKopecks} from '#/domain';
import type {BookedBefore, PurchaseAhead} from '#/ledger/buying/booked-before';
import {bookedBefore} from '#/ledger/buying/booked-before';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import type {RecordedWork, WorkAhead} from '#/ledger/output/recorded-work';
import {recordedWork} from '#/ledger/output/recorded-work';
import {cardsByName} from '#/ledger/stock/cards-by-name';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {crewNote} from './booking';
import {idsOf} from './id-budget';
import {chosenCard} from './known-choices';
import type {MaterialChoices} from './material-choice';
import {priceLineOf} from './prices-of-day';
import {entersBooks, itemLines, presentOf, workLines} from './request-terms';

/** A crew's work as it would enter the books now. */
export function workSent(db: Database, request: OwnerRequest): WorkAhead | null {
  const {id, kind, object_id, date, created_at} = request;
  if (kind !== 'work' || !object_id || !date) return null;
  const items = workLines(request).map(({owner_price, owner_amount, ...line}) => ({
    ...{name: line.name, unit: line.unit, qty: line.qty},
    object_work_id: priceLineOf(db, object_id, line),
    price: owner_price ?? 0,
    amount: owner_amount ?? 0,
  }));
  const total = sumKopecks(items.map(({amount}) => amount));
  const entry = {id, object_id, work_date: date, created_at, total, note: crewNote(request)};
  return {...entry, transcript: null, llm_raw: null, items, writeoffs: []};
}

/**
 * What stands in the books already of the work that a crew has sent, or will by then: an old phone may send a day
 * that was entered anew on the next one, and the owner may have entered it himself.
 */
export function recordedBefore(
  db: Database,
  request: OwnerRequest,
  work: WorkAhead,
  ahead: readonly WorkAhead[] = [],
): RecordedWork | null {
  // Another device of the owner's may have booked this very request.
  const left_out = idsOf(presentOf(request));
  return recordedWork(db, {...work, left_out, ahead});
}

/** A crew's purchase as it would enter the books now, if it does. */
export function purchaseSent(
  db: Database,
  request: OwnerRequest,
  choices: MaterialChoices = {},
): PurchaseAhead | null {
  const {id, kind, object_id, date, customer, files, created_at} = request;
  if (kind !== 'purchase' || !date || !entersBooks(request)) return null;
  const cards = cardsByName(db);
  const items = itemLines(request).map(({ref, name, unit, qty, price}, key) => {
    const named = {name: name ?? '', unit: unit ?? ''};
    const card = chosenCard(choices, key) ?? cards.named(named)[0];
    return {material_id: ref ?? card, new_material: {...named, is_consumable: false}, qty, price};
  });
  const photo_uris = files.map(file => file.id);
  const entry = {id, object_id, supplier: crewNote(request), doc_date: date, created_at};
  return {...entry, items, is_customer_supplied: customer, photo_uris};
}

/** The same of a purchase: the owner may have photographed its paper, or told of it. */
export function boughtBefore(
  db: Database,
  request: OwnerRequest,
  purchase: PurchaseInput,
  ahead: readonly PurchaseAhead[] = [],
): BookedBefore | null {
  return bookedBefore(db, purchase, null, idsOf(presentOf(request)), ahead);
}
