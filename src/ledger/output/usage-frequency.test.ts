/*
 * Checks that uses within the last 60 days are counted by work type and by material, that those on
 * the object asked for outweigh the rest, and that a list is sorted by such counts. Some tests
 * write rows straight into the shared in-memory database, with dates on both sides of the limit,
 * and compare the counts themselves. Others open books of their own and look only at what comes
 * first.
 */
import {beforeEach, expect, it} from 'vitest';
import type {Database} from '#/db/database';
import {stamp} from '#/db/deps';
import {
  materials,
  objects,
  objectWorks,
  outputItems,
  outputs,
  purchaseItems,
  purchases,
  workTypes,
  writeoffs,
} from '#/db/schema/ledger';
import {createMove} from '#/ledger/stock/moves';
import {openBooks} from '../../../tests/books/books';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {openWorkBooks} from '../../../tests/books/work-books';
import {byFrequency, likelyMaterials, materialFrequency, workFrequency} from './usage-frequency';

/**
 * Sixty days before 10 March 2026 is 9 January, so the tests below use 9 January as the first day
 * that counts and 8 January as the last that doesn't.
 */
const NOW = new Date('2026-03-10T12:00:00+03:00');
let db: Database;
let deps: ReturnType<typeof fixedDeps>;

beforeEach(() => {
  db = memoryDb();
  deps = fixedDeps('2026-03-01T09:00:00.000Z');
});

function material(name: string): string {
  const row = stamp(deps);
  db.insert(materials)
    .values({...row, name, unit: 'м'})
    .run();
  return row.id;
}

/**
 * A write-off counts by its `created_at`, so the clock has to be set before `stamp` is called. The
 * clock stays there for whatever is stamped next.
 */
function writeOff(materialId: string, at: string, deleted = false) {
  deps.at(at);
  db.insert(writeoffs)
    .values({
      ...stamp(deps),
      material_id: materialId,
      qty: 1,
      cost: 0,
      deleted_at: deleted ? at : null,
    })
    .run();
}

/**
 * A purchase counts by its `doc_date`, whatever the clock says. The material stands only on the
 * line, which is joined to its purchase for the date.
 */
function buy(materialId: string, date: string) {
  const purchase = stamp(deps);
  db.insert(purchases)
    .values({...purchase, doc_date: date, total: 0, source: 'manual'})
    .run();
  db.insert(purchaseItems)
    .values({...stamp(deps), purchase_id: purchase.id, material_id: materialId, qty: 1, price: 0})
    .run();
}

it('adds the write-offs and the purchases of a material', () => {
  const cable = material('Кабель');
  const clip = material('Клипса');
  writeOff(cable, '2026-03-01T09:00:00.000Z');
  writeOff(cable, '2026-01-11T09:00:00.000Z');
  buy(cable, '2026-01-09');
  writeOff(cable, '2026-01-08T09:00:00.000Z');
  writeOff(cable, '2026-03-02T09:00:00.000Z', true);
  buy(clip, '2026-01-08');
  // The cable has two write-offs and the purchase of 9 January. The write-off of 8 January is too
  // old and the one of 2 March is deleted. The clip, bought a day too early, has no entry at all
  // rather than a zero. Without an object each use counts as 1.
  expect([...materialFrequency(db, null, NOW)]).toEqual([[cable, 3]]);
});

it('counts the output lines of a work type over all objects', () => {
  const workType = stamp(deps);
  db.insert(workTypes)
    .values({...workType, name: 'Прокладка кабеля', unit: 'м', default_price: 0})
    .run();
  // Each row gets an object, a price line and an output of its own, and they share only the work
  // type. The deletion is set on the output line, while its output stays live.
  for (const [name, date, deleted] of [
    ['Дом', '2026-01-09', false],
    ['Школа', '2026-03-09', false],
    ['Баня', '2026-03-09', true],
    ['Гараж', '2026-01-08', false],
  ] as const) {
    const object = stamp(deps);
    const work = stamp(deps);
    const output = stamp(deps);
    db.insert(objects)
      .values({...object, name})
      .run();
    db.insert(objectWorks)
      .values({...work, object_id: object.id, work_type_id: workType.id, price: 0})
      .run();
    db.insert(outputs)
      .values({...output, object_id: object.id, work_date: date, source: 'manual', total: 0})
      .run();
    db.insert(outputItems)
      .values({
        ...stamp(deps),
        output_id: output.id,
        object_work_id: work.id,
        qty: 40,
        price: 0,
        amount: 0,
        deleted_at: deleted ? '2026-03-09T10:00:00.000Z' : null,
      })
      .run();
  }
  // «Дом» and «Школа» are left. Each line adds 1 and not its quantity of 40.
  expect([...workFrequency(db, null, NOW)]).toEqual([[workType.id, 2]]);
});

it('puts what is done on an object before what is often done elsewhere', () => {
  const {db, deps, object, material, workType, priced, work} = openWorkBooks();
  const [office, flat] = [object(), object()];
  const [chase, socket, cable, dowel] = [
    workType('Штроба'),
    workType('Розетка'),
    material(),
    material(),
  ];
  const [chased, placed] = [priced(office, 100, chase), priced(flat, 100, socket)];
  // Three outputs against one: by plain counts the chase and the cable would come first on the
  // flat, too.
  for (let day = 0; day < 3; day++)
    work(office, chased, {writeoffs: [{material_id: cable, qty: 1}]});
  work(flat, placed, {writeoffs: [{material_id: dowel, qty: 1}]});
  // These books have a clock of their own, so the 60 days are counted from it and not from `NOW`.
  const now = new Date(deps.now());
  const first = (objectId: string) => [
    byFrequency([chase, socket], workFrequency(db, objectId, now), id => id)[0],
    byFrequency([cable, dowel], materialFrequency(db, objectId, now), id => id)[0],
  ];
  // On the flat the socket has 1000 for its one use there, against 3 for the chase used elsewhere.
  // The dowel beats the cable in the same way.
  expect([first(office), first(flat)]).toEqual([
    [chase, cable],
    [socket, dowel],
  ]);
});

it('puts the most used first and leaves the others in their order', () => {
  const list = ['a', 'b', 'c', 'd', 'e'];
  const counts = new Map([
    ['d', 2],
    ['e', 3],
  ]);
  expect(byFrequency(list, counts, id => id)).toEqual(['e', 'd', 'a', 'b', 'c']);
  // Sorting works on a copy, so the caller's list must keep its order.
  expect(list).toEqual(['a', 'b', 'c', 'd', 'e']);
});

it('offers first what was brought to the object, however often others are used elsewhere', () => {
  const {db, deps, object, material, buy} = openBooks();
  const [house, garage] = [object('Дом'), object('Гараж')];
  const [cable, paint] = [material({name: 'Кабель'}), material({name: 'Краска'})];
  for (let times = 0; times < 3; times++) buy(cable, 1, 100, garage);
  buy(paint, 5, 100, garage);
  const move = {material_id: paint, from_object_id: garage, to_object_id: house, qty: 5};
  // All 5 of the paint leave the garage, so it lies only at the house, where it was never bought.
  createMove(db, {...move, move_date: '2026-03-10'}, deps);
  const first = (place: string) =>
    byFrequency([cable, paint], likelyMaterials(db, place, NOW), id => id)[0];
  // At the house the paint has 1 for its purchase and 1000 for lying there, against 3 for the
  // cable. In the garage the cable still lies and was bought more often, while none of the paint
  // is left.
  expect([first(house), first(garage)]).toEqual([paint, cable]);
});
