import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {separateMoments} from '#/db/deps';
import type {ObjectPriceRow} from '#/domain';
import {isLowPrice, likelyPrice, lowPriceKey, objectOffer, sumKopecks} from '#/domain';
import {dismissalOf, hideFinding} from '#/ledger/dismissed-findings';
import type {WorkAtOldPrice} from '#/ledger/output/recorded-price';
import {correctRecordedPrices, workAtOldPrice} from '#/ledger/output/recorded-price';
import {applyObjectPrices, listObjectsWithWork} from './object-price-list';
import type {PriceUpdate} from './work-types';

/** A price line of an object that could take over a new default price. */
export interface OfferRow extends ObjectPriceRow {
  checked: boolean;
}

export interface OfferGroup {
  update: PriceUpdate;
  rows: OfferRow[];
}

/** The objects on which changed default prices can be taken over. */
export function buildObjectOffer(db: Database, updates: readonly PriceUpdate[]): OfferGroup[] {
  return updates
    .map(update => {
      const lines = objectOffer(update.old_price, listObjectsWithWork(db, update.work_type_id));
      return {update, rows: lines.filter(line => line.price !== update.price)};
    })
    .filter(group => group.rows.length > 0);
}

const tickedLines = ({rows}: OfferGroup) =>
  rows.filter(row => row.checked).map(row => row.object_work_id);

/** What was recorded at the old prices on the ticked objects, and what it comes to at the new ones. */
export function workInOffer(
  db: Database,
  groups: readonly OfferGroup[],
): Pick<WorkAtOldPrice, 'amount' | 'corrected'> | null {
  const recorded = groups.flatMap(
    group => workAtOldPrice(db, tickedLines(group), group.update) ?? [],
  );
  if (recorded.length === 0) return null;
  return {
    amount: sumKopecks(recorded.map(({amount}) => amount)),
    corrected: sumKopecks(recorded.map(({corrected}) => corrected)),
  };
}

/** Gives the number of object prices that were set. */
export function applyObjectOffer(
  db: Database,
  groups: readonly OfferGroup[],
  deps: ServiceDeps,
  {withRecorded = false} = {},
): number {
  const next = separateMoments(deps);
  return db.transaction(tx => {
    const changes = groups.map(group => ({...group.update, lineIds: tickedLines(group)}));
    if (withRecorded) correctRecordedPrices(tx, changes, next);
    const counts = changes.map(({lineIds, price}) => applyObjectPrices(tx, lineIds, price, deps));
    return counts.reduce((sum, count) => sum + count, 0);
  });
}

/** What isn't ticked keeps its price on purpose, and the data check needn't ask, unless one of the two is a slip. */
export function keepObjectPrices(
  db: Database,
  groups: readonly OfferGroup[],
  deps: ServiceDeps,
): void {
  for (const {update, rows} of groups) {
    const kept = rows
      .filter(row => !row.checked && likelyPrice(update.price, [row.price]) === null)
      .map(row => ({...row, default_price: update.price}));
    for (const line of kept.filter(isLowPrice))
      hideFinding(db, dismissalOf(lowPriceKey(line)), deps);
  }
}

export function setAllOffer(groups: readonly OfferGroup[], checked: boolean): OfferGroup[] {
  return groups.map(group => ({...group, rows: group.rows.map(row => ({...row, checked}))}));
}

export function toggleOffer(groups: readonly OfferGroup[], lineId: string): OfferGroup[] {
  return groups.map(group => ({
    ...group,
    rows: group.rows.map(row =>
      row.object_work_id === lineId ? {...row, checked: !row.checked} : row,
    ),
  }));
}
