/*
 * Plays a phone that is put back to a copy after it has synced, and then repeats what it did since
 * the copy. One database takes both parts: its acts reach the server, the copy replaces it, and
 * the same acts are done and synced again. The metres left in the house and the shed show what
 * both rounds together have made of the stock.
 */
import {expect, test} from 'vitest';
import {deletePurchase, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createMove, deleteMove} from '#/ledger/stock/moves';
import {placeQty} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff} from '#/ledger/stock/writeoff-edits';
import {takeCopy} from '../../../tests/backup/copies';
import {openSyncingBooks} from '../../../tests/sync/syncing-books';

const DAY = '2026-03-10';

/** Of 10 m of cable bought for the house 3 m are used, and 2 m have gone to the shed. */
async function stocked() {
  const books = await openSyncingBooks();
  const {db, deps, site, object, material, buy} = books;
  const [material_id, shed] = [material(), object('Сарай')];
  const items = (qty: number) => [{material_id, qty, price: 100}];
  const onSite = {material_id, object_id: site};
  const purchase = buy(material_id, 10, 100, site);
  const writeoff = createManualWriteoff(db, {...onSite, qty: 3}, deps);
  const places = {from_object_id: site, to_object_id: shed};
  const move = createMove(db, {material_id, ...places, qty: 2, move_date: DAY}, deps);
  const bought = {doc_date: DAY, object_id: site};
  // Customer's cable is counted apart: these 4 m lie beside the 10 − 3 − 2 = 5 m of own cable in
  // the house.
  const supplied = createManualPurchase(
    db,
    {...bought, is_customer_supplied: true, items: items(4)},
    deps,
  );
  return {
    ...{...books, shed},
    // In this order: own in the house, customer's in the house, own in the shed. Untouched, that
    // is [5, 4, 2].
    metres: () => {
      const {own, customer} = placeQty(db, material_id, site);
      return [own, customer, placeQty(db, material_id, shed).own];
    },
    acts: {
      'delete the write-off': () => deleteWriteoff(db, writeoff, deps),
      'take 3 m away': () =>
        createMove(db, {material_id, from_object_id: site, qty: 3, move_date: DAY}, deps),
      'delete the move': () => deleteMove(db, move, deps),
      'delete the purchase': () => deletePurchase(db, purchase, deps),
      'delete the customer’s': () => deletePurchase(db, supplied, deps),
      'edit the purchase': () => updatePurchase(db, purchase, {...bought, items: items(12)}, deps),
    },
  };
}

type Acts = (keyof Awaited<ReturnType<typeof stocked>>['acts'])[];

async function afterRestore(beforeCopy: Acts, onBothPhones: Acts, others = 0) {
  const {db, site, shed, acts, wish, later, sync, metres} = await stocked();
  function act(names: Acts): void {
    later(60);
    for (const name of names) acts[name]();
  }
  await sync();
  // Done after the first sync and before the copy, so the copy holds these acts still unsent.
  act(beforeCopy);
  const restore = takeCopy(db);
  act(onBothPhones);
  // What the copy lacks tells that it is behind.
  for (const object of [site, shed, ...Array<string>(others).fill(site)]) wish('Гофра', object);
  await sync();

  restore();
  // The copy has the records under the same ids, since `stocked` made them before it, so the acts
  // find them once more.
  act(onBothPhones);
  expect(await sync()).toMatchObject({kind: 'done', result: {pending: 0}});
  return metres();
}

// Each case starts from [5, 4, 2]. A deleted write-off gives back its 3 m once: 5 + 3 = 8. In the
// warehouse case the house has 5 + 2 − 3 = 4 m at the copy and 4 + 3 = 7 m before the purchase of
// 10 m goes, so 3 m are taken elsewhere. Two edits leave two purchases: 5 − 10 + 12 + 12 = 19.
test.each<[Acts, Acts, number[]]>([
  [[], ['delete the write-off'], [8, 4, 2]],
  [[], ['delete the move'], [7, 4, 0]],
  [[], ['delete the customer’s'], [5, 0, 2]],
  [[], ['delete the write-off', 'delete the move', 'delete the purchase'], [0, 4, 0]],
  // The house gives the 7 m that it has, and the warehouse the rest.
  [
    ['delete the move', 'take 3 m away'],
    ['delete the write-off', 'delete the purchase'],
    [0, 4, 0],
  ],
  [['delete the write-off'], ['delete the move'], [10, 4, 0]],
  // Each phone's new version is a record of its own.
  [[], ['edit the purchase'], [19, 4, 2]],
])('after %j and a copy, both phones %j, and stock moves once', async (before, both, metres) => {
  expect(await afterRestore(before, both)).toEqual(metres);
});

test('a pull that goes in slices comes to the same', async () => {
  expect(await afterRestore([], ['delete the move'], 201)).toEqual([7, 4, 0]);
});
