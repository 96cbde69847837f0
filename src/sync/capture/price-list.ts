import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {immediately} from '#/db/immediately';
import type {Entity} from '#/server/formats/team-records';
import {DICTIONARIES} from './entity-order';
import {ACTIVE, BUMP, known, putRows} from './statements';

/**
 * Sends the default price list, with what the trades have brought, before any record needs it: a device that
 * lacks a card makes one of its own.
 */
export function sharePriceList(db: Database): void {
  immediately(db, tx => {
    for (const entity of DICTIONARIES) {
      const isDue = `${ACTIVE} AND ${isNews(entity)}`;
      tx.run(sql.raw(`${BUMP} WHERE EXISTS (SELECT 1 FROM ${entity} r WHERE ${isDue})`));
      tx.run(sql.raw(putRows(entity, isDue)));
    }
  });
}

function isNews(entity: Entity): string {
  const isNew = `r.deleted_at IS NULL AND NOT ${known(entity, 'r.id')}`;
  if (entity === 'consumption_norms') {
    return `${isNew} AND ${known('work_types', 'r.work_type_id')} AND ${known('materials', 'r.material_id')}`;
  }
  // Of his own materials the list has those of its norms.
  const normed = `r.id IN (SELECT material_id FROM consumption_norms WHERE deleted_at IS NULL)`;
  const isOwn = entity === 'materials' ? `${isNew} AND ${normed}` : isNew;
  // What was deleted of a trade goes along, or it would come back from a phone that has picked the same.
  const presets = `SELECT preset_key FROM ${entity} t WHERE ${known(entity, 't.id')}`;
  const isOfTrade = `r.preset_key NOT IN (${presets} AND preset_key IS NOT NULL)`;
  return `iif(r.preset_key IS NULL, ${isOwn}, ${isOfTrade})`;
}
