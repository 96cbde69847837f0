/*
 * Runs outputs through a database and checks the stored rows, the refusals and the listing. Each
 * test opens its own books through siteBooks, changes them with the helpers it returns, and then
 * reads the tables directly or goes through getOutputDetails, listOutputs or draftWriteoffs. A
 * work entered without further input has one line of quantity 1 on 2026-03-10, and a test
 * overrides just the fields it is about. Order matters where a norm, a setting, a removal or the
 * clock has to change before the next call.
 */
import {describe, expect, it, test} from 'vitest';
import {materialUses, outputItems, outputPhotos, outputs, writeoffs} from '#/db/schema/ledger';
import {setSetting} from '#/db/settings';
import {upsertNorm} from '#/ledger/prices/norms';
import {removeObjectWork} from '#/ledger/prices/object-price-list';
import {updateMaterial} from '#/ledger/stock/materials';
import {expectPlacesMatchCards, expectRefused} from '../../../tests/books/books';
import {openWorkBooks} from '../../../tests/books/work-books';
import type {OutputInput} from './outputs';
import {draftWriteoffs} from './norm-material';
import {getOutputDetails, listOutputs} from './outputs';

/**
 * Adds to the helpers one object and one line of its price list at 333. With that price a quantity
 * of 1.5 gives a half rouble, so the rounding of amounts shows.
 */
function siteBooks() {
  const books = openWorkBooks();
  const site = books.object();
  return {...books, site, wiring: books.priced(site, 333)};
}

describe('an output', () => {
  it('is the sum of its rounded lines, at typed prices or those of the price list', () => {
    const {db, site, wiring, priced, work} = siteBooks();
    const socket = priced(site, 500);
    // The first quantity is rounded to 1.5 before it is priced, and 1.5 × 333 = 499.5 is stored as
    // 500. The line with quantity 0 is dropped without an error. A typed price of 0 is kept, since
    // the list price steps in just for a missing one. The total adds the stored amounts: 500 + 200
    // + 0 = 700.
    const id = work(site, wiring, {
      items: [
        {object_work_id: wiring, qty: 1.5004},
        {object_work_id: socket, qty: 0},
        {object_work_id: socket, qty: 2, price: 100},
        {object_work_id: socket, qty: 1, price: 0},
      ],
      note: `  ${'ш'.repeat(301)}`,
      photo_uris: ['file:1', 'file:2'],
    });
    // The note is trimmed before it is cut. Cut first, the two leading spaces would use up places
    // and leave 298 letters.
    const note = 'ш'.repeat(300);
    expect(db.select().from(outputs).all()).toMatchObject([
      {id, total: 700, source: 'manual', note},
    ]);
    expect(db.select().from(outputItems).all()).toMatchObject([
      {object_work_id: wiring, qty: 1.5, price: 333, amount: 500},
      {object_work_id: socket, qty: 2, price: 100, amount: 200},
      {object_work_id: socket, qty: 1, price: 0, amount: 0},
    ]);
    const photos = db.select().from(outputPhotos).all();
    expect(photos.map(({uri}) => uri)).toEqual(['file:1', 'file:2']);
  });

  it('takes its material, and uses what is reusable once', () => {
    const {db, site, wiring, work, material, buy, at} = siteBooks();
    const [cable, drill] = [material(), material({name: 'Бур', is_reusable: true})];
    buy(cable, 10, 100);
    buy(drill, 1, 4000);
    // The cable line of 0 is skipped. The drill has two lines, one of them for 5, yet leaves a
    // single use, because the quantity of a reusable material isn't passed on.
    const used = [
      {material_id: cable, qty: 3},
      {material_id: cable, qty: 0},
      {material_id: drill, qty: 5},
      {material_id: drill, qty: 1},
    ];
    const id = work(site, wiring, {writeoffs: used});
    expect(db.select().from(writeoffs).all()).toMatchObject([
      {output_id: id, object_id: site, qty: 3, cost: 300, for_date: null},
    ]);
    // The use carries the output's work date and a cost of 1000, a quarter of the 4000 paid. It is
    // a row of its own and no write-off.
    expect(db.select().from(materialUses).all()).toMatchObject([
      {output_id: id, material_id: drill, use_date: '2026-03-10', cost: 1000},
    ]);
    // Three of the ten metres of cable have left the warehouse, while the drill is still counted
    // there.
    expect([at(cable, null), at(drill, null)]).toEqual([
      [7, 0],
      [1, 0],
    ]);
    // The drill is missing here on purpose: the details read write-offs, and a use is not one.
    expect(getOutputDetails(db, id)).toEqual({
      items: [{object_work_id: wiring, name: 'Штроба', unit: 'м', qty: 1, price: 333, amount: 333}],
      writeoffs: [
        {material_id: cable, name: 'Кабель', unit: 'м', qty: 3, cost: 300, is_consumable: false},
      ],
    });
    expectPlacesMatchCards(db);
  });

  it("on a crew object has the owner's prices", () => {
    const {db, crewObject, priced, work} = siteBooks();
    const crew = crewObject();
    const wiring = priced(crew, 777);
    // The typed 5 is ignored on a crew object, so the total is the list price of 777.
    work(crew, wiring, {items: [{object_work_id: wiring, qty: 1, price: 5}]});
    expect(db.select().from(outputs).all()).toMatchObject([{total: 777}]);
  });

  it('may hold a work that has left the price list only if it held it before', () => {
    const {db, deps, site, wiring, work} = siteBooks();
    removeObjectWork(db, wiring, deps);
    const message = 'Работа убрана из прайса объекта - верните её в прайсе объекта';
    expectRefused(db, () => work(site, wiring), message);
    // The same input passes once the work's id is allowed, which is how an edit can keep a line
    // whose work was removed later.
    work(site, wiring, {allow_removed_work_ids: [wiring]});
  });

  // The cases follow the order of the checks. Date, volumes and prices are checked before the
  // database is read, so the unknown id 'none' doesn't matter there. A quantity of 0 is filtered
  // out and leaves no lines, but 0.0004 passes the filter and becomes 0 by rounding, hence the
  // other message. NaN fails because the check asks for "not above zero". A price of null is not
  // undefined, so it counts as typed and is refused.
  test.each<[string, Partial<OutputInput>]>([
    ['Некорректная дата работ', {work_date: '2026-02-30', items: []}],
    ['Укажите объём хотя бы по одной работе', {items: [{object_work_id: 'none', qty: 0}]}],
    ['Объём работ должен быть больше нуля', {items: [{object_work_id: 'none', qty: NaN}]}],
    ['Объём работ должен быть больше нуля', {items: [{object_work_id: 'none', qty: 0.0004}]}],
    [
      'Цена должна быть в рублях и не меньше нуля',
      {items: [{object_work_id: 'none', qty: 1, price: 1250.5}]},
    ],
    [
      'Цена должна быть в рублях и не меньше нуля',
      {items: [{object_work_id: 'none', qty: 1, price: null as unknown as number}]},
    ],
    ['Объект не найден или удалён', {object_id: 'gone'}],
    ['Работа не из прайса этого объекта', {items: [{object_work_id: 'none', qty: 1}]}],
    ['Материал не найден', {writeoffs: [{material_id: 'gone', qty: 1}]}],
  ])('is refused with "%s"', (message, input) => {
    const {db, site, wiring, work} = siteBooks();
    expectRefused(db, () => work(site, wiring, input), message);
  });

  // NaN slips past the `qty <= 0` test that skips empty lines and is refused at the write-off. By
  // then the output and its lines are inserted, so the transaction has to roll them back.
  it('is refused whole when a material has no proper quantity', () => {
    const {db, site, wiring, work, material} = siteBooks();
    const used = [{material_id: material(), qty: NaN}];
    const message = 'Количество списания должно быть больше нуля';
    expectRefused(db, () => work(site, wiring, {writeoffs: used}), message);
  });
});

test('the norms propose the material for the work', () => {
  const {db, deps, site, workType, priced, material, buy} = siteBooks();
  const [chasing, socket] = [workType(), workType('Розетка')];
  const [cable, gypsum] = [material({name: 'кабель'}), material({name: 'Гипс', unit: 'кг'})];
  const disc = material({name: 'Диск', is_consumable: true});
  buy(cable, 5, 100);
  const norm = (work_type_id: string, material_id: string, qty_per_unit: number) =>
    upsertNorm(db, {work_type_id, material_id, qty_per_unit}, deps);
  norm(chasing, cable, 0.3004);
  norm(socket, cable, 0.1004);
  norm(chasing, gypsum, 0.3);
  norm(socket, disc, 1);
  // The line with an unknown work adds nothing and raises no error.
  const lines = [
    {object_work_id: priced(site, 100, chasing), qty: 1},
    {object_work_id: priced(site, 100, socket), qty: 1},
    {object_work_id: 'gone', qty: 1},
  ];
  const names = () => draftWriteoffs(db, lines).map(({name}) => name);
  // Cable is 0.3004 + 0.1004 = 0.4008, stored as 0.401; rounding each share first would give 0.4.
  // Gypsum and disc are proposed although just the cable was bought.
  expect(draftWriteoffs(db, lines)).toEqual([
    {material_id: gypsum, name: 'Гипс', unit: 'кг', qty: 0.3},
    {material_id: disc, name: 'Диск', unit: 'м', qty: 1},
    // Added first, then rounded.
    {material_id: cable, name: 'кабель', unit: 'м', qty: 0.401},
  ]);
  // In this mode consumables are left out of the proposal, so the disc goes. The cable follows as
  // soon as its card is marked consumable.
  setSetting(db, 'consumables_mode', 'monthly_sum', deps);
  expect(names()).toEqual(['Гипс', 'кабель']);
  updateMaterial(db, cable, {name: 'Провод', unit: 'м', is_consumable: true}, deps);
  expect(names()).toEqual(['Гипс']);
  expect(draftWriteoffs(db, [{object_work_id: 'gone', qty: 0}])).toEqual([]);
});

test('outputs are listed by the day of work, then by entry', () => {
  const {db, deps, site, wiring, work, object, priced} = siteBooks();
  const other = object('Дача');
  const early = work(site, wiring, {work_date: '2026-03-01'});
  const first = work(site, wiring);
  // Both outputs have the same work date, so the clock must move before the second is entered: the
  // time of entry decides their order.
  deps.at('2026-03-10T10:00:00.000Z');
  const second = work(other, priced(other));
  const ids = (...filter: [string?, number?]) => listOutputs(db, ...filter).map(({id}) => id);
  expect(ids()).toEqual([second, first, early]);
  expect(ids(site)).toEqual([first, early]);
  expect(ids(undefined, 1)).toEqual([second]);
  expect(listOutputs(db, other)).toMatchObject([{object_name: 'Дача', total: 100}]);
});
