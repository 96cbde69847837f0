import {and, desc, eq, gt, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {writeoffs} from '#/db/schema/ledger';
import {groupBy, roundQty} from '#/domain';
import {reserveOf} from '#/ledger/crews/reserve';
import type {PlaceId} from '#/ledger/stock/places';
import {placeQty, samePlace} from '#/ledger/stock/places';
import type {Writeoff} from '#/ledger/stock/writeoff-booking';
import {updateWriteoff} from '#/ledger/stock/writeoff-edits';
import type {PurchaseForEdit} from './purchase-edits';
import type {PurchaseInput} from './purchases';

/**
 * What was written off by hand of a purchase on the object that it leaves for another one, the latest first:
 * who had the object wrong has written its material off there, too. Work stays where it was done.
 */
export function writeoffsAlong(
  db: Database,
  {purchase, items}: Pick<PurchaseForEdit, 'purchase' | 'items'>,
  {object_id: target, items: lines}: Pick<PurchaseInput, 'object_id' | 'items'>,
): Writeoff[] {
  const {object_id: from, is_customer_supplied, entered_at, created_at} = purchase;
  if (!from || !target || samePlace(from, target)) return [];
  const [part, taken] = is_customer_supplied
    ? (['customer', writeoffs.customer_qty] as const)
    : (['own', writeoffs.object_own_qty] as const);
  const kept = new Set(lines.map(({material_id}) => material_id));
  const leaving = groupBy(
    items.filter(({material_id}) => kept.has(material_id)),
    ({material_id}) => material_id,
  );
  return [...leaving].flatMap(([material_id, its]) => {
    const free = placeQty(db, material_id, from)[part] - reserveOf(db, from, material_id)[part];
    let lacking = roundQty(its.reduce((sum, {qty}) => sum + qty, 0) - free);
    return db
      .select()
      .from(writeoffs)
      .where(
        and(
          eq(writeoffs.object_id, from),
          eq(writeoffs.material_id, material_id),
          isNull(writeoffs.output_id),
          isNull(writeoffs.deleted_at),
          gt(taken, 0),
          sql`coalesce(${writeoffs.entered_at}, ${writeoffs.created_at}) >= ${entered_at ?? created_at}`,
        ),
      )
      .orderBy(desc(writeoffs.created_at))
      .all()
      .filter(({qty}) => {
        // What was there before it has its own part in a larger one.
        if (qty > lacking) return false;
        lacking = roundQty(lacking - qty);
        return true;
      });
  });
}

/** They have been on the object that the purchase has by now. Part of the caller's transaction. */
export function takeAlong(
  tx: Database,
  along: readonly Writeoff[],
  object_id: PlaceId | undefined,
  deps: ServiceDeps,
): void {
  for (const {id, material_id, qty} of along) {
    updateWriteoff(tx, id, {material_id, qty, object_id}, deps);
  }
}
