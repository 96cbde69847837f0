import type {Money} from './money';
import {formatRub} from './money';
import {MOST_TIMES, pricePerUnit} from './quantity';
import {unitsAgree} from './work-units';

/** A purchase price this much away from the usual one is worth a look. */
const PRICE_OUTLIER = 0.5;

/**
 * What a price of the material is measured by: the middle one of what the purchases paid, since an average holds the
 * mistyped price, and so accuses all the right ones. Of two that were paid, nobody knows which is right.
 */
export function usualPrices(paid: readonly Money[]): Money[] {
  if (paid.length === 2 && paid[0] !== paid[1]) return [...paid];
  const middle = [...paid].sort((a, b) => a - b)[Math.ceil(paid.length / 2) - 1];
  return middle === undefined ? [] : [middle];
}

/** The price that this one is far from, and by how much of it, where that is worth a look. */
export function priceDeviation(
  price: Money,
  usual: readonly Money[],
): {from: Money; by: number} | null {
  const [from = 0] = usual.length > 1 ? usual.filter(other => other !== price) : usual;
  if (from <= 0 || price <= 0) return null;
  const by = Math.abs(price - from) / from;
  return by > PRICE_OUTLIER ? {from, by} : null;
}

/** Laminate comes in packs and skirting in sticks, of so few m² or m that their price could pass for a rise. */
const isSoldInPacks = (unit: string) => ['м²', 'м'].some(measure => unitsAgree(measure, unit));

/** The price that this one was likely to be, going by what was paid before; null where it can be right. */
export function likelyPrice(price: Money, paid: readonly Money[], unit = ''): Money | null {
  const deviation = priceDeviation(price, usualPrices([...paid, price]));
  if (!deviation) return null;
  const {from} = deviation;
  // It is that of a coil, or has a digit too many.
  if (Math.max(price, from) > MOST_TIMES * Math.min(price, from)) return from;
  // A dear make is asked about once.
  const isNew = paid.every(other => priceDeviation(price, [other]));
  return isSoldInPacks(unit) && price > from && isNew ? from : null;
}

/**
 * What else may be wrong where a price is far below the usual one: who has entered sacks as kilos would be asked about
 * each right purchase. Empty for any other price.
 */
export const orOfPack = (price: Money, usual: Money): string =>
  price * MOST_TIMES < usual
    ? ` Если ${formatRub(usual)} - цена упаковки, ошибка в закупке с этой ценой: исправьте её.`
    : '';

export interface PricedWork {
  name: string;
  unit: string;
  price: Money;
  /** What a new price is measured by, where that isn't the present one. */
  usual?: Money;
}

/** What to ask before a price is taken that has a digit too many or too few: it would go to the customer as it is. */
export function priceDoubt({name, unit, ...line}: PricedWork, price: Money): string | null {
  const other = likelyPrice(price, [line.usual ?? line.price]);
  const source = line.usual === undefined ? 'было' : 'в прайсе по умолчанию';
  if (other === null) return null;
  return `«${name}»: ${pricePerUnit({price, unit})}, а ${source} ${formatRub(other)}.`;
}
