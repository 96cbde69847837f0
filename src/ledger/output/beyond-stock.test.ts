/*
 * Checks when material that a work takes by its norm is reported as beyond what lies on the
 * object, and when the shortage is passed over. Each test stocks a site, sets a norm, and gives
 * `beyondStock` the material lines together with the volumes of work behind them. The volumes
 * matter because a quantity counts as the norm's only when it agrees with norm times volume.
 */
import {expect, test} from 'vitest';
import {upsertNorm} from '#/ledger/prices/norms';
import {elsewhere} from '#/ledger/stock/elsewhere';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {openWorkBooks} from '../../../tests/books/work-books';
import {beyondStock, beyondStockText} from './corrected-material';

// The norm gives 1.05 × 20 = 21, and 18.2 there leaves 2.8 beyond. Two lines of 10.5 are added up
// first and yield one shortage. A used 20 differs from the norm's 21, so it is taken as the user's
// own count and not reported. The expected 2.8 is exact, while plain 21 - 18.2 in floating point
// is slightly more, so the result has to come rounded.
test.each<[string, there: number, used: number[], beyond: number[], name?: string, unit?: string]>([
  ['by the norm, most of it there', 18.2, [21], [2.8]],
  ['told by work, by the norm together', 18.2, [10.5, 10.5], [2.8]],
  ['by the norm, all of it there', 21, [21], []],
  ['by the norm, little of it there', 10, [21], []],
  ['by the norm, though it can’t have been laid of that', 15.8, [21], []],
  ['by the norm, though so many pieces can’t come of that', 15.8, [21], [], undefined, 'шт'],
  ['counted by the user', 18.2, [20], []],
  ['by the norm, the rest under another name', 18.2, [21], [], 'Плинтус 60'],
  ['by the norm, beside another thing', 18.2, [21], [2.8], 'Уголок'],
])('what the work takes %s', (_case, there, used, beyond, name, unit = 'м') => {
  const {db, deps, object, workType, priced, material, buy} = openWorkBooks();
  const [site, mounting, skirting] = [object(), workType(), material({name: 'Плинтус', unit})];
  upsertNorm(db, {work_type_id: mounting, material_id: skirting, qty_per_unit: 1.05}, deps);
  buy(skirting, there, 124_00, site);
  // Leftovers of it lie on other objects, too.
  buy(skirting, 50, 124_00, object());
  // A material whose name continues that of the short one may be the same thing bought under
  // another name, so nothing is reported; an unrelated name changes nothing.
  if (name) buy(material({name}), 50, 124_00, site);
  const lines = used.map(qty => ({material_id: skirting, qty}));
  const volumes = [{object_work_id: priced(site, 300_00, mounting), qty: 20}];
  expect(beyondStock(db, site, lines, volumes).map(line => line.qty)).toEqual(beyond);
});

test('what lies there in sacks is used before the work takes less by the norm', () => {
  const {db, deps, object, workType, priced, material, buy} = openWorkBooks();
  const [site, laying] = [object(), workType()];
  const glue = material({name: 'Клей плиточный', unit: 'кг'});
  upsertNorm(db, {work_type_id: laying, material_id: glue, qty_per_unit: 4}, deps);
  buy(glue, 30, 20_00, site);
  const lines = [{material_id: glue, qty: 40}];
  const volumes = [{object_work_id: priced(site, 300_00, laying), qty: 10}];
  // A function, because the stock is asked again after the next purchase. At first 4 × 10 = 40 is
  // needed and 30 is there, so 10 is beyond.
  const beyond = () => beyondStock(db, site, lines, volumes);
  expect(beyond()).toEqual([{material_id: glue, qty: 10}]);
  expect(beyondStockText(db, beyond())).toContain('не хватает: «Клей плиточный» - 10\u00a0кг.');
  // Counted in pieces, this cannot be added to kilograms, but its longer name is enough to silence
  // the shortage; `elsewhere` then tells which material to choose in that purchase.
  buy(material({name: 'Клей плиточный Ceresit CM11', unit: 'шт'}), 2.8, 500_00, site);
  expect(beyond()).toEqual([]);
  expect(elsewhere(db, site, {id: glue, name: 'Клей плиточный', unit: 'кг'})).toContain(
    'есть 2,8\u00a0шт: тогда в закупке «Клей плиточный Ceresit CM11» выберите «Клей плиточный»',
  );
});

// The dowels are short by 2.8 in every row; the breakers, 9 of them used and without a norm,
// decide whether that is reported. With 9 there it is, with 8 it is not, and a consumable already
// below zero does not count against it.
test.each<[string, there: number, beyond: number[], isConsumable?: boolean]>([
  ['another material that is all there', 9, [2.8]],
  ['one that the user has counted and that is short, too', 8, []],
  ['small things that ran out before', -1, [2.8], true],
])('a norm goes beyond what there is beside %s', (_case, there, beyond, is_consumable = false) => {
  const {db, deps, object, workType, priced, material, buy} = openWorkBooks();
  const [site, mounting] = [object(), workType()];
  const [dowel, breaker] = [material({name: 'Дюбель'}), material({name: 'Автомат', is_consumable})];
  upsertNorm(db, {work_type_id: mounting, material_id: dowel, qty_per_unit: 1.05}, deps);
  buy(dowel, 18.2, 2_00, site);
  // Stock below zero comes from a write-off with no purchase before it: -1 there is one piece
  // written off.
  if (there > 0) buy(breaker, there, 300_00, site);
  else createManualWriteoff(db, {material_id: breaker, qty: -there, object_id: site}, deps);
  const lines = [
    {material_id: dowel, qty: 21},
    {material_id: breaker, qty: 9},
  ];
  const volumes = [{object_work_id: priced(site, 300_00, mounting), qty: 20}];
  expect(beyondStock(db, site, lines, volumes).map(line => line.qty)).toEqual(beyond);
});
