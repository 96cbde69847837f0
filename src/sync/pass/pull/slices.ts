import type {Entity, RemoteRecord} from '#/server/formats/team-records';
import {ENTITY_ORDER} from '#/sync/capture/entity-order';

/** Pulled records of one entity. */
export interface Slice {
  entity: Entity;
  records: readonly RemoteRecord[];
}

/** In the order of applying: a row that goes makes room for the one that replaces it. */
export function slicesOf(records: readonly RemoteRecord[]): Slice[] {
  const sorted = [...records].sort((a, b) => Number(b.deleted) - Number(a.deleted));
  return ENTITY_ORDER.map(entity => ({
    entity,
    records: sorted.filter(record => record.entity === entity),
  })).filter(slice => slice.records.length > 0);
}
