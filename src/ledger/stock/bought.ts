import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {purchaseItems, purchases} from '#/db/schema/ledger';

/** Those of the materials that the user has ever bought, be it for nothing. What a customer brings isn't. */
export function boughtAmong(db: Database, materialIds: readonly string[]): Set<string> {
  const bought = db
    .selectDistinct({id: purchaseItems.material_id})
    .from(purchaseItems)
    .innerJoin(purchases, eq(purchases.id, purchaseItems.purchase_id))
    .where(
      and(
        isOneOf(purchaseItems.material_id, materialIds),
        isNull(purchaseItems.deleted_at),
        eq(purchases.is_customer_supplied, false),
      ),
    )
    .all();
  return new Set(bought.map(({id}) => id));
}
