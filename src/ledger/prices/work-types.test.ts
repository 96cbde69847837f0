/*
 * Tests work types and the norms of materials for them against a database that each test opens
 * anew. Works are made through `createWorkType`, then renamed, repriced or hidden, and the result
 * is read back through `listWorkTypes` or `workTypeRefs`, which list live works alone.
 * `expectRefused` takes the database, the call and the message with which that call has to fail.
 * The norms go through `upsertNorm`, `listNorms` and `deleteNorm` in the same way.
 */
import {describe, expect, it, test} from 'vitest';
import {brigadeWorks} from '#/db/schema/team';
import {OWNER_PRICES} from '#/ledger/crews/links';
import {hideWorkType} from '#/ledger/trash/deletion';
import {expectRefused, openBooks} from '../../../tests/books/books';
import {deleteNorm, listNorms, upsertNorm} from './norms';
import {addKnownWorkToObject} from './object-price-list';
import {
  createWorkType,
  listWorkTypes,
  renameWorkType,
  setWorkTypePrice,
  workTypeRefs,
} from './work-types';

function openWorks() {
  const books = openBooks();
  const {db, deps} = books;
  return {
    ...books,
    work: (name: string, unit: 'шт' | 'м' = 'шт', default_price = 1000) =>
      createWorkType(db, {name, unit, default_price}, deps),
    prices: () => workTypeRefs(db).map(({name, unit, price}) => [name, unit, price]),
  };
}

describe('a work type', () => {
  it('needs a name and a price that is not below zero', () => {
    const {db, deps, work} = openWorks();
    expectRefused(db, () => work('  '), 'Укажите название работы');
    const negative = 'Цена не может быть отрицательной';
    expectRefused(db, () => work('Розетка', 'шт', -1), negative);
    // The outer spaces are cut off but the double one inside stays: `createWorkType` only trims,
    // while `renameWorkType` also turns each run of spaces into one.
    const socket = work(' Розетка  двойная ');
    expectRefused(db, () => setWorkTypePrice(db, socket, -1, deps), negative);
    expect(listWorkTypes(db)).toMatchObject([{name: 'Розетка  двойная', default_price: 1000}]);
  });

  it('takes no name that another has, whatever its unit', () => {
    const {db, deps, work, prices} = openWorks();
    const [socket, hidden] = [work('Розетка'), work('Щит')];
    work('Монтаж  Гофры', 'м');
    // Hiding takes «Щит» out of `listWorkTypes`, where `namesakeOf` searches, so that its name is
    // free when the socket is renamed to «щит» below.
    hideWorkType(db, hidden, deps);
    expectRefused(
      db,
      () => renameWorkType(db, socket, ' монтаж гофры', deps),
      'Работа «Монтаж  Гофры» уже есть в прайсе',
    );
    expectRefused(db, () => renameWorkType(db, socket, ' ', deps), 'Укажите название работы');
    renameWorkType(db, socket, 'щит', deps);
    renameWorkType(db, socket, ' ЩИТ   большой', deps);
    expect(prices()).toEqual([
      ['Монтаж  Гофры', 'м', 1000],
      ['ЩИТ большой', 'шт', 1000],
    ]);
  });

  it('keeps the name that an owner gave it on an object of a crew', () => {
    const {db, deps, object, work} = openWorks();
    const [site, socket] = [object(), work('Розетка')];
    const object_work_id = addKnownWorkToObject(db, site, socket, 100, deps);
    // `mirrorsOwnersWork` joins the lines of objects to `brigadeWorks`: without this row the work
    // would be the user's own and the rename would pass.
    db.insert(brigadeWorks)
      .values({object_work_id, object_id: site, space: 'space', remote_id: 'remote'})
      .run();
    expectRefused(db, () => renameWorkType(db, socket, 'Своя', deps), OWNER_PRICES);
  });
});

test('a work takes each material at one norm', () => {
  const {db, deps, material, work} = openWorks();
  const [cable, clip, socket] = [
    material(),
    material({name: 'Клипса', unit: 'шт'}),
    work('Розетка'),
  ];
  const norm = (material_id: string, qty_per_unit: number) =>
    upsertNorm(db, {work_type_id: socket, material_id, qty_per_unit}, deps);
  const listed = () => listNorms(db).map(line => [line.material_name, line.qty_per_unit]);
  // NaN has a row of its own because every comparison with it is false: a check for `qty <= 0`
  // alone would let it through.
  for (const qty of [0, -1, NaN]) {
    expectRefused(db, () => norm(cable, qty), 'Норма должна быть больше нуля');
  }
  norm(clip, 4);
  norm(cable, 1);
  // The same work and material again replace the norm, 1 by 1.05, and add no second line.
  norm(cable, 1.05);
  expect(listed()).toEqual([
    ['Кабель', 1.05],
    ['Клипса', 4],
  ]);
  // The cable is the first line although the clip was entered before it.
  deleteNorm(db, listNorms(db)[0]!.id, deps);
  expect(listed()).toEqual([['Клипса', 4]]);
  norm(cable, 2);
  expect(listed()).toEqual([
    ['Кабель', 2],
    ['Клипса', 4],
  ]);
});
