/*
 * Checks that write-offs booked anew reuse the old costs in booking order, with quantity beyond
 * them priced at the average.
 */
import {expect, test} from 'vitest';
import {costAgain, keptCosts} from './writeoff-costs';

test.each([
  ['the same lines', [0.5, 2], [51, 600]],
  ['one line for both', [2.5], [651]],
  ['other lines', [1, 1.5], [201, 450]],
  ['more own material than before, the rest at the average', [3], [651 + 500]],
])('write-offs booked anew as %s', (_, ownQuantities, costs) => {
  const booked = [
    {material_id: 'cable', qty: 1, customer_qty: 1, cost: 0},
    {material_id: 'cable', qty: 0.5, customer_qty: 0, cost: 51},
    {material_id: 'cable', qty: 3, customer_qty: 1, cost: 600},
  ];
  // Both totals are 4.5, so the costs are kept: own parts 0.5 for 51 and 2 for 600.
  let kept = keptCosts(booked, [{material_id: 'cable', qty: 4.5}]).get('cable')!;
  const priced = ownQuantities.map(qty => {
    const {cost, left} = costAgain(kept, qty, 1000);
    kept = left;
    return cost;
  });
  expect(priced).toEqual(costs);
});
