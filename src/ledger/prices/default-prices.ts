/*
 * Writes default prices inside a transaction, finding the work for each row by its id or else its
 * name, and adding one where neither gives a match.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {forRow} from '#/db/domain-error';
import type {NewWorkType, PriceChange, PriceChangeCounts} from './work-types';
import {askedWork, setWorkTypePrice} from './work-types';
import {worksByName} from './works-by-name';

export function addWorkType(db: Database, work: NewWorkType, deps: ServiceDeps): string {
  return db.transaction(tx => worksByName(tx).add(work, deps));
}

/** Applies a whole table of default prices, or none of it. */
export function applyPriceChanges(
  db: Database,
  rows: readonly PriceChange[],
  deps: ServiceDeps,
): PriceChangeCounts {
  return db.transaction(tx => {
    // Shared by all rows, so a work added by one row is found by name in a later one.
    const works = worksByName(tx);
    const counts = {updated: 0, added: 0};
    for (const row of rows) {
      const {name, unit, price} = row;
      // An id given in the row goes before its name.
      const workTypeId = askedWork(tx, row) ?? works.named(row);
      if (workTypeId) {
        // The row's name goes into the error, as in «Плохая» for a negative price. The unit is not
        // passed on here.
        forRow(name, () => setWorkTypePrice(tx, workTypeId, price, deps));
        counts.updated++;
      } else {
        forRow(name, () => works.add({name, unit, default_price: price}, deps));
        counts.added++;
      }
    }
    return counts;
  });
}
