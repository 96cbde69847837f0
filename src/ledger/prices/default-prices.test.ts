/*
 * Runs one table through a refusal and then a success, so that the second result also shows what
 * the first left behind.
 */
import {expect, test} from 'vitest';
import {hideWorkType} from '#/ledger/trash/deletion';
import {expectRefused, openBooks} from '../../../tests/books/books';
import {applyPriceChanges} from './default-prices';
import {addKnownWorkToObject} from './object-price-list';
import {createWorkType, listWorkTypes} from './work-types';

test('a table of default prices is applied whole, each new work made once', () => {
  const {db, deps, object} = openBooks();
  const work = (name: string) => createWorkType(db, {name, unit: 'шт', default_price: 1000}, deps);
  const [socket, hidden] = [work('Монтаж розетки'), work('Скрытая')];
  addKnownWorkToObject(db, object(), hidden, 1000, deps);
  hideWorkType(db, hidden, deps);
  const row = (name: string, price: number, work_type_id?: string) => ({
    name,
    unit: 'шт' as const,
    price,
    work_type_id,
  });
  // Rows 1, 3 and 4 update: by a shortened name, by the work that row 2 has just added, and by id
  // despite another name. Rows 2 and 5 add, the last bringing the hidden work back under its old
  // id.
  const rows = [
    row('монт. розетки', 1),
    row('Новая', 2),
    row('«новая»', 3),
    row('Иначе', 4, hidden),
    row('Скрытая', 5),
  ];
  expectRefused(
    db,
    () => applyPriceChanges(db, [...rows, row('Плохая', -1)], deps),
    'Цена не может быть отрицательной: «Плохая»',
  );
  // Had the refused table left «Новая» behind, row 2 would count as an update.
  expect(applyPriceChanges(db, rows, deps)).toEqual({updated: 3, added: 2});
  expect(listWorkTypes(db)).toMatchObject([
    {id: socket, default_price: 1},
    {name: 'Новая', default_price: 3},
    {id: hidden, name: 'Скрытая', default_price: 5},
  ]);
});
