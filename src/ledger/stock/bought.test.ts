/*
 * Tests what `issuesOnObject` says of a write-off, depending on whether its material was bought,
 * came free or was brought by the customer. Purchases and write-offs are booked first, then the
 * cards are read, because the stock that the check goes by stands on them.
 */
import {expect, test} from 'vitest';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {openReportBooks} from '../../../tests/books/report-books';
import {listMaterials} from './materials';
import {issuesOnObject} from './object-issues';
import {createManualWriteoff} from './writeoff-booking';

// Each case brings in 50 kg: 30 leaves enough and 60 overdraws it. With enough in stock, a price
// of 0 is worth a remark only if the user himself has bought the material. An empty list means
// that nothing is said.
test.each<[string, price: number, fromCustomer: boolean, used: number, said: RegExp[]]>([
  ['bought for nothing', 0, false, 30, [/в закупке цена 0/]],
  ['bought for nothing, but less of it', 0, false, 60, [/склад уйдёт в минус/]],
  ['bought', 10_00, false, 30, []],
  ['brought by the customer', 0, true, 30, []],
  ['brought by the customer, but less of it', 0, true, 60, [/50\sкг.* если привёз ещё, внесите/]],
])('a write-off of material that was %s', (_, price, fromCustomer, qty, said) => {
  const {db, deps, site, material} = openReportBooks();
  const material_id = material({name: 'Шпаклёвка', unit: 'кг'});
  const purchase = {doc_date: '2026-03-10', object_id: site, is_customer_supplied: fromCustomer};
  createManualPurchase(db, {...purchase, items: [{material_id, qty: 50, price}]}, deps);
  const cards = new Map(listMaterials(db).map(card => [card.id, card]));
  const issues = issuesOnObject(db, site, cards, [{material_id, qty}]);
  expect(issues.map(({text}) => text)).toEqual(
    said.map((text): unknown => expect.stringMatching(text)),
  );
});

test.each([
  ['nobody buys', {is_consumable: false}, 0],
  ['have run out', {is_consumable: true}, 10],
])('dowels that a norm takes and %s are asked about once', (_, kind, bought) => {
  const {db, deps, site, material, buy} = openReportBooks();
  const dowels = material({name: 'Дюбель', unit: 'шт', ...kind});
  if (bought > 0) buy(dowels, bought, 1_00);
  const line = {material_id: dowels, qty: 40};
  const issues = () => {
    // Read anew at each call, or the check would go by the stock from before the last booking.
    const cards = new Map(listMaterials(db).map(card => [card.id, card]));
    return issuesOnObject(db, site, cards, [line]).length;
  };
  expect(issues()).toBe(1);
  createManualWriteoff(db, {...line, object_id: site}, deps);
  expect(issues()).toBe(0);
  // After the 40 that were written off, the 50 leave 10 in stock, or 20 where 10 were bought
  // before. Either is short of the next 40, so the question comes back.
  buy(dowels, 50, 1_00);
  expect(issues()).toBe(1);
});
