import {and, eq, isNull, max} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {materials, objects, purchases, writeoffs} from '#/db/schema/ledger';
import {isBrigadeObject} from '#/ledger/crews/links';
import {OWN_QTY} from './materials';
import {movableStock} from './moves';
import type {StockLine} from './warehouse';

/**
 * The user's own material on his object of which nobody has said yet whether it was used. What was used on
 * another object without being there may have come from here: no more counts than there is of it altogether.
 */
export function lyingStock(db: Database, objectId: string): StockLine[] {
  if (isBrigadeObject(db, objectId) || isLeftThere(db, objectId)) return [];
  const lines = movableStock(db, objectId);
  const ids = lines.map(line => line.material_id);
  const cards = db
    .select({id: materials.id, qty: OWN_QTY})
    .from(materials)
    .where(isOneOf(materials.id, ids))
    .all();
  const inAll = new Map(cards.map(({id, qty}) => [id, qty]));
  return lines
    .map(line => ({...line, own: Math.min(line.own, inAll.get(line.material_id)!)}))
    .filter(({own}) => own > 0);
}

/** Whoever closes the object has been asked; only a receipt that came since is news. */
function isLeftThere(db: Database, objectId: string): boolean {
  const object = db.select().from(objects).where(eq(objects.id, objectId)).get();
  if (object?.status === 'active') return false;
  const lastOf = (table: typeof purchases | typeof writeoffs) =>
    db
      .select({at: max(table.created_at)})
      .from(table)
      .where(and(eq(table.object_id, objectId), isNull(table.deleted_at)))
      .get()?.at ?? '';
  const answered = [object?.updated_at ?? '', lastOf(writeoffs)].sort().at(-1)!;
  return lastOf(purchases) < answered;
}
