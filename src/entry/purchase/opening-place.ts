import type {Database} from '#/db/database';
import {getObject} from '#/ledger/objects/objects';

/** The object that a receipt or a wish was meant for while it is in work; else the warehouse, with a note that says why. */
export function openingPlace(
  db: Database,
  objectId: string | null,
): {place: string | null; note: string | null} {
  const object = objectId ? getObject(db, objectId) : null;
  if (!objectId || object?.status === 'active') return {place: objectId || null, note: null};
  const what = object
    ? `«${object.name}» недоступен (${object.status === 'done' ? 'завершён' : 'в архиве'})`
    : 'Объект недоступен (удалён)';
  return {
    place: null,
    note: `${what} - чек пойдёт на склад, оттуда переместите, когда объект снова будет в работе.`,
  };
}
