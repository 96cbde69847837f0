import {eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {hasAny, hasLive} from '#/db/has-rows';
import {objects} from '#/db/schema/ledger';

export const OBJECT_GONE = 'Объект не найден или удалён';

/** The object that a form was opened for. A deleted one stays in the form, which says so. */
export function askedPlace(db: Database, objectId: string | undefined): string | null {
  return objectId && hasAny(db, objects, eq(objects.id, objectId)) ? objectId : null;
}

export function isPlaceLive(db: Database, objectId: string | null | undefined): boolean {
  return !objectId || hasLive(db, objects, eq(objects.id, objectId));
}

/**
 * Every record passes here with its object on its way into the books: no screen lists what stands on
 * a deleted one. Only what an owner has decided about his crew's records is written all the same.
 */
export function placeToStore(
  db: Database,
  objectId: string | null | undefined,
  {byOwner}: Pick<ServiceDeps, 'byOwner'> = {},
): string | null {
  if (!byOwner && !isPlaceLive(db, objectId)) throw new DomainError(OBJECT_GONE);
  return objectId || null;
}
