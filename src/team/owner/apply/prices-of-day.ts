import type {Database} from '#/db/database';
import type {Money} from '#/domain';
import {lineAmount} from '#/domain';
import {pricesBefore} from '#/ledger/output/recorded-price';
import {listObjectPrice, liveTwinOf, objectWorksByIds} from '#/ledger/prices/object-price-list';
import type {OwnerRequest, RequestWorkLine} from '#/server/formats/team/requests';
import {isWorkLine} from './request-terms';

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
