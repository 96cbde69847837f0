/*
 * Checks which parts lying in stock are offered for works that have no norm for them, and how
 * many. The tests stock materials by name, add works to an object's price list and let putInBy
 * match the two. Its result then goes to partsToTake, which subtracts what was already taken, or
 * to otherMake, which looks for a substitute. The last test comes from the other side:
 * perhapsPutIn starts from a warehouse correction and looks for the object whose work explains it.
 */
import {expect, test} from 'vitest';
import {upsertNorm} from '#/ledger/prices/norms';
import {addObjectWork, objectWorksByIds} from '#/ledger/prices/object-price-list';
import {openBooks} from '../../../tests/books/books';
import {updateOutput} from './output-edits';
import {createOutput} from './outputs';
import {otherMake, partsToTake, perhapsPutIn, putInBy} from './put-in';

test('a work without a norm is offered the very thing that it puts in', () => {
  const {db, deps, object, material, buy} = openBooks();
  const house = object();
  // Three materials are stocked but just the first id is kept, since the panel and the socket are
  // there to be passed over.
  const [breaker] = ['Автомат модульный 16 А', 'Щит навесной', 'Розетка белая'].map(name => {
    const id = material({name, unit: 'шт'});
    buy(id, 10, 230_00);
    return id;
  });
  // Just the first work puts something in. «Демонтаж» contains «монтаж», but the pattern for
  // installing excludes that spelling, and «Подтяжка» leaves in place what is there.
  const works = ['Установка модульного автомата в щит', 'Демонтаж розетки', 'Подтяжка розетки'].map(
    name => addObjectWork(db, house, {name, unit: 'шт', price: 350_00}, deps),
  );
  const offered = () => putInBy(db, house, works).flatMap(({parts}) => parts.map(({id}) => id));
  expect(offered()).toEqual([breaker]);
  const {work_type_id} = objectWorksByIds(db, works).find(({name}) => name.includes('автомат'))!;
  const rail = material({name: 'DIN-рейка', unit: 'м'});
  upsertNorm(db, {work_type_id, material_id: rail, qty_per_unit: 0.1}, deps);
  // A norm for the rail says nothing about the breaker, so the offer stands. Once the breaker
  // itself has a norm, the work falls silent.
  expect(offered()).toEqual([breaker]);
  upsertNorm(db, {work_type_id, material_id: breaker!, qty_per_unit: 1}, deps);
  expect(offered()).toEqual([]);
});

test('a set is offered what is counted in pieces', () => {
  const {db, deps, object, material, buy} = openBooks();
  const house = object();
  const panel = material({name: 'Щит на 24 модуля', unit: 'шт'});
  buy(panel, 1, 2400_00, house);
  const work = {name: 'Сборка и монтаж электрощита', unit: 'компл', price: 6000_00} as const;
  const id = addObjectWork(db, house, work, deps);
  // The work is measured in sets and the panel in pieces, and the two units still match. The
  // quantity of 1 is what lies on the object.
  expect(putInBy(db, house, [id])).toMatchObject([{parts: [{id: panel, qty: 1}]}]);
});

test('what two works put in is offered at once', () => {
  const {db, deps, object, material, buy} = openBooks();
  const house = object();
  const socket = material({name: 'Розетка белая', unit: 'шт'});
  buy(socket, 10, 230_00);
  const items = ['Установка розетки', 'Установка розетки в бетон'].map((name, i) => {
    const work = addObjectWork(db, house, {name, unit: 'шт', price: 350_00}, deps);
    // The volumes are 5 and 3. Both works find the same socket, which is offered once with the sum
    // of 8.
    return {object_work_id: work, qty: 5 - 2 * i};
  });
  const works = items.map(line => line.object_work_id);
  const offered = partsToTake(db, putInBy(db, house, works), items, []);
  expect(offered).toMatchObject([{id: socket, qty: 8}]);
  // A part that is among the materials taken is not offered again, whatever its quantity.
  expect(
    partsToTake(db, putInBy(db, house, works), items, [{material_id: socket, qty: 8}]),
  ).toEqual([]);
});

test('sockets are offered for the points that no switch was taken for', () => {
  const {db, deps, object, material, buy} = openBooks();
  const house = object();
  const [socket, knob] = ['Розетка белая', 'Выключатель белый'].map(name => {
    const id = material({name, unit: 'шт'});
    buy(id, 31, 190_00);
    return id;
  }) as [string, string];
  const work = {name: 'Электроточка (розетка/выключатель)', unit: 'шт', price: 350_00} as const;
  const items = [{object_work_id: addObjectWork(db, house, work, deps), qty: 12}];
  const putIn = putInBy(db, house, [items[0]!.object_work_id]);
  const offered = (...knobs: number[]) =>
    partsToTake(
      db,
      putIn,
      items,
      knobs.map(qty => ({material_id: knob, qty})),
    ).map(({id, qty}) => [id, qty]);
  // With nothing taken yet, each sort is offered for the full 12 points. The order of the two is
  // left open.
  expect(offered()).toEqual(
    expect.arrayContaining([
      [socket, 12],
      [knob, 12],
    ]),
  );
  // Five switches leave 12 - 5 = 7 points for sockets, and the switch drops out as already taken.
  // Twelve switches leave nothing to offer.
  expect([offered(5), offered(12)]).toEqual([[[socket, 7]], []]);
});

test('a work that has its toilet is offered another make in its place, and none besides', () => {
  const {db, deps, object, material, buy} = openBooks();
  const house = object();
  const [first, other] = ['Унитаз Santek', 'Унитаз Roca'].map(name => material({name, unit: 'шт'}));
  buy(first!, 1, 7000_00, house);
  const work = {name: 'Установка унитаза', unit: 'шт', price: 3500_00} as const;
  const id = addObjectWork(db, house, work, deps);
  const used = {material_id: first!, qty: 1};
  const items = [{object_work_id: id, qty: 1}];
  const day = {object_id: house, work_date: '2026-03-09', items, writeoffs: [used]};
  // This writes off the only first toilet, so it no longer lies anywhere and putInBy can't find
  // it. partsToTake still counts it, because it reads the cards of what was taken and not the
  // stock.
  createOutput(db, day, deps);
  buy(other!, 1, 14_000_00, house);
  const offered = (qty: number) =>
    partsToTake(db, putInBy(db, house, [id]), [{object_work_id: id, qty}], [used]);
  // One toilet installed and one written off leave 1 - 1 = 0, so the other make isn't offered as a
  // second one. With a volume of 2, one is still lacking.
  expect(offered(1)).toEqual([]);
  expect(offered(2)).toMatchObject([{id: other, qty: 1}]);
  const inPlace = (qty: number) =>
    otherMake(putInBy(db, house, [id]), {name: 'Унитаз Santek', qty}, [used])?.id;
  // A substitute must lie there in at least the asked number: one Roca can stand in for one
  // Santek, but not for two.
  expect([inPlace(1), inPlace(2)]).toEqual([other, undefined]);
});

test('what the warehouse is corrected by may have been put in that day', () => {
  const {db, deps, object, material, buy} = openBooks();
  const house = object('Гоголя');
  const [breaker, socket] = ['Автомат модульный 16 А', 'Розетка белая'].map(name => {
    const id = material({name, unit: 'шт'});
    buy(id, 10, 230_00);
    return id;
  }) as [string, string];
  const work = {name: 'Установка модульного автомата', unit: 'шт', price: 350_00} as const;
  const items = [{object_work_id: addObjectWork(db, house, work, deps), qty: 5}];
  const input = {object_id: house, work_date: '2026-03-09', items, writeoffs: []};
  const id = createOutput(db, input, deps);
  // Takes the object's name out of the first quotation marks of the hint, so a result is a list of
  // names, empty when there is no hint.
  const asked = (material_id: string, qty: number, day = input.work_date) =>
    perhapsPutIn(db, day, [{material_id, qty}]).map(({text}) => /«(.+?)»/.exec(text)?.[1]);
  expect(asked(breaker, 5)).toEqual(['Гоголя']);
  // Each case breaks one condition: 4 is not exactly the lacking 5, a socket is not what this work
  // puts in, and no work was recorded on the day before.
  expect([asked(breaker, 4), asked(socket, 5), asked(breaker, 5, '2026-03-08')].flat()).toEqual([]);
  // With the five breakers written off on the output, nothing is lacking and the hint goes away.
  updateOutput(db, id, {...input, writeoffs: [{material_id: breaker, qty: 5}]}, deps);
  expect(asked(breaker, 5)).toEqual([]);
});
