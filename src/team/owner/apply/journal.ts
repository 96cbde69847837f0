/*
 * Keeps a local record, in `teamApplied`, of which requests are in the books, in which generation
 * and with which rows. A request is entered by `journalRequest`, marked once the server knows of
 * it, and deleted when it is dropped. Until it is marked, `unreportedRequests` goes on returning
 * it, so a report that failed can be repeated.
 */
import {and, eq, isNotNull, isNull} from 'drizzle-orm';
import {z} from 'zod';
import type {Database} from '#/db/database';
import {teamApplied} from '#/db/schema/team';
import type {RecordRef} from '#/ledger/crews/origins';
import {addToJournal} from '#/ledger/crews/origins';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {AppliedRecord} from '#/server/formats/team/requests';
import {genOf} from './request-terms';

const RecordList = z.array(AppliedRecord);

const rowOf = (requestId: string) => eq(teamApplied.request_id, requestId);

/** Null while the request is not in the books. */
export function appliedRecords(db: Database, requestId: string): RecordRef[] | null {
  const {records} = teamApplied;
  const row = db.select({records}).from(teamApplied).where(rowOf(requestId)).get();
  // Records are stored as JSON text and checked on reading, so a malformed entry throws instead of
  // passing for a request that isn't booked.
  return row ? RecordList.parse(JSON.parse(row.records)) : null;
}

/**
 * Null means there is no row; generation 0 is a real answer, so callers must compare with null and
 * not test for truth.
 */
export function appliedGen(db: Database, requestId: string): number | null {
  const {gen} = teamApplied;
  return db.select({gen}).from(teamApplied).where(rowOf(requestId)).get()?.gen ?? null;
}

export function journalRequest(
  db: Database,
  request: OwnerRequest,
  records: readonly RecordRef[],
  now: string,
): void {
  const {id: request_id, member_id, brigade} = request;
  addToJournal(db, {request_id, created_at: now, gen: genOf(request), member_id, brigade}, records);
}

/** The server knows that this generation of the request is in the books. */
export function markReported(db: Database, request: OwnerRequest, now: string): void {
  const {gen, reported_at} = teamApplied;
  // The generation must match: if the request was journalled again as generation 1 while the
  // report for 0 was under way, the row stays unreported. A row already marked keeps its first
  // time.
  db.update(teamApplied)
    .set({reported_at: now})
    .where(and(rowOf(request.id), eq(gen, genOf(request)), isNull(reported_at)))
    .run();
}

/** Generations by request. Commands of the web cabinet have no member, and are never reported this way. */
export function unreportedRequests(db: Database): Map<string, number> {
  const {request_id, gen, reported_at, member_id} = teamApplied;
  const rows = db
    .select({request_id, gen})
    .from(teamApplied)
    .where(and(isNull(reported_at), isNotNull(member_id)))
    .all();
  return new Map(rows.map(row => [row.request_id, row.gen]));
}

export function dropFromJournal(db: Database, requestId: string): void {
  db.delete(teamApplied).where(rowOf(requestId)).run();
}
