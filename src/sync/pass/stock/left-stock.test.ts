/*
 * Has the desk buy or use cable while the phone merges that card into another one or deletes it,
 * and checks where the stock ends up. Every test starts from the same synced pair of devices, lets
 * them act apart and then has them meet. Handlers on the push request let one device sync while
 * the other one is sending, which gives the orders that plain turns can't. The expected stock
 * follows from 10 of each material at the house and what the desk adds or uses.
 */
import {expect, test} from 'vitest';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import type {Database} from '#/db/database';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {liveNorms, upsertNorm} from '#/ledger/prices/norms';
import {listMaterials} from '#/ledger/stock/materials';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {forgetSuccessors} from '#/ledger/successors';
import {deleteMaterial} from '#/ledger/trash/deletion';
import {column, openSyncingBooks, PUSH} from '../../../../tests/sync/syncing-books';

const DAY = '2026-03-10';

async function openDevices() {
  const books = await openSyncingBooks();
  const {db, deps, site, material, buy, priced} = books;
  const [cable, wire] = [material(), material({name: 'Провод'})];
  priced('Розетка', 300);
  // The one priced work so far gives the work type that the norm needs.
  const [work_type_id] = column(db, 'SELECT work_type_id FROM object_works');
  upsertNorm(db, {work_type_id: work_type_id!, material_id: cable, qty_per_unit: 2}, deps);
  const purchase = buy(cable, 10, 100, site);
  buy(wire, 10, 100, site);
  const desk = await books.secondPhone();
  for (const device of [books, desk, books]) await device.sync();
  const [bath] = column(desk.db, "SELECT id FROM objects WHERE name = 'Баня'");
  const places = {'the warehouse': null, 'the house': site, 'the bath': bath!};
  // By name and from the listed cards, so a card that was merged away must be missing from the
  // result altogether.
  const stock = (of: Database) =>
    Object.fromEntries(listMaterials(of).map(({name, stock_qty}) => [name, stock_qty]));
  return {
    ...{...books, desk},
    buyAtDesk: (place: keyof typeof places): void => {
      const items = [{material_id: cable, qty: 5, price: 100}];
      createManualPurchase(desk.db, {doc_date: DAY, object_id: places[place], items}, desk.deps);
    },
    useAtDesk: (qty: number): void => {
      const used = {material_id: cable, object_id: bath, qty};
      createManualWriteoff(desk.db, used, desk.deps);
    },
    merge: (): void => {
      deps.at('2026-05-04T10:00:00.000Z');
      // The wire's card is kept and the cable's goes, which is why the merged stock appears under
      // "Провод".
      mergeMaterials(db, wire, cable, deps);
      // What the phone remembers the desk can't know.
      forgetSuccessors();
    },
    deleteCable: (): void => {
      // The purchase goes first, so that its 10 no longer lie on the card when that is deleted.
      deletePurchase(db, purchase, deps);
      deleteMaterial(db, cable, deps);
    },
    /** Where both have changed the stock of one place, the user presses "Повторить". */
    meet: async () => {
      for (const device of [books, desk, books, desk]) {
        const {kind} = await device.sync();
        // A conflict is accepted once: the repeated sync has to finish.
        if (kind === 'conflict') expect(await device.sync(true)).toMatchObject({kind: 'done'});
      }
      return [stock(db), stock(desk.db)];
    },
  };
}

test.each([
  ['the warehouse', 20],
  ['the house', 25],
  ['the bath', 25],
] as const)(
  'what the desk has bought for %s goes over with a material that the phone merges',
  async (place, onPhone) => {
    const {buyAtDesk, merge, meet} = await openDevices();
    buyAtDesk(place);
    merge();
    expect(await meet()).toEqual([{Провод: onPhone}, {Провод: 25}]);
  },
);

test.each(['the phone sends first', 'the desk sends first', 'both send at once'])(
  'a material that the desk has bought while the phone deleted it comes back with its norm: %s',
  async order => {
    const {db, buyAtDesk, deleteCable, meet, desk, standIn} = await openDevices();
    const norms = liveNorms(db);
    buyAtDesk('the bath');
    deleteCable();
    if (order === 'both send at once') {
      // The desk syncs while the phone's push is held back, so its purchase reaches the server
      // before the deletion does.
      standIn.faults.add(PUSH, async (request, pass) => {
        await desk.sync();
        return pass(request);
      });
    } else if (order === 'the desk sends first') await desk.sync();
    // The phone's deletion takes the 10 with it, and the 5 that the desk bought remain.
    const stock = {Кабель: 5, Провод: 10};
    expect(await meet()).toEqual([stock, stock]);
    expect(norms).toHaveLength(1);
    // Compared with the norms read before the deletion, so the old norm itself must return and not
    // a similar new one.
    expect([liveNorms(db), liveNorms(desk.db)]).toEqual([norms, norms]);
  },
);

test.each(['phone', 'desk'])(
  'what the desk has bought and used up keeps a card, whatever the phone did to it: the %s sends first',
  async first => {
    for (const act of ['deleteCable', 'merge'] as const) {
      const books = await openDevices();
      books.buyAtDesk('the bath');
      books.useAtDesk(5);
      books[act]();
      if (first === 'desk') await books.desk.sync();
      // Merged, 10 + 10 + 5 bought - 5 used make 20. Deleted, the cable has nothing left, but its
      // card must stand with 0 because the desk's records name it.
      const stock = act === 'merge' ? {Провод: 20} : {Кабель: 0, Провод: 10};
      expect(await books.meet()).toEqual([stock, stock]);
      // No live purchase line may name a deleted card, since it couldn't be corrected there.
      const gone = `SELECT qty FROM purchase_items item WHERE deleted_at IS NULL
        AND material_id IN (SELECT id FROM materials WHERE deleted_at IS NOT NULL)`;
      for (const {db} of [books, books.desk]) expect(column(db, gone)).toEqual([]);
    }
  },
);

test.each(['phone', 'desk'])(
  'what the desk has used before it heard of a merge leaves the rest in its warehouse to the kept card: the %s sends between',
  async between => {
    const {deps, desk, buyAtDesk, useAtDesk, merge, meet, sync, standIn} = await openDevices();
    buyAtDesk('the warehouse');
    useAtDesk(2);
    merge();
    // The first one's push is held until the second one has synced.
    const [first, second] = between === 'phone' ? [desk.sync, sync] : [sync, desk.sync];
    standIn.faults.add(PUSH, async (request, pass) => {
      await second();
      return pass(request);
    });
    await first();
    if (between === 'desk') {
      await meet();
      // What the desk sent in between has a lower revision than the merged card and so looks like
      // a part of the merge still on its way. Such a card is left alone until its deletion is more
      // than a day old. The merge was at 10:00:00, hence the extra second.
      deps.at('2026-05-05T10:00:01.000Z');
    }
    // 10 + 10 + 5 - 2 = 23. Only the desk is asked, since the rest lies in its own warehouse.
    expect((await meet())[1]).toEqual({Провод: 23});
  },
);

test('a merged material stays away although the desk hears of only half the merge at first', async () => {
  const {priced, desk, merge, meet, standIn} = await openDevices();
  // They fill the requests between the material and its purchases.
  for (let i = 0; i < 201; i++) priced(`Работа ${i}`, 100);
  merge();
  standIn.faults.add(PUSH, (request, pass) => pass(request));
  standIn.faults.add(PUSH, (request, pass) => pass(request));
  // Two requests have passed by now, so the desk hears that the card is gone while purchase lines
  // still name it. It must not bring the card back for them.
  standIn.faults.add(PUSH, async (request, pass) => {
    await desk.sync();
    return pass(request);
  });
  expect(await meet()).toEqual([{Провод: 20}, {Провод: 20}]);
});
