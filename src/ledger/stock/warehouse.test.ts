/*
 * These tests check how stock rows are read back by object and by material, and what counts as
 * having come onto an object. Each starts from fresh books, and purchases, moves and write-offs
 * fill the places before the read functions are compared with exact lists, so the order of lines
 * matters as much as the quantities.
 */
import {eq} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {stamp} from '#/db/deps';
import {materialStock, objects as objectTable} from '#/db/schema/ledger';
import {openBooks} from '../../../tests/books/books';
import {createMove} from './moves';
import {listWarehouseByObject, materialPlaces, objectIncoming, objectStock} from './warehouse';
import {createManualWriteoff} from './writeoff-booking';

test('stock stands by object, objects in work first', () => {
  const {db, deps, object, material, buy} = openBooks();
  const [yard, house, done] = [
    object('Ясень'),
    object('Дом'),
    object('Аэропорт', {status: 'done'}),
  ];
  // Finished and empty, so it must be missing from the list below.
  object('Баня', {status: 'done'});
  const [cable, socket] = [material({name: 'Кабель'}), material({name: 'Ёлочная розетка'})];
  for (const id of [cable, socket]) buy(id, 2, 100, house);
  buy(cable, 1, 100, done);
  createManualWriteoff(db, {material_id: socket, qty: 3}, deps);
  // Less than a thousandth is nothing.
  const dust = {material_id: cable, object_id: yard, own_qty: 0.0004};
  // The row passes the query's test for non-zero and drops out only once 0.0004 is rounded to 0.
  // The yard is still listed, without lines, because it is active.
  db.insert(materialStock)
    .values({...stamp(deps), ...dust})
    .run();

  const {objects, general} = listWarehouseByObject(db);
  expect(objects.map(({name, lines}) => [name, lines.map(line => line.name)])).toEqual([
    ['Дом', ['Ёлочная розетка', 'Кабель']],
    ['Ясень', []],
    ['Аэропорт', ['Кабель']],
  ]);
  expect(general).toEqual([
    {material_id: socket, name: 'Ёлочная розетка', unit: 'м', own: -3, customer: 0},
  ]);
  expect(objectStock(db, house)).toEqual(objects[0]?.lines);
  // The stock rows stay, so both reads have to check the object itself.
  db.update(objectTable).set({deleted_at: deps.now()}).where(eq(objectTable.id, house)).run();
  expect(objectStock(db, house)).toEqual([]);
  expect(listWarehouseByObject(db).objects.map(({name}) => name)).not.toContain('Дом');
});

test('where a material lies, the warehouse first', () => {
  const {db, object, material, buy} = openBooks();
  const [cable, house, garage] = [material(), object('Дом'), object('Гараж')];
  buy(cable, 1, 100, house);
  buy(cable, 1, 0, house, {is_customer_supplied: true});
  buy(cable, 3, 100, garage);
  buy(cable, 2, 100);
  // Own and customer's material are added up: 1 + 1 = 2 in the house. By name alone the warehouse
  // would come last.
  expect(materialPlaces(db).get(cable)).toEqual([
    {place: 'склад', qty: 2},
    {place: 'Гараж', qty: 3},
    {place: 'Дом', qty: 2},
  ]);
});

test('what came onto an object stays counted when it leaves', () => {
  const {db, deps, object, material, buy} = openBooks();
  const [cable, house] = [material(), object()];
  const move_date = '2026-03-10';
  buy(cable, 5, 100, house);
  buy(cable, 2, 100);
  createMove(db, {material_id: cable, to_object_id: house, qty: 2, move_date}, deps);
  createMove(db, {material_id: cable, from_object_id: house, qty: 3, move_date}, deps);
  // 5 bought for the house and 2 moved in make 7. The 3 moved out are not subtracted, and the
  // purchase for the warehouse counts only through its move.
  expect([...objectIncoming(db, house)]).toEqual([[cable, 7]]);
});
