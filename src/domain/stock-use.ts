import type {ConsumablesMode} from './enumerations';
import {roundMoney} from './money';
import type {Money} from './money';
import {roundQty} from './quantity';
import type {Quantity} from './quantity';

/** Over how many objects the price of a reusable material is spread unless its card says otherwise. */
export const DEFAULT_REUSABLE_RESOURCE = 4;

export interface NormLine {
  work_type_id: string;
  material_id: string;
  qty_per_unit: Quantity;
}

export interface MaterialQty {
  material_id: string;
  qty: Quantity;
}

/** The material that the consumption norms imply for the work done. */
export function proposeWriteoffs(
  works: readonly {work_type_id: string; qty: Quantity}[],
  norms: readonly NormLine[],
  materials: readonly {id: string; is_consumable: boolean}[],
  mode: ConsumablesMode,
): MaterialQty[] {
  const skipped = new Set<string>();
  if (mode === 'monthly_sum') {
    for (const material of materials) if (material.is_consumable) skipped.add(material.id);
  }
  const sums = new Map<string, number>();
  for (const work of works) {
    if (!(work.qty > 0)) continue;
    for (const norm of norms) {
      if (norm.work_type_id !== work.work_type_id || skipped.has(norm.material_id)) continue;
      sums.set(norm.material_id, (sums.get(norm.material_id) ?? 0) + work.qty * norm.qty_per_unit);
    }
  }
  return Array.from(sums, ([material_id, sum]) => ({material_id, qty: roundQty(sum)}));
}

function wholeAtLeastOne(value: number): number {
  return Math.max(1, Math.trunc(value));
}

/** How many uses a reusable material allows before it has paid for itself. */
export function reusableCapacity(resource: number, units: Quantity): number {
  return wholeAtLeastOne(resource) * wholeAtLeastOne(units);
}

/** What one more use of a reusable material costs its object. */
export function reusableShare(
  avgPrice: Money,
  resource: number,
  usesSoFar: number,
  units: Quantity,
): Money {
  if (usesSoFar >= reusableCapacity(resource, units)) return 0;
  return roundMoney(avgPrice / wholeAtLeastOne(resource));
}

/** The price that the share was worked out of, in whole roubles where these give the same share. */
export function reusablePrice(share: Money, resource: number): Money {
  const price = roundMoney(share * wholeAtLeastOne(resource));
  const round = roundMoney(Math.round(price / 100) * 100);
  return reusableShare(round, resource, 0, 1) === share ? round : price;
}
