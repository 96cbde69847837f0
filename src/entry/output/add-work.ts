import type {Database} from '#/db/database';
import {matchWork} from '#/domain';
import type {NewWork} from '#/ledger/prices/object-price-list';
import {listObjectPrice} from '#/ledger/prices/object-price-list';

/** The line of the object's price list that has this very work already. */
export function sameObjectWork(
  db: Database,
  objectId: string,
  {name, unit}: Pick<NewWork, 'name' | 'unit'>,
): string | null {
  const lines = listObjectPrice(db, objectId).map(line => ({...line, id: line.object_work_id}));
  const match = matchWork({name, unit}, lines);
  return match.kind === 'same' ? match.ref.id : null;
}
