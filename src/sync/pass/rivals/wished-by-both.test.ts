/*
 * Two phones that agree on their books write wishes and purchases without a network, then sync in
 * turn. The same wish from both counts as one and is met by one purchase, while wishes that differ
 * in object, day or quantity stay apart. The outcome is read as the quantities still open, which
 * must be equal on both phones.
 */
import {expect, test} from 'vitest';
import type {BuyItemInput} from '#/ledger/buying/buy-list';
import {addBuyItem, listOpenBuy} from '#/ledger/buying/buy-list';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {openSyncingBooks} from '../../../../tests/sync/syncing-books';
import type {Device} from '../../../../tests/sync/three-devices';

async function openDevices() {
  const phone = await openSyncingBooks();
  const shed = phone.object('Сарай');
  const skirting = phone.material({name: 'Плинтус', unit: 'м'});
  phone.buy(skirting, 1, 120_00, phone.site);
  const desk = await phone.secondPhone();
  for (const device of [phone, desk, phone]) await device.sync();
  // Each entry takes the next minute from 10:10 on, so the order of the calls in a case is their
  // order in time, on whichever phone.
  let minute = 10;
  const at = ({deps}: Device) => deps.at(`2026-05-04T10:${minute++}:00.000Z`);
  const wishes = (on: Device, other: Partial<BuyItemInput> = {}) => {
    at(on);
    const wish = {name: 'Плинтус', material_id: skirting, qty: 20, object_id: phone.site};
    addBuyItem(on.db, {...wish, who: 'self', ...other}, on.deps);
  };
  const buys = (on: Device, qty = 20) => {
    at(on);
    const items = [{material_id: skirting, qty, price: 120_00}];
    const bought = {doc_date: '2026-05-04', object_id: phone.site, items};
    createManualPurchase(on.db, bought, on.deps);
  };
  return {phone: phone as Device, desk: desk as Device, shed, wishes, buys};
}

type Books = Awaited<ReturnType<typeof openDevices>>;

// The numbers are what is left open. A purchase meets only a wish made before it: with the phone's
// wish at 10:10, its purchase at 10:11 and the desk's wish at 10:12, the last one stays open as
// 20.
test.each<[string, (books: Books) => unknown, number[]]>([
  ['the same', ({phone, desk, wishes}) => [wishes(desk), wishes(phone)], [20]],
  [
    'the same, which the phone has bought',
    ({phone, desk, wishes, buys}) => [wishes(desk), wishes(phone), buys(phone)],
    [],
  ],
  [
    'the same, which the desk has bought',
    ({phone, desk, wishes, buys}) => [wishes(desk), wishes(phone), buys(desk)],
    [],
  ],
  [
    'the same again after the phone had bought it',
    ({phone, desk, wishes, buys}) => [wishes(phone), buys(phone), wishes(desk)],
    [20],
  ],
  [
    'as much again that the phone has written once',
    ({phone, desk, wishes}) => [wishes(desk), wishes(desk), wishes(phone)],
    [20, 20],
  ],
  [
    'the same for another object',
    ({phone, desk, shed, wishes}) => [wishes(desk, {object_id: shed}), wishes(phone)],
    [20, 20],
  ],
  [
    'the same for another day',
    ({phone, desk, wishes}) => [wishes(desk, {due_date: '2026-05-06'}), wishes(phone)],
    [20, 20],
  ],
  ['more of it', ({phone, desk, wishes}) => [wishes(desk, {qty: 30}), wishes(phone)], [20, 30]],
])('without a network the desk wishes %s', async (_, does, left) => {
  const books = await openDevices();
  await does(books);
  const {phone, desk} = books;
  for (const device of [phone, desk, phone, desk]) {
    expect(await device.sync()).toMatchObject({kind: 'done', result: {pending: 0}});
  }
  // `sort()` compares the quantities as text, which gives the right order for the two-digit ones
  // used here.
  for (const {db} of [phone, desk]) {
    expect(
      listOpenBuy(db)
        .map(({qty}) => qty)
        .sort(),
    ).toEqual(left);
  }
});
