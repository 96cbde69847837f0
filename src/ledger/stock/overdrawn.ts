import type {SQL} from 'drizzle-orm';
import {and, asc, eq, exists, isNull, lt, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {materials, writeoffs} from '#/db/schema/ledger';

/** Materials of which more was written off than ever came in, if such a write-off took some. */
export function overdrawnMaterials(db: Database, writtenOff: SQL) {
  const taken = db
    .select({found: sql`1`})
    .from(writeoffs)
    .where(and(eq(writeoffs.material_id, materials.id), isNull(writeoffs.deleted_at), writtenOff));
  return db
    .select({name: materials.name, unit: materials.unit, stock_qty: materials.stock_qty})
    .from(materials)
    .where(
      and(
        isNull(materials.deleted_at),
        eq(materials.is_reusable, false),
        lt(materials.stock_qty, 0),
        exists(taken),
      ),
    )
    .orderBy(asc(materials.name))
    .all();
}
