import {and, eq, exists, gt, isNull, ne} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {materials, purchaseItems} from '#/db/schema/ledger';
import {averagesFromHistory} from '#/ledger/buying/average-price';
import type {RemoteRecord} from '#/server/formats/team-records';
import type {RunParts} from './run-parts';

const CARDS_AT_ONCE = 10;

/** The materials of which a purchase was entered, corrected or deleted elsewhere. */
export function boughtIn(records: readonly RemoteRecord[]): string[] {
  return records
    .filter(({entity}) => entity === 'purchase_items')
    .map(({data}) => data.material_id as string);
}

/**
 * The average price doesn't travel. Without it, what is used here would cost nothing, and the next
 * purchase would be mixed with material that did.
 */
export async function priceReceived(
  {store, pause}: Pick<RunParts, 'store' | 'pause'>,
  bought: Iterable<string>,
): Promise<void> {
  const ids = [...new Set([...bought, ...unpriced(store.db)])];
  for (let from = 0; from < ids.length; from += CARDS_AT_ONCE) {
    if (from > 0) await pause();
    store.tx(tx => {
      for (const [id, average] of averagesFromHistory(tx, ids.slice(from, from + CARDS_AT_ONCE))) {
        tx.update(materials)
          .set({avg_price: average})
          .where(and(eq(materials.id, id), ne(materials.avg_price, average)))
          .run();
      }
    });
  }
}

/** A pull that was cut short leaves such cards. */
function unpriced(db: Database): string[] {
  const {material_id, price, deleted_at} = purchaseItems;
  const lines = db
    .select({material_id})
    .from(purchaseItems)
    .where(and(eq(material_id, materials.id), gt(price, 0), isNull(deleted_at)));
  return db
    .select({id: materials.id})
    .from(materials)
    .where(and(eq(materials.avg_price, 0), isNull(materials.deleted_at), exists(lines)))
    .all()
    .map(({id}) => id);
}
