import type {Money} from './money';

/** A purchase price this much away from the usual one is worth a look. */
const PRICE_OUTLIER = 0.5;
/** No rise makes a price more than so many times the usual one: it is that of a coil, or has a digit too many. */
const PRICE_SLIP = 4;

/**
 * What a price of the material is measured by: the middle one of what the purchases paid, the earliest first,
 * since an average holds the mistyped price, and so accuses all the right ones. Of two that were paid, nobody
 * knows which is right.
 */
export function usualPrices(paid: readonly Money[]): Money[] {
  if (paid.length === 2 && paid[0] !== paid[1]) return [...paid];
  const byPrice = paid.map((price, at) => ({price, at})).sort((a, b) => a.price - b.price);
  const half = paid.length / 2;
  const middle = byPrice.slice(Math.max(0, Math.ceil(half) - 1), Math.floor(half) + 1);
  return middle
    .sort((a, b) => a.at - b.at)
    .slice(0, 1)
    .map(({price}) => price);
}

/** The price that this one is far from, and by how much of it, where that is worth a look. */
export function priceDeviation(
  price: Money,
  usual: readonly Money[],
): {from: Money; by: number} | null {
  const [from = 0] = usual.length > 1 ? usual.filter(other => other !== price) : usual;
  if (from <= 0 || price <= 0) return null;
  // Two are as far from each other, whichever is asked about.
  const by = Math.abs(price - from) / (usual.length > 1 ? Math.min(price, from) : from);
  return by > PRICE_OUTLIER ? {from, by} : null;
}

/** The price that this one was likely to be, going by what was paid before; null where it can be right. */
export function likelyPrice(price: Money, paid: readonly Money[]): Money | null {
  const deviation = priceDeviation(price, usualPrices([...paid, price]));
  if (!deviation) return null;
  const {from} = deviation;
  return Math.max(price, from) > PRICE_SLIP * Math.min(price, from) ? from : null;
}
