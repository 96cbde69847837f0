/*
 * Checks where stock lies after a crew's leftovers are taken back and the purchase they came from
 * is cancelled or cut. leftovers sets up the books with two purchases of 100 kg, hands 100 kg to
 * the crew and returns the steps a test can play. Those steps share one database and one clock, so
 * each test is a sequence whose order decides the result. In the end lies reads the three places.
 */
import {expect, test} from 'vitest';
import {deletePurchase, getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {addGiven} from '#/ledger/crews/reserve';
import {createMaterial} from '#/ledger/stock/materials';
import {createMove} from '#/ledger/stock/moves';
import {placeQty} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {noteOtherDevice} from '#/sync/capture/state';
import {expectPlacesMatchCards} from '../../../../tests/books/books';
import {handingOver} from '../../../../tests/team/handing-over';
import {takeBackRemainder} from './returns';

/** 100 kg were bought twice, of which the crew was handed 100 that it gives back. */
async function leftovers(isForObject = true, hasOtherDevice = true) {
  const {owner, received, member, space, house} = await handingOver();
  const {db, deps, garage} = owner;
  // Marks the books as shared with a second device, so that the same steps can be checked in both
  // conditions.
  if (hasOtherDevice) noteOtherDevice(db, deps.now(), deps.now());
  let now = Date.parse(deps.now());
  // Moves the clock on by a minute, so that no two steps carry the same time and their order can
  // be told from it.
  const later = () => deps.at(new Date((now += 60_000)).toISOString());
  const card = {name: 'Наливной пол', unit: 'кг', is_consumable: false};
  const material_id = createMaterial(db, card, deps);
  // A null place is the warehouse; the purchases, the handover's source and the later move all
  // start from it.
  const place = isForObject ? house : null;
  const buy = () => {
    later();
    const items = [{material_id, qty: 100, price: 20}];
    return createManualPurchase(db, {doc_date: '2026-03-10', object_id: place, items}, deps);
  };
  // Both purchases are made, but just the first is kept, as the one that toShop changes.
  const [first] = [buy(), buy()];
  later();
  const part = 'own' as const;
  await received(100, {source_object_id: place, lines: [{material_id, qty: 100, part}]});
  return {
    /** What another crew is handed stays with it. */
    give: (qty: number) => {
      // Adds to the reserve of a second member without moving any stock.
      later();
      const event = {id: 'given', ref_id: 'given', member_id: 'ivan', source: 'handover'} as const;
      addGiven(db, {...event, material_id, object_id: house, part, qty}, deps.now());
    },
    carry: (qty: number) => {
      later();
      const way = {from_object_id: place, to_object_id: garage.id, move_date: '2026-03-10'};
      createMove(db, {material_id, qty, ...way}, deps);
    },
    use: (qty: number, where: 'house' | 'garage') => {
      later();
      const object_id = where === 'house' ? house : garage.id;
      createManualWriteoff(db, {material_id, qty, object_id}, deps);
    },
    takeBack: async () => {
      later();
      await takeBackRemainder(db, owner.team, space, member.id, house, deps);
    },
    toShop: (qty: number) => {
      later();
      // Returning all 100 deletes the purchase; returning 60 leaves it in place with 100 - 60 =
      // 40.
      if (qty === 100) return deletePurchase(db, first, deps);
      const {purchase, items} = getPurchaseForEdit(db, first)!;
      const less = items.map(item => ({...item, qty: 100 - qty}));
      updatePurchase(db, first, {...purchase, items: less}, deps);
    },
    /** In the warehouse, in the house and in the garage. */
    lies: () => {
      // Each reading also checks that the places agree with the material cards, so a wrong sum
      // fails here even if the three figures look right.
      expectPlacesMatchCards(db);
      return [null, house, garage.id].map(id => placeQty(db, material_id, id).own);
    },
  };
}

test.each([
  ['the object', 'one device', 100, [0, 0, 20]],
  ['the object', 'two devices', 100, [0, 0, 20]],
  ['the object', 'two devices', 60, [0, 40, 20]],
  ['the warehouse', 'one device', 100, [0, 0, 20]],
  ['the warehouse', 'two devices', 60, [40, 0, 20]],
])(
  'what was carried on stands once a crew’s leftovers go back to the shop: bought for %s, on %s, %d kg',
  async (place, devices, qty, lie) => {
    // The crew holds 100 kg and the other 100 go to the garage, where 80 are used and 20 stay. The
    // crew's 100 return to where they were bought for: with 60 sent to the shop, 40 remain there,
    // and with 100 none.
    const books = await leftovers(place === 'the object', devices === 'two devices');
    books.carry(100);
    books.use(80, 'garage');
    await books.takeBack();
    books.toShop(qty);
    expect(books.lies()).toEqual(lie);
  },
);

test('what was used beside a crew was there, once its leftovers go back to the shop', async () => {
  const books = await leftovers();
  books.use(70, 'house');
  await books.takeBack();
  books.toShop(100);
  // 200 bought - 70 used - 100 to the shop = 30, all in the house.
  expect(books.lies()).toEqual([0, 30, 0]);
});

test('what another crew still holds stays with it when leftovers go back to the shop', async () => {
  const books = await leftovers();
  books.give(30);
  books.carry(70);
  await books.takeBack();
  books.toShop(100);
  // The 30 kg reserved for the second member stay in the house, and the 70 carried off stay in the
  // garage.
  expect(books.lies()).toEqual([0, 30, 70]);
});
