/*
 * Checks how the norms for finished work turn into material quantities, and how the price of a
 * reusable material is spread over its uses. The functions are pure, so each case is given plain
 * literals.
 */
import {expect, test} from 'vitest';
import {proposeWriteoffs, reusableCapacity, reusableShare} from './stock-use';

test('norms add up to one line a material, rounded once', () => {
  const works = [
    {work_type_id: 'socket', qty: 3},
    {work_type_id: 'cable', qty: 10},
    {work_type_id: 'socket', qty: 2},
    {work_type_id: 'panel', qty: 0},
  ];
  const norms = [
    {work_type_id: 'cable', material_id: 'clips', qty_per_unit: 2.5},
    {work_type_id: 'socket', material_id: 'plaster', qty_per_unit: 0.0005},
    {work_type_id: 'socket', material_id: 'clips', qty_per_unit: 1},
    {work_type_id: 'socket', material_id: 'frame', qty_per_unit: 0},
    {work_type_id: 'panel', material_id: 'rail', qty_per_unit: 1},
  ];
  const materials = [
    {id: 'clips', is_consumable: true},
    {id: 'frame', is_consumable: false},
  ];
  // Socket work gives 3 × 0.0005 + 2 × 0.0005 = 0.0025, which is rounded once to 0.003.
  const plaster = {material_id: 'plaster', qty: 0.003};
  // A zero norm still yields a line, whereas the panel work of quantity 0 yields none.
  const frame = {material_id: 'frame', qty: 0};
  expect(proposeWriteoffs(works, norms, materials, 'items')).toEqual([
    plaster,
    {material_id: 'clips', qty: 30},
    frame,
  ]);
  // Only clips go: plaster has no entry in the materials, so it isn't skipped as a consumable.
  expect(proposeWriteoffs(works, norms, materials, 'monthly_sum')).toEqual([plaster, frame]);
});

test.each([
  [4, 1, 4, 250],
  [4, 2.9, 8, 250],
  [3, 0.5, 3, 333],
  [2.7, 1, 2, 500],
  [0, 0, 1, 1000],
])('a resource of %d and %d pieces allow %d uses at %d', (resource, units, capacity, share) => {
  expect(reusableCapacity(resource, units)).toBe(capacity);
  expect(reusableShare(1000, resource, capacity - 1, units)).toBe(share);
  // Once the capacity is used up, a further use is free.
  expect(reusableShare(1000, resource, capacity, units)).toBe(0);
});
