/*
 * Checks which write-offs, works and moves change along with a corrected purchase, and what the
 * stock looks like once they have. A test enters purchases and their use, reads the purchase back
 * with getPurchaseForEdit, and hands it with the corrected input to followingRecords. That call
 * has to come before updatePurchase, because it compares the old lines with what lies in stock at
 * that moment. Tests that carry the correction out then call updatePurchase and, after it,
 * changeFollowing with the list found earlier. sacksBought and puttyBooks prepare books with a
 * clock that is moved on by hand, since the order of records decides which of them belong to a
 * purchase.
 */
import {expect, test} from 'vitest';
import {upsertNorm} from '#/ledger/prices/norms';
import {createMove} from '#/ledger/stock/moves';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {expectPlacesMatchCards} from '../../../tests/books/books';
import type {EditBooks} from '../../../tests/books/edited-books';
import {editBooks} from '../../../tests/books/edited-books';
import {openWorkBooks} from '../../../tests/books/work-books';
import {changeFollowing, followingRecords} from './following-records';
import {getPurchaseForEdit, updatePurchase} from './purchase-edits';
import type {PurchaseItem} from './purchases';

/**
 * Enters one history of purchases and write-offs and returns the id of the purchase that is to be
 * corrected, which need not be the first one entered.
 */
type Happens = (books: EditBooks, wrong: string, right: string) => string;

/** The purchase of 50 m was for another object; how much of it was written off goes along. */
test.each<[string, Happens, number[]]>([
  [
    'all of it',
    ({buy, writeOff}, wrong) => {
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
      // Uses are looked through from the last to the first, so 10 is expected before 20. Of 50
      // bought 20 still lie there, which leaves 30 to explain, and both write-offs fit into it.
      writeOff(10, wrong);
      return purchase;
    },
    [10, 20],
  ],
  [
    'none, while another purchase covers it',
    ({buy, writeOff}, wrong) => {
      const purchase = buy(50, 900, wrong);
      // With these 30 there are 80 in all, and 50 remain after the write-off. That is as much as
      // the corrected purchase brought, so nothing of it counts as used.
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
      return buy(50, 900, wrong);
    },
    [],
  ],
  [
    'none that was used where it belongs',
    ({buy, writeOff}, wrong, right) => {
      const purchase = buy(50, 900, wrong);
      // The wrong object still holds its full 50, so nothing is lacking there and this write-off
      // keeps its place.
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
  // Must be found while the purchase still stands on the wrong object; after updatePurchase the
  // stock there would no longer show how much of it was used.
  const found = followingRecords(db, saved, input);
  expect(found.map(({was}) => was.qty)).toEqual(along);
  // A purchase that goes from an object to the warehouse takes no write-offs along; only moves
  // between the two could follow, and there are none here.
  expect(followingRecords(db, saved, {...input, object_id: null})).toEqual([]);

  later();
  // Taken before the correction, as both are compared with the state after it.
  const [lay, cost] = [at(cable, wrong)[0], booked().reduce((sum, use) => sum + use.cost, 0)];
  updatePurchase(db, purchase, input, deps);
  changeFollowing(db, found, deps);
  const used = along.reduce((sum, qty) => sum + qty, 0);
  // The purchase takes 50 away and the write-offs that leave give back what they had used. In two
  // parts that is 20 + 30 - 50 = 0.
  expect(at(cable, wrong)[0]).toBe(lay + used - 50);
  // Had a write-off stayed behind or gone ahead without its material, the difference could have
  // been drawn from the warehouse, so that has to remain at zero.
  expect(at(cable, null)[0]).toBe(0);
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
  // Only write-offs made by hand are lowered when a purchase shrinks on the same card and object.
  // These 21 m belong to a work and stay, which is why 9 of the corrected 30 are left for the
  // rest.
  work(site, priced(site), {writeoffs: [{material_id: cable, qty: 21}]});
  for (const qty of written) writeOff(qty, site);
  const saved = getPurchaseForEdit(db, purchase)!;
  const [line] = saved.items;
  const input = {...saved.purchase, items: [{...line!, qty: 30}]};
  // With 279 written off nothing lies there, so 300 - 30 = 270 are too many and 9 remain. In two
  // parts the later 79 goes down to 0 first, and the other 191 come off the 200. With 5 written
  // off, 274 still lie there, more than the 270 that go, and nothing changes.
  const along = followingRecords(db, saved, input);
  later();
  updatePurchase(db, purchase, input, deps);
  changeFollowing(db, along, deps);
  const byHand = booked().filter(use => use.output_id === null);
  expect(byHand.map(({qty}) => qty)).toEqual(stays);
  expect([null, site].map(place => at(cable, place)[0])).toEqual([0, lies]);
});

test('what a purchase for another object no longer has was not used on the first one either', () => {
  const {db, cable, material, object, buy, writeOff} = editBooks();
  const [wrong, right] = [object('Дом'), object('Дача')];
  const items = [cable, material({name: 'Труба'})].map(material_id => {
    return {material_id, qty: 20, price: 900};
  });
  const purchase = buy(20, 900, wrong, {items});
  writeOff(15, wrong);
  const saved = getPurchaseForEdit(db, purchase)!;
  // The cable is missing from the corrected lines, so it has no share in the new object. Of its 20
  // m 5 still lie there; the 15 that were used go down to 0 on the first object instead of moving
  // to the second. The pipe was not used and yields nothing.
  const following = followingRecords(db, saved, {object_id: right, items: [items[1]!]});
  expect(following.map(({now}) => [now.qty, now.object_id])).toEqual([[0, wrong]]);
});

test('what goes over to another card of the same purchase was used all the same', () => {
  const {db, cable, material, object, buy, writeOff} = editBooks();
  const [site, pipe] = [object('Дом'), material({name: 'Труба'})];
  const linesOf = (other: string, qty = 37) => [
    {material_id: cable, qty: 27, price: 900},
    {material_id: other, qty, price: 900},
  ];
  // Both lines are of cable here and count as one material, 27 + 37 = 64, all of which is written
  // off below.
  const purchase = buy(64, 900, site, {items: linesOf(cable)});
  writeOff(56, site);
  writeOff(8, site);
  const saved = getPurchaseForEdit(db, purchase)!;
  const along = (items: ReturnType<typeof linesOf>) =>
    followingRecords(db, saved, {object_id: site, items});
  // The cable falls by 37 and the pipe rises by exactly 37, so the material was bought and used
  // under another card. Which write-off it was cannot be told, and none is changed.
  expect(along(linesOf(pipe))).toEqual([]);
  // One pipe does not account for the 37 that are gone, so the write-offs are lowered from the
  // last: 8 becomes 0, and the remaining 29 turn 56 into 27.
  expect(along(linesOf(pipe, 1)).map(({now}) => now.qty)).toEqual([0, 27]);
});

/** The wrong pipe was chosen on the receipt; some of it went into work, the rest was written off. */
test('what was used of a purchase becomes what was bought in truth', () => {
  const {db, deps, cable, material, object, buy, writeOff, priced, work, later, at, booked} =
    editBooks();
  const pipe = material({name: 'Труба'});
  const site = object('Дом');
  // This earlier cable covers the first work. Without it, that work would have to be explained by
  // the purchase under correction.
  buy(5, 900, site);
  const purchase = buy(20, 900, site);
  later();
  work(site, priced(site), {writeoffs: [{material_id: cable, qty: 5}]});
  later();
  work(site, priced(site), {writeoffs: [{material_id: cable, qty: 2}]});
  writeOff(10, site);
  writeOff(5, site);
  const saved = getPurchaseForEdit(db, purchase)!;
  const input = {...saved.purchase, items: [{...saved.items[0]!, material_id: pipe}]};
  // Of 25 bought 3 are left, so 17 of the 20 were used. Going back from the last use, 5, 10 and 2
  // make up these 17, and the first work's 5 no longer fits and stays cable.
  const along = followingRecords(db, saved, input);
  updatePurchase(db, purchase, input, deps);
  changeFollowing(db, along, deps);
  const used = booked().map(use => [use.material_id === pipe, use.output_id !== null, use.qty]);
  expect(used).toHaveLength(4);
  expect(used).toEqual(
    expect.arrayContaining([
      [true, false, 5],
      [true, false, 10],
      [true, true, 2],
      [false, true, 5],
    ]),
  );
  expect([at(cable, site)[0], at(pipe, site)[0]]).toEqual([0, 3]);
});

/** Ten of another make lay in the van; another ten had come before, or none. */
test.each([
  [0, [3, 1, 2], [0, 0, 5, 2]],
  [10, [], [5, 2, 10, 0]],
])(
  'what was used from the warehouse becomes what was bought in truth, unless %i of the other make lay there',
  (before, along, lies) => {
    const {db, deps, cable, material, object, buy, writeOff, priced, work, later, at} = editBooks();
    const [pipe, site, dacha] = [material({name: 'Труба'}), object('Дом'), object('Дача')];
    // With another 10 in the warehouse 15 - 5 = 10 remain there, enough for the whole purchase to
    // have lain untouched, so no record follows it.
    if (before > 0) buy(before, 900, null);
    const purchase = buy(10, 900, null);
    later();
    work(site, priced(site), {writeoffs: [{material_id: cable, qty: 2}]});
    later();
    createMove(
      db,
      {material_id: cable, to_object_id: dacha, qty: 3, move_date: '2026-03-10'},
      deps,
    );
    later();
    writeOff(1, dacha);
    const saved = getPurchaseForEdit(db, purchase)!;
    const input = {...saved.purchase, items: [{...saved.items[0]!, material_id: pipe}]};
    const found = followingRecords(db, saved, input);
    // Here 5 of the 10 have left the warehouse. The move of 3 comes first and does not reduce that
    // 5, because moved material is still to be used; the uses of 1 and 2 do. The move thus brings
    // pipe to the second object before the write-off there is changed.
    expect(found.map(({was}) => was.qty)).toEqual(along);
    later();
    updatePurchase(db, purchase, input, deps);
    changeFollowing(db, found, deps);
    expect([cable, pipe].flatMap(id => [null, dacha].map(place => at(id, place)[0]))).toEqual(lies);
  },
);

/** Two of it were bought beside a lamp. In truth it was of another make, and not two. */
test.each<[string, unit: string, isOnSite: boolean, used: number[], bought: number, is: number[]]>([
  ['less', 'м', true, [1], 1, [1]],
  ['less for the warehouse', 'м', false, [1], 1, [1]],
  ['more', 'м', true, [1, 1], 3, [1, 1]],
  ['unless it is less than was used', 'м', true, [1, 1], 1, []],
  ['unless that is counted otherwise', 'шт', true, [1], 1, []],
])('what was used becomes what was bought in truth: %s', (_, unit, isOnSite, used, bought, is) => {
  const {db, deps, cable, material, object, buy, writeOff, later, at} = editBooks();
  const site = object('Дом');
  const place = isOnSite ? site : null;
  const [right, lamp] = [material({name: 'Труба', unit}), material({name: 'Лампа'})];
  const linesOf = (material_id: string, qty: number) => [
    {material_id, qty, price: 900},
    {material_id: lamp, qty: 4, price: 100},
  ];
  const purchase = buy(2, 900, place, {items: linesOf(cable, 2)});
  for (const qty of used) writeOff(qty, site);
  const saved = getPurchaseForEdit(db, purchase)!;
  const input = {...saved.purchase, items: linesOf(right, bought)};
  // The new material stands in for the old one although the quantities differ, because it is the
  // one line that came for the one that went, is measured alike and is enough for what was used.
  // The lamp is in both versions and does not count.
  const found = followingRecords(db, saved, input);
  // Filtered by card, since a write-off that does not turn into the new material may still be
  // found, lowered on its old card.
  expect(found.flatMap(({now}) => (now.material_id === right ? now.qty : []))).toEqual(is);
  later();
  updatePurchase(db, purchase, input, deps);
  changeFollowing(db, found, deps);
  // In the two cases where nothing changes card, the write-offs of cable go down to 0, so no cable
  // is missing after its purchase line has gone.
  expect([cable, right].map(id => at(id, place)[0])).toEqual([0, bought - is.length]);
});

test('what was used of two wrong materials becomes what each of them was', () => {
  const {db, deps, cable, material, object, buy, writeOff} = editBooks();
  const [pipe, lamp] = [material({name: 'Труба'}), material({name: 'Лампа'})];
  const linesOf = (ids: string[]) => ids.map(material_id => ({material_id, qty: 10, price: 900}));
  const site = object('Дом');
  const other = material({name: 'Щит'});
  const purchase = buy(10, 900, site, {items: linesOf([cable, other])});
  writeOff(4, site);
  createManualWriteoff(db, {material_id: other, qty: 3, object_id: site}, deps);
  const saved = getPurchaseForEdit(db, purchase)!;
  // Both new lines have the quantity of both old ones, so they are paired in order. A new line is
  // dropped from the choice once it is taken; otherwise the second material would become pipe,
  // too.
  const following = followingRecords(db, saved, {object_id: site, items: linesOf([pipe, lamp])});
  expect(following.map(({now}) => [now.material_id, now.qty])).toEqual([
    [pipe, 4],
    [lamp, 3],
  ]);
});

/** Eight sacks of glue, entered as 8 kg; an hour passes before each further record. */
function sacksBought(name = 'Клей 25 кг', unit = 'кг') {
  const books = openWorkBooks('2026-03-10T06:00:00.000Z');
  const {db, deps, material, object, buy} = books;
  let hour = Date.parse(deps.now());
  // The hour is kept between calls, so the clock only goes forward and later records sort after
  // earlier ones.
  const later = () => deps.at(new Date((hour += 3_600_000)).toISOString());
  const [glue, site] = [material({name, unit}), object()];
  const purchase = buy(glue, 8, 500_00);
  const writeOff = (qty: number) => {
    later();
    return createManualWriteoff(db, {material_id: glue, qty, object_id: site}, deps);
  };
  // Asks what would follow a correction without making it, so a test can try several corrections
  // on the same books.
  const corrected = (qty: number, price: number) => {
    const saved = getPurchaseForEdit(db, purchase)!;
    const items = [{material_id: glue, qty, price}];
    return {saved, items, alike: followingRecords(db, saved, {...saved.purchase, items})};
  };
  const correct = () => {
    // 8 at 500_00 and 200 at 20_00 come to the same sum, and 200 / 8 = 25 is the size in the
    // card's name, so uses are multiplied by 25.
    const {alike, items} = corrected(200, 20_00);
    later();
    updatePurchase(db, purchase, {doc_date: '2026-03-10', items}, deps);
    changeFollowing(db, alike, deps);
  };
  return {...books, glue, site, later, writeOff, corrected, correct};
}

test('what was used and moved of sacks is counted in kilos, as their purchase is', () => {
  const {db, deps, glue, site, object, priced, work, later, writeOff, correct, at, card} =
    sacksBought();
  later();
  const places = {from_object_id: null, to_object_id: site, move_date: '2026-03-10'};
  createMove(db, {material_id: glue, qty: 3, ...places}, deps);
  writeOff(2);
  later();
  work(site, priced(site), {writeoffs: [{material_id: glue, qty: 1}]});
  later();
  const garage = object('Гараж');
  // Nothing was moved to this object, so its sack comes from the warehouse. It is recounted as
  // well, because uses are looked for wherever the material went.
  work(garage, priced(garage), {writeoffs: [{material_id: glue, qty: 1}]});
  correct();
  // In kilos 75 were moved to the object and 50 + 25 used there, which leaves 0. The warehouse
  // keeps 200 - 75 - 25 = 100.
  expect([at(glue, site)[0], at(glue, null)[0], card(glue)]).toEqual([0, 100, [100, 0, 20_00]]);
  expectPlacesMatchCards(db);
});

// Uses are recounted when the quantity grows by the pack size and the material is weighed. The
// size comes from the name or, failing that, from a growth of at least 4 times for the same sum:
// 200 / 8 = 25. A growth of 10 does not match a 25 kg name, and without a size in the name it does
// not pass if the sum grows, too. Uses of 5 + 6 exceed the 8 that were bought, so they cannot have
// been sacks.
test.each<
  [string, name: string, unit: string, used: number[], to: [number, number], now: number[]]
>([
  ['sacks', 'Клей 25 кг', 'кг', [2, 0.5], [200, 20_00], [12.5, 50]],
  ['of a size that only the correction tells', 'Клей', 'кг', [2], [200, 20_00], [50]],
  ['more that was bought', 'Клей', 'кг', [2], [80, 500_00], []],
  ['a slip', 'Клей 25 кг', 'кг', [2], [80, 50_00], []],
  ['kilos, as there were no so many sacks', 'Клей 25 кг', 'кг', [5, 6], [200, 20_00], []],
  ['metres, of a coil', 'Кабель', 'м', [2], [800, 5_00], []],
])('what was used is taken for %s', (_, name, unit, used, [qty, price], now) => {
  const {writeOff, corrected} = sacksBought(name, unit);
  used.forEach(writeOff);
  expect(corrected(qty, price).alike.map(({now}) => now.qty)).toEqual(now);
});

test('what was used before, or worked out by a norm, is no sack', () => {
  const {db, deps, glue, site, buy, workType, priced, work, later, corrected, writeOff} =
    sacksBought();
  const laying = workType('Плитка');
  upsertNorm(db, {work_type_id: laying, material_id: glue, qty_per_unit: 4}, deps);
  later();
  // The quantity agrees with the norm, which counts in the card's own unit, so it is left as kilos
  // though it would fit into 8 sacks.
  work(site, priced(site, 100, laying), {writeoffs: [{material_id: glue, qty: 4}]});
  expect(corrected(200, 20_00).alike).toEqual([]);
  writeOff(1);
  // Sets the write-off before the second purchase; a record of the same moment would count as
  // entered since.
  later();
  const next = getPurchaseForEdit(db, buy(glue, 4, 500_00))!;
  expect(
    followingRecords(db, next, {items: [{material_id: glue, qty: 100, price: 20_00}]}),
  ).toEqual([]);
});

/** 10 and 2 sacks were entered as kilos; of 50 real kilos 25 were used. */
test.each<
  [string, isOnSite: boolean, used: [number[], number[]], order: [number, number], lie: number[]]
>([
  ['for two objects', true, [[4, 6], [2]], [0, 1], [25, 25]],
  ['for two objects, partly used', true, [[4], [2]], [0, 1], [175, 175]],
  ['for two objects, the later first', true, [[4, 6], [2]], [1, 0], [25, 25]],
  ['for the warehouse', false, [[4, 6], [2]], [0, 1], [25, 25]],
  ['for the warehouse, the later first', false, [[4, 6], [2]], [1, 0], [25, 25]],
  ['for the warehouse, some of both for one work', false, [[7], [4, 1]], [0, 1], [1, 25]],
])('two purchases of sacks %s are put right one by one', (_, isOnSite, used, order, lie) => {
  const {db, deps, object, material, buy, card} = openWorkBooks('2026-03-10T06:00:00.000Z');
  const glue = material({name: 'Клей', unit: 'кг'});
  const sites = [object('Дом'), object('Квартира')] as const;
  let hour = Date.parse(deps.now());
  const later = () => deps.at(new Date((hour += 3_600_000)).toISOString());
  const bring = (site: number, qty: number, price: number, uses: number[]) => {
    const id = buy(glue, qty, price, isOnSite ? sites[site] : null);
    for (const use of uses) {
      later();
      createManualWriteoff(db, {material_id: glue, qty: use, object_id: sites[site]}, deps);
    }
    later();
    return id;
  };
  const purchases = [bring(0, 10, 450_00, used[0]), bring(1, 2, 450_00, used[1])];
  // Real kilos that have to stay as they are: 18_00 is less than half of 450_00, so this purchase
  // is not taken for sacks, and 25 is more than either of the other two brought.
  bring(1, 50, 18_00, [25]);
  const left = order.map(which => {
    const saved = getPurchaseForEdit(db, purchases[which]!)!;
    const items = [{material_id: glue, qty: saved.items[0]!.qty * 25, price: 18_00}];
    const input = {...saved.purchase, items};
    // Where 7, 4 and 1 were used of 10 and 2 sacks, the first correction leaves the last 1 to the
    // other purchase and recounts 4 and 7. That makes 250 + 2 + 50 - 275 - 1 - 25 = 1 for a while;
    // the second correction turns the 1 into 25 and the stock into 25.
    const following = followingRecords(db, saved, input);
    updatePurchase(db, purchases[which]!, input, deps);
    changeFollowing(db, following, deps);
    later();
    // Read after each correction, because the stock has to be right between the two as well as at
    // the end.
    return card(glue)[0];
  });
  expect(left).toEqual(lie);
  expectPlacesMatchCards(db);
});

/** The same putty on two cards: a sack is 20 kg, as the sum that was paid tells. */
function puttyBooks() {
  const books = sacksBought();
  const {db, deps, material, later, card} = books;
  const sacks = material({name: 'Шпаклёвка Vetonit мешок', unit: 'шт'});
  const kilos = material({name: 'Шпаклёвка финишная', unit: 'кг'});
  const move = (qty: number, to_object_id: string) => {
    const places = {from_object_id: null, to_object_id, move_date: '2026-03-10'};
    createMove(db, {material_id: sacks, qty, ...places}, deps);
    later();
  };
  const use = (material_id: string, qty: number) => {
    createManualWriteoff(db, {material_id, qty, object_id: books.site}, deps);
    later();
  };
  /** Puts the purchase on the card in kilos, and returns what both cards hold then. */
  const recount = (purchase: string) => {
    const saved = getPurchaseForEdit(db, purchase)!;
    const [{qty, price}] = saved.items as [PurchaseItem];
    // Twenty times the quantity at a twentieth of the price keeps the sum. As the units of the
    // cards differ, the equal sum is what marks this as a recount and multiplies the uses by 20; a
    // price of 0 gives equal sums as well.
    const input = {
      ...saved.purchase,
      items: [{material_id: kilos, qty: qty * 20, price: price / 20}],
    };
    const following = followingRecords(db, saved, input);
    later();
    updatePurchase(db, purchase, input, deps);
    changeFollowing(db, following, deps);
    expectPlacesMatchCards(db);
    return [card(sacks)[0], card(kilos)[0]];
  };
  return {...books, sacks, kilos, move, use, recount};
}

test.each([
  ['the warehouse', false, 500_00],
  ['the object', true, 500_00],
  ['the object, by the customer', true, 0],
])(
  'sacks that were brought to %s and go over to a card in kilos are used in kilos',
  (_, isOnSite, price) => {
    const {db, deps, site, buy, workType, priced, work, later, at, ...putty} = puttyBooks();
    const {sacks, kilos, move, use, recount} = putty;
    const filling = workType('Шпаклевание');
    // On a change of card a quantity worked out by a norm is recounted with the rest. The norm
    // keeps a use as it is only where the card stays the same.
    upsertNorm(db, {work_type_id: filling, material_id: sacks, qty_per_unit: 1.2}, deps);
    const is_customer_supplied = price === 0;
    const purchase = buy(sacks, 6, price, isOnSite ? site : null, {is_customer_supplied});
    later();
    if (!isOnSite) move(2, site);
    use(sacks, 0.5);
    const writeoffs = [
      {material_id: sacks, qty: 1.2},
      {material_id: kilos, qty: 3},
    ];
    work(site, priced(site, 100, filling), {writeoffs});
    // The 0.5 and 1.2 sacks become 10 and 24 kilos, beside the 3 that the work had taken in kilos
    // from the start.
    expect(recount(purchase)).toEqual([0, 120 - 10 - 24 - 3]);
    expect(at(kilos, site)[is_customer_supplied ? 1 : 0]).toBe(isOnSite ? 83 : 3);
  },
);

test('sacks of two purchases go over to kilos one after the other', () => {
  const {site, buy, later, sacks, move, use, recount} = puttyBooks();
  const purchases = [buy(sacks, 6, 500_00), buy(sacks, 6, 500_00)];
  later();
  move(5, site);
  move(5, site);
  use(sacks, 8);
  use(sacks, 1);
  // The use of 1 fits into the 6 sacks and becomes 20 kilos, but the 8 does not and stays in
  // sacks: 6 - 8 = -2 until the other purchase is corrected.
  expect(recount(purchases[0]!)).toEqual([-2, 100]);
  // The 2 sacks that are short are added to the 6 of this purchase, so the use of 8 fits now and
  // becomes 160 kilos: 240 - 20 - 160 = 60.
  expect(recount(purchases[1]!)).toEqual([0, 60]);
});

test('sacks go over to kilos also where work has taken kilos that were never bought', () => {
  const {site, buy, later, sacks, kilos, move, use, recount} = puttyBooks();
  // Entered before any purchase of putty, so the kilos start at -50 and the result is 120 - 50 -
  // 20 = 50.
  use(kilos, 50);
  const purchase = buy(sacks, 6, 500_00);
  later();
  move(5, site);
  use(sacks, 1);
  expect(recount(purchase)).toEqual([0, 50]);
});

test('one work takes two materials anew that were counted in sacks', () => {
  const {db, deps, glue, site, buy, material, priced, work, later, card} = sacksBought();
  const plaster = material({name: 'Ротбанд 30 кг', unit: 'кг'});
  const both = [glue, plaster];
  const items = both.map(material_id => ({material_id, qty: 4, price: 500_00}));
  const purchase = buy(glue, 4, 500_00, site, {items});
  later();
  work(site, priced(site), {writeoffs: both.map(material_id => ({material_id, qty: 1}))});
  const saved = getPurchaseForEdit(db, purchase)!;
  const kilos = [100, 120].map((qty, at) => ({...items[at]!, qty, price: 20_00}));
  const input = {...saved.purchase, items: kilos};
  const following = followingRecords(db, saved, input);
  later();
  updatePurchase(db, purchase, input, deps);
  // Both changes carry the id of the same work and are made in one update. The glue becomes 25 and
  // the plaster 30, so 8 + 100 - 25 = 83 and 120 - 30 = 90 remain; the 8 are from the purchase
  // that sacksBought made.
  changeFollowing(db, following, deps);
  expect(both.map(id => card(id)[0])).toEqual([83, 90]);
});
