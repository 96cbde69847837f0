import {isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {objects} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import type {PlaceId} from './places';

export const WAREHOUSE = 'склад';

export type ObjectNames = ReadonlyMap<string, string>;

/** In the order in which the objects were written; the history also names deleted ones. */
export function objectNames(db: Database, {live = false} = {}): ObjectNames {
  const rows = db
    .select({id: objects.id, name: objects.name})
    .from(objects)
    .where(live ? isNull(objects.deleted_at) : undefined)
    .orderBy(storageOrder(objects))
    .all();
  return new Map(rows.map(({id, name}) => [id, name]));
}

/** Each device has a warehouse of its own. */
export function placeName(names: ObjectNames, place: PlaceId, elsewhere = false): string {
  if (place) return names.get(place) ?? 'объект';
  return elsewhere ? 'склад другого устройства' : WAREHOUSE;
}
