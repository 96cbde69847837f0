import type {Database} from './database';
import {queryHandle} from './database';
import type {SqlConnection} from './sql-connection';

/** A transaction that holds the write lock from its start, so that what it has read stays true. */
export function immediately<T>(db: Database, work: (tx: Database) => T): T {
  return db.transaction(work, {behavior: 'immediate'});
}

/**
 * The same for what may change rows by the ten thousand: of so many the phone can't tell one by one.
 * Within another transaction it is that one's matter.
 */
export function inBulk<T>(db: Database, work: (tx: Database) => T): T {
  const {$client: live} = db as Database & {$client?: SqlConnection};
  if (!live) return immediately(db, work);
  return live.withoutRowEvents(own => immediately(own === live ? db : queryHandle(own), work));
}

/** Lets the work raise what it has against it, or tell what came of it, and leaves nothing of it behind. */
export function rehearse<T>(db: Database, work: (tx: Database) => T): T {
  const finished = new Error('Rehearsed');
  let result: T;
  try {
    return immediately(db, tx => {
      result = work(tx);
      throw finished;
    });
  } catch (error) {
    if (error !== finished) throw error;
    return result!;
  }
}
