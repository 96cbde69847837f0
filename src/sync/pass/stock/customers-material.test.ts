/*
 * Lets the phone use more paint than it has and the desk enter the customer's delivery afterwards,
 * then checks that both cover the shortage from it.
 */
import {expect, test} from 'vitest';
import {writeoffs} from '#/db/schema/ledger';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {placeQty} from '#/ledger/stock/places';
import {openSyncingBooks} from '../../../../tests/sync/syncing-books';

test('what the desk enters as brought by the customer makes good what the phone has used there', async () => {
  const phone = await openSyncingBooks();
  const {site, material, buy, priced, work} = phone;
  const paint = material();
  buy(paint, 1, 100, site);
  work(priced('Покраска', 300), 1, '2026-03-10', {writeoffs: [{material_id: paint, qty: 10}]});
  const desk = await phone.secondPhone();
  await phone.sync(true);
  await desk.sync(true);
  desk.deps.at('2026-05-04T10:00:00.000Z');
  const brought = {object_id: site, items: [{material_id: paint, qty: 18, price: 0}]};
  const terms = {doc_date: '2026-03-10', is_customer_supplied: true};
  createManualPurchase(desk.db, {...brought, ...terms}, desk.deps);
  for (const device of [desk, phone, desk, phone]) await device.sync(true);
  for (const {db} of [phone, desk]) {
    // Of the 10 used, 1 was bought for 100. The other 9 come from the customer at no price, so the
    // cost stays 100.
    expect(db.select().from(writeoffs).all()).toMatchObject([{customer_qty: 9, cost: 100}]);
    // The customer's 18 less the 9 that made good the shortage.
    expect(placeQty(db, paint, site)).toEqual({own: 0, customer: 9});
  }
});
