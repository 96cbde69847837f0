import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {purchaseItems, purchases} from '#/db/schema/ledger';
import type {StockBalance} from '#/domain';
import {roundQty} from '#/domain';
import type {Material} from './materials';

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

/** The user's own part of what is in stock, if its price is known: what only another device has bought isn't worth 0 ₽. */
export function pricedStock(db: Database, material: Material): StockBalance {
  const {id, stock_qty, customer_qty, avg_price: avgPrice} = material;
  const isPriced = avgPrice > 0 || boughtAmong(db, [id]).has(id);
  return {qty: isPriced ? roundQty(stock_qty - customer_qty) : 0, customerQty: 0, avgPrice};
}
