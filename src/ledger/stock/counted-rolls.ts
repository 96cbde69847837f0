import type {SQL} from 'drizzle-orm';
import {and, eq, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {purchaseItems, purchases, writeoffs} from '#/db/schema/ledger';
import {unindexed} from '#/db/unindexed';
import type {Quantity} from '#/domain';
import {
  countsAs,
  formatDate,
  formatRub,
  isMeasure,
  packSize,
  perUnit,
  qtyWithUnit,
  roundQty,
} from '#/domain';
import {elsewhere, orElse} from './elsewhere';
import type {Material} from './materials';
import type {PlaceId} from './places';
import {USED_LESS} from './writeoff-warnings';

type Card = Pick<Material, 'id' | 'name' | 'unit'>;

/** A pack of tiles holds little more than a square metre, but more than is cut away. */
const LEAST_TILES = 1.15;
const LEAST_IN_PACK = 2;
/** Of sockets, the receipt of a few often comes first; dowels come by the hundred. */
const LEAST_PIECES = 10;

/** Whether a purchase may have counted rolls or packs as what they hold: much more was `used` than it brings. */
export function mayBeRolls(
  {name, unit}: Pick<Card, 'name' | 'unit'>,
  bought: Quantity,
  used: Quantity,
): boolean {
  const isPiece = countsAs('шт', unit);
  const least = isPiece ? LEAST_PIECES : countsAs('м²', unit) ? LEAST_TILES : LEAST_IN_PACK;
  const isHeld = (isPiece || isMeasure(unit)) && packSize(name, unit) === null;
  return isHeld && Number.isInteger(bought) && used > bought * least;
}

/** What was read has the units of its paper, and whoever has corrected a quantity knows what it counts. */
const IS_COUNTED = sql<number>`${purchases.source} = 'receipt_llm' OR EXISTS (
  SELECT 1 FROM purchases old JOIN purchase_items line ON line.purchase_id = old.id
  WHERE old.created_at = ${purchases.created_at} AND old.deleted_at IS NOT NULL
    AND +line.material_id = ${purchaseItems.material_id} AND line.qty <> ${purchaseItems.qty})`;

function usedOn(db: Database, material: Card, place: PlaceId): Quantity {
  const {qty, customer_qty, material_id, object_id, deleted_at} = writeoffs;
  const isThere = place === null ? undefined : eq(unindexed(object_id), place);
  const [row] = db
    .select({used: sql<Quantity>`total(${qty} - ${customer_qty})`})
    .from(writeoffs)
    .where(and(eq(material_id, material.id), isThere, isNull(deleted_at)))
    .all();
  return row!.used;
}

/**
 * What to do about material whose only purchase may have counted rolls, where `taken` is to be used besides: whoever
 * enters it again has it twice.
 */
export function perhapsRolls(
  db: Database,
  place: PlaceId,
  material: Card,
  taken: Quantity = 0,
): string | null {
  const {qty, price, material_id, purchase_id, deleted_at} = purchaseItems;
  const {doc_date: day, is_customer_supplied: isHis, object_id} = purchases;
  const {unit} = material;
  // Asked with each key: the second one ends the search, however often the material was bought.
  const firstTwo = (...whose: SQL[]) =>
    db
      .select({qty, price, day, isHis, object_id, isCounted: IS_COUNTED})
      .from(purchaseItems)
      .innerJoin(purchases, eq(purchases.id, purchase_id))
      .where(and(isNull(deleted_at), ...whose))
      .limit(2)
      .all();
  const isOfObject = and(eq(unindexed(material_id), material.id), eq(object_id, place ?? ''))!;
  // The customer's tiles often run short; his sacks may be typed as kilos.
  const his = countsAs('м²', unit) ? [] : firstTwo(isOfObject, eq(isHis, true));
  const [only, other] =
    his.length > 0 ? his : firstTwo(eq(material_id, material.id), eq(isHis, false));
  if (!only || only.isCounted || other) return null;
  // What was bought for another object has measured only what that used.
  const isForPlace = only.object_id === null || only.object_id === place;
  const before = only.isHis ? only.qty : usedOn(db, material, only.object_id);
  const used = roundQty(before + (isForPlace ? taken : 0));
  if (!(only.isHis || only.price) || !mayBeRolls(material, only.qty, used)) return null;
  const each = only.isHis ? '' : ` по ${formatRub(only.price)} ${perUnit(unit)}`;
  const bought = `${only.isHis ? 'Заказчик привёз' : 'Куплено'} ${qtyWithUnit(only.qty, unit)}${each}`;
  const way = `впишите в закупку от ${formatDate(only.day)}, сколько в них ${unit}`;
  return `${bought}. Если это рулоны, бухты или упаковки, ${way}, ${USED_LESS}${orElse(elsewhere(db, place, material))}`;
}
