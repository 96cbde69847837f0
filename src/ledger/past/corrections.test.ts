/*
 * Plays short histories of purchases, write-offs, work and moves, corrects or deletes something
 * near the end, and compares the resulting stock and costs with figures worked out by hand. Most
 * of the plain cases sit in a table that one test runs on fresh books; the rest need costs set
 * directly in the database, merged cards or material held by a crew. Edits hand back an id that
 * later steps must use in place of the old one, and the clock is moved on where the order of
 * savings matters.
 */
import {describe, expect, it, test} from 'vitest';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {writeoffs} from '#/db/schema/ledger';
import {addToJournal} from '#/ledger/crews/origins';
import {addGiven} from '#/ledger/crews/reserve';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {insertMove} from '#/ledger/stock/moves';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, updateWriteoff} from '#/ledger/stock/writeoff-edits';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {expectPlacesMatchCards} from '../../../tests/books/books';
import type {EditBooks} from '../../../tests/books/edited-books';
import {editBooks} from '../../../tests/books/edited-books';
import {deletePurchase, updatePurchase} from '#/ledger/buying/purchase-edits';

/**
 * Fields left out are not checked for that case.
 */
interface Stock {
  average?: number;
  warehouse?: number;
  dacha?: number;
  /** What the write-offs cost. */
  costs?: number[];
}

type Site = 'house' | 'dacha';

/** What happens, the mistake mended at the end, and the books as if it had never been made. */
const CORRECTIONS: Record<string, [(books: EditBooks, site: Record<Site, string>) => void, Stock]> =
  {
    'the price of what was used up': [
      ({buy, writeOff, edit}) => {
        // The 10 used up cost 10 × 50 = 500 after the correction, and the later 100 at 55 keep
        // their own average, with nothing of the first price left in it.
        const mistyped = buy(10, 5000);
        writeOff(10);
        buy(100, 55);
        edit(mistyped, {}, {price: 50});
      },
      {average: 55, warehouse: 100, costs: [500]},
    ],
    'a line added to an older purchase and taken out again': [
      ({cable, deps, db, material, later, buy, writeOff}) => {
        later();
        const pipe = {material_id: material({name: 'Труба'}), qty: 1, price: 70};
        const older = buy(1, 1, null, {items: [pipe]});
        buy(10, 100);
        writeOff(9);
        const input = {doc_date: '2026-03-10', items: [pipe]};
        const wrong = {material_id: cable, qty: 10, price: 500};
        // The wrong line would put 10 cables at 500 into a purchase older than the one at 100.
        // Once it is gone, the 9 used must cost 900 again and the 1 left must average 100.
        const added = updatePurchase(db, older, {...input, items: [pipe, wrong]}, deps);
        updatePurchase(db, added, input, deps);
      },
      {average: 100, warehouse: 1, costs: [900]},
    ],
    'a purchase that is deleted after more was bought': [
      ({db, deps, buy, writeOff}) => {
        // Written off before anything was bought, so these 5 wait for a price. With the purchase
        // at 1300 deleted they take theirs from the 20 at 100: cost 500, and 15 remain.
        writeOff(5);
        const mistyped = buy(5, 1300);
        buy(20, 100);
        deletePurchase(db, mistyped, deps);
      },
      {average: 100, warehouse: 15, costs: [500]},
    ],
    'the quantity, while the warehouse owes': [
      ({buy, writeOff, edit}, {house, dacha}) => {
        // The house has nothing, so the 18 are owed by the warehouse, not by the other object with
        // its 7. After the correction 3 − 18 = −15.
        writeOff(18, house);
        buy(7, 100, dacha);
        edit(buy(5, 100), {}, {qty: 3});
      },
      {dacha: 7, warehouse: -15},
    ],
    'the place, while the warehouse owes': [
      ({buy, writeOff, edit}, {house, dacha}) => {
        writeOff(18, house);
        // Moving the purchase away takes its 5 out of the warehouse, whose debt returns to the
        // full 18.
        edit(buy(5, 100), {object_id: dacha});
      },
      {dacha: 5, warehouse: -18},
    ],
    'the price that is in what is left and in what was used': [
      ({buy, writeOff, edit}) => {
        buy(10, 100);
        const mistyped = buy(10, 2000);
        writeOff(5);
        buy(15, 130);
        // At 200 the first two purchases average (1000 + 2000) / 20 = 150, so the 5 used cost 750.
        // The 15 left at 150 and the 15 at 130 then average 140.
        edit(mistyped, {}, {price: 200});
      },
      {average: 140, warehouse: 30, costs: [750]},
    ],
    'a price that came after what was used, though that was saved again later': [
      ({db, deps, cable, later, buy, writeOff, edit}) => {
        buy(10, 100);
        const used = writeOff(5);
        const mistyped = buy(5, 100);
        later();
        // Saving the use again with the same quantity must not make it younger than the second
        // purchase. It keeps 5 × 100 = 500, while the 5 left at 100 and 5 at 300 average 200.
        updateWriteoff(db, used, {material_id: cable, qty: 5, for_date: '2026-03-09'}, deps);
        edit(mistyped, {}, {price: 300});
      },
      {average: 200, warehouse: 10, costs: [500]},
    ],
    'the price of what was used before the quantity was corrected': [
      ({buy, writeOff, edit}) => {
        const mistyped = buy(10, 5000);
        writeOff(4);
        buy(10, 100);
        writeOff(8);
        // Only 2 remain of the first purchase although 4 were used before the next one, so the
        // later 10 cover the rest. With both at 100 the uses cost 400 and 800, and nothing is
        // left.
        const fewer = edit(mistyped, {}, {qty: 2});
        edit(fewer, {}, {price: 100});
      },
      {average: 100, warehouse: 0, costs: [400, 800]},
    ],
    'a price that was mistyped after its material was used up and the use saved again twice': [
      ({db, deps, cable, later, buy, writeOff, edit}) => {
        const old = buy(5, 100);
        // Only 5 were there, so 4 are owed and priced by the next purchase: 5 × 100 + 4 × 300 =
        // 1700. Neither the two savings nor the detour over 5000 may shift that split.
        let used = writeOff(9);
        buy(7, 300);
        for (let i = 0; i < 2; i++) {
          later();
          used = updateWriteoff(db, used, {material_id: cable, qty: 9}, deps);
        }
        const mistyped = edit(old, {}, {price: 5000});
        edit(mistyped, {}, {price: 100});
      },
      {average: 300, warehouse: 3, costs: [1700]},
    ],
    'more was used than lay there, which has been brought since': [
      ({db, deps, cable, later, buy, writeOff}, {dacha}) => {
        buy(10, 100);
        const used = writeOff(10, dacha);
        buy(100, 200, dacha);
        later();
        // The first 10 keep the price of the warehouse, 1000 in all; the 50 added come from what
        // has since been brought to the object, at 200 each. Together that is 11,000, and 50 stay
        // there.
        updateWriteoff(db, used, {material_id: cable, qty: 60, object_id: dacha}, deps);
      },
      {warehouse: 0, dacha: 50, costs: [11_000]},
    ],
    'a mistyped purchase that is deleted leaves no price behind': [
      ({db, deps, buy, writeOff}) => {
        buy(10, 100);
        const mistyped = buy(10, 2000);
        writeOff(5);
        deletePurchase(db, mistyped, deps);
      },
      {average: 100, warehouse: 5, costs: [500]},
    ],
  };

// The quantity at the second object is split off because the compared stock has no such field, and
// a partial match fails on an expected key that is absent.
test.each(Object.entries(CORRECTIONS))('%s', (_, [happens, {dacha, ...right}]) => {
  const books = editBooks();
  const {db, cable, object, at, card, booked} = books;
  const sites = {house: object(), dacha: object('Дача')};
  happens(books, sites);
  const stock = {
    average: card(cable)[2],
    warehouse: at(cable, null)[0],
    costs: booked().map(writeoff => writeoff.cost),
  };
  expect(stock).toMatchObject(right);
  if (dacha !== undefined) expect(at(cable, sites.dacha)).toEqual([dacha, 0]);
  expectPlacesMatchCards(db);
});

test.each(['never', 'before', 'after'])(
  'an object pays the right price of what its work used (saved again: %s)',
  savedAgain => {
    const {db, deps, cable, object, priced, work, later, buy, edit} = editBooks();
    const site = object();
    const line = priced(site);
    const mistyped = buy(10, 5000);
    later();
    let output = work(site, line, {writeoffs: [{material_id: cable, qty: 10}]});
    const saveAgain = () => {
      later();
      const {output: old, items, writeoffs} = getOutputForEdit(db, output)!;
      // Saving gives the output an id that the next saving has to use. Repricing must reach the
      // material through it, whether the saving came before or after the price was mended: 10 × 50
      // = 500.
      output = updateOutput(db, output, {...old, items, writeoffs, note: 'Кухня'}, deps);
    };
    buy(100, 55);
    if (savedAgain === 'before') saveAgain();
    edit(mistyped, {}, {price: 50});
    if (savedAgain === 'after') saveAgain();
    expect(getObjectFinance(db, site).material).toBe(500);
  },
);

test('a cost that another device has worked out moves by the correction alone', () => {
  const {db, buy, writeOff, edit, booked} = editBooks();
  const mistyped = buy(10, 300);
  writeOff(5);
  // It knew a cheaper purchase.
  db.update(writeoffs).set({cost: 500}).run();
  // The price rises by 10 for 5 used, so 50 is added to the stored 500. Working the cost out
  // afresh from the purchase known here would give 1550 and lose the other device's figure.
  edit(mistyped, {}, {price: 310});
  expect(booked()).toMatchObject([{cost: 550}]);
});

test('what another device used at its own price costs whole kopecks when its quantity is corrected', () => {
  const {db, deps, cable, object, buy, writeOff, later, booked} = editBooks();
  const site = object();
  buy(10, 100, site);
  const used = writeOff(3, site);
  db.update(writeoffs).set({elsewhere: true, cost: 1000, priced_at: deps.now()}).run();
  later();
  // Two thirds of 1000 is 666.67, which is rounded to 667.
  updateWriteoff(db, used, {material_id: cable, qty: 2, object_id: site}, deps);
  expect(booked().map(({cost}) => cost)).toEqual([667]);
});

test.each([
  ['knew a cheaper purchase', 300],
  ['alone knows the purchase', null],
])('a corrected quantity keeps the price of another device that %s', (_, price) => {
  const {db, deps, cable, later, buy, writeOff, booked} = editBooks();
  if (price !== null) buy(10, price);
  const used = writeOff(5);
  db.update(writeoffs).set({cost: 500}).run();
  later();
  // The stored 500 for 5 means 100 each, so 4 cost 400, whether the books here know a price of 300
  // or none at all.
  updateWriteoff(db, used, {material_id: cable, qty: 4}, deps);
  expect(booked()).toMatchObject([{cost: 400}]);
});

test("customer's material that was mistyped can be corrected below what was used, though none was ever bought", () => {
  const {cable, object, buy, writeOff, edit, at, booked} = editBooks();
  const house = object();
  const mistyped = buy(10, 0, house, {is_customer_supplied: true});
  writeOff(5, house);
  // With only 2 supplied by the customer, the other 3 of the 5 used are uncovered. They cost
  // nothing until something is bought, then 3 × 100 = 300.
  edit(mistyped, {}, {qty: 2});
  expect(at(cable, house)).toEqual([0, 0]);
  expect(booked()).toMatchObject([{qty: 5, customer_qty: 2, cost: 0}]);
  buy(10, 100, house);
  expect(booked()).toMatchObject([{cost: 300}]);
});

test.each([
  ['brought back', 400],
  ['corrected', 300],
])('what is %s after its card was merged with a dearer one keeps its price', (how, cost) => {
  const {db, deps, cable, material, later, buy, writeOff, booked} = editBooks();
  const dear = material({name: 'Кабель ВВГ'});
  buy(1, 1, null, {items: [{material_id: dear, qty: 10, price: 300}]});
  buy(10, 100);
  const used = writeOff(4);
  later();
  // The first card survives and takes in 10 at 300 beside its 6 left at 100, an average of 225.
  // The use made before the merge must stay at 100 each: 400 when restored, 300 when cut to 3.
  mergeMaterials(db, cable, dear, deps);
  later();
  if (how === 'corrected') {
    updateWriteoff(db, used, {material_id: cable, qty: 3}, deps);
  } else {
    deleteWriteoff(db, used, deps);
    later();
    // Relies on the deleted write-off being the first entry in the trash listing.
    restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
  }
  expect(booked()).toMatchObject([{cost}]);
});

describe('what crews have', () => {
  // Sets up 10 in the warehouse and 10 at the second object, then moves 6 from the warehouse to
  // the house and hands them to one crew member.
  function crewBooks() {
    const books = editBooks();
    const {db, deps, cable, object, later, buy} = books;
    const [house, dacha] = [object('Дом'), object('Дача')];
    const bought = buy(10, 100);
    buy(10, 100, dacha);
    const place = {material_id: cable, object_id: house, part: 'own', member_id: 'ivan'} as const;
    later();
    const way = {material_id: cable, to_object_id: house, qty: 6, move_date: '2026-03-10'};
    const move_id = insertMove(db, way, deps, {agreed: true});
    const handover = {...place, id: 'g', ref_id: 'h', source: 'handover', move_id} as const;
    addGiven(db, {...handover, qty: 6}, deps.now());
    const uses = (qty: number) => {
      later();
      // States outright that everything came from the object's own stock, so the split is given
      // and not worked out. The id of the write-off then ties together the negative entry in the
      // member's balance and the journal record.
      const taken = {customer: 0, objectOwn: qty};
      const id = createManualWriteoff(db, {material_id: cable, object_id: house, qty, taken}, deps);
      addGiven(db, {...place, id, ref_id: id, source: 'writeoff', qty: -qty}, deps.now());
      const request = {request_id: id, member_id: 'ivan', created_at: deps.now()};
      addToJournal(db, request, [{entity: 'writeoffs', id}]);
    };
    return {...books, house, dacha, bought, uses};
  }

  it('stays with them when the purchase that it came of goes', () => {
    const {db, deps, cable, house, dacha, bought, uses, later, at, booked} = crewBooks();
    uses(4);
    later();
    deletePurchase(db, bought, deps);
    const places = [null, house, dacha].map(place => at(cable, place)[0]);
    // The move of 6 stands without its purchase, so the warehouse goes to −6. The house keeps 6 −
    // 4 = 2.
    expect(places).toEqual([-6, 2, 10]);
    expect(booked()).toMatchObject([{object_own_qty: 4}]);
  });

  it('was taken from where they say, whatever else comes to light', () => {
    const {house, uses, buy, edit, booked} = crewBooks();
    const mistyped = buy(5, 100, house);
    buy(5, 0, house, {is_customer_supplied: true});
    uses(4);
    edit(mistyped, {}, {qty: 3});
    // The customer's 5 are also at hand, yet the stated split must survive the smaller purchase.
    expect(booked()).toMatchObject([{object_own_qty: 4, customer_qty: 0}]);
  });

  it('is not used by anybody else, nor carried away', () => {
    const {cable, house, bought, writeOff, move, edit, at, booked} = crewBooks();
    const there = edit(bought, {object_id: house}, {qty: 20});
    writeOff(12, house);
    move(2, house, null);
    // The house now has 11 + 6 = 17, of which the crew's 6 are out of reach. The write-off of 12
    // gets the other 11, nothing remains for the move of 2, and exactly those 6 are left.
    edit(there, {}, {qty: 11});
    expect(at(cable, house)).toEqual([6, 0]);
    expect(booked()).toMatchObject([{object_own_qty: 11}]);
  });
});
