import {groupBy} from './group-by';
import {roundMoney} from './money';
import type {Money} from './money';
import {roundQty} from './quantity';
import type {Quantity} from './quantity';
import {writeoffCost} from './stock';

/** The own material of one write-off, and what it cost when it was booked. */
export interface KeptCost {
  qty: Quantity;
  cost: Money;
}

export interface MaterialQty {
  material_id: string;
  qty: Quantity;
}

function totalQty(lines: readonly MaterialQty[] = []): Quantity {
  return lines.reduce((sum, {qty}) => roundQty(sum + Math.max(0, roundQty(qty))), 0);
}

/** The costs of the materials whose quantity an edit leaves as it was. */
export function keptCosts(
  booked: readonly (MaterialQty & {customer_qty: Quantity; cost: Money})[],
  renewed: readonly MaterialQty[],
): Map<string, KeptCost[]> {
  const renewedOf = groupBy(renewed, line => line.material_id);
  const kept = new Map<string, KeptCost[]>();
  for (const [materialId, lines] of groupBy(booked, line => line.material_id)) {
    if (totalQty(lines) !== totalQty(renewedOf.get(materialId))) continue;
    const own = lines
      .map(({qty, customer_qty, cost}) => ({qty: roundQty(qty - customer_qty), cost}))
      .filter(({qty}) => qty > 0);
    kept.set(materialId, own);
  }
  return kept;
}

/** Own material takes the kept costs in their order, and beyond them the average price. */
export function costAgain(
  kept: readonly KeptCost[],
  ownQty: Quantity,
  avgPrice: Money,
): {cost: Money; left: KeptCost[]} {
  const left: KeptCost[] = [];
  let unpriced = ownQty;
  let cost = 0;
  for (const part of kept) {
    const taken = Math.min(unpriced, part.qty);
    const share = roundMoney((part.cost * taken) / part.qty);
    if (taken < part.qty) left.push({qty: roundQty(part.qty - taken), cost: part.cost - share});
    unpriced = roundQty(unpriced - taken);
    cost += share;
  }
  return {cost: cost + writeoffCost(unpriced, avgPrice), left};
}
