/*
 * Exercises the price list of an object through its public calls, from filling it out of the
 * default prices to the refusals on a crew's object. Each test builds its own books with
 * `openPriceList`, puts works on objects, then reads the result back through the list queries.
 * What most cases turn on is that a removed line keeps its row: it still counts as known to the
 * object, and it is revived under the same id. Setup order matters where a crew takes part,
 * because its object refuses price changes from then on.
 */
import {describe, expect, it, test} from 'vitest';
import {OWNER_PRICES} from '#/ledger/crews/links';
import {setObjectStatus} from '#/ledger/objects/objects';
import {expectRefused, openBooks} from '../../../tests/books/books';
import type {NewWork} from './object-price-list';
import {
  addKnownWorkToObject,
  addObjectWork,
  applyObjectPriceChanges,
  applyObjectPrices,
  closedPricesNote,
  ensureObjectWork,
  listObjectPrice,
  listObjectsWithWork,
  listRemovedObjectWorks,
  missingObjectWorks,
  objectWorksByIds,
  removeObjectWork,
  restoreObjectWork,
  setObjectWorkPrice,
  syncObjectPrice,
} from './object-price-list';
import {createWorkType, listWorkTypes, setWorkTypePrice} from './work-types';

function openPriceList() {
  const books = openBooks();
  const {db, deps, object} = books;
  const site = object();
  return {
    ...books,
    site,
    /** A work of the default price list. */
    work: (name: string, default_price = 1000) =>
      createWorkType(db, {name, unit: 'шт', default_price}, deps),
    // Gives the id of the line. Unless a case passes `alsoDefault: false`, the work enters the
    // default price list as well, at the same price.
    add: (work: Partial<NewWork>) =>
      addObjectWork(db, site, {name: 'Монтаж', unit: 'шт', price: 500, ...work}, deps),
    prices: (objectId = site) =>
      listObjectPrice(db, objectId).map(line => [line.name, line.price] as const),
  };
}

describe('the default price list', () => {
  it('comes to an object once, without the works that were taken off it', () => {
    const {db, deps, site, work, prices} = openPriceList();
    const socket = work('Розетка');
    work('розетка двойная', 1500);
    const lamp = work('Светильник');
    // The set narrows three missing works to one, so the next call, without a set, finds the other
    // two.
    expect(syncObjectPrice(db, site, deps, new Set([socket]))).toBe(1);
    expect(syncObjectPrice(db, site, deps)).toBe(2);
    // Capitals go first in the plain order of texts.
    expect(prices()).toEqual([
      ['Розетка', 1000],
      ['Светильник', 1000],
      ['розетка двойная', 1500],
    ]);

    // Lines are sorted by name, so this is «Розетка». Its removed row still marks the work as once
    // on the object, which leaves only «Щит» to bring in: 1, then 0.
    const [line] = listObjectPrice(db, site);
    removeObjectWork(db, line!.object_work_id, deps);
    const shield = work('Щит');
    expect(missingObjectWorks(db, site).map(missing => missing.work_type_id)).toEqual([shield]);
    expect(syncObjectPrice(db, site, deps)).toBe(1);
    expect(syncObjectPrice(db, site, deps)).toBe(0);
    // Only the default price moves to 7000; the line keeps the 1000 it copied when it was brought
    // in.
    setWorkTypePrice(db, lamp, 7000, deps);
    expect(prices()).toContainEqual(['Светильник', 1000]);
  });

  it('gets a new work of an object, unless it is only for that object', () => {
    const {db, deps, site, add, object, prices} = openPriceList();
    add({name: 'Монтаж'});
    // The line starts at 500 and goes to 50. A work hidden from the default price list has no
    // default price of its own to show, so `default_price` follows the line and reads 50, not 500.
    setObjectWorkPrice(db, add({name: 'Особая', alsoDefault: false}), 50, deps);
    expect(listObjectPrice(db, site).map(line => line.default_price)).toEqual([500, 50]);
    expect(prices().map(([name]) => name)).toEqual(['Монтаж', 'Особая']);
    expect(listWorkTypes(db).map(({name}) => name)).toEqual(['Монтаж']);
    expect(missingObjectWorks(db, object()).map(({name}) => name)).toEqual(['Монтаж']);
  });
});

describe('a price line', () => {
  it('stays in records when it is removed, and comes back', () => {
    const {db, deps, site, add} = openPriceList();
    const line = add({});
    removeObjectWork(db, line, deps);
    expect(listObjectPrice(db, site)).toEqual([]);
    expect(listRemovedObjectWorks(db, site)).toEqual(objectWorksByIds(db, [line]));
    expect(objectWorksByIds(db, [line])).toMatchObject([{object_work_id: line, removed: true}]);
    restoreObjectWork(db, line, deps);
    expect(objectWorksByIds(db, [line])).toMatchObject([{price: 500, removed: false}]);
    expect(objectWorksByIds(db, [])).toEqual([]);
  });

  it('is found again for a known work: the live one, else the one made last', () => {
    const {db, deps, site, work, prices} = openPriceList();
    const socket = work('Розетка');
    const first = addKnownWorkToObject(db, site, socket, 100, deps);
    // A live line is returned before the price is looked at, so 900 is ignored.
    // `addKnownWorkToObject` finds the same line and then sets its price, hence 200 under the same
    // id.
    expect(ensureObjectWork(db, site, socket, 900, deps)).toBe(first);
    expect(prices()).toEqual([['Розетка', 100]]);
    expect(addKnownWorkToObject(db, site, socket, 200, deps)).toBe(first);
    expect(prices()).toEqual([['Розетка', 200]]);

    removeObjectWork(db, first, deps);
    // The line has to be removed first: only reviving or adding a line stores the price given
    // here, and storing is what refuses -1.
    expectRefused(
      db,
      () => ensureObjectWork(db, site, socket, -1, deps),
      'Цена не может быть отрицательной',
    );
    expect(ensureObjectWork(db, site, socket, 300, deps)).toBe(first);
    expect(prices()).toEqual([['Розетка', 300]]);
  });

  it('takes one price together with others, each once, removed ones aside', () => {
    const {db, deps, add, prices} = openPriceList();
    const [a, b, removed] = [add({name: 'А'}), add({name: 'Б'}), add({name: 'В'})];
    removeObjectWork(db, removed, deps);
    // Five ids come to two lines: the repeated one matches a single row, the removed one is
    // filtered out, and the unknown one matches nothing.
    expect(applyObjectPrices(db, [a, b, a, removed, 'gone'], 750, deps)).toBe(2);
    expect(prices()).toEqual([
      ['А', 750],
      ['Б', 750],
    ]);
    expect(objectWorksByIds(db, [removed])).toMatchObject([{price: 500}]);
  });
});

describe('a table of prices', () => {
  it('prices what the object has, brings back, brings in, and makes each new work once', () => {
    const {db, deps, site, add, work, prices} = openPriceList();
    add({name: 'Монтаж щита'});
    removeObjectWork(db, add({name: 'Штроба', alsoDefault: false}), deps);
    work('Розетка', 100);
    const rows = [
      {name: 'монт. щита', price: 1},
      {name: 'Штроба', price: 2},
      {name: 'розетка', price: 3},
      {name: 'Гильза', price: 4},
      {name: ' гильза  ', price: 5},
      {name: '№', price: 6},
      {name: '№ ', price: 7},
    ].map(row => ({...row, unit: 'шт' as const}));
    // A row counts as updated if the object ever had the work, even removed, or an earlier row
    // brought it in: «монт. щита», «Штроба», the second «гильза» and the second «№» make 4.
    // «Розетка» and the first «Гильза» and «№» make 3. For a repeated work the later price stays,
    // so 5 and 7.
    expect(applyObjectPriceChanges(db, site, rows, {alsoDefault: false}, deps)).toEqual({
      updated: 4,
      added: 3,
    });
    expect(prices()).toEqual([
      ['Гильза', 5],
      ['Монтаж щита', 1],
      ['Розетка', 3],
      ['Штроба', 2],
      ['№', 7],
    ]);
    expect(listWorkTypes(db).map(({name}) => name)).toEqual(['Монтаж щита', 'Розетка']);
  });

  it('goes by the id of a row, also when the work is hidden or called otherwise', () => {
    const {db, deps, site, object, add, prices} = openPriceList();
    add({name: 'Особая', alsoDefault: false});
    const work_type_id = listObjectPrice(db, site)[0]?.work_type_id;
    const other = object('Дача');
    // The id decides for the first row, and its name «Другая» is not taken over. The second row
    // reaches the same work by name, so it updates the line just added and leaves 20.
    const rows = [
      {work_type_id, name: 'Другая', unit: 'шт' as const, price: 10},
      {name: 'особая', unit: 'шт' as const, price: 20},
    ];
    expect(applyObjectPriceChanges(db, other, rows, {}, deps)).toEqual({updated: 1, added: 1});
    expect(prices(other)).toEqual([['Особая', 20]]);
  });

  it('is applied whole or not at all', () => {
    const {db, deps, site, add} = openPriceList();
    add({name: 'Монтаж'});
    // The bad price stands last, so two rows have already been written inside the transaction when
    // the third is refused under its own name.
    const rows = [1, 2, -3].map((price, i) => ({name: `Работа ${i}`, unit: 'м' as const, price}));
    expectRefused(
      db,
      () => applyObjectPriceChanges(db, site, rows, {}, deps),
      'Цена не может быть отрицательной: «Работа 2»',
    );
  });
});

test('a new price can be carried to own objects under way', () => {
  const {db, deps, site, object, crewObject, work} = openPriceList();
  const socket = work('Розетка');
  const late = object('Ангар');
  const others = [
    object('Готов', {status: 'done'}),
    object('Архив', {status: 'archived'}),
    object('Удалён', {deleted_at: deps.now()}),
  ];
  const owners = object('Заказчика');
  // The work goes on all six objects, so what drops four of them is their state or owner, not a
  // lacking line.
  for (const id of [site, late, owners, ...others]) {
    addKnownWorkToObject(db, id, socket, 100, deps);
  }
  // Comes after the prices are set: once the object belongs to a crew, `addKnownWorkToObject`
  // would refuse it.
  crewObject({object_id: owners});
  expect(listObjectsWithWork(db, socket).map(line => line.object_name)).toEqual(['Ангар', 'Дом']);
});

test('work on a finished object is told that its prices are of then', () => {
  const {db, deps, site, work} = openPriceList();
  const socket = work('Розетка');
  addKnownWorkToObject(db, site, socket, 100, deps);
  // The price is 100 here against a default of 1000, yet the active object gives null; the same
  // gap is reported once the status is done.
  const notes = (['active', 'done'] as const).map(status => {
    setObjectStatus(db, site, status, deps);
    return closedPricesNote(db, site);
  });
  expect(notes).toEqual([null, expect.stringContaining('выше цена у 1 работы')]);
});

test('on an object of a crew only its owner changes prices', () => {
  const {db, deps, site, crewObject, add, work} = openPriceList();
  // Both lines are made, and one removed, while the object is still the user's own.
  // `applyObjectPrices` needs the live one: with no live line it returns 0 before it checks for a
  // crew.
  const [line, removed, socket] = [add({name: 'А'}), add({name: 'Б'}), work('Розетка')];
  removeObjectWork(db, removed, deps);
  crewObject({object_id: site});
  const row = {name: 'А', unit: 'шт' as const, price: 1};
  const writes = [
    () => syncObjectPrice(db, site, deps),
    () => addObjectWork(db, site, row, deps),
    () => addKnownWorkToObject(db, site, socket, 1, deps),
    () => ensureObjectWork(db, site, socket, 1, deps),
    () => applyObjectPriceChanges(db, site, [row], {}, deps),
    () => setObjectWorkPrice(db, line, 1, deps),
    () => applyObjectPrices(db, [line], 1, deps),
    () => removeObjectWork(db, line, deps),
    () => restoreObjectWork(db, removed, deps),
  ];
  for (const write of writes) expectRefused(db, write, OWNER_PRICES);
});
