import type {Database} from '#/db/database';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {findRecords} from './id-budget';

/** Within it, a phone has pushed what it booked or undid. */
const MS_TO_PUSH = 10 * 60_000;

/** Even a row that was edited or deleted since stays in the books, and travels. */
export function isLost(db: Database, {applied_record_ids}: OwnerRequest): boolean {
  const ids = (applied_record_ids ?? []).map(({id}) => id);
  return ids.length > 0 && findRecords(db, ids).length === 0;
}

/**
 * Another phone of the owner's has just booked it, and the sync will bring that. Booked here as well,
 * the two would clash.
 */
export function isOnItsWay(db: Database, request: OwnerRequest, now: string): boolean {
  const {status, applied_at} = request;
  if (status !== 'applied' || !applied_at || !isLost(db, request)) return false;
  return isFresh(applied_at, now);
}

/**
 * Another phone of the owner's has just undone it, and the sync will bring that: deleted here as well, the
 * records would clash. Later it brings nothing, since that phone had never had them.
 */
export function isUndoOnItsWay(request: OwnerRequest, now: string): boolean {
  // Accepted again, it no longer says when it was undone.
  const at = request.unaccepted_at ?? request.decided_at;
  return at !== null && isFresh(at, now);
}

const isFresh = (at: string, now: string) =>
  Math.abs(Date.parse(now) - Date.parse(at)) < MS_TO_PUSH;
