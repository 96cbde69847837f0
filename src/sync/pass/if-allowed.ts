import type {Database} from '#/db/database';
import {refusalOf} from '#/db/domain-error';

/** For what follows from a pull: where the books refuse it, the pull comes in nevertheless. */
export const ifAllowed = (db: Database, work: (tx: Database) => unknown) =>
  refusalOf(() => db.transaction(work));
