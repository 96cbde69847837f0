import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {materials, materialUses} from '#/db/schema/ledger';
import type {Money} from '#/domain';
import {groupBy, nearestKopeck, roundQty} from '#/domain';
import {materialForRevert} from '#/ledger/stock/materials';
import {addToPlace, placeQty, placesOf} from '#/ledger/stock/places';
import {beginningOf, FIRST, heldUntil, recordsAfter, recordsAt} from './history';
import {addUp, NOTHING} from './books';
import {ownOf} from './records';
import {play} from './replay';

// Figures that follow from the records, for books that have got some from another device.

/** What lies on the object becomes the sum of what its records did there. The cards' totals are left alone. */
export function sumStock(
  tx: Database,
  objectId: string,
  materialIds: readonly string[],
  deps: ServiceDeps,
): void {
  const records = groupBy(recordsAt(tx, objectId, materialIds), record => record.material_id);
  for (const id of materialIds) {
    const right = addUp(records.get(id) ?? []).get(objectId) ?? NOTHING;
    const lying = placeQty(tx, id, objectId);
    const own = roundQty(right.own - lying.own);
    addToPlace(tx, id, objectId, {own, customer: roundQty(right.customer - lying.customer)}, deps);
  }
}

/**
 * The average price by the records, of which some as old as `since` are new here; and uses of a reusable
 * material that had no price get one. Gives the write-offs that bear another price than these books tell, since
 * not all that had been bought was known where they were entered, with what they cost by these.
 */
export function priceByRecords(
  tx: Database,
  materialId: string,
  since: string,
  deps: ServiceDeps,
): Map<string, Money> {
  const {is_reusable, resource_objects, avg_price} = materialForRevert(tx, materialId);
  const begins = is_reusable ? FIRST : beginningOf(tx, materialId, since);
  const records = recordsAfter(tx, materialId, begins.after);
  const start = {
    average: begins.average,
    places: addUp(records, -1, placesOf(tx, materialId)),
    held: heldUntil(tx, materialId, begins.after),
  };
  const {average, shares, costs} = play(start, records, resource_objects);
  if (average !== null && average !== avg_price) {
    changeRow(tx, materials, materialId, {avg_price: average});
  }
  for (const record of records) {
    if (record.kind !== 'served' || record.joined || record.cost > 0) continue;
    const cost = shares.get(record.place)!;
    if (cost === 0) continue;
    changeRow(tx, materialUses, record.id, {cost, updated_at: deps.now()});
  }
  const off = new Map<string, Money>();
  if (is_reusable) return off;
  for (const record of records) {
    if (record.kind !== 'used' || record.priced !== null) continue;
    const {sum} = costs.get(record.id)!;
    if (Math.abs(sum - record.cost) > ownOf(record) + 1) off.set(record.id, nearestKopeck(sum));
  }
  return off;
}
