/*
 * Checks what happens to recorded write-offs when a norm is changed after the work was entered.
 * Each test records works with quantities that follow the old norm, changes the norm with
 * upsertNorm, and asks takenByOldNorm which records differ and what they should hold now. In the
 * first test takeByNewNorm then applies that answer. The norm has to be saved before the question
 * is asked, and the old rate is passed separately.
 */
import {expect, test} from 'vitest';
import {brigadeLinks} from '#/db/schema/team';
import {upsertNorm} from '#/ledger/prices/norms';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {startLines} from '#/reports/lines/draft-lines';
import {createReport} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {openWorkBooks} from '../../../tests/books/work-books';
import {getOutputDetails, listOutputs} from './outputs';
import {takeByNewNorm, takenByOldNorm} from './recorded-norm';

test('a norm that was mended mends what was written off by it, but for what was typed or closed, and tells what was billed', () => {
  const {db, deps, object, crewObject, material, buy, workType, priced, work} = openWorkBooks();
  const [house, socket, type] = [object(), material({name: 'Розетка'}), workType('Точка')];
  const point = priced(house, 900_00, type);
  const day = (work_date: string, points: number, used: number) =>
    work(house, point, {
      work_date,
      items: [{object_work_id: point, qty: points, price: 900_00}],
      writeoffs: [{material_id: socket, qty: used}],
    });
  const norm = {work_type_id: type, material_id: socket, qty_per_unit: 10};
  upsertNorm(db, norm, deps);
  // This day is entered and its report sent before the other works exist, so it is the one record
  // that comes back with a report.
  day('2026-03-01', 2, 20);
  const days = {from: '2026-03-01', to: '2026-03-01'};
  const bill = createReport(db, house, period => startLines(db, house, period), deps);
  const lines = startLines(db, house, days);
  sendReport(db, bill, {period: days, lines, format: 'pdf'}, deps);
  day('2026-03-02', 5, 50);
  // Three switches have taken two each, by a norm that was right.
  const switches = workType('Выключатель');
  upsertNorm(db, {...norm, work_type_id: switches, qty_per_unit: 2}, deps);
  const both = [
    {object_work_id: point, qty: 5},
    {object_work_id: priced(house, 900_00, switches), qty: 3},
  ];
  // 5 points × 10 + 3 switches × 2 = 56. After the change the points take 5 and the switches keep
  // their 6, which makes 11.
  work(house, point, {items: both, writeoffs: [{material_id: socket, qty: 56}]});
  // The old norm would give 4 × 10 = 40, so 7 was typed by hand and must stay.
  day('2026-03-03', 4, 7);
  const owners = crewObject();
  buy(socket, 60, 100, owners);
  const items = [{object_work_id: priced(owners, 900_00, type), qty: 6}];
  work(owners, items[0]!.object_work_id, {items, writeoffs: [{material_id: socket, qty: 60}]});
  // With the link revoked the crew object is closed. Its 60 matches the old norm of 6 × 10 but is
  // left alone.
  db.update(brigadeLinks).set({revoked_at: deps.now()}).run();

  const mended = {...norm, qty_per_unit: 1};
  upsertNorm(db, mended, deps);
  const taken = takenByOldNorm(db, mended, 10);
  expect(taken).toMatchObject([
    {was: 56, now: 11, report: null},
    {was: 50, now: 5, report: null},
    {was: 20, now: 2, report: {id: bill}},
  ]);
  takeByNewNorm(db, socket, taken, deps);
  const used = listOutputs(db).map(({id}) => getOutputDetails(db, id).writeoffs[0]?.qty);
  // sort() without a comparator compares as text, hence 11 before 2 and 60 before 7. The 7 and the
  // 60 are unchanged.
  expect(used.sort()).toEqual([11, 2, 5, 60, 7]);
  expect(takenByOldNorm(db, mended, 10)).toEqual([]);
  expect(takenByOldNorm(db, {...norm, qty_per_unit: 1.1}, 1)).toEqual([]);
});

// By the new norm the areas of 3 and 4 need 30 and 40, so 27 and 36 are missing, 63 together. A
// manual write-off of 63 covers both. With 53, the later work gets its 36 and the earlier one 17
// of 27, so it should hold 3 + 27 - 17 = 13. Dated the 9th, the write-off can't serve the work of
// the 10th, which still needs its 40.
test.each([
  ['all of it', 63, '2026-03-10', []],
  ['a part', 53, '2026-03-10', [13]],
  ['but not for the later work', 63, '2026-03-09', [40]],
])('what a norm had left lying was written off by hand meanwhile: %s', (_, qty, for_date, now) => {
  const {db, deps, object, material, workType, priced, work} = openWorkBooks();
  const [flat, glue, type] = [object(), material({name: 'Клей', unit: 'кг'}), workType('Плитка')];
  const tiles = priced(flat, 900_00, type);
  const norm = {work_type_id: type, material_id: glue, qty_per_unit: 1};
  upsertNorm(db, norm, deps);
  const tile = (work_date: string, area: number) => {
    const items = [{object_work_id: tiles, qty: area}];
    work(flat, tiles, {work_date, items, writeoffs: [{material_id: glue, qty: area}]});
  };
  tile('2026-03-09', 3);
  tile('2026-03-10', 4);
  // Belongs to the object but to no output, so it has to be set against the shortage of the works
  // by its date.
  createManualWriteoff(db, {material_id: glue, qty, object_id: flat, for_date}, deps);
  const mended = {...norm, qty_per_unit: 10};
  upsertNorm(db, mended, deps);
  expect(takenByOldNorm(db, mended, 1).map(record => record.now)).toEqual(now);
});
