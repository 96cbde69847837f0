import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';

/** For what follows from a pull: where the books refuse it, the pull comes in nevertheless. */
export function ifAllowed(db: Database, work: (tx: Database) => unknown): void {
  try {
    db.transaction(work);
  } catch (error) {
    if (!(error instanceof DomainError)) throw error;
  }
}
