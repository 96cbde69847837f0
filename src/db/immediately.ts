import type {Database} from './database';

/** A transaction that holds the write lock from its start, so that what it has read stays true. */
export function immediately<T>(db: Database, work: (tx: Database) => T): T {
  return db.transaction(work, {behavior: 'immediate'});
}
