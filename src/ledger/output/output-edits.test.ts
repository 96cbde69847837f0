/*
 * Checks what deleting, editing and moving an output does to stock, reusable material, prices and
 * the trash. The tests start from `workedBooks`, whose one output has taken 3 of 10 cable and
 * booked a use of the drill. An edit retires the old record and returns the id of a new one, so
 * later steps have to go on with that id.
 */
import {isNull} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import type {ServiceDeps} from '#/db/deps';
import {materialUses, outputItems, outputPhotos, outputs, writeoffs} from '#/db/schema/ledger';
import {trash} from '#/db/schema/records';
import {removeObjectWork} from '#/ledger/prices/object-price-list';
import {createMove} from '#/ledger/stock/moves';
import {expectPlacesMatchCards, expectRefused} from '../../../tests/books/books';
import {openWorkBooks} from '../../../tests/books/work-books';
import {deleteOutput, getOutputForEdit, planOutputMove, updateOutput} from './output-edits';
import type {OutputInput} from './outputs';

/** Work on one object that took cable and a drill. */
function workedBooks() {
  const books = openWorkBooks();
  const {db, deps, object, material, buy, workType, priced, work} = books;
  const [site, other] = [object(), object('Дача')];
  const [cable, drill] = [material(), material({name: 'Бур', is_reusable: true})];
  buy(cable, 10, 100);
  buy(drill, 1, 400);
  const chasing = workType();
  const wiring = priced(site, 100, chasing);
  // The cable becomes a write-off, but the reusable drill is booked as a use, so 3 of it can be
  // named though only 1 was bought.
  const used = [cable, drill].map(material_id => ({material_id, qty: 3}));
  const photo_uris = ['file:1'];
  const id = work(site, wiring, {writeoffs: used, photo_uris});
  // The defaults repeat what was saved, so a test names only what it changes. The helper stays
  // bound to the first id and is refused once that version is retired.
  const edit = (
    change: Partial<OutputInput> = {},
    ...moves: Parameters<typeof updateOutput>[4][]
  ) =>
    updateOutput(
      db,
      id,
      {
        object_id: site,
        work_date: '2026-03-10',
        items: [{object_work_id: wiring, qty: 1}],
        writeoffs: used,
        photo_uris,
        ...change,
      },
      deps,
      ...moves,
    );
  const uses = () => db.select().from(materialUses).where(isNull(materialUses.deleted_at)).all();
  return {...books, site, other, cable, drill, chasing, wiring, id, edit, uses};
}

describe('a deleted output', () => {
  it('takes all it did with it, in the window of its trash line', () => {
    const {db, deps, cable, drill, id, site, uses, card} = workedBooks();
    // The phone's clock runs backwards meanwhile.
    let now = Date.parse(deps.now());
    // Each reading is a second earlier than the last, so the equal times below hold only because
    // `deleteOutputTx` fixes one moment with `atOneMoment` and hands it on.
    const clock: ServiceDeps = {...deps, now: () => new Date((now -= 1000)).toISOString()};
    deleteOutput(db, id, clock);
    expect([card(cable), card(drill)]).toEqual([
      [10, 0, 100],
      [1, 0, 400],
    ]);
    expect(uses()).toEqual([]);
    const [line] = db.select().from(trash).all();
    expect(line).toMatchObject({kind: 'output', record_id: id, amount: 100, object_id: site});
    const tables = [outputs, outputItems, outputPhotos, writeoffs, materialUses];
    // Deleted rows aren't filtered out, so five times also mean one row per table: the cable is
    // the sole write-off and the drill the sole use.
    const times = tables.flatMap(table => db.select({at: table.deleted_at}).from(table).all());
    expect(times.map(({at}) => at)).toEqual(Array(5).fill(line!.created_at));
    expectRefused(db, () => deleteOutput(db, id, deps), 'Выработка уже удалена');
  });

  it('takes its reusable material along where other work remains that needs none', () => {
    const {db, deps, id, site, wiring, work, uses} = workedBooks();
    // This work is of the same type, but no norm ties the drill to it. `leaveUses` therefore finds
    // no heir and ends the use.
    work(site, wiring);
    deleteOutput(db, id, deps);
    expect(uses()).toEqual([]);
  });
});

describe('an edited output', () => {
  it('on the same object is a new record as old as the first', () => {
    const {db, deps, cable, id, edit, uses, at, priced, site} = workedBooks();
    const {created_at} = getOutputForEdit(db, id)!.output;
    const socket = priced(site, 500);
    // The clock moves on so that the two times differ: the output keeps its first `created_at`,
    // while its write-off carries the moment of the edit.
    deps.at('2026-03-11T09:00:00.000Z');
    const edited = edit({items: [{object_work_id: socket, qty: 2}], photo_uris: ['file:2']});
    expect(getOutputForEdit(db, id)).toBeNull();
    expect(getOutputForEdit(db, edited)).toMatchObject({
      output: {total: 1000, created_at},
      items: [{object_work_id: socket}],
      writeoffs: [{qty: 3, created_at: deps.now()}],
      photos: ['file:2'],
    });
    expect(uses()).toMatchObject([{output_id: edited, cost: 100}]);
    // 10 bought less 3 used: the new version takes the cable over and doesn't take it a second
    // time.
    expect(at(cable, null)).toEqual([7, 0]);
    // Only a deletion writes a trash line; a version replaced by an edit leaves none.
    expect(db.select().from(trash).all()).toEqual([]);
    expectRefused(db, () => edit(), 'Выработка уже удалена');
    expectPlacesMatchCards(db);
  });

  it('takes its material from where it was when the work was entered', () => {
    const {db, deps, cable, site, wiring, edit, at, buy} = workedBooks();
    const places = () => [at(cable, site)[0], at(cable, null)[0]];
    deps.at('2026-03-11T09:00:00.000Z');
    buy(cable, 4, 100, site, {doc_date: '2026-03-11'});
    // The cable still adds up to 3, so its write-off is kept: the 4 bought onto the object later
    // stay there, and the warehouse stays at 7.
    const corrected = edit({note: 'подвал'});
    expect(places()).toEqual([4, 7]);
    const more = {
      object_id: site,
      work_date: '2026-03-10',
      items: [{object_work_id: wiring, qty: 1}],
      writeoffs: [2, 3].map(qty => ({material_id: cable, qty})),
    };
    // Now 2 + 3 = 5 differs from 3, so the cable is booked anew, but with the history of the old
    // write-off. The warehouse gives all 5 (10 - 5 = 5) and the object's later 4 remain untouched.
    updateOutput(db, corrected, more, deps);
    expect(places()).toEqual([4, 5]);
    expectPlacesMatchCards(db);
  });

  it.each<[string, (books: ReturnType<typeof workedBooks>, pipe: string) => void]>([
    ['bought there', ({buy, site}, pipe) => buy(pipe, 100, 110, site, {doc_date: '2026-03-12'})],
    [
      'brought by the customer',
      ({buy, site}, pipe) =>
        buy(pipe, 100, 0, site, {doc_date: '2026-03-12', is_customer_supplied: true}),
    ],
    [
      'carried there',
      ({db, deps, buy, site}, pipe) => {
        buy(pipe, 100, 110);
        const way = {from_object_id: null, to_object_id: site, move_date: '2026-03-12'};
        createMove(db, {material_id: pipe, qty: 100, ...way}, deps);
      },
    ],
  ])('takes material that is added to it from where a new one would: %s since', (_, come) => {
    // Runs the same story in fresh books, once adding the pipe to the old output and once entering
    // new work. Either place could cover the 40 in all three cases (50 are left in the warehouse
    // even after the move), so a wrong source shows up as other balances and not as a shortage.
    const usedAt = (isAdded: boolean) => {
      const books = workedBooks();
      const {db, deps, site, wiring, material, buy, work, edit, at} = books;
      const pipe = material({name: 'Труба'});
      buy(pipe, 150, 90);
      deps.at('2026-03-12T09:00:00.000Z');
      come(books, pipe);
      deps.at('2026-03-12T10:00:00.000Z');
      const writeoffs = [{material_id: pipe, qty: 40}];
      // The pipe is new to the output, and none of it lay on the object when the work was entered.
      // `hasComeSince` notices what has arrived, and `historyIn` then dates the line just before
      // the edit instead of back at the old work.
      if (isAdded) edit({writeoffs});
      else work(site, wiring, {writeoffs});
      expectPlacesMatchCards(db);
      return [at(pipe, null), at(pipe, site)];
    };
    expect(usedAt(true)).toEqual(usedAt(false));
  });

  it.each([
    ['as it was', [3], [300]],
    ['as it was, in two lines', [1, 2, 0], [300]],
    ['changed', [4], [400]],
    ['changed by a second line', [3, 1], [300, 100]],
  ])('keeps the price of its material, the quantity being %s', (_, quantities, costs) => {
    const {db, deps, cable, edit, buy} = workedBooks();
    deps.at('2026-03-11T09:00:00.000Z');
    buy(cable, 7, 300);
    // Sums decide, not lines: 1 + 2 + 0 is still 3, so the one write-off of 300 is kept. With 3 +
    // 1 = 4 both lines are booked anew, yet at the old 100 apiece, untouched by the later purchase
    // at 300.
    const edited = edit({writeoffs: quantities.map(qty => ({material_id: cable, qty}))});
    expect(getOutputForEdit(db, edited)?.writeoffs.map(({cost}) => cost)).toEqual(costs);
  });

  it('moves to another object with its works, its material and its tools', () => {
    const {db, deps, id, edit, other, site, wiring, chasing, priced, uses} = workedBooks();
    const lines = getOutputForEdit(db, id)!.items;
    // The unknown id 'gone' must drop out of the plan without an error. As a function, the plan
    // can be drawn up again after the other price list has changed.
    const plan = () => planOutputMove(db, [...lines, {object_work_id: 'gone', price: 1}], other);
    const line = {from_object_work_id: wiring, work_type_id: chasing, old_price: 100};
    expect(plan()).toMatchObject([
      {...line, name: 'Штроба', new_price: null, to_object_work_id: null},
    ]);
    // The other object once had this work at 70. The move has to take up that removed line again,
    // not add a second one, and the work keeps the 100 it was done for.
    const removed = priced(other, 70, chasing);
    removeObjectWork(db, removed, deps);
    deps.at('2026-03-11T09:00:00.000Z');
    // The items still name the line of the first object; `attachOutputMove` swaps in the other
    // object's id before the new version is written.
    const moved = edit({object_id: other}, plan());
    expect(getOutputForEdit(db, moved)).toMatchObject({
      output: {object_id: other, created_at: deps.now()},
      items: [{object_work_id: removed, price: 100}],
      writeoffs: [{object_id: other}],
    });
    expect(uses()).toMatchObject([{object_id: other, output_id: moved}]);
    expect(planOutputMove(db, lines, site)).toMatchObject([
      {...line, new_price: 100, to_object_work_id: wiring},
    ]);
    // 180 differs from the price on the line's own list, so it counts as the work's own price and
    // isn't replaced by the 100 of the target list.
    const dear = [{object_work_id: removed, price: 180}];
    expect(planOutputMove(db, dear, site)).toMatchObject([{old_price: 180, new_price: 180}]);
  });

  it('that is refused stays what it was, and the price lists too', () => {
    const {db, deps, id, edit, other, crewObject} = workedBooks();
    const plan = planOutputMove(db, getOutputForEdit(db, id)!.items, other);
    const noWork = 'Укажите объём хотя бы по одной работе';
    // `attachOutputMove` runs first and adds a line to the other price list, so the refusal must
    // roll that back too.
    expectRefused(db, () => edit({object_id: other, items: []}, plan), noWork);
    const crew = crewObject();
    const message = 'Запись объекта бригады не переносится на другой объект';
    expectRefused(db, () => edit({object_id: crew}), message);
    const input = {object_id: other, work_date: '2026-03-10', items: [], writeoffs: []};
    // An id that never existed gets the same answer as a deleted one, and gets it before the empty
    // items are looked at.
    expectRefused(db, () => updateOutput(db, 'none', input, deps), 'Выработка уже удалена');
  });
});

test('an output on a crew object may take again what it once took from the warehouse', () => {
  const {db, deps, cable, crewObject, priced, work, at} = workedBooks();
  const crew = crewObject();
  const wiring = priced(crew);
  const used = [{material_id: cable, qty: 2}];
  const input = {
    object_id: crew,
    work_date: '2026-03-10',
    items: [{object_work_id: wiring, qty: 1}],
  };
  // The output is entered without material, and the old write-off is put in directly as a copy of
  // the cable line from the first output.
  const id = work(crew, wiring);
  // Written before crew objects stood alone.
  db.insert(writeoffs)
    .values({
      ...db.select().from(writeoffs).all()[0]!,
      id: 'old',
      output_id: id,
      object_id: crew,
      qty: 2,
    })
    .run();
  const edited = updateOutput(db, id, {...input, writeoffs: used}, deps);
  expect(getOutputForEdit(db, edited)?.writeoffs).toMatchObject([{qty: 2, object_own_qty: 0}]);
  expect(at(cable, null)).toEqual([7, 0]);
  // The 2 taken earlier are granted again, so of 3 only 1 is reported as lacking.
  const more = [{material_id: cable, qty: 3}];
  expect(() => updateOutput(db, edited, {...input, writeoffs: more}, deps)).toThrow(
    'Не хватает на объекте бригады: 1\u00a0м «Кабель»',
  );
});
