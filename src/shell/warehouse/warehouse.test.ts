/*
 * Checks what the warehouse screen says and which of its groups start open. The text helpers get
 * literal rows where the wording alone matters. Where the numbers depend on bookkeeping, the tests
 * buy, wish, write off and move in an in-memory database and feed what the ledger lists back into
 * the helpers. Quantities are plain numbers and prices are whole kopecks throughout.
 */
import {expect, it, test} from 'vitest';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {setSetting} from '#/db/settings';
import {addBuyItem, listOpenBuy} from '#/ledger/buying/buy-list';
import {createMove} from '#/ledger/stock/moves';
import {listWarehouseByObject} from '#/ledger/stock/warehouse';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {openBooks} from '../../../tests/books/books';
import {groupSubtitle, isOpened, readOpened, saveOpened} from './material-groups';
import {buySubtitle, lineQty, materialSubtitle, takenFrom} from './stock-texts';

/**
 * The formatted texts hold non-breaking spaces, which look like ordinary ones in a failed
 * comparison, so they are swapped before comparing.
 */
const plain = (text: string) => text.replaceAll('\u00a0', ' ');

test.each([
  ['a short list', 12, 5, true],
  ['a long list', 13, 5, false],
  ['a long list in one group', 40, 1, true],
])('%s starts with its groups open: %#', (_, materials, groups, open) => {
  // With five groups, 12 materials still open them and 13 don't, while a single group opens even
  // with 40. The second check turns the default round: a stored choice wins either way.
  expect(isOpened({}, 'cable', {materials, groups})).toBe(open);
  expect(isOpened({cable: !open}, 'cable', {materials, groups})).toBe(!open);
});

it('keeps which groups the user opened, and reads a damaged choice as none', () => {
  const db = memoryDb();
  const deps = fixedDeps();
  expect(readOpened(db)).toEqual({});
  saveOpened(db, {cable: true, other: false}, deps);
  expect(readOpened(db)).toEqual({cable: true, other: false});
  // Broken JSON and an array give no choices at all, but a bad value loses just its own entry:
  // "yes" is dropped and `other` survives.
  for (const [stored, read] of [
    ['{"cable":', {}],
    ['["cable"]', {}],
    ['{"cable":"yes","other":true}', {other: true}],
  ] as const) {
    setSetting(db, 'warehouse_groups', stored, deps);
    expect(readOpened(db)).toEqual(read);
  }
});

it('counts a shortage as nothing in the value of a group', () => {
  // 10.5 × 10 001 is 105 010.5 kopecks, rounded to 1 050,11 ₽. Counted in, the shortage would take
  // 200 000 kopecks off; it still counts as a position and as running low.
  const cable = {own_qty: 10.5, avg_price: 10_001, is_low: false};
  const shortage = {own_qty: -40, avg_price: 5000, is_low: true};
  expect(plain(groupSubtitle([cable, shortage]))).toBe('2 поз. · 1 050,11 ₽ · мало 1');
  expect(plain(groupSubtitle([cable]))).toBe('1 поз. · 1 050,11 ₽');
});

test.each([
  ['only at the warehouse', [{place: 'склад', qty: 5}], ''],
  ['on one object', [{place: 'Дача', qty: 5}], 'Дача - 5 · '],
  [
    'at both',
    [
      {place: 'склад', qty: 1.5},
      {place: 'Дача', qty: 5},
    ],
    'склад 1,5 · Дача - 5 · ',
  ],
])('names the places of a material that lies %s', (_, places, text) => {
  const material = {avg_price: 5050, unit: 'м', customer_qty: 0, is_low: false};
  expect(plain(materialSubtitle(material, places))).toBe(`${text}ср. цена 50,50 ₽ за м`);
});

test('what the customer owns and what runs low stand at the end', () => {
  const material = {avg_price: 0, unit: 'м', customer_qty: 3, is_low: true};
  expect(plain(materialSubtitle(material))).toBe('ср. цена 0 ₽ за м · заказчика 3 м · мало');
  // In floating point 0.1 + 0.2 is 0.30000000000000004, so the sum has to be rounded before it is
  // shown.
  const line = {material_id: 'm', name: 'Кабель', unit: 'м', own: 0.1, customer: 0.2};
  expect(lineQty(line)).toBe('0,3\u00a0м (заказчика 0,2)');
});

test('a buy item says how much, where to, by when, what to mind and what lies in the warehouse', () => {
  const {db, deps, object, material, buy} = openBooks();
  const [cottage, cable] = [object('Дача'), material()];
  buy(cable, 17, 70_00);
  buy(cable, 5, 70_00, cottage);
  const wanted = {name: '', material_id: cable, qty: 100, object_id: cottage, note: 'чёрный'};
  const due_date = '2026-03-12';
  // The two wishes differ only in who buys, and just the user's own one mentions the 17 m in the
  // warehouse. The 5 m on the cottage are not counted there.
  for (const who of ['self', 'customer'] as const) {
    addBuyItem(db, {...wanted, who, due_date}, deps);
  }
  const [own, his] = listOpenBuy(db).map(item => plain(buySubtitle(item)));
  expect(his).toBe('100 м · Дача · к 12.03.2026 · чёрный');
  expect(own).toBe(`${his} · на складе 17 м`);
  const [, item] = listOpenBuy(db);
  expect(buySubtitle({...item!, qty: null, due_date: null}, {underObject: true})).toBe('чёрный');
});

test('what was bought for an item and has made it smaller is not offered for its rest', () => {
  const {db, deps, object, material, buy} = openBooks();
  const [cottage, pipe, cable] = [object('Дача'), material({name: 'Труба'}), material()];
  buy(cable, 15, 70_00);
  // Of 50 wanted, 20 + 5 are bought, which leaves 25. The warehouse then holds 35 m of cable, but
  // 20 of them already reduced the wish, so 15 are offered. For the pipe 20 - 20 leaves nothing to
  // mention.
  for (const material_id of [pipe, cable]) {
    const wish = {name: '', material_id, qty: 50, object_id: cottage, who: 'self' as const};
    addBuyItem(db, wish, deps);
    deps.at('2026-03-10T10:00:00.000Z');
    buy(material_id, 20, 70_00);
    buy(material_id, 5, 70_00, cottage);
  }
  const left = listOpenBuy(db).map(item => plain(buySubtitle(item)));
  expect(left).toEqual(['25 м · Дача', '25 м · Дача · на складе 15 м']);
});

it('offers to bring what the warehouse lacks from the object where the books still have it', () => {
  const {db, deps, object, material, buy} = openBooks();
  const [flat, shop, cable] = [object('Квартира'), object('Магазин'), material()];
  buy(cable, 58, 70_00, flat);
  // Nothing was bought for the shop, so this write-off leaves the warehouse 47.25 short. The offer
  // is that lack and not the 58 lying on the flat.
  createManualWriteoff(db, {material_id: cable, qty: 47.25, object_id: shop}, deps);
  const offered = (isOwners = false) => {
    const {general, objects} = listWarehouseByObject(db);
    const places = objects.map(({object_id: id, ...place}) => ({...place, id, isOwners}));
    return general.map(line => takenFrom(line, places));
  };
  expect(offered(true)).toEqual([null]);
  expect(offered()).toEqual([{id: flat, name: 'Квартира', qty: 47.25}]);
  const move = {material_id: cable, from_object_id: flat, to_object_id: null, qty: 47.25};
  createMove(db, {...move, move_date: '2026-03-10'}, deps);
  // The move covers the shortage, so the warehouse has no line left and the list is empty, unlike
  // the `[null]` of a line without an offer.
  expect(offered()).toEqual([]);
});
