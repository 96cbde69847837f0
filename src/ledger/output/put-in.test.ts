import {expect, test} from 'vitest';
import {upsertNorm} from '#/ledger/prices/norms';
import {addObjectWork, objectWorksByIds} from '#/ledger/prices/object-price-list';
import {openBooks} from '../../../tests/books/books';
import {putInBy} from './put-in';

test('a work without a norm is offered the very thing that it puts in', () => {
  const {db, deps, object, material, buy} = openBooks();
  const house = object();
  const [breaker] = ['Автомат модульный 16 А', 'Щит навесной', 'Розетка белая'].map(name => {
    const id = material({name, unit: 'шт'});
    buy(id, 10, 230_00);
    return id;
  });
  const works = ['Установка модульного автомата в щит', 'Демонтаж розетки'].map(name =>
    addObjectWork(db, house, {name, unit: 'шт', price: 350_00}, deps),
  );
  const offered = () => putInBy(db, house, works).flatMap(({parts}) => parts.map(({id}) => id));
  expect(offered()).toEqual([breaker]);
  const {work_type_id} = objectWorksByIds(db, works).find(({name}) => name.includes('автомат'))!;
  upsertNorm(db, {work_type_id, material_id: breaker!, qty_per_unit: 1}, deps);
  expect(offered()).toEqual([]);
});
