import type {Money, Quantity} from '#/domain';
import {groupBy, lineAmount} from '#/domain';

interface Use {
  name: string;
  unit: string;
  qty: Quantity;
  cost: Money;
}

/** Uses of one material, and the prices that explain what each of them cost. */
interface Batch<Own extends Use> {
  lowest: Money;
  highest: Money;
  uses: Own[];
}

/**
 * Prices what was used of each material, in the order given. A price worked out from a rounded cost
 * is a few kopecks off, so uses that one price explains to the kopeck get that one.
 */
export function withCommonPrices<Own extends Use>(uses: readonly Own[]): (Own & {price: Money})[] {
  const prices = new Map<Own, Money>();
  for (const ofMaterial of groupBy(uses, ({name, unit}) => [name, unit].join('\0')).values()) {
    for (const batch of batches(ofMaterial)) {
      for (const use of batch.uses) prices.set(use, priceOf(batch));
    }
  }
  return uses.map(use => ({...use, price: prices.get(use)!}));
}

/** The largest use goes first, since it leaves the least choice. */
function batches<Own extends Use>(uses: readonly Own[]): Batch<Own>[] {
  const found: Batch<Own>[] = [];
  for (const use of [...uses].sort((a, b) => b.qty - a.qty)) {
    const [low, high] = explaining(use);
    const batch = found.find(({lowest, highest}) => lowest <= high && low <= highest);
    if (batch) {
      batch.lowest = Math.max(batch.lowest, low);
      batch.highest = Math.min(batch.highest, high);
      batch.uses.push(use);
    } else {
      found.push({lowest: low, highest: high, uses: [use]});
    }
  }
  return found;
}

/** The lowest and the highest such price; where there is none, the nearest. */
function explaining({qty, cost}: Use): [Money, Money] {
  const nearest = Math.round(cost / qty);
  if (cost === 0) return [0, 0];
  const explains = (price: Money) => lineAmount(qty, price) === cost;
  const [low, high] = [Math.floor((cost - 0.5) / qty), Math.ceil((cost + 0.5) / qty)];
  const lowest = [low, low + 1, low + 2].find(explains);
  const highest = [high, high - 1, high - 2].find(explains);
  return [lowest ?? nearest, highest ?? nearest];
}

function priceOf({lowest, highest, uses}: Batch<Use>): Money {
  const sum = (of: (use: Use) => number) => uses.reduce((total, use) => total + of(use), 0);
  const average = Math.round(sum(({cost}) => cost) / sum(({qty}) => qty));
  return Math.min(Math.max(average, lowest), highest);
}
