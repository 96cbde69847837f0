import {and, desc, eq, gt, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {writeoffs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {roundQty} from '#/domain';
import {reserveOf} from '#/ledger/crews/reserve';
import type {PlaceId} from '#/ledger/stock/places';
import {placeQty, samePlace} from '#/ledger/stock/places';
import type {Writeoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import type {PurchaseForEdit} from './purchase-edits';
import type {PurchaseInput} from './purchases';
import {materialOf} from './same-purchase';

/** A write-off that changes with the purchase; `left` is what stays of it, on the object of the purchase. */
export interface Along extends Pick<Writeoff, 'id' | 'material_id' | 'qty'> {
  left: Quantity;
}

/**
 * What was written off by hand of a purchase on its object, and can't have been used there once the purchase is
 * for another one or brings less: who had it wrong has written its material off so, too. Work stays as it is.
 */
export function writeoffsAlong(
  db: Database,
  {purchase, items}: Pick<PurchaseForEdit, 'purchase' | 'items'>,
  {object_id: target, items: lines}: Pick<PurchaseInput, 'object_id' | 'items'>,
): Along[] {
  const {object_id: from, is_customer_supplied, entered_at, created_at} = purchase;
  if (!from || !target) return [];
  const isMoved = !samePlace(from, target);
  const [part, taken] = is_customer_supplied
    ? (['customer', writeoffs.customer_qty] as const)
    : (['own', writeoffs.object_own_qty] as const);
  const next = materialOf(lines);
  return [...materialOf(items)].flatMap(([material_id, qty]) => {
    const now = next.get(material_id) ?? 0;
    if (isMoved && now === 0) return [];
    const free = placeQty(db, material_id, from)[part] - reserveOf(db, from, material_id)[part];
    let lacking = roundQty(qty - (isMoved ? 0 : now) - free);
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
      .flatMap(({id, qty}) => {
        // What was there before it has its own part in a larger one.
        if (lacking <= 0 || (isMoved && qty > lacking)) return [];
        const less = Math.min(qty, lacking);
        lacking = roundQty(lacking - less);
        return {id, material_id, qty, left: isMoved ? qty : roundQty(qty - less)};
      });
  });
}

/** The purchase has been corrected. Part of the caller's transaction. */
export function takeAlong(
  tx: Database,
  along: readonly Along[],
  object_id: PlaceId | undefined,
  deps: ServiceDeps,
): void {
  for (const {id, material_id, left: qty} of along) {
    if (qty > 0) updateWriteoff(tx, id, {material_id, qty, object_id}, deps);
    else deleteWriteoff(tx, id, deps);
  }
}
