/*
 * Plays five stories on two devices, wipes the space they sync through and checks that both come
 * back to the same own stock. The expected metres count each act once: 11 - 4 + 3 = 10 in the
 * second story, and 11 - 1 = 10 in the last, where both delete the same purchase.
 */
import {expect, test} from 'vitest';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {placeQty} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {openSyncingBooks} from '../../../../tests/sync/syncing-books';

type Act = ['buys' | 'uses', metres: number] | ['deletes the first metre'] | ['syncs'];

/** Both devices know of 11 m of cable when the desk does its part, then the phone, and the space is lost. */
test.each<[atDesk: Act[], onPhone: Act[], metres: number]>([
  [[['buys', 5]], [['buys', 3]], 19],
  [[['uses', 4]], [['buys', 3], ['syncs']], 10],
  [[['buys', 5], ['syncs'], ['buys', 2]], [['buys', 3]], 21],
  [[['deletes the first metre'], ['syncs']], [['buys', 3]], 13],
  [[['deletes the first metre']], [['deletes the first metre']], 10],
])('a lost space: the desk %j, the phone %j, and all of it counts', async (...given) => {
  const [atDesk, onPhone, metres] = given;
  const books = await openSyncingBooks();
  const {site: object_id, material, buy, standIn, space} = books;
  const material_id = material();
  const first = buy(material_id, 1, 100, object_id);
  buy(material_id, 10, 100, object_id);
  const desk = await books.secondPhone();
  // The desk can delete the first purchase by its id only once it has received it.
  for (const device of [books, desk, books]) await device.sync();

  for (const [device, acts, hour] of [
    [desk, atDesk, 10],
    [books, onPhone, 11],
  ] as const) {
    const {db, deps} = device;
    deps.at(`2026-04-06T${hour}:00:00.000Z`);
    // A sync among the acts decides what the space holds when it is lost: in the third story the
    // desk's 5 m have gone out, its 2 m and the phone's 3 m haven't.
    for (const [act, qty = 0] of acts) {
      const items = [{material_id, qty, price: 100}];
      if (act === 'syncs') await device.sync();
      else if (act === 'buys')
        createManualPurchase(db, {doc_date: '2026-04-06', object_id, items}, deps);
      else if (act === 'uses') createManualWriteoff(db, {material_id, object_id, qty}, deps);
      else deletePurchase(db, first, deps);
    }
  }
  standIn.loseSpace(space());
  // The phone goes twice, as what the desk sends in its turn can reach it only afterwards.
  for (const device of [books, desk, books]) {
    expect(await device.sync()).toMatchObject({kind: 'done', result: {pending: 0}});
  }
  for (const {db} of [books, desk]) expect(placeQty(db, material_id, object_id).own).toBe(metres);
});
