import type {Entity} from '#/server/formats/team-records';
import {EntityValue} from '#/server/formats/team-records';

/** Records are sent and applied in this order, and withdrawn against it. */
export const ENTITY_ORDER: readonly Entity[] = EntityValue.options;

/** They belong to no object, and travel when a shared row needs them or the default price list has them. */
export const DICTIONARIES: readonly Entity[] = ['work_types', 'materials', 'consumption_norms'];

/** The tables whose rows belong to an object. */
export const OBJECT_TABLES = ENTITY_ORDER.filter(
  entity => entity !== 'objects' && !DICTIONARIES.includes(entity),
);

/** Identifies a record within any list of them. */
export function recordKey({entity, id}: {entity: string; id: string}): string {
  return `${entity}:${id}`;
}
