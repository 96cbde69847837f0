import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {objectWorks} from '#/db/schema/ledger';
import type {Money} from '#/domain';
import {lineAmount, localDay} from '#/domain';
import {pricesBefore} from '#/ledger/output/recorded-price';
import type {PriceLine} from '#/ledger/prices/object-price-list';
import {listObjectPrice, liveTwinOf, objectWorksByIds} from '#/ledger/prices/object-price-list';
import type {OwnerRequest, RequestWorkLine} from '#/server/formats/team/requests';
import {isWorkLine, workLines} from './request-terms';

/**
 * What crews have sent, at the prices at which it enters the books. The server names those of today, and a rise may
 * have come between the work and its acceptance.
 */
export function atPricesOfDay(db: Database, requests: readonly OwnerRequest[]): OwnerRequest[] {
  const known = new Map<string, Map<string, Money>>();
  return requests.map(request => {
    const {kind, object_id, date, lines} = request;
    if (kind !== 'work' || !object_id || !date) return request;
    const key = `${object_id} ${date}`;
    const prices = known.get(key) ?? pricesBefore(db, object_id, date);
    known.set(key, prices);
    if (prices.size === 0) return request;
    return {
      ...request,
      lines: lines.map(line => {
        const price = isWorkLine(line) && prices.get(priceLineOf(db, object_id, line));
        if (price === undefined || price === false) return line;
        return {...line, owner_price: price, owner_amount: lineAmount(line.qty, price)};
      }),
    };
  });
}

/** Works whose line in the price list has changed since that day, while no record tells what they cost then. */
export function worksAtTodaysPrice(db: Database, requests: readonly OwnerRequest[]): PriceLine[] {
  const lines = requests.flatMap(request => {
    const {object_id, date} = request;
    if (!object_id || !date) return [];
    const known = pricesBefore(db, object_id, date);
    const ids = workLines(request).map(line => priceLineOf(db, object_id, line));
    return ids.filter(id => {
      const line = findRow(db, objectWorks, id);
      return !known.has(id) && line && localDay(line.updated_at) > date;
    });
  });
  return objectWorksByIds(db, [...new Set(lines)]);
}

/** Another line may have taken its place, or another device of the owner's put it there beside this one's. */
export function priceLineOf(
  tx: Database,
  objectId: string,
  {ref, work_type_id}: RequestWorkLine,
): string {
  if (objectWorksByIds(tx, [ref]).length > 0) return liveTwinOf(tx, ref) ?? ref;
  const ofSameWork = listObjectPrice(tx, objectId).find(line => line.work_type_id === work_type_id);
  return ofSameWork?.object_work_id ?? ref;
}
