import {and, desc, eq, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {purchases} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import {freeOnObject, roundQty} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {objectPlaceStock} from '#/ledger/stock/places';
import type {StockLine} from '#/ledger/stock/warehouse';
import {objectStock} from '#/ledger/stock/warehouse';
import {deletePurchase, getPurchaseForEdit, updatePurchase} from './purchase-edits';

/** What the customer has brought to the object and gets back, as no work has used it and no crew holds it. */
export function customersLeftovers(
  db: Database,
  objectId: string,
  stock: readonly StockLine[] = objectStock(db, objectId),
): StockLine[] {
  // What the owner has handed over there goes back to him as a return.
  if (isBrigadeObject(db, objectId)) return [];
  return stock
    .filter(({customer}) => customer > 0)
    .map(line => ({
      ...line,
      customer: freeOnObject(objectPlaceStock(db, line.material_id, objectId)).customer,
    }))
    .filter(({customer}) => customer > 0);
}

/** He has brought so much less: the last purchases first, as work may have used the others before those came. */
export function returnToCustomer(db: Database, objectId: string, deps: ServiceDeps): void {
  db.transaction(tx => {
    const left = new Map(
      customersLeftovers(tx, objectId).map(line => [line.material_id, line.customer]),
    );
    for (const id of broughtByCustomer(tx, objectId)) {
      const {purchase, items} = getPurchaseForEdit(tx, id)!;
      const kept = items.map(item => {
        const lying = left.get(item.material_id) ?? 0;
        const returned = Math.min(item.qty, lying);
        left.set(item.material_id, roundQty(lying - returned));
        return {...item, qty: roundQty(item.qty - returned)};
      });
      if (kept.every(({qty}, i) => qty === items[i]!.qty)) continue;
      const used = kept.filter(({qty}) => qty > 0);
      if (used.length > 0) updatePurchase(tx, id, {doc_date: purchase.doc_date, items: used}, deps);
      else deletePurchase(tx, id, deps);
    }
  });
}

/** The last to be entered comes first. */
function broughtByCustomer(db: Database, objectId: string): string[] {
  const {id, object_id, is_customer_supplied, deleted_at, entered_at, created_at} = purchases;
  return db
    .select({id})
    .from(purchases)
    .where(and(eq(object_id, objectId), eq(is_customer_supplied, true), isNull(deleted_at)))
    .orderBy(desc(sql`coalesce(${entered_at}, ${created_at})`), desc(storageOrder(purchases)))
    .all()
    .map(purchase => purchase.id);
}
