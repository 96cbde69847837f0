/*
 * Turns an accepted request into ledger records: an output with its write-offs for a work,
 * write-offs or uses for a write-off, a purchase for a purchase. Work and write-off share
 * `planMaterial`, which decides line by line what is taken and from where before anything is
 * written. The planner it returns also knows what came out of the crew's holding, and the caller
 * journals that. Ids come from `deps` in the order of creation, so the order of calls and lines is
 * part of the result.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findRow} from '#/db/find-row';
import {purchases} from '#/db/schema/ledger';
import {restorePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createOutput} from '#/ledger/output/outputs';
import {pricesBefore} from '#/ledger/output/recorded-price';
import {createUse} from '#/ledger/stock/reusable';
import {writeoffMaterial} from '#/ledger/stock/writeoff-booking';
import {descendants} from '#/ledger/trash/versions';
import type {OwnerRequest} from '#/server/formats/team/requests';
import type {UsedGiven} from './given-rows';
import {findRecords, undoneIds} from './id-budget';
import type {MaterialChoices} from './material-choice';
import {handedMaterial, purchaseItems, usedMaterialFinder} from './material-choice';
import {priceLineOf} from './prices-of-day';
import type {MaterialLine, PlacedRequest} from './request-terms';
import {
  materialLines,
  purchaseWithoutRecords,
  takesWhatThereIs,
  termsOf,
  workLines,
} from './request-terms';
import {repaidRests} from './repaid-rest';
import type {Planned} from './writeoff-planner';
import {writeoffPlanner} from './writeoff-planner';

/**
 * `choices` is keyed by line number, and `photos` holds addresses already saved on this phone, so
 * booking itself needs no waiting.
 */
export interface Booking {
  request: PlacedRequest;
  choices: MaterialChoices;
  photos: readonly string[];
}

export interface Booked {
  given: readonly UsedGiven[];
  /** Whether it is in order that no row came of it. */
  mayBeEmpty: boolean;
}

/** Makes the ledger's records of a request. Part of the caller's transaction. */
export function bookRequest(tx: Database, booking: Booking, deps: ServiceDeps): Booked {
  const {kind} = booking.request;
  if (kind === 'work') return bookWork(tx, booking, deps);
  return kind === 'writeoff' ? bookWriteoffs(tx, booking, deps) : bookPurchase(tx, booking, deps);
}

/**
 * Crew «Электрики» with the note " кухня " gives "Бригада «Электрики»: кухня"; a blank note adds
 * nothing, not even the colon.
 */
export function crewNote({brigade, note}: OwnerRequest): string {
  const crew = brigade ? `Бригада «${brigade}»` : 'Бригада';
  return note?.trim() ? `${crew}: ${note.trim()}` : crew;
}

/** What the lines take of the owner's material under the crew's terms, and from where. */
function planMaterial(tx: Database, {request, choices}: Booking) {
  // The finder, planner and rests are made once per request, because later lines must see what
  // earlier ones have used.
  const lines = materialLines(request);
  const {terms} = termsOf(request);
  const find = usedMaterialFinder(tx, request, choices);
  const planner = writeoffPlanner(tx, request);
  const repaid = repaidRests(tx, request);

  function named({key, ref, name, unit, qty}: MaterialLine) {
    // A name with a unit wins over `ref`, so the owner's choice for the line can apply; the bare
    // `ref` serves lines without them.
    if (name && unit) return find(key, name, unit, qty);
    if (!ref) throw new DomainError('В списании бригады нет материала');
    return {material_id: ref, qty};
  }

  // Earlier releases book only what was given, and another device of the owner may have one: it keeps its ids.
  const isGiven = (line: MaterialLine) => Boolean(line.given && line.ref);
  // With lines [named 10, given 5] under `member`, the given 5 is booked first and draws the same
  // id whether or not the named 10 finds anything repaid. Within each group the order stays as
  // sent.
  const inOrder =
    terms === 'member'
      ? [...lines.filter(isGiven), ...lines.filter(line => !isGiven(line))]
      : lines;
  const items = inOrder.flatMap((line): Planned[] => {
    if (line.given && line.ref) {
      const handed = handedMaterial(tx, {...line, ref: line.ref}, choices);
      return [planner.outOfGiven(handed, line.qty)];
    }
    // Under `member` a named line may take only what the owner has repaid, and no more than is
    // left of it; otherwise it draws on his stock as a whole.
    const used = terms === 'member' ? repaid(line) : named(line);
    if (!used?.material_id) return [];
    const planned = planner.byName(used.material_id, used.qty);
    // A line cut down to nothing is dropped, as it would otherwise become a write-off of 0.
    return planned.qty > 0 ? [planned] : [];
  });
  return {items, planner};
}

function bookWork(tx: Database, booking: Booking, deps: ServiceDeps): Booked {
  const {request, photos} = booking;
  const {items, planner} = planMaterial(tx, booking);
  const {object_id, date} = request;
  // Prices are those in force for the day of the work, not of its acceptance; a work without an
  // entry passes `undefined` on to `createOutput`.
  const prices = pricesBefore(tx, object_id, date);
  const output = {
    object_id,
    work_date: date,
    items: workLines(request).map(line => {
      // Resolves the line to the object's present price line, which also covers a work type that
      // has since been merged into another.
      const object_work_id = priceLineOf(tx, object_id, line);
      return {object_work_id, qty: line.qty, price: prices.get(object_work_id)};
    }),
    writeoffs: items,
    source: 'manual' as const,
    note: crewNote(request),
    photo_uris: photos,
  };
  createOutput(tx, output, deps);
  // A work has its output even without material, so an empty result would be an error.
  return {given: planner.given, mayBeEmpty: false};
}

function bookWriteoffs(tx: Database, booking: Booking, deps: ServiceDeps): Booked {
  const {request} = booking;
  const {object_id, date} = request;
  const {items, planner} = planMaterial(tx, booking);
  for (const item of items) {
    // Reusable material is not used up: it gets a use on the object, and the planned quantity
    // plays no part.
    if (planner.isReusable(item.material_id)) {
      createUse(tx, {material_id: item.material_id, object_id, use_date: date}, deps);
    } else {
      writeoffMaterial(tx, {...item, object_id, for_date: date}, deps);
    }
  }
  // Reusable material that is in use on the object already books nothing.
  const hasUses = items.some(item => planner.isReusable(item.material_id));
  // Nothing booked is also in order where the terms take just what there is, for instance when the
  // repaid rest is used up.
  return {given: planner.given, mayBeEmpty: hasUses || takesWhatThereIs(request)};
}

/** As the last acceptance had booked it, and the owner corrected it. */
function undonePurchase(tx: Database, request: PlacedRequest): string | undefined {
  const booked = findRecords(tx, undoneIds(request)).filter(({entity}) => entity === 'purchases');
  // With no earlier purchase the list is empty and the result `undefined`, which leads to a new
  // purchase. Otherwise the newest descendant is taken, so that the owner's corrections are kept.
  const last = booked.slice(-1).map(({id}) => id);
  return descendants(tx, 'purchase', last).at(-1)?.id;
}

function bookPurchase(
  tx: Database,
  {request, choices, photos}: Booking,
  deps: ServiceDeps,
): Booked {
  // Terms may leave a purchase wholly to the crew, as `member` without consent to repay. Returning
  // early also avoids creating cards for its materials.
  if (purchaseWithoutRecords(request)) return {given: [], mayBeEmpty: true};
  // `cash_out` is false only for a purchase the crew paid, so the owner's cash moves in the other
  // cases, and a purchase without photos is marked as having no document.
  const purchase = {
    object_id: request.object_id,
    doc_date: request.date,
    supplier: crewNote(request),
    items: purchaseItems(tx, request, choices, deps),
    is_customer_supplied: request.customer,
    photo_uris: photos,
    no_document: photos.length === 0,
    cash_out: request.paid_by !== 'member',
  };
  const undone = undonePurchase(tx, request);
  // What was used of it comes from it again.
  if (undone) restorePurchase(tx, findRow(tx, purchases, undone)!, purchase, deps);
  else createManualPurchase(tx, purchase, deps);
  return {given: [], mayBeEmpty: false};
}
