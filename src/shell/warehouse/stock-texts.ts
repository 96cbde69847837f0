/*
 * Makes the titles and subtitles of the warehouse lists and guesses where a shortage came from. It
 * works from its arguments alone and reads no database. Subtitles are gathered as parts, the ones
 * that don't apply are left out, and the rest are joined with a dot, so no separator is left
 * hanging.
 */
import {formatDate, formatQty, formatRub, perUnit, qtyWithUnit} from '#/domain';
import type {BuyRow} from '#/ledger/buying/buy-list';
import type {ListedMaterial} from '#/ledger/stock/materials';
import {WAREHOUSE} from '#/ledger/stock/place-names';
import type {MaterialPlace, StockLine} from '#/ledger/stock/warehouse';

type Named = Pick<ListedMaterial, 'name' | 'is_consumable' | 'is_reusable'>;

/**
 * A material with both flags is shown as consumable, since that is tested first.
 */
export function materialTitle({name, is_consumable, is_reusable}: Named): string {
  if (is_consumable) return `${name} · расходка`;
  return is_reusable ? `${name} · многоразовое` : name;
}

type Stocked = Pick<ListedMaterial, 'avg_price' | 'unit' | 'customer_qty' | 'is_low'>;

/** Where the material lies, unless it is all at the warehouse, and what it cost. */
export function materialSubtitle(
  {avg_price, unit, customer_qty, is_low}: Stocked,
  places: readonly MaterialPlace[] = [],
): string {
  // A single place counts as spread if it is an object; no places at all, or the warehouse alone,
  // adds nothing to the subtitle.
  const isSpread = places.length > 1 || places.some(({place}) => place !== WAREHOUSE);
  return [
    ...(isSpread ? places.map(placeQty) : []),
    `ср. цена ${formatRub(avg_price)} ${perUnit(unit)}`,
    ...(customer_qty === 0 ? [] : [`заказчика ${qtyWithUnit(customer_qty, unit)}`]),
    ...(is_low ? ['мало'] : []),
  ].join(' · ');
}

function placeQty({place, qty}: MaterialPlace): string {
  return `${place}${place === WAREHOUSE ? ' ' : ' - '}${formatQty(qty)}`;
}

/**
 * The total includes the customer's part: own 2 and customer 3 give 5, with 3 in brackets. Own -2
 * and customer 5 give 3, which hides the shortage.
 */
export function lineQty({own, customer, unit}: StockLine): string {
  const ofCustomer = customer > 0 ? ` (заказчика ${formatQty(customer)})` : '';
  return `${qtyWithUnit(own + customer, unit)}${ofCustomer}`;
}

export interface StockPlace {
  /** Empty for the warehouse. */
  id: string;
  name: string;
  /** Nothing moves from there. */
  isOwners: boolean;
  lines: readonly StockLine[];
}

/** What the warehouse lacks was likely taken from an object, where the books still have it. */
export function takenFrom({material_id, own}: StockLine, places: readonly StockPlace[]) {
  if (own >= 0) return null;
  // An owner's place counts as holding nothing, so it can't be chosen; material that belongs to
  // the customer isn't counted either.
  const lyingOn = ({isOwners, lines}: StockPlace) =>
    isOwners ? 0 : (lines.find(line => line.material_id === material_id)?.own ?? 0);
  // Sorts a copy, as the caller's list is read-only. Of two places with equal stock the earlier
  // one wins.
  const [most] = [...places].sort((a, b) => lyingOn(b) - lyingOn(a));
  if (!most || lyingOn(most) <= 0) return null;
  // Never more than is missing or than lies there: short by 5, an object with 3 gives 3 and one
  // with 8 gives 5.
  return {id: most.id, name: most.name, qty: Math.min(-own, lyingOn(most))};
}

/** A list that stands under its object's name leaves the name out. */
export function buySubtitle(
  {qty, unit, object_name, due_date, note, who, done_at, in_warehouse}: BuyRow,
  {underObject = false, isUnentered = false} = {},
): string {
  // What already lies in the warehouse matters only before the user's own purchase. A null
  // quantity counts as 0 here, which is what allows the non-null assertion below.
  const lies = who === 'self' && !done_at && (in_warehouse ?? 0) > 0;
  return [
    qty ? qtyWithUnit(qty, unit) : null,
    underObject ? null : object_name,
    due_date && `к ${formatDate(due_date)}`,
    note,
    lies && `на складе ${qtyWithUnit(in_warehouse!, unit)}`,
    isUnentered && 'приход не внесён',
  ]
    .filter(Boolean)
    .join(' · ');
}
