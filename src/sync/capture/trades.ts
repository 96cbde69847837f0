import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {immediately} from '#/db/immediately';
import {DICTIONARIES} from './entity-order';
import {ACTIVE, BUMP, known, putRows} from './statements';

/**
 * Sends what the trades have brought before any record needs it: a phone that lacks a card makes one of its own. What was
 * deleted goes along, or it would come back from a phone that has picked the same trade.
 */
export function shareTrades(db: Database): void {
  immediately(db, tx => {
    for (const entity of DICTIONARIES) {
      const presets = `SELECT preset_key FROM ${entity} t WHERE ${known(entity, 't.id')}`;
      const isNews =
        entity === 'consumption_norms'
          ? `r.deleted_at IS NULL AND NOT ${known(entity, 'r.id')}
              AND ${known('work_types', 'r.work_type_id')} AND ${known('materials', 'r.material_id')}`
          : `r.preset_key IS NOT NULL AND r.preset_key NOT IN (${presets} AND preset_key IS NOT NULL)`;
      const isDue = `${ACTIVE} AND ${isNews}`;
      tx.run(sql.raw(`${BUMP} WHERE EXISTS (SELECT 1 FROM ${entity} r WHERE ${isDue})`));
      tx.run(sql.raw(putRows(entity, isDue)));
    }
  });
}
