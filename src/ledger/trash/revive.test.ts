/*
 * Checks that entering a deleted work or material again revives the old card instead of making a
 * second one. deletedWork prepares a work with a norm and prices on two objects and deletes it.
 * The table of cases then brings it back in different ways and compares its prices, its norm and
 * the emptied trash. The last test does the same for a material, where the unit decides whether it
 * is the same one.
 */
import {expect, test} from 'vitest';
import {trash} from '#/db/schema/records';
import {addWorkType} from '#/ledger/prices/default-prices';
import {listNorms, upsertNorm} from '#/ledger/prices/norms';
import type {NewWork} from '#/ledger/prices/object-price-list';
import {
  addKnownWorkToObject,
  addObjectWork,
  applyObjectPriceChanges,
  listObjectPrice,
  listRestorableObjectWorks,
  restoreObjectWork,
} from '#/ledger/prices/object-price-list';
import {listWorkTypes} from '#/ledger/prices/work-types';
import {createMaterial, getMaterialOrThrow} from '#/ledger/stock/materials';
import {openWorkBooks} from '../../../tests/books/work-books';
import {deleteMaterial, deleteWorkType} from './deletion';
import {listTrash} from './trash';

/** A work with a norm and a price on two objects, deleted; the third object never had it. */
function deletedWork() {
  const books = openWorkBooks();
  const {db, deps, object, material, workType, priced} = books;
  const [house, cottage, hangar] = [object('Дом'), object('Дача'), object('Ангар')] as const;
  const id = workType('Штроба');
  priced(house, 500, id);
  priced(cottage, 600, id);
  upsertNorm(db, {work_type_id: id, material_id: material(), qty_per_unit: 2}, deps);
  // The deletion gets a day of its own, after the prices and the norm and before the return, so
  // the three can be told apart by time.
  deps.at('2026-03-11T09:00:00.000Z');
  deleteWorkType(db, id, deps);
  deps.at('2026-03-12T09:00:00.000Z');
  // Spelled in lower case, unlike the deleted «Штроба», so the match has to ignore case.
  const typed = (alsoDefault = true): NewWork => ({
    name: 'штроба',
    unit: 'м',
    price: 9,
    alsoDefault,
  });
  return {...books, id, house, cottage, hangar, typed};
}

type Books = ReturnType<typeof deletedWork>;

// The expected prices are the default one, then those of the house, the cottage and the hangar.
// Undefined means that the work isn't in that list: typed for the hangar alone, it gets 9 there
// and no default, while the old 500 and 600 return.
test.each<[string, (books: Books) => unknown, prices: (number | undefined)[]]>([
  [
    'typed into the default price list',
    ({db, deps}) => addWorkType(db, {name: 'штроба', unit: 'м', default_price: 9}, deps),
    [9, 500, 600, undefined],
  ],
  [
    'typed for an object that had it',
    ({db, deps, house, typed}) => addObjectWork(db, house, typed(), deps),
    [9, 9, 600, undefined],
  ],
  [
    'typed for it on a phone that hasn’t deleted it itself',
    ({db, deps, house, typed}) => {
      // With the trash emptied, the work can be recognised only by its own deleted row.
      db.delete(trash).run();
      addObjectWork(db, house, typed(), deps);
    },
    [9, 9, 600, undefined],
  ],
  [
    'typed for another object alone',
    ({db, deps, hangar, typed}) => addObjectWork(db, hangar, typed(false), deps),
    [undefined, 500, 600, 9],
  ],
  [
    'dictated with its price on an object',
    ({db, deps, house, typed}) => applyObjectPriceChanges(db, house, [typed()], {}, deps),
    [9, 9, 600, undefined],
  ],
  [
    'dictated twice, the second time by its name alone',
    ({db, deps, hangar, id, typed}) => {
      // An unrelated work comes first, then the deleted one by its id, then the same by name
      // alone. The third row must find the work that the second has just revived, not add another.
      const rows = [{...typed(), name: 'Гильза'}, {...typed(), work_type_id: id}, typed()];
      return applyObjectPriceChanges(db, hangar, rows, {}, deps);
    },
    [9, 500, 600, 9],
  ],
  [
    'taken for an object',
    ({db, deps, hangar, id}) => addKnownWorkToObject(db, hangar, id, 9, deps),
    [100, 500, 600, 9],
  ],
  [
    'put back on an object',
    ({db, deps, house}) =>
      restoreObjectWork(db, listRestorableObjectWorks(db, house)[0]!.object_work_id, deps),
    [100, 500, 600, undefined],
  ],
])('a deleted work that is %s comes back as it was', (_, bringBack, prices) => {
  const books = deletedWork();
  const {db, deps, id, house, cottage, hangar} = books;
  bringBack(books);
  // Looks the line up by the old id, so a new work of the same name would show as undefined and
  // fail the case.
  const onObjects = [house, cottage, hangar].map(
    object => listObjectPrice(db, object).find(line => line.work_type_id === id)?.price,
  );
  const listed = listWorkTypes(db).find(work => work.id === id);
  expect([listed?.default_price, ...onObjects]).toEqual(prices);
  // Exactly one norm is expected: the old one is back and hasn't been doubled.
  expect(listNorms(db)).toMatchObject([{work_type_id: id, qty_per_unit: 2}]);
  expect(listTrash(db, deps)).toEqual([]);
});

test('a deleted material that is entered again comes back with its norms and its price', () => {
  const {db, deps, material, workType} = openWorkBooks();
  const cable = material({bill_price: 900, is_reusable: true});
  const norm = {work_type_id: workType(), material_id: cable, qty_per_unit: 2};
  upsertNorm(db, norm, deps);
  deleteMaterial(db, cable, deps);
  const typed = {name: 'кабель ', unit: 'м', is_consumable: true};
  // The same name in another unit is a different material, so the deleted one stays where it is.
  expect(createMaterial(db, {...typed, unit: 'шт'}, deps)).not.toBe(cable);
  // With the unit equal, the lower case and the trailing space don't matter, and the old id comes
  // back.
  expect(createMaterial(db, typed, deps)).toBe(cable);
  // What was typed wins, here the name and the kind of material, while the bill price that wasn't
  // typed is kept from the old card.
  expect(getMaterialOrThrow(db, cable)).toMatchObject({
    ...{name: 'кабель', bill_price: 900, is_consumable: true, is_reusable: false},
  });
  expect(listNorms(db)).toMatchObject([norm]);
  expect(listTrash(db, deps)).toEqual([]);
  // Only a deleted material is taken up again; now that it is live, the same input gives another
  // id.
  expect(createMaterial(db, typed, deps)).not.toBe(cable);
});
