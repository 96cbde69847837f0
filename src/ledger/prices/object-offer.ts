import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {ObjectPriceRow} from '#/domain';
import {objectOffer} from '#/domain';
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

/** Gives the number of object prices that were set. */
export function applyObjectOffer(
  db: Database,
  groups: readonly OfferGroup[],
  deps: ServiceDeps,
): number {
  return db.transaction(tx => {
    const counts = groups.map(({update, rows}) => {
      const ticked = rows.filter(row => row.checked).map(row => row.object_work_id);
      return applyObjectPrices(tx, ticked, update.price, deps);
    });
    return counts.reduce((sum, count) => sum + count, 0);
  });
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
