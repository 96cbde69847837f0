/*
 * Checks how stock quantities and the cost of earlier uses settle when a purchase is entered,
 * corrected, deleted or restored after the material was already used. Tables map a case name to a
 * scenario and its expected figures, and test.each runs the rows against fresh books from
 * editBooks, while single tests cover longer stories. Cost and place are settled by different
 * rules: a receipt for one object can pay for a use on another, yet its quantity stays where it
 * was delivered. Because a scenario's steps depend on entry order, swapping two calls usually
 * changes the expected numbers.
 */
import {eq} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {writeoffs} from '#/db/schema/ledger';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {addGiven} from '#/ledger/crews/reserve';
import {asSaved, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {listMaterials} from '#/ledger/stock/materials';
import {deleteMove, moveAllFromObject, updateMove} from '#/ledger/stock/moves';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {expectCostsMatchPurchases, expectPlacesMatchCards} from '../../../tests/books/books';
import type {EditBooks} from '../../../tests/books/edited-books';
import {editBooks} from '../../../tests/books/edited-books';

/**
 * Costs stand in the order booked() returns the write-offs, so a scenario with two uses lists two
 * sums. The average is the unit price of what remains in stock, taken from the first listed card.
 */
interface Right {
  costs: number[];
  average: number;
}

/**
 * Spreads the plain case over two cards: 40 at 18 and a use of 60 on the main one, 100 at 30 on
 * the twin. Until the merge the shortage of 20 and the receipt that can cover it are on different
 * cards. The callback decides which card survives, and both directions must give 1320.
 */
function enterOnTwin(
  {db, deps, material, buy, writeOff, later}: EditBooks,
  merge: (twin: string) => [kept: string, dropped: string],
): void {
  const twin = material({name: 'Кабель ВВГ'});
  buy(40, 18);
  writeOff(60);
  // The items take the place of the leading quantity and price, so the 1 and 1 are mere fillers.
  // The expected costs leave no room for a unit bought at 1.
  buy(1, 1, null, {items: [{material_id: twin, qty: 100, price: 30}]});
  later();
  mergeMaterials(db, ...merge(twin), deps);
}

/** More was used than lay there, and the receipt for it comes afterwards. */
const RECEIPTS: Record<string, [(books: EditBooks) => void, Right]> = {
  'pays for what it has brought': [
    ({buy, writeOff}) => {
      // The 40 in stock cover part of the use at 18, which leaves 20 owed. The receipt pays for
      // those at 30, so the cost is 720 + 600 = 1320, and the remaining 80 all carry the price 30.
      buy(40, 18);
      writeOff(60);
      buy(100, 30);
    },
    {costs: [40 * 18 + 20 * 30], average: 30},
  ],
  'is the first one': [
    ({buy, writeOff}) => {
      writeOff(60);
      buy(100, 30);
    },
    {costs: [60 * 30], average: 30},
  ],
  'brings less than is owed, and the next one the rest': [
    ({buy, writeOff}) => {
      // Debts are paid in the order of use. After both uses 25 are owed: 20 by the first, 5 by the
      // second. The 15 at 30 go to the first, then the 20 at 40 give it its last 5 and the second
      // its 5. That makes 1370 and 200, with 10 left at 40.
      buy(40, 18);
      writeOff(60);
      writeOff(5);
      buy(15, 30);
      buy(20, 40);
    },
    {costs: [40 * 18 + 15 * 30 + 5 * 40, 5 * 40], average: 40},
  ],
  'is for an object': [
    ({buy, writeOff, object}) => {
      const site = object();
      buy(40, 18);
      writeOff(60, site);
      buy(100, 30, site);
    },
    {costs: [40 * 18 + 20 * 30], average: 30},
  ],
  'has two lines': [
    ({buy, writeOff, cable}) => {
      // The lines of one purchase are used up in their order: 10 at 30 and then 5 at 40 make 500.
      // The other 5 stay in stock, hence the average of 40.
      writeOff(15);
      const items = [30, 40].map(price => ({material_id: cable, qty: 10, price}));
      buy(1, 1, null, {items});
    },
    {costs: [10 * 30 + 5 * 40], average: 40},
  ],
  'is corrected': [
    ({buy, writeOff, edit}) => {
      buy(40, 18);
      writeOff(60);
      const mistyped = buy(100, 300);
      // This use comes after the mistyped receipt, so the correction has to reach both write-offs:
      // the 20 owed by the first, and these 10, which end at 300 in total instead of 3000.
      writeOff(10);
      edit(mistyped, {}, {price: 30});
    },
    {costs: [40 * 18 + 20 * 30, 10 * 30], average: 30},
  ],
  'is deleted, and another one is right': [
    ({db, deps, buy, writeOff, later}) => {
      buy(40, 18);
      writeOff(60);
      const wrong = buy(100, 300);
      // Once the wrong receipt is gone, the debt of 20 passes on to this one, which covers it at
      // 30. A cost still holding the price 300 would show that the deletion did not reprice the
      // use.
      buy(50, 30);
      later();
      deletePurchase(db, wrong, deps);
    },
    {costs: [40 * 18 + 20 * 30], average: 30},
  ],
  'is deleted and brought back': [
    ({db, deps, buy, writeOff, later}) => {
      buy(40, 18);
      writeOff(60);
      const receipt = buy(100, 30);
      // The restored receipt must regain its place ahead of this one. Then the 20 owed cost 30
      // apiece, and 80 at 30 plus 100 at 50 remain: 7400 / 180 is about 41.1, expected as 41. Were
      // it treated as the newest, the use would keep the price 50.
      buy(100, 50);
      later();
      deletePurchase(db, receipt, deps);
      later();
      restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
    },
    {costs: [40 * 18 + 20 * 30], average: 41},
  ],
  'is no longer needed for what was used': [
    ({db, deps, cable, later, buy, writeOff}) => {
      buy(40, 18);
      const used = writeOff(60);
      buy(100, 30);
      later();
      // With the use cut from 60 to 40, the first purchase covers it completely. The cost falls to
      // 720, and the late receipt remains whole at 30.
      updateWriteoff(db, used, {material_id: cable, qty: 40}, deps);
    },
    {costs: [40 * 18], average: 30},
  ],
  'pays for another use once the first one is deleted': [
    ({db, deps, buy, writeOff, later}) => {
      buy(40, 18);
      // While this use exists it takes 30 of the 40 at 18, so the next one gets 10 at 18 and 40 at
      // 30. Deleting it frees the cheap stock, and the remaining use of 50 becomes 40 at 18 plus
      // 10 at 30, or 1020.
      const wrong = writeOff(30);
      writeOff(50);
      buy(100, 30);
      later();
      deleteWriteoff(db, wrong, deps);
    },
    {costs: [40 * 18 + 10 * 30], average: 30},
  ],
  'was entered on a card that takes over the other one': [
    books => enterOnTwin(books, twin => [twin, books.cable]),
    {costs: [40 * 18 + 20 * 30], average: 30},
  ],
  'was entered on a card that is merged': [
    books => enterOnTwin(books, twin => [books.cable, twin]),
    {costs: [40 * 18 + 20 * 30], average: 30},
  ],
};

// Besides the figures of the row, expectCostsMatchPurchases checks the same books as a whole, so a
// new row gets that check without asking for it.
test.each(Object.entries(RECEIPTS))('the late receipt %s', (_, [happens, right]) => {
  const books = editBooks();
  happens(books);
  const {db, booked} = books;
  const averages = listMaterials(db).map(material => material.avg_price);
  expect({costs: booked().map(({cost}) => cost), average: averages[0]}).toEqual(right);
  expectCostsMatchPurchases(db);
});

test('a purchase that comes back after its price was lost costs what it says', () => {
  const {db, deps, buy, writeOff, later, booked} = editBooks();
  const receipt = buy(100, 50);
  later();
  deletePurchase(db, receipt, deps);
  const used = writeOff(10);
  buy(9, 130);
  // Earlier releases left the rest at the price of old.
  const cost = 9 * 130 + 50;
  // The cost is written straight to the table, past the ledger functions, because the row must
  // hold 1170 + 50 = 1220 whatever they would book. Restoring the purchase then has to work out 10
  // at 50 = 500 from the purchase itself and not adjust the stored sum.
  db.update(writeoffs).set({cost}).where(eq(writeoffs.id, used)).run();
  later();
  restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
  expect(booked()).toMatchObject([{cost: 10 * 50}]);
});

/** On an object more was used than there was; what lies there, and what the warehouse owes. */
const ON_OBJECT: Record<string, [(books: EditBooks, site: string) => unknown, Places]> = {
  'the receipt is entered on the object': [
    ({buy, writeOff}, site) => {
      // A shortage on an object is booked as a minus of the warehouse, not of the object. The
      // later delivery of 3 to that object settles the 2 first, which leaves 1 there and brings
      // the warehouse back to 0.
      writeOff(2, site);
      buy(3, 650, site);
    },
    {warehouse: 0, object: 1},
  ],
  'the receipt brings less': [
    ({buy, writeOff}, site) => {
      writeOff(5, site);
      buy(3, 650, site);
    },
    {warehouse: -2, object: 0},
  ],
  'other objects have enough': [
    ({buy, writeOff, object}, site) => {
      // Stock on another object does not cover a use on this one. The 10 stay out of it, and the 2
      // are owed until the object gets its own delivery.
      buy(10, 650, object('Дача'));
      writeOff(2, site);
      buy(3, 650, site);
    },
    {warehouse: 0, object: 1},
  ],
  'a receipt for the warehouse came first': [
    ({buy, writeOff}, site) => {
      writeOff(2, site);
      // This receipt clears the debt of 2 in the warehouse, so nothing is owed when the next one
      // arrives, and all 3 of that stay on the object.
      buy(2, 650);
      buy(3, 650, site);
    },
    {warehouse: 0, object: 3},
  ],
  'it was used elsewhere': [
    ({buy, writeOff, object}, site) => {
      // The use was on a different object, so the delivery to this site leaves the debt alone: the
      // warehouse stays at -2 and the site keeps its 3. Quantities are bound to their object here,
      // unlike costs.
      writeOff(2, object('Дача'));
      buy(3, 650, site);
    },
    {warehouse: -2, object: 3},
  ],
  'the receipt was for more than is true': [
    ({buy, writeOff, edit}, site) => {
      writeOff(2, site);
      // Cutting the receipt from 3 to 1 must reopen part of the debt it had settled: 1 of the 2
      // used is covered, and 1 goes back to the warehouse as a minus.
      edit(buy(3, 650, site), {}, {qty: 1});
    },
    {warehouse: -1, object: 0},
  ],
  'the receipt is deleted': [
    ({db, deps, buy, writeOff, later}, site) => {
      writeOff(2, site);
      const receipt = buy(3, 650, site);
      later();
      deletePurchase(db, receipt, deps);
    },
    {warehouse: -2, object: 0},
  ],
  'the receipt is deleted and brought back': [
    ({db, deps, buy, writeOff, later}, site) => {
      writeOff(2, site);
      const receipt = buy(3, 650, site);
      later();
      deletePurchase(db, receipt, deps);
      later();
      restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
    },
    {warehouse: 0, object: 1},
  ],
  'less was used than is written': [
    ({db, deps, cable, buy, writeOff, later}, site) => {
      const used = writeOff(3, site);
      buy(3, 650, site);
      later();
      updateWriteoff(db, used, {material_id: cable, qty: 2, object_id: site}, deps);
    },
    {warehouse: 0, object: 1},
  ],
  'leftovers come from another object': [
    ({buy, writeOff, move, object}, site) => {
      const other = object('Дача');
      buy(3, 650, other);
      writeOff(2, site);
      // A move settles a shortage just as a purchase does: of the 3 that arrive, 2 cover the
      // earlier use and 1 remains.
      move(3, other, site);
    },
    {warehouse: 0, object: 1},
  ],
  'all leftovers of another object come there': [
    ({db, deps, buy, writeOff, later, object}, site) => {
      const other = object('Дача');
      buy(3, 650, other);
      writeOff(2, site);
      later();
      moveAllFromObject(db, other, site, '2026-03-10', deps);
    },
    {warehouse: 0, object: 1},
  ],
  'leftovers came from another object by mistake': [
    ({db, deps, buy, writeOff, move, later, object}, site) => {
      const other = object('Дача');
      buy(3, 650, other);
      writeOff(2, site);
      const wrong = move(3, other, site);
      later();
      // Undoing the move takes back the cover it gave, so the 2 used become a debt of the
      // warehouse again, and the site is left at 0, not below it.
      deleteMove(db, wrong, deps);
    },
    {warehouse: -2, object: 0},
  ],
  'fewer leftovers came than is written': [
    ({db, deps, cable, buy, writeOff, move, later, object}, site) => {
      const other = object('Дача');
      buy(3, 650, other);
      writeOff(2, site);
      const wrong = move(3, other, site);
      later();
      const places = {from_object_id: other, to_object_id: site};
      // An update passes the full move, with both places and the date, though the quantity is what
      // differs. With 1 arriving instead of 3, the use of 2 leaves 1 owed.
      const right = {material_id: cable, qty: 1, move_date: '2026-03-10', ...places};
      updateMove(db, wrong, right, deps);
    },
    {warehouse: -1, object: 0},
  ],
  'the receipt for the warehouse lies in the trash meanwhile': [
    ({db, deps, object, buy, writeOff, later}, site) => {
      buy(2, 650, object('Дача'));
      const receipt = buy(5, 650);
      writeOff(2, site);
      later();
      deletePurchase(db, receipt, deps);
      // With the warehouse receipt in the trash, this delivery has to cover the 2 used. When the
      // receipt returns it takes that use over again: the warehouse has 5 - 2 = 3, and the site
      // gets back its full 3.
      buy(3, 650, site);
      later();
      restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
    },
    {warehouse: 3, object: 3},
  ],
  'the receipt that was entered before two for the object comes back': [
    ({db, deps, buy, writeOff, later}, site) => {
      writeOff(3, site);
      // This receipt settles the 3 used before the object gets 10 and 2. Its deletion shifts the
      // debt onto those deliveries, and its return must release exactly that amount, so the site
      // ends at 12 however many receipts were touched.
      const receipt = buy(3, 650);
      buy(10, 650, site);
      buy(2, 650, site);
      later();
      deletePurchase(db, receipt, deps);
      later();
      restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
    },
    {warehouse: 0, object: 12},
  ],
  'a crew holds some of a receipt that is deleted': [
    ({db, deps, cable, buy, writeOff, later}, site) => {
      writeOff(5, site);
      buy(10, 650);
      const wrong = buy(10, 650, site);
      const given = {id: 'given', ref_id: 'given', member_id: 'ivan', part: 'own'} as const;
      const where = {material_id: cable, object_id: site};
      // The crew's 4 are not subtracted from the object's figure. After the deletion the warehouse
      // keeps 10 - 5 = 5, and the two receipts of the next day leave 2 + 10 = 12 on the site,
      // enough for what the crew holds.
      addGiven(db, {...given, ...where, qty: 4, source: 'handover'}, deps.now());
      buy(2, 650, site, {doc_date: '2026-03-11'});
      buy(10, 650, site, {doc_date: '2026-03-11'});
      later();
      deletePurchase(db, wrong, deps);
    },
    {warehouse: 5, object: 12},
  ],
};

/**
 * Own stock in each place, without what the customer supplied. A negative warehouse is a quantity
 * used but not yet received; the object is expected at zero or above in every row.
 */
interface Places {
  warehouse: number;
  object: number;
}

/** The warehouse had 20 at 100, of which a work on the object took 6 on the tenth. */
const AFTER_WORK: Record<string, [(books: EditBooks, site: string) => unknown, Places]> = {
  'for the day of the work': [({buy}, site) => buy(10, 200, site), {warehouse: 20, object: 4}],
  'for less': [({buy}, site) => buy(4, 200, site), {warehouse: 18, object: 0}],
  'for a later day': [
    ({buy}, site) => buy(10, 200, site, {doc_date: '2026-03-11'}),
    {warehouse: 14, object: 10},
  ],
  'for another object': [
    ({buy, object}) => buy(10, 200, object('Дача')),
    {warehouse: 14, object: 0},
  ],
  'with a wrong price': [
    ({buy, edit}, site) => edit(buy(10, 2000, site), {}, {price: 200}),
    {warehouse: 20, object: 4},
  ],
  'for more than is true': [
    ({buy, edit}, site) => edit(buy(10, 200, site), {}, {qty: 4}),
    {warehouse: 18, object: 0},
  ],
  'for the warehouse by mistake': [
    ({buy, edit}, site) => edit(buy(10, 200), {object_id: site}),
    {warehouse: 20, object: 4},
  ],
  'and deleted': [
    ({db, deps, buy, later}, site) => {
      // While the receipt exists, the work takes its 6 from the object, and the warehouse is back
      // at 20. Deleting it has to charge the 6 to the warehouse again, hence 14 and 0.
      const receipt = buy(10, 200, site);
      later();
      deletePurchase(db, receipt, deps);
    },
    {warehouse: 14, object: 0},
  ],
  'and brought back from the trash': [
    ({db, deps, buy, later}, site) => {
      const receipt = buy(10, 200, site);
      later();
      deletePurchase(db, receipt, deps);
      later();
      restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
    },
    {warehouse: 20, object: 4},
  ],
  'after one for the next day, and deleted': [
    ({db, deps, buy, later}, site) => {
      // These 8 are dated after the work, so they cannot stand in when the other receipt is
      // deleted. The 6 return to the warehouse's account, and the 8 stay untouched.
      buy(8, 100, site, {doc_date: '2026-03-11'});
      const receipt = buy(10, 200, site);
      later();
      deletePurchase(db, receipt, deps);
    },
    {warehouse: 14, object: 8},
  ],
  'after one for the next day, and for more than is true': [
    ({buy, edit}, site) => {
      buy(8, 100, site, {doc_date: '2026-03-11'});
      // Only 3 were there by the day of the work, so the warehouse gives the other 3 and has 17.
      // The 8 of the next day do not fill the gap.
      edit(buy(10, 200, site), {}, {qty: 3});
    },
    {warehouse: 17, object: 8},
  ],
  'after one for the next day, which is corrected': [
    ({buy, edit}, site) => {
      const next = buy(8, 100, site, {doc_date: '2026-03-11'});
      buy(10, 200, site);
      // Correcting the later receipt must not disturb how the work is covered: 4 remain of the 10,
      // and the corrected 9 add up to 13.
      edit(next, {}, {qty: 9});
    },
    {warehouse: 20, object: 13},
  ],
  'beside what a crew holds there, and deleted': [
    ({db, deps, cable, buy, later}, site) => {
      buy(10, 100, site, {doc_date: '2026-03-11'});
      const given = {id: 'given', ref_id: 'given', member_id: 'ivan', part: 'own'} as const;
      const where = {material_id: cable, object_id: site};
      addGiven(db, {...given, ...where, qty: 10, source: 'handover'}, deps.now());
      const receipt = buy(10, 200, site);
      later();
      deletePurchase(db, receipt, deps);
    },
    {warehouse: 14, object: 10},
  ],
  'after some came from the warehouse for the next day, and deleted': [
    ({db, deps, buy, move, later}, site) => {
      // The warehouse gives 8 here and, once the receipt is deleted, the 6 of the work as well: 20
      // - 8 - 6 = 6. The moved 8 must not be used for the work.
      move(8, null, site);
      const receipt = buy(10, 200, site);
      later();
      deletePurchase(db, receipt, deps);
    },
    {warehouse: 6, object: 8},
  ],
};

test.each(Object.entries(AFTER_WORK))(
  'a receipt is entered after the work that used it, %s: the work costs the same, and the warehouse has what it gave',
  (_, [happens, places]) => {
    const books = editBooks();
    const {db, cable, object, priced, work, buy, later, at, booked} = books;
    const site = object();
    buy(20, 100);
    later();
    work(site, priced(site), {writeoffs: [{material_id: cable, qty: 6}]});
    happens(books, site);
    expect({warehouse: at(cable, null)[0], object: at(cable, site)[0]}).toEqual(places);
    // The places change with the receipt, but the cost does not: 6 at 100 stays 600 even where the
    // receipt on the object was bought at 200.
    expect(booked()).toMatchObject([{qty: 6, cost: 600}]);
    expectPlacesMatchCards(db);
    expectCostsMatchPurchases(db);
  },
);

test.each([
  ['all of it', 10, {qty: 6, customer_qty: 6, cost: 0}, [0, 4]],
  ['less', 4, {qty: 6, customer_qty: 4, cost: 200}, [-2, 0]],
])(
  'what was never bought was the customer’s, though that is entered later: %s',
  (_, brought, used, [warehouse, left]) => {
    const {db, cable, object, buy, writeOff, at, booked} = editBooks();
    const site = object();
    writeOff(6, site);
    buy(brought, 0, site, {is_customer_supplied: true});
    // A pair from at() holds own stock first and the customer's second. If the customer brings 4
    // for a use of 6, the missing 2 are owed from own stock, while the customer's part ends at 0.
    expect([at(cable, null), at(cable, site)]).toEqual([
      [warehouse, 0],
      [0, left],
    ]);
    // Bought after the balances are read, to put a price on what is still owed. In the second row
    // the 2 cost 200; in the first nothing is owed, so the cost stays 0.
    buy(10, 100);
    expect(booked()).toMatchObject([used]);
    expectPlacesMatchCards(db);
  },
);

/** The material was bought before, and its own stock is used up; what was used on the object, and what it costs. */
const OF_CUSTOMER: Record<string, [(books: EditBooks, site: string) => unknown, [number, number]]> =
  {
    'entered after the work that took it': [
      ({buy, writeOff}, site) => {
        writeOff(9, site);
        buy(18, 0, site, {is_customer_supplied: true});
      },
      [9, 0],
    ],
    'entered after the work, of which the warehouse had some': [
      ({buy, writeOff}, site) => {
        // Own stock goes first: 4 at 100 make 400, and the customer's delivery covers just the 5
        // that were short.
        buy(4, 100);
        writeOff(9, site);
        buy(18, 0, site, {is_customer_supplied: true});
      },
      [5, 400],
    ],
    'while the warehouse had enough': [
      ({buy, writeOff}, site) => {
        // A write-off that own stock covered in full is not handed over to the customer's goods
        // later. Work entered through work() behaves differently, as a later test shows.
        buy(9, 100);
        writeOff(9, site);
        buy(18, 0, site, {is_customer_supplied: true});
      },
      [0, 900],
    ],
    'after a receipt had settled the minus': [
      ({buy, writeOff}, site) => {
        writeOff(9, site);
        // The order decides: this purchase has already settled the 9, so the customer's 18 find
        // nothing left to cover, and the use keeps its 900.
        buy(9, 100);
        buy(18, 0, site, {is_customer_supplied: true});
      },
      [0, 900],
    ],
    'after a receipt for another object had paid for it': [
      ({buy, writeOff, object}, site) => {
        writeOff(9, site);
        buy(9, 200, object('Дача'));
        buy(18, 0, site, {is_customer_supplied: true});
      },
      [0, 1800],
    ],
    'before a receipt for another object turned out to be of it': [
      ({cable, material, buy, edit, writeOff, object}, site) => {
        writeOff(9, site);
        // The receipt is first entered for another material, so the customer's goods can cover the
        // 9 for a while. Once corrected, it counts from its own earlier entry and takes the use
        // back at 9 at 200 = 1800.
        const items = [{material_id: material({name: 'Гофра'}), qty: 9, price: 200}];
        const receipt = buy(9, 200, object('Дача'), {items});
        buy(18, 0, site, {is_customer_supplied: true});
        edit(receipt, {items: [{material_id: cable, qty: 9, price: 200}]});
      },
      [0, 1800],
    ],
    'after a receipt that has paid for it, lay in the trash and is back': [
      ({db, deps, buy, writeOff, object, later}, site) => {
        writeOff(9, site);
        const receipt = buy(9, 200, object('Дача'));
        buy(18, 0, site, {is_customer_supplied: true});
        later();
        deletePurchase(db, receipt, deps);
        later();
        restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
      },
      [0, 1800],
    ],
    'to another object': [
      ({buy, writeOff, object}, site) => {
        writeOff(9, site);
        // The customer's goods serve the object they were brought to. This use stays uncovered and
        // is valued at the last known price, 9 at 100.
        buy(18, 0, object('Дача'), {is_customer_supplied: true});
      },
      [0, 900],
    ],
    'and the quantity was corrected': [
      ({db, deps, cable, buy, writeOff, later}, site) => {
        const used = writeOff(9, site);
        buy(18, 0, site, {is_customer_supplied: true});
        later();
        updateWriteoff(db, used, {material_id: cable, qty: 10, object_id: site}, deps);
      },
      [10, 0],
    ],
  };

test.each(Object.entries(OF_CUSTOMER))(
  'the customer has brought what was bought before, too: %s',
  (_, [happens, [customer_qty, cost]]) => {
    const books = editBooks();
    const site = books.object();
    books.buy(10, 100);
    books.writeOff(10);
    happens(books, site);
    // The setup has already booked a use of 10, so the last write-off is the one the scenario
    // made.
    expect(books.booked().at(-1)).toMatchObject({customer_qty, cost});
    expectPlacesMatchCards(books.db);
  },
);

test.each<[string, Record<'before' | 'since', (books: EditBooks) => unknown>, number]>([
  ['gave', {before: () => {}, since: () => {}}, 20],
  [
    'had not, as it lay on another object',
    {before: ({move, object}) => move(20, null, object('Дача')), since: () => {}},
    0,
  ],
  ['gave, and got again', {before: () => {}, since: ({buy}) => buy(10, 300)}, 30],
])(
  'work has used what the customer had brought by its day, and not what the warehouse %s',
  (_, {before, since}, warehouse) => {
    const books = editBooks();
    const {db, deps, cable, object, priced, work, buy, later, at, booked} = books;
    const site = object();
    buy(20, 100);
    before(books);
    later();
    // The work takes 6 from own stock at first. The customer's delivery then replaces them, so the
    // warehouse regains what it gave: 14 + 6 = 20, or 30 with the 10 bought in between. In the row
    // where all 20 lay elsewhere it gets back to 0.
    work(site, priced(site), {writeoffs: [{material_id: cable, qty: 6}]});
    since(books);
    const brought = buy(10, 0, site, {is_customer_supplied: true});
    expect(booked()).toMatchObject([{customer_qty: 6, cost: 0}]);
    expect([at(cable, site), at(cable, null)]).toEqual([
      [0, 4],
      [warehouse, 0],
    ]);
    expectPlacesMatchCards(db);
    expectCostsMatchPurchases(db);
    later();
    deletePurchase(db, brought, deps);
    // Without the customer's goods the work costs 6 at 100 again. The 10 at 300 bought in between
    // must not set the price.
    expect(booked()).toMatchObject([{customer_qty: 0, cost: 600}]);
    expectPlacesMatchCards(db);
  },
);

test('what the customer has brought late can be deleted after other work has used some of the same', () => {
  const {db, deps, object, priced, work, buy, writeOff, later, cable, booked} = editBooks();
  const site = object();
  buy(20, 100);
  later();
  work(site, priced(site), {writeoffs: [{material_id: cable, qty: 4}]});
  writeOff(7, object('Дача'));
  const before = booked();
  const brought = buy(5, 0, site, {is_customer_supplied: true});
  expect(booked()).toMatchObject([{customer_qty: 4, cost: 0}, {cost: 700}]);
  later();
  deletePurchase(db, brought, deps);
  // Apart from the time of the update, both rows must be as they were, including the use on the
  // other object that merely shared the same purchase.
  expect(booked()).toEqual(before.map(use => ({...use, updated_at: expect.any(String) as string})));
});

test.each([true, false])(
  'the customer has brought under another name what was bought before: that name stays, %s',
  isKept => {
    const {db, deps, cable, object, material, buy, writeOff, later, booked} = editBooks();
    const [site, twin] = [object(), material({name: 'Кабель ВВГ'})];
    buy(10, 100);
    writeOff(19, site);
    const items = [{material_id: twin, qty: 18, price: 0}];
    buy(1, 1, site, {is_customer_supplied: true, items});
    later();
    // Whichever card survives, the 10 bought pay for 1000 of the use, and the customer's goods
    // from the twin cover the 9 that were short.
    const [kept, dropped] = isKept ? [twin, cable] : [cable, twin];
    mergeMaterials(db, kept, dropped, deps);
    expect(booked()).toMatchObject([{customer_qty: 9, cost: 1000}]);
    expectPlacesMatchCards(db);
  },
);

test('work that is given the material anew takes what the customer has brought since', () => {
  const {db, deps, cable, object, priced, work, buy, writeOff, later, booked} = editBooks();
  const site = object();
  buy(10, 100);
  writeOff(10);
  later();
  const line = priced(site);
  const first = work(site, line, {writeoffs: [{material_id: cable, qty: 20}]});
  buy(40, 0, site, {is_customer_supplied: true});
  // Each save reads the output afresh and replaces nothing but its write-offs. It returns the id
  // to go on with, which is why the second call uses that result and not the first id.
  const save = (id: string, qty: number) => {
    later();
    const writeoffs = [{material_id: cable, qty}];
    return updateOutput(db, id, {...asSaved(getOutputForEdit(db, id)!), writeoffs}, deps);
  };
  // A quantity of 0 removes the write-off, leaving the earlier use of 10. The 21 entered next
  // count as a new use, made after the customer's 40 arrived, and so come from those in full.
  const without = save(first, 0);
  expect(booked()).toHaveLength(1);
  save(without, 21);
  expect(booked().at(-1)).toMatchObject({customer_qty: 21, cost: 0});
});

test('what the customer has brought late counts, too, when a use from before that is deleted', () => {
  const {db, deps, cable, object, priced, work, buy, writeOff, later} = editBooks();
  const site = object();
  buy(20, 100);
  later();
  work(site, priced(site), {writeoffs: [{material_id: cable, qty: 6}]});
  buy(20, 300);
  const wrong = writeOff(10);
  buy(4, 0, site, {is_customer_supplied: true});
  later();
  deleteWriteoff(db, wrong, deps);
  expectCostsMatchPurchases(db);
});

test('work takes no more than it has used once a receipt turns out to be of the customer’s', () => {
  const {db, cable, object, priced, work, buy, edit, booked} = editBooks();
  const site = object();
  work(site, priced(site), {writeoffs: [{material_id: cable, qty: 3}]});
  const mistaken = buy(1, 100, site, {doc_date: '2026-03-11'});
  buy(10, 100, site);
  edit(mistaken, {is_customer_supplied: true}, {price: 0});
  // The parts must add up to the 3 used: 1 from the customer and 2 of the object's own at 100.
  // Keeping all 3 as own beside the customer's 1 would count one unit twice.
  expect(booked()).toMatchObject([{customer_qty: 1, object_own_qty: 2, cost: 200}]);
  expectPlacesMatchCards(db);
});

test('what the customer has brought can be deleted, though it was used before', () => {
  const {db, deps, cable, object, buy, writeOff, later, at, booked} = editBooks();
  const site = object();
  writeOff(5, site);
  const wrong = buy(4, 0, site, {is_customer_supplied: true});
  later();
  deletePurchase(db, wrong, deps);
  expect([at(cable, null), at(cable, site)]).toEqual([
    [-5, 0],
    [0, 0],
  ]);
  expect(booked()).toMatchObject([{customer_qty: 0}]);
});

test('what was used at the price of a purchase that is gone costs the same again without the customer’s', () => {
  const {db, deps, object, buy, writeOff, later, booked} = editBooks();
  const site = object();
  const gone = buy(20, 100);
  later();
  deletePurchase(db, gone, deps);
  // No purchase is left at this point, yet the use is valued at the 100 of the deleted one. The
  // customer's 3 lower it to 9 at 100, and deleting them has to bring back 1200, not a cost of 0.
  writeOff(12, site);
  const brought = buy(3, 0, site, {is_customer_supplied: true});
  expect(booked()).toMatchObject([{customer_qty: 3, cost: 900}]);
  later();
  deletePurchase(db, brought, deps);
  expect(booked()).toMatchObject([{customer_qty: 0, cost: 1200}]);
});

test('what was taken for the customer’s while its purchase lay in the trash is one’s own again', () => {
  const {db, deps, object, buy, writeOff, later, booked} = editBooks();
  const site = object();
  const receipt = buy(9, 100);
  writeOff(2, site);
  buy(3, 0, site, {is_customer_supplied: true});
  buy(10, 100, site);
  later();
  // With its purchase in the trash, the use of 2 can fall to the customer's goods. The return of
  // the purchase must reverse that, leaving 2 at 100 and no customer quantity.
  deletePurchase(db, receipt, deps);
  later();
  restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
  expect(booked()).toMatchObject([{customer_qty: 0, cost: 200}]);
});

test.each(Object.entries(ON_OBJECT))(
  'what was used on an object lies nowhere: %s',
  (_, [happens, right]) => {
    const books = editBooks();
    const site = books.object();
    happens(books, site);
    // A null place means the warehouse, and index 0 picks own stock from the pair.
    const [warehouse, object] = [null, site].map(place => books.at(books.cable, place)[0]);
    expect({warehouse, object}).toEqual(right);
  },
);
