/*
 * Follows the cost of one reusable tool through edits, moves and deletions of the outputs that
 * used it. Costs are read from the finances of the object, and the rows of `materialUses` show
 * which output a use belongs to. Whether a use outlives its output depends on a norm that ties the
 * tool to other work on the same object.
 */
import {eq} from 'drizzle-orm';
import {describe, expect, test} from 'vitest';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {upsertNorm} from '#/ledger/prices/norms';
import {deleteUse, usedObjects} from '#/ledger/stock/reusable';
import {materials, materialUses} from '#/db/schema/ledger';
import {openWorkBooks} from '../../../tests/books/work-books';
import {deleteOutput, getOutputForEdit, takenMaterial, updateOutput} from './output-edits';
import type {OutputInput} from './outputs';

/** Drilling that took a core bit for 600 a house. */
function drilledBooks() {
  const {db, deps, object, material, buy, workType, priced, work} = openWorkBooks();
  const house = object();
  const bit = material({name: 'Коронка', unit: 'шт', is_reusable: true});
  // One use on an object costs 600 of these 2400, the figure the tests count in.
  buy(bit, 1, 2400);
  const drilling = workType('Сверление');
  const line = priced(house, 100, drilling);
  const drill = () => work(house, line, {writeoffs: [{material_id: bit, qty: 1}]});
  // `takenMaterial` names the tool again; without it an edit would count as switching the tool
  // off. The id must be that of the live version, as nothing is found for a retired one.
  const edit = (id: string, change: Partial<OutputInput> = {}) => {
    const saved = getOutputForEdit(db, id)!;
    const {object_id, work_date} = saved.output;
    const same = {object_id, work_date, items: saved.items, writeoffs: takenMaterial(saved)};
    return updateOutput(db, id, {...same, ...change}, deps);
  };
  const cost = () => getObjectFinance(db, house).material;
  const cafeId = object('Кафе');
  const cafe = () => {
    const items = [{object_work_id: priced(cafeId, 100, drilling), qty: 1}];
    return {object_id: cafeId, items};
  };
  return {cafe, cafeId, db, deps, house, bit, drilling, line, work, drill, edit, cost};
}

test('the cost of a tool goes with its output, however often that was edited', () => {
  const {db, deps, drill, edit, cost} = drilledBooks();
  // Each edit returns the id that the next one needs. Three versions still cost 600 and not 1800,
  // because `handOnUses` passes the same use on.
  const edited = edit(edit(drill(), {note: 'подвал'}), {work_date: '2026-04-02'});
  expect(cost()).toBe(600);
  const [use] = db.select().from(materialUses).all();
  // The use was dated like the work, so `handOn` moves its date along with the work date.
  expect(use).toMatchObject({output_id: edited, use_date: '2026-04-02'});
  deleteOutput(db, edited, deps);
  expect(cost()).toBe(0);
});

test('a tool that an edit switches off costs nothing, unless other work there needs it', () => {
  const {db, deps, bit, drilling, house, line, work, drill, edit, cost} = drilledBooks();
  const first = drill();
  work(house, line);
  const without = edit(first, {writeoffs: []});
  expect(cost()).toBe(0);

  const again = edit(without, {writeoffs: [{material_id: bit, qty: 1}]});
  expect(cost()).toBe(600);
  // With the norm, the second output needs the bit and inherits the use, so the same edit that
  // brought the cost to 0 above now leaves it at 600.
  upsertNorm(db, {work_type_id: drilling, material_id: bit, qty_per_unit: 1}, deps);
  edit(again, {writeoffs: []});
  expect(cost()).toBe(600);
});

test('a use that was deleted by hand stays deleted when its output is edited', () => {
  const {db, deps, bit, drill, edit} = drilledBooks();
  const id = drill();
  deleteUse(db, db.select().from(materialUses).get()!.id, deps);
  // `getOutputForEdit` lists only live uses, so the repeated input doesn't name the bit and
  // nothing books it again.
  edit(id, {note: 'подвал'});
  expect(usedObjects(db, bit)).toBe(0);
});

describe.each<[string, (books: ReturnType<typeof drilledBooks>, id: string) => void, number]>([
  ['moved', ({edit, cafe}, id) => edit(id, cafe()), 600],
  ['deleted', ({db, deps}, id) => deleteOutput(db, id, deps), 0],
])('when work is %s, its tool', (_, leave, costThere) => {
  test('goes with it, whatever else was done on the object', () => {
    const books = drilledBooks();
    const {db, house, bit, line, work, drill, cost} = books;
    const id = drill();
    work(house, line);
    leave(books, id);
    expect(cost()).toBe(0);
    expect(getObjectFinance(db, books.cafeId).material).toBe(costThere);
    // Each object in use costs 600, so this expects 1 after the move and 0 after the deletion.
    expect(usedObjects(db, bit)).toBe(costThere / 600);
  });

  test('stays with other work that needs it, and ends with that', () => {
    const books = drilledBooks();
    const {db, deps, house, bit, drilling, line, work, drill, cost} = books;
    upsertNorm(db, {work_type_id: drilling, material_id: bit, qty_per_unit: 1}, deps);
    const id = drill();
    const other = work(house, line, {work_date: '2026-04-01'});
    leave(books, id);
    expect(cost()).toBe(600);
    // Deleted rows would show here as well, so the single match proves that the use was handed to
    // the other output, not ended and booked afresh. The filter leaves out the use that a move
    // books at the café.
    const uses = db.select().from(materialUses).where(eq(materialUses.object_id, house)).all();
    expect(uses).toMatchObject([{output_id: other, use_date: '2026-04-01'}]);
    deleteOutput(db, other, deps);
    expect(cost()).toBe(0);
  });
});

test('a tool that has left the list since moves with its work', () => {
  const {db, deps, bit, drill, edit, cafe, cafeId, cost} = drilledBooks();
  const id = drill();
  // The bit is no longer `listed`, so the edit can't name it; `handOnUses` books it on the new
  // object through `useAgain` instead.
  db.update(materials).set({deleted_at: deps.now()}).where(eq(materials.id, bit)).run();
  edit(id, cafe());
  expect([cost(), getObjectFinance(db, cafeId).material]).toEqual([0, 600]);
});
