import type {SQL} from 'drizzle-orm';
import {and, eq, inArray, isNull, lte, ne, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import {purchaseItems, purchases} from '#/db/schema/ledger';
import {changePast} from '#/ledger/past/corrections';
import {recordsOf} from '#/ledger/past/history';
import {placeInOrder} from '#/ledger/past/records';
import type {Purchase, PurchaseItem} from './purchases';

/** Other purchases for its object stand elsewhere among the entries from now on. */
function reorder(
  tx: Database,
  {object_id, created_at}: Purchase,
  which: SQL | undefined,
  newPlace: (old: string) => string,
  deps: ServiceDeps,
): void {
  if (!object_id) return;
  const isOther = and(eq(purchases.object_id, object_id), ne(purchases.created_at, created_at));
  const isStanding = and(isOther, isNull(purchases.deleted_at));
  const others = tx.select().from(purchases).where(and(isStanding, which)).all();
  const ids = others.map(({id}) => id);
  const lines = recordsOf(tx, ids);
  const materials = lines.map(line => line.material_id);
  changePast(tx, materials, deps, () => {
    for (const {id, ...order} of others) {
      const entered_at = newPlace(placeInOrder(order));
      tx.update(purchases).set({entered_at}).where(eq(purchases.id, id)).run();
    }
    // At its two places it is two records.
    return {were: lines.map(line => ({...line, id: `${line.id} ${line.at}`})), stands: ids};
  });
}

/**
 * A purchase is to be deleted: what was bought for its object by its day lay there, too, though it was entered later,
 * as the right purchase is after a wrong one.
 */
export function leavePlace(
  tx: Database,
  purchase: Purchase,
  items: readonly PurchaseItem[],
  deps: ServiceDeps,
): void {
  const place = placeInOrder(purchase);
  const {purchase_id, material_id} = purchaseItems;
  const materials = items.map(line => line.material_id);
  const ofMaterial = tx
    .select({purchase_id})
    .from(purchaseItems)
    .where(isOneOf(material_id, materials));
  const which = and(
    sql`coalesce(${purchases.entered_at}, ${purchases.created_at}) > ${place}`,
    lte(purchases.doc_date, purchase.doc_date),
    inArray(purchases.id, ofMaterial),
  );
  reorder(tx, purchase, which, old => `${place} ${old}`, deps);
}

/** It stands again, and what has taken its place goes back to its own, or to that of another that is still gone. */
export function takePlaceBack(tx: Database, purchase: Purchase, deps: ServiceDeps): void {
  const place = `${placeInOrder(purchase)} `;
  const isThere = sql`instr(${purchases.entered_at}, ${place}) > 0`;
  const withoutIt = (old: string) => {
    const at = old.lastIndexOf(place);
    return old.slice(0, at) + old.slice(at + place.length);
  };
  reorder(tx, purchase, isThere, withoutIt, deps);
}
