import type {SQL} from 'drizzle-orm';
import {and, asc, eq, exists, isNull, lt, notExists, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {materials, writeoffs} from '#/db/schema/ledger';
import {brigadeMaterials} from '#/db/schema/team';
import {OWN_QTY} from './materials';

/**
 * Materials of which more was written off than the user ever got in, if such a write-off took some. What
 * a customer brings or takes back is no income of his.
 */
export function overdrawnMaterials(db: Database, writtenOff: SQL) {
  const taken = db
    .select({found: sql`1`})
    .from(writeoffs)
    .where(and(eq(writeoffs.material_id, materials.id), isNull(writeoffs.deleted_at), writtenOff));
  const handedOver = db
    .select({found: sql`1`})
    .from(brigadeMaterials)
    .where(eq(brigadeMaterials.material_id, materials.id));
  return db
    .select({name: materials.name, unit: materials.unit, own_qty: OWN_QTY})
    .from(materials)
    .where(
      and(
        isNull(materials.deleted_at),
        eq(materials.is_reusable, false),
        lt(OWN_QTY, 0),
        exists(taken),
        notExists(handedOver),
      ),
    )
    .orderBy(asc(materials.name))
    .all();
}
