import type {SQL} from 'drizzle-orm';
import {sql} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {immediately} from '#/db/immediately';
import {isOneOf} from '#/db/one-of';
import {materials, writeoffs} from '#/db/schema/ledger';
import {getJsonSetting, setSetting} from '#/db/settings';
import type {Money} from '#/domain';
import {roundMoney} from '#/domain';
import type {Pause} from '#/domain/waiting/pause';
import {isWithinLimit} from '#/ledger/limits';
import {recostZeroWriteoffs} from '#/ledger/money/home-money';
import {priceByRecords} from '#/ledger/past/figures';
import {materialForRevert} from '#/ledger/stock/materials';
import type {Entity} from '#/server/formats/team-records';
import {withoutCapture} from '#/sync/capture/state';

const CARDS_AT_ONCE = 10;

/** After all times. */
const NOW = '~';

const UNPRICED = 'team_unpriced';

/** By card, when the oldest purchase that is new here was made; null where something only has no price. */
type Unpriced = Record<string, string | null>;

const noted = (db: Database) => (getJsonSetting(db, UNPRICED) ?? {}) as Unpriced;

/** Bought for another device's warehouse, of which this one hears nothing. */
const isNotBought = (material: SQL) => sql`NOT EXISTS (
  SELECT 1 FROM purchase_items line JOIN purchases p ON p.id = line.purchase_id
  WHERE line.material_id = ${material} AND line.deleted_at IS NULL AND NOT p.is_customer_supplied)`;

/**
 * The cards of which a purchase was entered, corrected or deleted elsewhere, or something used: for nothing,
 * or at a price that only this tells.
 */
const NEWS: Partial<Record<Entity, SQL>> = {
  purchases: sql`SELECT i.material_id, p.created_at, p.id
    FROM purchases p CROSS JOIN purchase_items i ON i.purchase_id = p.id`,
  purchase_items: sql`SELECT i.material_id, p.created_at, i.id
    FROM purchase_items i JOIN purchases p ON p.id = i.purchase_id`,
  writeoffs: sql`SELECT material_id, id,
      iif(${isNotBought(sql`writeoffs.material_id`)}, NULL, coalesce(entered_at, created_at)) AS created_at
    FROM writeoffs WHERE qty > customer_qty`,
  material_uses: sql`SELECT material_id, NULL AS created_at, id FROM material_uses
    WHERE cost = 0 AND deleted_at IS NULL`,
};

/**
 * Noted together with the records: if the app is ended before the prices are worked out, no later pull
 * brings these again.
 */
export function noteReceived(
  tx: Database,
  entity: Entity,
  ids: readonly string[],
  deps: ServiceDeps,
): void {
  const news = NEWS[entity];
  if (!news) return;
  const found = tx.values<[string, string | null]>(sql`
    SELECT material_id, min(created_at) FROM (${news})
    WHERE ${isOneOf(sql`id`, ids)} GROUP BY 1`);
  const before = noted(tx);
  const after = {...before};
  for (const [id, since] of found) {
    const known = after[id] ?? null;
    after[id] = known !== null && (since === null || known < since) ? known : since;
  }
  const text = JSON.stringify(after);
  if (text !== JSON.stringify(before)) setSetting(tx, UNPRICED, text, deps);
}

/**
 * The average price doesn't travel. Without it, what is used here would cost nothing, and the next
 * purchase would be mixed with material that did. What was used elsewhere for want of a price gets it
 * from the first device that knows one.
 */
export async function priceReceived(
  db: Database,
  deps: ServiceDeps,
  {isNews, pause}: {isNews: boolean; pause: Pause},
): Promise<void> {
  const received = noted(db);
  if (Object.keys(received).length === 0 && !isNews) return;
  const cards = Object.entries({...unpriced(db), ...received});
  for (let from = 0; from < cards.length; from += CARDS_AT_ONCE) {
    if (from > 0) await pause();
    immediately(db, tx => {
      const some = cards.slice(from, from + CARDS_AT_ONCE);
      for (const [id, since] of some) {
        const {is_reusable, avg_price} = materialForRevert(tx, id);
        // What a new phone has to know of the price, the last write-off tells.
        const newSince = avg_price === 0 || since === null ? NOW : since;
        const told = is_reusable ? null : priceOfUse(tx, id);
        if (told !== null) {
          changeRow(tx, materials, id, {avg_price: told});
        } else if (since !== null || is_reusable) {
          const off = priceByRecords(tx, id, newSince, deps);
          for (const given of givenHere(tx, id, off)) {
            changeRow(tx, writeoffs, given, {cost: off.get(given)!, updated_at: deps.now()});
            off.delete(given);
          }
          distrust(tx, [...off.keys()], deps);
        }
      }
      const ids = some.map(([id]) => id);
      recostZeroWriteoffs(tx, withoutGifts(tx, ids), deps);
    });
  }
  if (Object.keys(received).length > 0) setSetting(db, UNPRICED, '', deps);
}

/**
 * Of these write-offs, those that another device has entered of what came from this one's warehouse: only this one knows
 * what that was worth. It says so once, or two devices might go on correcting each other.
 */
function givenHere(tx: Database, materialId: string, costs: ReadonlyMap<string, Money>): string[] {
  const ids = [...costs].flatMap(([id, cost]) => (isWithinLimit(cost) ? id : []));
  if (ids.length === 0) return [];
  const moves = sql`stock_moves ON to_object_id = place
    AND material_id = ${materialId} AND deleted_at IS NULL`;
  return tx
    .values<[string]>(
      sql`SELECT id FROM writeoffs WHERE ${isOneOf(sql`id`, ids)}
        AND elsewhere AND updated_at = created_at AND cost > 0
        AND qty = round(customer_qty + object_own_qty, 3) AND (
          WITH RECURSIVE way(place) AS (
            SELECT writeoffs.object_id UNION SELECT from_object_id FROM way JOIN ${moves})
          SELECT max(elsewhere) FROM way JOIN ${moves} WHERE from_object_id IS NULL) = 0`,
    )
    .flat();
}

/** From their cost nobody may tell what the material was worth by then. */
function distrust(tx: Database, ids: readonly string[], deps: ServiceDeps): void {
  withoutCapture(tx, () =>
    tx.update(writeoffs).set({priced_at: deps.now()}).where(isOneOf(writeoffs.id, ids)).run(),
  );
}

/**
 * What the last write-off on another device tells of the price, where no purchase does. Those of this one
 * have theirs from there: after a correction they would tell the old one.
 */
function priceOfUse(tx: Database, materialId: string): Money | null {
  const [last] = tx.all<{cost: Money; own: number}>(sql`
    SELECT cost, qty - customer_qty AS own FROM writeoffs
    WHERE material_id = ${materialId} AND cost > 0 AND qty > customer_qty AND deleted_at IS NULL
      AND ${isNotBought(sql`${materialId}`)} AND (priced_at IS NOT NULL OR EXISTS (
        SELECT 1 FROM _team_versions
        WHERE entity = 'writeoffs' AND record_id = writeoffs.id AND NOT made_here))
    ORDER BY coalesce(priced_at, created_at) DESC LIMIT 1`);
  return last ? roundMoney(last.cost / last.own) : null;
}

/** Cards without a price that a purchase or a write-off tells: bought for another device's warehouse, too. */
function unpriced(db: Database): Unpriced {
  const cards = db.all<{id: string}>(sql`
    SELECT id FROM materials WHERE avg_price = 0 AND deleted_at IS NULL AND (
      EXISTS (SELECT 1 FROM purchase_items
        WHERE material_id = materials.id AND price > 0 AND deleted_at IS NULL)
      OR EXISTS (SELECT 1 FROM writeoffs
        WHERE material_id = materials.id AND cost > 0 AND deleted_at IS NULL))`);
  return Object.fromEntries(cards.map(({id}) => [id, NOW]));
}

/** Of what was once bought for 0 ₽ some was rightly used for nothing. */
function withoutGifts(tx: Database, ids: readonly string[]): string[] {
  const gifts = tx.all<{id: string}>(sql`
    SELECT line.material_id AS id FROM purchase_items line JOIN purchases p ON p.id = line.purchase_id
    WHERE ${isOneOf(sql`line.material_id`, ids)} AND line.price = 0 AND line.deleted_at IS NULL
      AND NOT p.is_customer_supplied`);
  return ids.filter(id => !gifts.some(gift => gift.id === id));
}
