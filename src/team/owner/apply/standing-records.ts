import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasLive} from '#/db/has-rows';
import {materialUses, outputs, purchases, writeoffs} from '#/db/schema/ledger';
import type {RecordRef} from '#/ledger/crews/origins';

/**
 * What an undo has to take out of the books, of one application's rows. An output answers for its
 * own write-offs and uses; new materials and places stay.
 */
export function standingRecords(db: Database, records: readonly RecordRef[]): RecordRef[] {
  const isWork = records.some(({entity}) => entity === 'outputs');
  return records.filter(({entity, id}) => {
    switch (entity) {
      case 'outputs':
        return hasLive(db, outputs, eq(outputs.id, id));
      case 'purchases':
        return hasLive(db, purchases, eq(purchases.id, id));
      case 'writeoffs':
        return hasLive(db, writeoffs, and(eq(writeoffs.id, id), isNull(writeoffs.output_id)));
      case 'material_uses':
        return !isWork && hasLive(db, materialUses, eq(materialUses.id, id));
      default:
        return false;
    }
  });
}
