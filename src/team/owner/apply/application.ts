/*
 * Enters a crew's request in the owner's books exactly once and returns the records that stand for
 * it. A call is queued, looks for a journal row, checks the request, derives its ids and saves its
 * photos; then one transaction either books the request through `bookRequest` or adopts rows that
 * already bear those ids. The journal is looked up again inside that transaction. Since ids depend
 * only on the request and its generation, rows that came from another device are recognised
 * instead of being made twice.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {immediately} from '#/db/immediately';
import type {RecordRef} from '#/ledger/crews/origins';
import {givenRowsOf} from '#/ledger/crews/reserve';
import {isObjectShared} from '#/ledger/crews/sharing';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {isUnsupportedRequest, UPDATE_APP_TO_APPLY} from '#/server/formats/team/requests';
import {hasPulled} from '#/sync/capture/state';
import type {Sha1} from '#/sync/name-ids';
import {enterInstead} from '#/team/owner/inbox/own-record';
import type {Booking} from './booking';
import {bookRequest} from './booking';
import {givenFromRecords, hasGivenLines, journalGiven} from './given-rows';
import {budgetDeps, findRecords, ID_BUDGET, requestIds, undoneIds} from './id-budget';
import {appliedGen, appliedRecords, journalRequest} from './journal';
import {saveLabor} from './labor';
import type {MaterialChoices} from './material-choice';
import type {PlacedRequest} from './request-terms';
import {genOf, presentOf} from './request-terms';
import {serial} from './serial';
import {standingRecords} from './standing-records';

const STILL_REVERSING =
  'Приёмку отменили: прежние записи ещё откатываются - повторите через минуту';

export interface ApplyContext extends Pick<ServiceDeps, 'now' | 'newId'> {
  sha1: Sha1;
  /** Gives the address of an attachment on this phone. */
  saveFile: (fileId: string, mime: string) => Promise<string>;
}

/** Enters the request in the books without a word to the server. */
export function applyRequestLocally(
  db: Database,
  request: OwnerRequest,
  context: ApplyContext,
  choices: MaterialChoices = {},
): Promise<RecordRef[]> {
  // Queued, because `applyNow` awaits between its checks and the transaction, and another
  // acceptance could change the books in between.
  return serial(() => applyNow(db, request, context, choices));
}

/** However often it is started, the request enters the books once. Only for a task of `serial`. */
export async function applyNow(
  db: Database,
  given: OwnerRequest,
  context: ApplyContext,
  choices: MaterialChoices,
): Promise<RecordRef[]> {
  const known = journaled(db, given);
  if (known) return known;
  const request = placed(db, given);
  assertNothingLeft(db, request);
  // Hashing and saving files are asynchronous, so both are done before the transaction opens.
  // Files are saved one after another, which keeps the photos in the order of the request.
  const ids = await requestIds(request.id, context.sha1, ID_BUDGET, genOf(request));
  const photos: string[] = [];
  for (const {id, mime} of request.files) photos.push(await context.saveFile(id, mime));
  const booking = {request, choices, photos};
  // The journal is asked once more because the awaits above let other writes in, a sync for
  // example. A request found there returns its records and writes nothing.
  return immediately(
    db,
    tx =>
      journaled(tx, request) ??
      enterInstead(tx, request, now => enter(tx, booking, ids, now), context),
  );
}

function journaled(db: Database, request: OwnerRequest): RecordRef[] | null {
  const gen = appliedGen(db, request.id);
  if (gen === null) return null;
  // A journal row of generation 0 with a request of generation 1 means that the undoing has not
  // reached these books yet; an equal or higher one counts as applied.
  if (gen < genOf(request)) throw new DomainError(STILL_REVERSING);
  return appliedRecords(db, request.id);
}

/**
 * The records of an undone acceptance come back with an older copy, or with the first pull after it,
 * and no journal row tells of them.
 */
function assertNothingLeft(db: Database, request: OwnerRequest): void {
  const undone = undoneIds(request);
  if (undone.length === 0) return;
  const left = () => standingRecords(db, findRecords(db, undone), presentOf(request));
  // Before the first pull, missing rows prove nothing, as they may still arrive. The lookup is a
  // function so that it is skipped in that case.
  if (!hasPulled(db) || left().length > 0) {
    throw new DomainError(STILL_REVERSING);
  }
}

export function assertSupported(request: OwnerRequest): void {
  if (isUnsupportedRequest(request)) throw new DomainError(UPDATE_APP_TO_APPLY);
}

function placed(db: Database, request: OwnerRequest): PlacedRequest {
  assertSupported(request);
  const {object_id, date} = request;
  if (!object_id || !date) throw new DomainError('В заявке нет объекта или даты');
  if (!isObjectShared(db, object_id)) {
    throw new DomainError('Объект заявки не открыт бригадам на этом телефоне');
  }
  // Repeats the two fields so that their types lose `null`; booking can then rely on an object and
  // a date.
  return {...request, object_id, date};
}

function enter(tx: Database, booking: Booking, ids: readonly string[], now: string): RecordRef[] {
  const {request} = booking;
  // Even one row under these ids means that the request has been booked elsewhere; creating it
  // again would collide with that row.
  const existing = findRecords(tx, ids);
  const records =
    existing.length === 0 ? create(tx, booking, ids, now) : adopt(tx, request, existing, now);
  journalRequest(tx, request, records, now);
  saveLabor(tx, request, now);
  return records;
}

function create(tx: Database, booking: Booking, ids: readonly string[], now: string): RecordRef[] {
  const deps = budgetDeps(ids, now);
  const {given, mayBeEmpty} = bookRequest(tx, booking, deps);
  // Records are found by the ids actually drawn, so a row made with any other id would be missing
  // from the journal.
  const records = findRecords(tx, deps.drawn());
  // Throwing here rolls back the transaction, so an empty acceptance is not journaled unless the
  // booking declares it to be in order.
  if (records.length === 0 && !mayBeEmpty) throw new DomainError('Заявка не создала записей');
  journalGiven(tx, booking.request, given, now);
  return records;
}

/** The rows have come by sync or with a copy; the journal travels with neither. */
function adopt(tx: Database, request: PlacedRequest, records: RecordRef[], now: string) {
  // Adopted write-offs do not say what came out of the crew's holding, so this is worked out from
  // the records, but only when no such rows exist; otherwise it would be deducted twice.
  if (hasGivenLines(request) && givenRowsOf(tx, request.id, 'writeoff').length === 0) {
    journalGiven(tx, request, givenFromRecords(tx, request, records), now);
  }
  return records;
}
