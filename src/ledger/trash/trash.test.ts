/*
 * Checks the trash against real books, opened anew for each test with a clock that deps.at sets.
 * One test deletes records of several kinds through their own services, puts cards in by hand, and
 * reads everything back with listTrash. The other deletes a single material and moves the clock
 * around the end of its thirty days.
 */
import {expect, test} from 'vitest';
import {materials, objects, workTypes} from '#/db/schema/ledger';
import {trash} from '#/db/schema/records';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {createCashOp, deleteCashOp} from '#/ledger/money/cash';
import {deleteOutput} from '#/ledger/output/output-edits';
import {createMove, deleteMove} from '#/ledger/stock/moves';
import {createUse, deleteUse} from '#/ledger/stock/reusable';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff} from '#/ledger/stock/writeoff-edits';
import {openWorkBooks} from '../../../tests/books/work-books';
import {deleteMaterial} from './deletion';
import {listTrash, putInTrash} from './trash';

test('the trash tells what was deleted, the latest first', () => {
  const {db, deps, object, material, buy, workType, priced, work} = openWorkBooks();
  const [site, cable] = [object(), material()];
  const drill = material({name: 'Бур', unit: 'шт', is_reusable: true});
  buy(cable, 10, 100);
  buy(drill, 1, 400);
  const [day, wiring] = ['2026-03-10', priced(site)];

  deleteOutput(db, work(site, wiring), deps);
  // 1.5 at 33 comes to 49.5, which the trash shows as 50.
  deletePurchase(db, buy(cable, 1.5, 33, site, {supplier: 'Петрович'}), deps);
  // What the customer supplied shows no amount, and with no supplier the label is the bare title.
  deletePurchase(db, buy(cable, 1, 0, site, {is_customer_supplied: true}), deps);
  const fuel = {kind: 'out', category: 'fuel', amount: 5, op_date: day, note: 'Лукойл'} as const;
  deleteCashOp(db, createCashOp(db, fuel, deps), deps);
  // Half past one in the morning of the eleventh in Moscow.
  deps.at('2026-03-10T22:30:00.000Z');
  const used = {material_id: cable, qty: 2.5};
  deleteWriteoff(db, createManualWriteoff(db, used, deps), deps);
  const move = {material_id: cable, qty: 1, move_date: day};
  createMove(db, {...move, to_object_id: site}, deps);
  // Only this second move is deleted. It has no receiving object, so its line names the one it
  // left.
  deleteMove(db, createMove(db, {...move, from_object_id: site}, deps), deps);
  deleteUse(db, createUse(db, {material_id: drill, object_id: site, use_date: day}, deps).id, deps);
  const groove = workType();
  // putInTrash writes no more than the line. The cards must be marked deleted first, or listTrash
  // would leave them out as records that are back.
  for (const cards of [objects, materials, workTypes]) {
    db.update(cards).set({deleted_at: deps.now()}).run();
  }
  putInTrash(db, 'object', site, deps);
  putInTrash(db, 'material', cable, deps);
  // No such material exists, so nothing is written, and neither is it for the output below. That
  // leaves ten lines.
  putInTrash(db, 'material', 'gone', deps);
  putInTrash(db, 'work_type', groove, deps);
  putInTrash(db, 'output', 'gone', deps);

  const lines = listTrash(db, deps).map(line => [
    line.label,
    line.record_date,
    line.amount,
    line.object_name,
  ]);
  expect(lines).toEqual([
    ['Работа · Штроба', null, null, null],
    ['Материал · Кабель', null, null, null],
    ['Объект · Дом', null, null, null],
    ['Использование · Бур', day, 100, 'Дом'],
    ['Перемещение · Кабель, 1\u00a0м', day, null, 'Дом'],
    ['Списание · Кабель, 2,5\u00a0м', '2026-03-11', 250, null],
    ['Расход · Топливо · Лукойл', day, 5, null],
    ['Материал заказчика', day, null, 'Дом'],
    ['Закупка · Петрович', day, 50, 'Дом'],
    ['Выработка', day, 100, 'Дом'],
  ]);
});

test('a line stays for thirty days, unless it is restored or withdrawn', () => {
  const {db, deps, material} = openWorkBooks('2026-03-01T00:00:00.000Z');
  deleteMaterial(db, material(), deps);
  const daysLeft = (iso: string) => {
    deps.at(iso);
    return listTrash(db, deps).map(line => line.days_left);
  };
  expect(daysLeft('2026-03-01T23:59:59.999Z')).toEqual([30]);
  expect(daysLeft('2026-03-02T00:00:00.000Z')).toEqual([29]);
  // Exactly thirty days have passed: the line is still kept, and the 0 that remains is raised to
  // 1. A millisecond later it is out.
  expect(daysLeft('2026-03-31T00:00:00.000Z')).toEqual([1]);
  expect(daysLeft('2026-03-31T00:00:00.001Z')).toEqual([]);
  for (const gone of [{restored_at: deps.now()}, {deleted_at: deps.now()}]) {
    // Clearing restored_at first lets the second round test deleted_at alone.
    db.update(trash)
      .set({restored_at: null, ...gone})
      .run();
    // On this day the line had 29 days left above, so only the mark can have removed it.
    expect(daysLeft('2026-03-02T00:00:00.000Z')).toEqual([]);
  }
});
