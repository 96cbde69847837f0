/*
 * Checks where cable lies and what it has cost when recorded work is moved from a wrongly chosen
 * object to the right one. A scenario first buys, brings or uses cable and records work on the
 * house, then saves that work on another object, and the resulting stock and costs are compared
 * with fixed numbers. The helpers share one set of books and remember the latest work and
 * purchase, so the order of calls within a scenario decides the outcome. Quantities are in metres
 * and cable bought at 1 ₽ a metre costs as many roubles as metres used, so stock and cost can be
 * checked against each other by eye.
 */
import {eq} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {materials, objects} from '#/db/schema/ledger';
import {deletePurchase, getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import type {PlaceId} from '#/ledger/stock/places';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {expectPlacesMatchCards} from '../../../tests/books/books';
import {editBooks} from '../../../tests/books/edited-books';
import {deleteOutput, getOutputForEdit, planOutputMove, updateOutput} from './output-edits';
import {listOutputs} from './outputs';

type Site = 'house' | 'dacha' | 'garage';

/** Work that belongs to the dacha and was entered on the house, with cable at 1 ₽ a metre. */
function movedWork() {
  const {db, deps, object, priced, work, cable, ...books} = editBooks();
  const {later, writeOff} = books;
  const sites = {house: object('Дом'), dacha: object('Дача'), garage: object('Гараж')};
  const wiring = priced(sites.house);
  // The ids of the latest work and purchase, filled in by the helpers below. A scenario must call
  // work before save or trash, and buy before movePurchase or deletePurchase.
  let output = '';
  let purchase = '';
  // Without a site the place is null, which stands for the warehouse.
  const placeOf = (site?: Site): PlaceId => (site ? sites[site] : null);
  return {
    buy: (qty: number, site?: Site) => {
      purchase = books.buy(qty, 100, placeOf(site));
    },
    // Leaves the remembered purchase alone, so movePurchase and deletePurchase still refer to the
    // latest buy. The expected figures below leave the customer's metres out of both stock and
    // cost.
    give: (qty: number, site: Site) =>
      void books.buy(qty, 0, sites[site], {is_customer_supplied: true}),
    work: (qty: number) => {
      later();
      output = work(sites.house, wiring, {writeoffs: [{material_id: cable, qty}]});
    },
    use: (qty: number, site: Site) => void writeOff(qty, sites[site]),
    bring: (qty: number, from: Site, to: Site) => void books.move(qty, sites[from], sites[to]),
    // Advances the clock in 24 steps, enough to put what follows on another day than a delivery
    // made before it.
    sleep: () => {
      for (let hour = 0; hour < 24; hour++) later();
    },
    /** Saves the work with so much material, on its object or another one. */
    save: (site: Site, qty: number) => {
      later();
      const {output: old, items} = getOutputForEdit(db, output)!;
      const object_id = sites[site];
      // The plan is needed only when the object changes, because the lines belong to the old
      // object's price list. It is made from the items as they stand before the update.
      const moves = old.object_id === object_id ? [] : planOutputMove(db, items, object_id);
      const writeoffs = [{material_id: cable, qty}];
      // The returned id replaces the remembered one, so that a scenario can save the same work
      // several times in a row.
      output = updateOutput(db, output, {...old, object_id, items, writeoffs}, deps, moves);
    },
    movePurchase: (site: Site) => {
      later();
      const {purchase: old, items} = getPurchaseForEdit(db, purchase)!;
      updatePurchase(db, purchase, {...old, object_id: sites[site], items}, deps);
    },
    deletePurchase: () => {
      later();
      deletePurchase(db, purchase, deps);
    },
    share: (site: Site) => {
      db.update(objects).set({shared_at: deps.now()}).where(eq(objects.id, sites[site])).run();
    },
    makeTool: () => {
      db.update(materials).set({is_reusable: true}).where(eq(materials.id, cable)).run();
    },
    trash: () => {
      later();
      deleteOutput(db, output, deps);
    },
    restore: () => {
      later();
      restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
      // Takes the id from the list again after the restore. The scenarios that restore have a
      // single work, so the first entry is the right one.
      output = listOutputs(db)[0]!.id;
    },
    /** What lies in the warehouse and on the objects, and what material has cost them. */
    figures: () => {
      expectPlacesMatchCards(db);
      // Fixes the order of the expected stock: warehouse, house, dacha, garage. Costs follow the
      // same order without the warehouse.
      const places = [null, ...Object.values(sites)];
      return {
        lies: places.map(place => books.at(cable, place)[0]),
        costs: Object.values(sites).map(site => getObjectFinance(db, site).material / 100),
      };
    },
  };
}

type Books = ReturnType<typeof movedWork>;

/**
 * Costs of house, dacha and garage when the dacha bears all 10 metres at 1 ₽.
 */
const ON_DACHA = [0, 10, 0];

test.each<[string, (books: Books) => void, lies: number[], costs: number[]]>([
  [
    'what was bought for the object, whatever the warehouse holds',
    ({buy, work, save}) => {
      buy(50);
      buy(30, 'house');
      work(10);
      // The house keeps 30 - 10 = 20 and the warehouse its 50, although the dacha had no cable of
      // its own. Drawing the 10 from the warehouse would give 40 and 30 instead.
      save('dacha', 10);
    },
    [50, 20, 0, 0],
    ON_DACHA,
  ],
  [
    'what was bought only after the work',
    ({buy, work, save}) => {
      // Nothing lies anywhere yet, so the later purchase for the house covers this work and then
      // goes along with it.
      work(10);
      buy(10, 'house');
      buy(50);
      save('dacha', 10);
    },
    [50, 0, 0, 0],
    ON_DACHA,
  ],
  [
    'nothing that came from the warehouse',
    ({buy, work, save}) => {
      buy(50);
      // The house has nothing at this point, so the work draws on the warehouse and leaves 40
      // there. The 30 bought afterwards stay on the house.
      work(10);
      buy(30, 'house');
      save('dacha', 10);
    },
    [40, 30, 0, 0],
    ON_DACHA,
  ],
  [
    'nothing that the right object has itself',
    ({buy, work, save}) => {
      buy(30, 'house');
      buy(6, 'dacha');
      work(10);
      // The dacha puts in its own 6 and lacks 4, so the house ends with 30 - 4 = 26.
      save('dacha', 10);
    },
    [0, 26, 0, 0],
    ON_DACHA,
  ],
  [
    'what it has used before the customer there has brought some himself',
    ({buy, give, work, save}) => {
      buy(30, 'house');
      work(10);
      // Comes after the work, so it does not cover it: the 10 metres still come from the house and
      // cost the dacha 10 ₽.
      give(30, 'dacha');
      save('dacha', 10);
    },
    [0, 20, 0, 0],
    ON_DACHA,
  ],
  [
    'only what the customer there had not brought by then',
    ({buy, give, work, save}) => {
      buy(30, 'house');
      // These 6 were there before the work and cost nothing. The remaining 4 come from the house,
      // which leaves 26 there and a cost of 4 ₽.
      give(6, 'dacha');
      work(10);
      give(30, 'dacha');
      save('dacha', 10);
    },
    [0, 26, 0, 0],
    [0, 4, 0],
  ],
  [
    'it back with the work',
    ({buy, work, save}) => {
      buy(30, 'house');
      buy(6, 'dacha');
      work(10);
      save('dacha', 10);
      // The 4 metres taken along return, so the house has 30 - 10 = 20 and the dacha its own 6
      // again.
      save('house', 10);
    },
    [0, 20, 6, 0],
    [10, 0, 0],
  ],
  [
    'it on to a third object',
    ({buy, work, save}) => {
      buy(30, 'house');
      buy(6, 'dacha');
      work(10);
      save('dacha', 10);
      // The garage gets the full 10 that served the work on the dacha: the 6 from there and the 4
      // from the house. Hence the dacha ends at 0 and the house stays at 26.
      save('garage', 10);
    },
    [0, 26, 0, 0],
    [0, 0, 10],
  ],
  [
    'as much as it is corrected to with the move',
    ({buy, work, save}) => {
      buy(50);
      buy(30, 'house');
      work(10);
      save('dacha', 4);
    },
    [50, 26, 0, 0],
    [0, 4, 0],
  ],
  [
    'none that was taken out of the record',
    ({buy, work, save, use}) => {
      buy(30, 'house');
      work(10);
      // With the quantity at zero nothing is carried over, so the house still has its 30 for the
      // use that follows.
      save('dacha', 0);
      use(10, 'house');
    },
    [0, 20, 0, 0],
    [10, 0, 0],
  ],
  [
    'no more than it had taken there',
    ({buy, work, save}) => {
      buy(50);
      buy(30, 'house');
      work(10);
      // Only the 10 taken on the house come along. The 5 added by the correction are drawn from
      // the warehouse, 50 - 5 = 45.
      save('dacha', 15);
    },
    [45, 20, 0, 0],
    [0, 15, 0],
  ],
  [
    'less once it is corrected after the move',
    ({buy, work, save}) => {
      buy(30, 'house');
      work(10);
      save('dacha', 10);
      buy(20, 'dacha');
      // The 3 metres no longer needed go back to the house, 20 + 3 = 23, and the 20 bought for the
      // dacha meanwhile stay whole.
      save('dacha', 7);
    },
    [0, 23, 20, 0],
    [0, 7, 0],
  ],
  [
    'what was left there for it, where other work has used the rest since',
    ({buy, work, use, save}) => {
      buy(12, 'house');
      work(10);
      // The house has 2 left after the work, so 3 of these 5 are missing and put the warehouse at
      // -3. The move must not shift that shortage: the work still takes its full 10 along.
      use(5, 'house');
      save('dacha', 10);
    },
    [-3, 0, 0, 0],
    [5, 10, 0],
  ],
  [
    'nothing more once the purchase has followed it',
    ({buy, work, save, movePurchase}) => {
      buy(30, 'house');
      work(10);
      save('dacha', 10);
      // With all 30 now bought for the dacha, 30 - 10 = 20 must remain there. If the earlier
      // carrying still counted, the house would fall below zero.
      movePurchase('dacha');
    },
    [0, 0, 20, 0],
    ON_DACHA,
  ],
  [
    'nothing where the purchase has gone ahead',
    ({buy, work, save, movePurchase}) => {
      buy(30, 'house');
      work(10);
      movePurchase('dacha');
      save('dacha', 10);
    },
    [0, 0, 20, 0],
    ON_DACHA,
  ],
  [
    'nothing more once the purchase is deleted',
    ({buy, work, save, deletePurchase}) => {
      buy(50);
      buy(30, 'house');
      work(10);
      save('dacha', 10);
      // Removes the 30 bought for the house, the latest buy. The work then falls back on the
      // warehouse, 50 - 10 = 40.
      deletePurchase();
    },
    [40, 0, 0, 0],
    ON_DACHA,
  ],
  [
    'it by way of the warehouse, where other devices know only one of the objects',
    ({buy, work, save, share}) => {
      buy(50);
      buy(30, 'house');
      work(10);
      share('house');
      save('dacha', 10);
    },
    [50, 20, 0, 0],
    ON_DACHA,
  ],
  [
    'nothing that has become a tool since',
    ({buy, work, save, makeTool}) => {
      buy(30, 'house');
      work(10);
      // A tool is not used up by work, so all 30 stay on the house.
      makeTool();
      save('dacha', 10);
    },
    [0, 30, 0, 0],
    // A quarter of its price: it serves four objects.
    [0, 0.25, 0],
  ],
  [
    'it back with the work that was in the trash meanwhile',
    ({buy, work, save, trash, restore}) => {
      buy(30, 'house');
      work(10);
      save('dacha', 10);
      trash();
      restore();
      save('house', 10);
    },
    [0, 20, 0, 0],
    [10, 0, 0],
  ],
  [
    'what stands there after the trash, too',
    ({buy, work, save, trash, restore}) => {
      buy(30, 'house');
      work(10);
      save('dacha', 10);
      trash();
      restore();
    },
    [0, 20, 0, 0],
    ON_DACHA,
  ],
  [
    'what was brought for it only, which is back where it came from',
    ({buy, bring, work, save}) => {
      buy(30, 'dacha');
      buy(3, 'house');
      bring(8, 'dacha', 'house');
      work(10);
      // The 8 brought over return to the dacha, where the work then takes 10 of 30. The house
      // keeps the 3 it had itself.
      save('dacha', 10);
    },
    [0, 3, 20, 0],
    ON_DACHA,
  ],
  [
    'what was brought for it in two goes, and again on its way back',
    ({buy, bring, work, save}) => {
      buy(30, 'dacha');
      bring(6, 'dacha', 'house');
      bring(4, 'dacha', 'house');
      work(10);
      save('dacha', 10);
      // Both deliveries, 6 and 4, have to count again for the house, or it would lack the 10
      // metres.
      save('house', 10);
    },
    [0, 0, 20, 0],
    [10, 0, 0],
  ],
  [
    'of what was brought for it only as much as a third object lacks',
    ({buy, bring, work, save}) => {
      buy(30, 'dacha');
      buy(6, 'garage');
      bring(10, 'dacha', 'house');
      work(10);
      // The garage has 6 and lacks 4 of the 10 brought to the house. The other 6 return to the
      // dacha, 20 + 6 = 26.
      save('garage', 10);
    },
    [0, 0, 26, 0],
    [0, 0, 10],
  ],
  [
    'nothing that was brought for other work, too',
    ({buy, bring, work, save}) => {
      buy(40, 'dacha');
      // Twice what the work needs, so the delivery stays on the house and the dacha uses 10 of its
      // remaining 20.
      bring(20, 'dacha', 'house');
      work(10);
      save('dacha', 10);
    },
    [0, 20, 10, 0],
    ON_DACHA,
  ],
  [
    'nothing that was brought where enough lay for it',
    ({buy, bring, work, save}) => {
      buy(40, 'dacha');
      buy(10, 'house');
      // The house already had the 10 that the work needs, so this delivery is not tied to it and
      // stays.
      bring(10, 'dacha', 'house');
      work(10);
      save('dacha', 10);
    },
    [0, 20, 20, 0],
    ON_DACHA,
  ],
  [
    'nothing that was brought on another day',
    ({buy, bring, sleep, work, save}) => {
      buy(40, 'dacha');
      bring(10, 'dacha', 'house');
      sleep();
      work(10);
      save('dacha', 10);
    },
    [0, 10, 20, 0],
    ON_DACHA,
  ],
])('work that moves to its right object takes along %s', (_, act, lies, costs) => {
  // Opens fresh books for each case, so no stock carries over from one scenario to the next.
  const books = movedWork();
  act(books);
  expect(books.figures()).toEqual({lies, costs});
});
