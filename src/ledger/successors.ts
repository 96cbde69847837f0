import {eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasLive} from '#/db/has-rows';
import {materials, objectWorks, workTypes} from '#/db/schema/ledger';

// Forms ask for the cards that they were opened on, and no form outlives the app: the rows carry no
// such link, and memory will do. These are leads only, for a write may be undone: the row decides.
const leads = new Map<string, string>();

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
export function standing<Row>(id: string, find: (id: string) => Row | null): Row | null {
  for (let next: string | undefined = id; next !== undefined; next = leads.get(next)) {
    const found = find(next);
    if (found !== null) return found;
  }
  return null;
}

const MERGED = [materials, workTypes, objectWorks];

/** The material, work or price line that goes on with the history of this one; any other id stays. */
export function idNow(db: Database, id: string): string {
  if (!leads.has(id)) return id;
  const isLive = (at: string) => MERGED.some(table => hasLive(db, table, eq(table.id, at)));
  return standing(id, at => (isLive(at) ? at : null)) ?? id;
}
