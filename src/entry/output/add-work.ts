import type {Database} from '#/db/database';
import type {NewWork} from '#/ledger/prices/object-price-list';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {worksByName} from '#/ledger/prices/works-by-name';

/** The line of the object's price list that has this very work already. */
export function sameObjectWork(
  db: Database,
  objectId: string,
  work: Pick<NewWork, 'name' | 'unit'>,
): string | null {
  const workTypeId = worksByName(db, objectId).named(work);
  const line = listObjectPrice(db, objectId).find(own => own.work_type_id === workTypeId);
  return line?.object_work_id ?? null;
}
