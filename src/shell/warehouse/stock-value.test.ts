/*
 * Checks the value of stock at both ends: sums too large for exact numbers must not break the
 * reports, and ordinary ones must agree to the kopeck wherever they are added up.
 */
import {expect, test} from 'vitest';
import {localDay} from '#/domain';
import {readObjectCard} from '#/entry/object/object-card-data';
import {MAX_AMOUNT, MAX_QTY} from '#/ledger/limits';
import {listMaterials} from '#/ledger/stock/materials';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {objectStockValue} from '#/ledger/stock/warehouse';
import {deleteWriteoff} from '#/ledger/stock/writeoff-edits';
import {buildObjectSummary} from '#/reports/documents/summary/object-summary';
import {reportChecks} from '#/reports/screen/data-checks';
import {openBooks} from '../../../tests/books/books';
import {stockValue} from './material-groups';

test('stock that records within the limit make worth more than all money is still read', () => {
  const {db, deps, object, material, buy} = openBooks();
  const today = localDay(deps.now());
  const [site, cable] = [object(), material()];
  // The order matters: the free stock is written off before one unit is bought at the highest
  // price, and deleting the write-off then brings the full quantity back beside that price.
  buy(cable, MAX_QTY, 0, site);
  const used = createManualWriteoff(db, {material_id: cable, object_id: site, qty: MAX_QTY}, deps);
  buy(cable, 1, MAX_AMOUNT);
  deleteWriteoff(db, used, deps);
  // Makes sure that the books really go past the exact range, or the check below would prove
  // nothing.
  expect(stockValue(listMaterials(db))).toBeGreaterThan(Number.MAX_SAFE_INTEGER);
  expect(() => [
    readObjectCard(db, site, new Date(deps.now())),
    buildObjectSummary(db, site, deps.now()),
    reportChecks(db, site, {from: today, to: today}, today),
  ]).not.toThrow();
});

test('stock is worth what was paid for it, at the warehouse as on an object', () => {
  const {db, object, material, buy} = openBooks();
  const site = object();
  // 4 804,947 ₽ and 166,625 ₽
  buy(material(), 100.333, 47_89, site);
  buy(material({name: 'Гофра'}), 12.5, 13_33, site);
  const materials = listMaterials(db);
  expect(materials.map(card => stockValue([card])).sort()).toEqual([166_63, 4_804_95]);
  // Each material is rounded first: 480495 and 16663 kopecks make 497158. Rounding only the sum,
  // 497157.237, would give one kopeck less.
  expect([stockValue(materials), objectStockValue(db, site)]).toEqual([4_971_58, 4_971_58]);
});
