import {and, desc, eq, isNotNull, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {purchaseItems, purchases} from '#/db/schema/ledger';
import {storedJson} from '#/db/stored-json';
import type {Money, Quantity} from '#/domain';
import {MONEY_TOLERANCE, roundQty} from '#/domain';
import {ReceiptResultSchema} from '#/server/formats/receipts';

const LATEST = 3;

/**
 * What a sack of it holds by the largest of its latest receipts: so many were printed, and more was counted for the
 * same sum. A small tin that is bought besides is no bucket.
 */
export function boughtPack(db: Database, materialId: string): Quantity | null {
  const {material_id, purchase_id, qty, price} = purchaseItems;
  const bought = db
    .select({
      answer: purchases.llm_raw,
      qty: sql<Quantity>`sum(${qty})`,
      amount: sql<Money>`sum(${qty} * ${price})`,
    })
    .from(purchaseItems)
    .innerJoin(purchases, eq(purchases.id, purchase_id))
    .where(
      and(
        eq(material_id, materialId),
        isNotNull(purchases.llm_raw),
        isNull(purchaseItems.deleted_at),
        isNull(purchases.deleted_at),
      ),
    )
    .groupBy(purchases.id)
    .orderBy(desc(purchases.doc_date), desc(purchases.created_at))
    .limit(LATEST)
    .all();
  const packs = bought
    .sort((a, b) => b.qty - a.qty)
    .flatMap(counted => {
      const {data} = ReceiptResultSchema.safeParse(storedJson(counted.answer));
      const printed = data?.items.find(
        line =>
          line.qty > 0 &&
          line.qty < counted.qty &&
          Math.abs(line.amount - counted.amount) < MONEY_TOLERANCE,
      );
      return printed ? roundQty(counted.qty / printed.qty) : [];
    });
  return packs[0] ?? null;
}
