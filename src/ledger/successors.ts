import {eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasLive} from '#/db/has-rows';
import {materials, objectWorks, workTypes} from '#/db/schema/ledger';

// Open forms ask for the cards that they were opened on: memory will do, and what outlives the app asks
// `idSince`. These are leads only, for a write may be undone: the row decides.
const leads = new Map<string, string>();

const ID_LENGTH = 36;

/** A merge has put another row in the place of this one. What an edit makes is found by `recordNow`. */
export function noteSuccessor(oldId: string, newId: string): void {
  leads.set(oldId, newId);
  // What stands at the end of a row of successors is followed by none, so no search runs in circles.
  leads.delete(newId);
}

/** For books that were replaced as a whole. */
export function forgetSuccessors(): void {
  leads.clear();
}

/** What stands in the place of the id now: the first that `find` knows, from the row itself on. */
export function findNow<Row>(id: string, find: (id: string) => Row | null): Row | null {
  for (let next: string | undefined = id; next !== undefined; next = leads.get(next)) {
    const found = find(next);
    if (found !== null) return found;
  }
  return null;
}

const MERGED = [materials, workTypes, objectWorks];

const isLive = (db: Database, id: string) =>
  MERGED.some(table => hasLive(db, table, eq(table.id, id)));

/** The material, work or price line that goes on with the history of this one; any other id stays. */
export function idNow(db: Database, id: string): string {
  if (!leads.has(id)) return id;
  return findNow(id, at => (isLive(db, at) ? at : null)) ?? id;
}

/** `idNow` for a material or work that was named before the app last started. */
export function idSince(db: Database, id: string): string {
  for (let next: string | null = id; next !== null; next = mergedInto(db, next)) {
    const now = idNow(db, next);
    if (isLive(db, now)) return now;
  }
  return id;
}

/** `idSince` for a whole form, most of whose texts are no ids: what may be one is looked up once. */
export function idsSince(db: Database): (id: string) => string {
  const found = new Map<string, string>();
  return id => {
    if (id.length !== ID_LENGTH) return id;
    const now = found.get(id) ?? idSince(db, id);
    found.set(id, now);
    return now;
  };
}

/**
 * What the books tell of a merge, until a later one or new prices cover it: the kept material bears its
 * moment, as do the price lines that went over with a work and left that none. Of several cards that
 * went at one moment nobody can tell which went where.
 */
function mergedInto(db: Database, id: string): string | null {
  const kept = db.values<[string]>(sql`
    SELECT kept.id FROM materials dropped JOIN materials kept ON kept.merged_at = dropped.deleted_at
    WHERE dropped.id = ${id}
      AND (SELECT count(*) FROM materials WHERE deleted_at = dropped.deleted_at) = 1
    UNION
    SELECT line.work_type_id FROM work_types dropped
    JOIN object_works line ON line.updated_at = dropped.deleted_at
    WHERE dropped.id = ${id}
      AND (SELECT count(*) FROM work_types WHERE deleted_at = dropped.deleted_at) = 1
      AND NOT EXISTS (SELECT 1 FROM object_works own WHERE own.work_type_id = dropped.id)`);
  return kept.length === 1 ? kept[0]![0] : null;
}
