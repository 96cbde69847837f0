import {expect, test} from 'vitest';
import {stamp} from '#/db/deps';
import {reports} from '#/db/schema/records';
import {brigadeLinks} from '#/db/schema/team';
import {upsertNorm} from '#/ledger/prices/norms';
import {openWorkBooks} from '../../../tests/books/work-books';
import {getOutputDetails, listOutputs} from './outputs';
import {takeByNewNorm, takenByOldNorm} from './recorded-norm';

test('a norm that was mended mends what was written off by it, but for what was billed, typed or closed', () => {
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
  day('2026-03-01', 2, 20);
  const billed = {object_id: house, period_from: '2026-03-01', period_to: '2026-03-01'};
  const sent = {sent_at: '2026-03-01T18:00:00.000Z', total_fact: 0, total_billed: 0};
  db.insert(reports)
    .values({...stamp(deps), ...billed, ...sent})
    .run();
  day('2026-03-02', 5, 50);
  // Three switches have taken two each, by a norm that was right.
  const switches = workType('Выключатель');
  upsertNorm(db, {...norm, work_type_id: switches, qty_per_unit: 2}, deps);
  const both = [
    {object_work_id: point, qty: 5},
    {object_work_id: priced(house, 900_00, switches), qty: 3},
  ];
  work(house, point, {items: both, writeoffs: [{material_id: socket, qty: 56}]});
  day('2026-03-03', 4, 7);
  const owners = crewObject();
  buy(socket, 60, 100, owners);
  const items = [{object_work_id: priced(owners, 900_00, type), qty: 6}];
  work(owners, items[0]!.object_work_id, {items, writeoffs: [{material_id: socket, qty: 60}]});
  db.update(brigadeLinks).set({revoked_at: deps.now()}).run();

  const mended = {...norm, qty_per_unit: 1};
  upsertNorm(db, mended, deps);
  const taken = takenByOldNorm(db, mended, 10);
  expect(taken).toMatchObject([
    {was: 50, now: 5},
    {was: 56, now: 11},
  ]);
  takeByNewNorm(db, socket, taken, deps);
  const used = listOutputs(db).map(({id}) => getOutputDetails(db, id).writeoffs[0]?.qty);
  expect(used.sort()).toEqual([11, 20, 5, 60, 7]);
  expect(takenByOldNorm(db, mended, 10)).toEqual([]);
  expect(takenByOldNorm(db, {...norm, qty_per_unit: 1.1}, 1)).toEqual([]);
});
