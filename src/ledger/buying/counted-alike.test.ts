/*
 * Checks how correcting a purchase from sacks to kilos carries over to what was used or moved
 * after it. Each test starts from the same purchase of 8 and adds records an hour apart, since
 * only those entered from the purchase on can count. The first test writes the correction and
 * compares the stock; the others stop at the list that countedAlike returns.
 */
import {expect, test} from 'vitest';
import {upsertNorm} from '#/ledger/prices/norms';
import {createMove} from '#/ledger/stock/moves';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {expectPlacesMatchCards} from '../../../tests/books/books';
import {openWorkBooks} from '../../../tests/books/work-books';
import {countAnew, countedAlike} from './counted-alike';
import {getPurchaseForEdit, updatePurchase} from './purchase-edits';

/** Eight sacks of glue, entered as 8 kg; an hour passes before each further record. */
function sacksBought(name = 'Клей 25 кг', unit = 'кг') {
  const books = openWorkBooks('2026-03-10T06:00:00.000Z');
  const {db, deps, material, object, buy} = books;
  let hour = Date.parse(deps.now());
  const later = () => deps.at(new Date((hour += 3_600_000)).toISOString());
  const [glue, site] = [material({name, unit}), object()];
  const purchase = buy(glue, 8, 500_00);
  const writeOff = (qty: number) => {
    later();
    return createManualWriteoff(db, {material_id: glue, qty, object_id: site}, deps);
  };
  const corrected = (qty: number, price: number) => {
    const saved = getPurchaseForEdit(db, purchase)!;
    const items = [{material_id: glue, qty, price}];
    return {saved, items, alike: countedAlike(db, saved, items)};
  };
  const correct = () => {
    // Worked out while the purchase still says 8, because the factor is new over saved: 200 / 8 =
    // 25. The records grow only after the purchase does, as 2 sacks become 50 kg.
    const {alike, items} = corrected(200, 20_00);
    later();
    updatePurchase(db, purchase, {doc_date: '2026-03-10', items}, deps);
    countAnew(db, alike, deps);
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
  work(garage, priced(garage), {writeoffs: [{material_id: glue, qty: 1}]});
  correct();
  // On the site 3 - 2 - 1 sacks leave 0, in kilos 75 - 50 - 25; the warehouse keeps 8 - 3 - 1 = 4
  // sacks, so 100 kg.
  expect([at(glue, site)[0], at(glue, null)[0], card(glue)]).toEqual([0, 100, [100, 0, 20_00]]);
  expectPlacesMatchCards(db);
});

// Without a size in the name, the sum has to stay about the same: 8 × 500 is 200 × 20, but not 80
// × 500. With one, the factor must equal it, and 80 / 8 = 10 is not 25. Use of 5 + 6 = 11 exceeds
// the 8 bought.
test.each<
  [string, name: string, unit: string, used: number[], to: [number, number], now: number[]]
>([
  ['sacks', 'Клей 25 кг', 'кг', [2, 0.5], [200, 20_00], [50, 12.5]],
  ['of a size that only the correction tells', 'Клей', 'кг', [2], [200, 20_00], [50]],
  ['more that was bought', 'Клей', 'кг', [2], [80, 500_00], []],
  ['a slip', 'Клей 25 кг', 'кг', [2], [80, 50_00], []],
  ['kilos, as there were no so many sacks', 'Клей 25 кг', 'кг', [5, 6], [200, 20_00], []],
  ['metres, of a coil', 'Кабель', 'м', [2], [800, 5_00], []],
])('what was used is taken for %s', (_, name, unit, used, [qty, price], now) => {
  const {writeOff, corrected} = sacksBought(name, unit);
  used.forEach(writeOff);
  expect(corrected(qty, price).alike.map(one => one.now)).toEqual(now);
});

test('what was used before, or worked out by a norm, is no sack', () => {
  const {db, deps, glue, site, buy, workType, priced, work, later, corrected, writeOff} =
    sacksBought();
  const laying = workType('Плитка');
  upsertNorm(db, {work_type_id: laying, material_id: glue, qty_per_unit: 4}, deps);
  later();
  work(site, priced(site, 100, laying), {writeoffs: [{material_id: glue, qty: 4}]});
  expect(corrected(200, 20_00).alike).toEqual([]);
  writeOff(1);
  later();
  // The write-off of 1 would fit into these 4 sacks, but it was entered before them.
  const next = getPurchaseForEdit(db, buy(glue, 4, 500_00))!;
  expect(countedAlike(db, next, [{material_id: glue, qty: 100, price: 20_00}])).toEqual([]);
});
