/*
 * Checks that write-offs follow a purchase when it is corrected to another object, a smaller
 * quantity or another material. The tests build stock through the helpers of one set of test
 * books, then correct the purchase in a fixed order. `writeoffsAlong` looks first, because it
 * compares the stock still lying there with the old purchase; then `updatePurchase` changes the
 * purchase, and `takeAlong` applies what was found. Stock, quantities and cost are read back from
 * the same books.
 */
import {expect, test} from 'vitest';
import type {EditBooks} from '../../../tests/books/edited-books';
import {editBooks} from '../../../tests/books/edited-books';
import {getPurchaseForEdit, updatePurchase} from './purchase-edits';
import {takeAlong, writeoffsAlong} from './writeoffs-along';

type Happens = (books: EditBooks, wrong: string, right: string) => string;

/** The purchase of 50 m was for another object; how much of it was written off goes along. */
test.each<[string, Happens, number[]]>([
  [
    'all of it',
    ({buy, writeOff}, wrong) => {
      // Nothing of the 50 is left, so all 50 are lacking and the single write-off fits whole.
      const purchase = buy(50, 900, wrong);
      writeOff(50, wrong);
      return purchase;
    },
    [50],
  ],
  [
    'in two parts',
    ({buy, writeOff}, wrong) => {
      const purchase = buy(50, 900, wrong);
      writeOff(20, wrong);
      // 20 of 50 still lie there, so 30 are lacking. The newest write-off is taken first, hence 10
      // before 20 in the expected list.
      writeOff(10, wrong);
      return purchase;
    },
    [10, 20],
  ],
  [
    'none, while another purchase covers it',
    ({buy, writeOff}, wrong) => {
      const purchase = buy(50, 900, wrong);
      // The second purchase leaves 80 - 30 = 50 in stock, enough to take the whole first purchase
      // away: nothing is lacking.
      buy(30, 900, wrong);
      writeOff(30, wrong);
      return purchase;
    },
    [],
  ],
  [
    'none of what was used before it',
    ({buy, writeOff}, wrong) => {
      buy(30, 900, wrong);
      writeOff(30, wrong);
      // The later purchase is the one corrected. Its 50 still lie there untouched, so the earlier
      // write-off of 30 has no part in it.
      return buy(50, 900, wrong);
    },
    [],
  ],
  [
    'none that was used where it belongs',
    ({buy, writeOff}, wrong, right) => {
      const purchase = buy(50, 900, wrong);
      writeOff(10, right);
      return purchase;
    },
    [],
  ],
])('a purchase takes what was written off of it to its right object: %s', (_, happens, along) => {
  const books = editBooks();
  const {db, deps, cable, object, later, at, booked} = books;
  const [wrong, right] = [object('Дом Репино'), object('Квартира Морская')];
  const purchase = happens(books, wrong, right);
  const saved = getPurchaseForEdit(db, purchase)!;
  const input = {...saved.purchase, items: saved.items, object_id: right};
  const found = writeoffsAlong(db, saved, input);
  expect(found.map(({qty}) => qty)).toEqual(along);
  // Without a target object there is nowhere to take write-offs along to, so the search ends at
  // once.
  expect(writeoffsAlong(db, saved, {...input, object_id: null})).toEqual([]);

  later();
  // Both are read before the correction, as the later checks compare against them.
  const [lay, cost] = [at(cable, wrong)[0], booked().reduce((sum, use) => sum + use.cost, 0)];
  updatePurchase(db, purchase, input, deps);
  takeAlong(db, found, right, deps);
  const used = along.reduce((sum, qty) => sum + qty, 0);
  // The purchase takes 50 away and the moved write-offs give `used` back. In two parts that is 20
  // + 30 - 50 = 0.
  expect(at(cable, wrong)[0]).toBe(lay + used - 50);
  expect(at(cable, null)[0]).toBe(0);
  // Moving a write-off to the other object must not change what the use has cost in total.
  expect(booked().reduce((sum, use) => sum + use.cost, 0)).toBe(cost);
});

/** 300 m were typed for 30, and 21 m went into work. */
test.each<[string, number[], number[], number]>([
  ['as much as lay there', [279], [9], 0],
  ['in two parts', [200, 79], [9], 0],
  ['no more than there was', [5], [5], 4],
])('what was written off of a purchase goes down with it: %s', (_, written, stays, lies) => {
  const {db, deps, cable, object, buy, writeOff, priced, work, later, at, booked} = editBooks();
  const site = object('Дом');
  const purchase = buy(300, 900, site);
  later();
  work(site, priced(site), {writeoffs: [{material_id: cable, qty: 21}]});
  // With 279 written off, 300 - 30 - 0 = 270 are lacking, which leaves 9. With 200 and 79, the 79
  // goes entirely and the 200 keeps 9. With 5, 274 still lie there, more than the 270 taken off,
  // so nothing changes.
  for (const qty of written) writeOff(qty, site);
  const saved = getPurchaseForEdit(db, purchase)!;
  const [line] = saved.items;
  const input = {...saved.purchase, items: [{...line!, qty: 30}]};
  const along = writeoffsAlong(db, saved, input);
  later();
  updatePurchase(db, purchase, input, deps);
  takeAlong(db, along, site, deps);
  // The 21 m of the work are booked with an output and must stay out of this list: only write-offs
  // made by hand shrink with the quantity.
  const byHand = booked().filter(use => use.output_id === null);
  expect(byHand.map(({qty}) => qty)).toEqual(stays);
  // What lies on the site is 30 - 21 less what stays written off: 0 after 9, and 4 after 5.
  expect([null, site].map(place => at(cable, place)[0])).toEqual([0, lies]);
});

/** The wrong pipe was chosen on the receipt; some of it went into work, the rest was written off. */
test('what was used of a purchase becomes what was bought in truth', () => {
  const {db, deps, cable, material, object, buy, writeOff, priced, work, later, at, booked} =
    editBooks();
  const pipe = material({name: 'Труба'});
  const site = object('Дом');
  buy(5, 900, site);
  const purchase = buy(20, 900, site);
  later();
  work(site, priced(site), {writeoffs: [{material_id: cable, qty: 5}]});
  later();
  work(site, priced(site), {writeoffs: [{material_id: cable, qty: 2}]});
  writeOff(10, site);
  writeOff(5, site);
  const saved = getPurchaseForEdit(db, purchase)!;
  // The quantity stays 20. That equality is how the new material is recognised as standing in
  // place of the old one.
  const input = {...saved.purchase, items: [{...saved.items[0]!, material_id: pipe}]};
  // 3 of 25 are left, so 17 of the 20 are lacking. From the newest back, 5, 10 and the work's 2
  // use that up, and the older work keeps its 5 of cable.
  const along = writeoffsAlong(db, saved, input);
  updatePurchase(db, purchase, input, deps);
  takeAlong(db, along, site, deps);
  const used = booked().map(use => [use.material_id === pipe, use.output_id !== null, use.qty]);
  // `arrayContaining` lets extra rows pass and ignores order, so the count is checked separately.
  expect(used).toHaveLength(4);
  expect(used).toEqual(
    expect.arrayContaining([
      [true, false, 5],
      [true, false, 10],
      [true, true, 2],
      [false, true, 5],
    ]),
  );
  // The 5 of cable from the first purchase cover the older work, and 20 - 17 of the pipe remain.
  expect([at(cable, site)[0], at(pipe, site)[0]]).toEqual([0, 3]);
});
