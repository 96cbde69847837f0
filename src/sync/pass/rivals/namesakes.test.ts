/*
 * Checks when a material card or a work type entered under the same name on two devices, before
 * either has heard of the other's, ends as one record on both, and when it stays two. openDevices
 * brings both devices to a common start by syncing them in turn, and returns helpers that buy on a
 * given device and read its cards and stock. A test then makes its entries apart, syncs the
 * devices alternately, and compares ids, quantities, prices or costs.
 */
import {describe, expect, test} from 'vitest';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {repeatedEntries} from '#/ledger/money/repeated';
import {createObject} from '#/ledger/objects/objects';
import {applyPriceChanges} from '#/ledger/prices/default-prices';
import {listNorms, upsertNorm} from '#/ledger/prices/norms';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {listWorkTypes} from '#/ledger/prices/work-types';
import {createMaterial, listMaterials} from '#/ledger/stock/materials';
import {placeQty} from '#/ledger/stock/places';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {teamHasOutgoing} from '#/sync/capture/state';
import {column, openSyncingBooks, PUSH} from '../../../../tests/sync/syncing-books';
import type {Device} from '../../../../tests/sync/three-devices';

const DAY = '2026-03-10';

async function openDevices() {
  const books = await openSyncingBooks();
  const desk = await books.secondPhone();
  for (const device of [books, desk, books]) await device.sync();
  // Each purchase brings its own new_material, so a call on either device before a sync makes a
  // card there under an id of its own. A null object_id stands for the warehouse.
  const buys = ({db, deps}: Device, object_id: string | null, qty: number, unit = 'шт') =>
    createManualPurchase(
      db,
      {
        ...{doc_date: DAY, object_id, supplier: 'Леруа'},
        items: [{new_material: {name: 'Клей', unit, is_consumable: true}, qty, price: 100}],
      },
      deps,
    );
  const cards = ({db}: Device) => listMaterials(db).filter(({name}) => name === 'Клей');
  // Gives one quantity per card of that name, so an expected [8] also proves that there is one
  // card, not two with 5 and 3.
  const lies = (device: Device, place: string | null) =>
    cards(device).map(({id}) => placeQty(device.db, id, place).own);
  return {...books, desk, buys, cards, lies};
}

test('what the phone has in its warehouse gets no second card when the desk buys the same', async () => {
  const books = await openDevices();
  const {desk, site, buys, cards, lies} = books;
  buys(books, null, 5);
  books.later(60);
  // The desk keeps a clock of its own; setting it to the phone's, which has just moved on, makes
  // the desk's purchase the later one.
  desk.deps.at(books.deps.now());
  buys(desk, site, 3);
  for (const device of [books, desk, books, desk]) {
    expect(await device.sync()).toMatchObject({kind: 'done', result: {pending: 0}});
  }
  expect(cards(books).map(({id}) => id)).toEqual(cards(desk).map(({id}) => id));
  // The phone's card counts 5 + 3 = 8 in stock, and averages 100 because both were bought at 100.
  expect([lies(books, null), lies(books, site), lies(desk, site)]).toEqual([[5], [3], [3]]);
  expect(cards(books)[0]).toMatchObject({stock_qty: 8, avg_price: 100});
});

test('the phone names a receipt that it has in its warehouse, and the desk on an object', async () => {
  const books = await openDevices();
  const {desk, site, buys} = books;
  buys(books, null, 5);
  buys(desk, site, 5);
  for (const device of [books, desk, books]) await device.sync();
  // The receipts agree in day, supplier, quantity and price and differ in place alone, so the
  // phone counts one entry made twice, of 5 × 100 = 500.
  const named = {name: 'Закупка', times: 2, amount: 500};
  expect(repeatedEntries(books.db)).toMatchObject([named]);
  expect(repeatedEntries(desk.db)).toEqual([]);
});

test('cards that both have sent at once become one', async () => {
  const books = await openDevices();
  const {desk, site, buys, lies, standIn} = books;
  buys(books, site, 5);
  buys(desk, site, 3);
  // The desk's whole sync runs while the phone's push is held back. The phone has thus built its
  // request without knowing the desk's card, which plain alternation of syncs would not bring
  // about.
  standIn.faults.add(PUSH, async (request, pass) => {
    await desk.sync();
    return pass(request);
  });
  for (const device of [books, desk, books, desk, books]) await device.sync();
  expect([lies(books, site), lies(desk, site)]).toEqual([[8], [8]]);
  for (const {db} of [books, desk]) expect(teamHasOutgoing(db)).toBe(false);
});

test('a card in another unit is another material', async () => {
  const books = await openDevices();
  books.buys(books, null, 5, 'кг');
  books.buys(books.desk, books.site, 3);
  for (const device of [books.desk, books]) await device.sync();
  expect(books.cards(books)).toHaveLength(2);
});

// Letter case, the sign between the numbers (× or х) and the decimal mark (comma or point) make no
// difference. A lost decimal mark does, as 2,5 is not 25, and so does a space in place of a
// hyphen.
test.each([
  ['Кабель ВВГнг-LS 3×2,5', 'кабель ВВГнг-LS 3х2.5', true],
  ['Кабель ВВГнг-LS 3×2,5', 'Кабель ВВГнг-LS 3х25', false],
  ['Кабель ВВГнг-LS 3×2,5', 'Кабель ВВГнг LS 3×2,5', false],
])(
  '«%s», used on the phone, is what the desk has bought as «%s»: %s',
  async (used, bought, areOne) => {
    const {desk, site, ...phone} = await openDevices();
    const cable = createMaterial(
      phone.db,
      {name: used, unit: 'м', is_consumable: false},
      phone.deps,
    );
    // Nothing has been bought on the phone yet, so these 4 m cost 0. If the desk's purchase proves
    // to be of the same card, they cost 4 × 100 = 400; with two cards they stay at 0.
    createManualWriteoff(phone.db, {material_id: cable, object_id: site, qty: 4}, phone.deps);
    phone.later(60);
    desk.deps.at(phone.deps.now());
    const new_material = {name: bought, unit: 'м', is_consumable: false};
    const items = [{new_material, qty: 10, price: 100}];
    createManualPurchase(desk.db, {doc_date: DAY, object_id: site, items}, desk.deps);
    for (const device of [desk, phone, desk, phone]) await device.sync();
    for (const {db} of [phone, desk]) {
      expect(listMaterials(db)).toHaveLength(areOne ? 1 : 2);
      expect(column(db, 'SELECT cost FROM writeoffs')).toEqual([areOne ? 400 : 0]);
    }
  },
);

describe('a price list of his own', () => {
  const load = ({db, deps}: Device, price: number) =>
    applyPriceChanges(
      db,
      ['Штроба', 'Гильза'].map(name => ({name, unit: 'м', price})),
      deps,
    );
  const listed = ({db}: Device) =>
    listWorkTypes(db).flatMap(({id, name, default_price}) =>
      name === 'Штроба' || name === 'Гильза' ? [[id, name, default_price]] : [],
    );

  // No object uses the works here, and the glue is named by the norm alone; both must still
  // arrive.
  test('reaches the desk with its norms before any object has taken it', async () => {
    const {desk, ...phone} = await openDevices();
    load(phone, 500);
    const glue = {name: 'Клей', unit: 'кг', is_consumable: true};
    const material_id = createMaterial(phone.db, glue, phone.deps);
    const work_type_id = listed(phone)[0]![0] as string;
    upsertNorm(phone.db, {work_type_id, material_id, qty_per_unit: 2}, phone.deps);
    for (const device of [phone, desk]) await device.sync();
    expect(listed(desk)).toEqual(listed(phone));
    expect(listNorms(desk.db)).toMatchObject([{material_name: 'Клей', qty_per_unit: 2}]);
  });

  test.each([0, 1])(
    'that both have loaded stands once, at the later prices: device %i later',
    async i => {
      const {desk, ...phone} = await openDevices();
      // Device i loads last: 0 is the phone, 1 the desk. The phone syncs first either way, so in
      // case 0 the later prices are sent first, and 700 must still win over 500.
      const [first, second] = i ? [phone, desk] : [desk, phone];
      first.deps.at('2026-05-01T09:00:00.000Z');
      load(first, 500);
      second.deps.at('2026-05-02T09:00:00.000Z');
      load(second, 700);
      const cafe = createObject(second.db, {name: 'Кафе'}, second.deps);
      for (const device of [phone, desk, phone, desk]) await device.sync();
      expect(listed(phone).map(([, ...work]) => work)).toEqual([
        ['Гильза', 700],
        ['Штроба', 700],
      ]);
      // Here the ids are compared too, so both devices must have kept the same two records.
      expect(listed(desk)).toEqual(listed(phone));
      for (const {db} of [phone, desk]) {
        expect(listObjectPrice(db, cafe).filter(({name}) => name === 'Штроба')).toHaveLength(1);
      }
    },
  );
});
