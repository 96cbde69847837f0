import type {Database} from '#/db/database';
import {DomainError} from '#/db/domain-error';
import type {Money} from '#/domain';
import type {BuildingObject} from '#/ledger/objects/objects';
import {getObject} from '#/ledger/objects/objects';
import {ASSISTANT_MAX_FINDING_ID_CHARS} from '#/server/formats/assistant';

/** A list for the model ends here. */
export const MOST_ROWS = 200;

/** The model counts in rubles. */
export function rubles(amount: Money): number {
  return Math.round(amount) / 100;
}

/** The object that the model has named; the refusal tells it where to find a right id. */
export function namedObject(db: Database, objectId: string): BuildingObject {
  const object = getObject(db, objectId);
  if (!object) throw new DomainError(`Объекта ${objectId} нет — возьмите id из list_objects`);
  return object;
}

/** As much of the id as the model can hand back: that of write-offs at no cost lists their materials. */
export function shortFindingId(findingId: string): string {
  return findingId.slice(0, ASSISTANT_MAX_FINDING_ID_CHARS);
}
