import {and, eq, exists, gt, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {materials, purchaseItems} from '#/db/schema/ledger';
import {getSetting, setSetting} from '#/db/settings';
import {storedJson} from '#/db/stored-json';
import {priceByRecords} from '#/ledger/past/figures';
import type {RunParts} from './run-parts';

const CARDS_AT_ONCE = 10;

const UNPRICED = 'team_unpriced';

const noted = (db: Database) => (storedJson(getSetting(db, UNPRICED)) ?? []) as string[];

/**
 * Of these a purchase was entered, corrected or deleted elsewhere. Noted together with the records: if
 * the app is ended before the prices are worked out, no later pull brings these again.
 */
export function noteBought(tx: Database, materialIds: readonly string[], deps: ServiceDeps): void {
  const before = noted(tx);
  const ids = new Set([...before, ...materialIds]);
  if (ids.size > before.length) setSetting(tx, UNPRICED, JSON.stringify([...ids]), deps);
}

/**
 * The average price doesn't travel. Without it, what is used here would cost nothing, and the next
 * purchase would be mixed with material that did.
 */
export async function priceReceived(
  {store, pause}: Pick<RunParts, 'store' | 'pause'>,
  isNews: boolean,
): Promise<void> {
  const bought = noted(store.db);
  if (bought.length === 0 && !isNews) return;
  const ids = [...new Set([...bought, ...unpriced(store.db)])];
  for (let from = 0; from < ids.length; from += CARDS_AT_ONCE) {
    if (from > 0) await pause();
    store.tx(tx => {
      for (const id of ids.slice(from, from + CARDS_AT_ONCE))
        priceByRecords(tx, id, '', store.deps);
    });
  }
  if (bought.length > 0) store.tx(tx => setSetting(tx, UNPRICED, '', store.deps));
}

/** Cards that an earlier release has received. */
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
