import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import type {IncomingRow, ReviewRow, ReviewSource} from '#/domain';
import {buildReview, reviewChanges, WorkIndex} from '#/domain';
import type {PriceUpdate} from '#/ledger/prices/work-types';
import {
  createWorkType,
  setWorkTypePrice,
  unitToStore,
  workTypeRefs,
} from '#/ledger/prices/work-types';

export interface ReviewOutcome {
  /** New works. */
  added: number;
  /** The default prices that have changed. */
  updates: PriceUpdate[];
}

/** Sets the rows against the default price list as it is now. */
export function planRows(
  db: Database,
  rows: readonly IncomingRow[],
  source: ReviewSource,
): ReviewRow[] {
  return buildReview(rows, workTypeRefs(db), source);
}

/**
 * Writes what the user has accepted, or nothing: a price list that has changed since the review
 * opened asks for a new review instead of being overwritten.
 */
export function applyReviewTx(
  tx: Database,
  rows: readonly ReviewRow[],
  deps: ServiceDeps,
): ReviewOutcome {
  const {updates, creates} = reviewChanges(rows);
  const refs = workTypeRefs(tx);
  const byId = new Map(refs.map(ref => [ref.id, ref]));
  const known = new WorkIndex(refs);

  const changed = updates.map(update => {
    const work = byId.get(update.work_type_id);
    if (!work) throw new DomainError('Работу удалили, пока шла проверка - откройте прайс заново');
    if (work.price !== update.old_price) {
      throw new DomainError(`Цену «${work.name}» уже поменяли - откройте проверку заново`);
    }
    setWorkTypePrice(tx, work.id, update.price, deps);
    return {...update, name: work.name};
  });
  for (const {name, unit, price} of creates) {
    const match = known.match({name, unit});
    if (match.kind === 'same') {
      throw new DomainError(`«${match.ref.name}» уже есть в прайсе - откройте проверку заново`);
    }
    createWorkType(tx, {name, unit: unitToStore(unit ?? ''), default_price: price}, deps);
  }
  return {added: creates.length, updates: changed};
}
