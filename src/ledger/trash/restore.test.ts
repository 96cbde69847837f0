/*
 * Runs deletions and restores against in-memory books and checks what is live again: stock,
 * payments, uses, photos, prices and norms. trashBooks supplies an object, two materials with
 * stock and a restore that takes the top line of the trash. Tests move the clock by hand, because
 * a restore picks the rows that belong to a record by their deletion time. Records are posted anew
 * under another id, while objects, materials and works keep theirs. The last tests cover refusals:
 * a missing object or material, a second restore, an expired line and a crew's payout.
 */
import {eq, isNull} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {cashOps, consumptionNorms, materialUses, objectWorks, writeoffs} from '#/db/schema/ledger';
import {trash} from '#/db/schema/records';
import {teamApplied, teamPayouts} from '#/db/schema/team';
import {deletePurchase, getPurchaseForEdit} from '#/ledger/buying/purchase-edits';
import {recordOrigins} from '#/ledger/crews/origins';
import {createCashOp, deleteCashOp, PAYOUT_LOCKED} from '#/ledger/money/cash';
import {deleteOutput, getOutputForEdit} from '#/ledger/output/output-edits';
import {listNorms, upsertNorm} from '#/ledger/prices/norms';
import {
  addKnownWorkToObject,
  addObjectWork,
  listObjectPrice,
  removeObjectWork,
} from '#/ledger/prices/object-price-list';
import {createMove, deleteMove} from '#/ledger/stock/moves';
import {createUse, deleteUse} from '#/ledger/stock/reusable';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {deleteWriteoff, getWriteoff, revertWriteoffs} from '#/ledger/stock/writeoff-edits';
import {expectRefused} from '../../../tests/books/books';
import {openWorkBooks} from '../../../tests/books/work-books';
import {deleteMaterial, deleteObject, deleteWorkType, hideWorkType} from './deletion';
import {restoreFromTrash} from './restore';
import {listTrash} from './trash';

const DAY = '2026-03-10';
const OBJECT_GONE = 'Объект этой записи удалён - сначала верните объект из корзины';

/**
 * Stock starts at 10 of cable for 100 and one reusable drill for 400; the quantities expected
 * below count from there.
 */
function trashBooks() {
  const books = openWorkBooks();
  const {db, deps, object, material, buy} = books;
  const [site, cable] = [object(), material()];
  const drill = material({name: 'Бур', is_reusable: true});
  buy(cable, 10, 100);
  buy(drill, 1, 400);
  /** Brings back what was deleted last. */
  const restore = () => restoreFromTrash(db, listTrash(db, deps)[0]?.id ?? '', deps);
  return {...books, site, cable, drill, restore};
}

test('an output comes back as it was when it was deleted', () => {
  const {db, deps, site, cable, drill, priced, work, restore, card} = trashBooks();
  const wiring = priced(site, 100);
  // The price typed here, 70, differs from the object's 100, so the total of 140 (2 × 70) shows
  // that the line's own price came back. The drill is reusable and ends up among the uses, not the
  // write-offs.
  const id = work(site, wiring, {
    items: [{object_work_id: wiring, qty: 2, price: 70}],
    writeoffs: [cable, cable, drill].map(material_id => ({material_id, qty: 3})),
    photo_uris: ['file:1'],
    note: 'Кухня',
  });
  const [taken] = db.select().from(writeoffs).all();
  // One of the two cable write-offs is taken back while the output still stands, so it must stay
  // gone afterwards. The clock moves on next because the restore includes rows deleted at the very
  // moment of the output, and this one has to be earlier.
  revertWriteoffs(db, [taken!.id], deps);
  deps.at('2026-03-11T09:00:00.000Z');
  deleteOutput(db, id, deps);
  // The work leaves the object's price list after the output was deleted; the restore must still
  // accept a line that names it.
  removeObjectWork(db, wiring, deps);
  const applied = JSON.stringify([{entity: 'outputs', id}]);
  db.insert(teamApplied).values({request_id: 'r', records: applied, created_at: DAY}).run();

  const restored = restore();
  expect(getOutputForEdit(db, restored)).toMatchObject({
    output: {total: 140, note: 'Кухня', work_date: DAY, created_at: '2026-03-10T09:00:00.000Z'},
    items: [{object_work_id: wiring, price: 70}],
    writeoffs: [{material_id: cable, qty: 3}],
    photos: ['file:1'],
  });
  // Of 10 bought, only the write-off of 3 that stood at deletion is taken again, which leaves 7.
  // Counting the one taken back earlier would leave 4.
  expect(card(cable)).toEqual([7, 0, 100]);
  const uses = db.select().from(materialUses).where(isNull(materialUses.deleted_at)).all();
  expect(uses).toMatchObject([{output_id: restored, cost: 100}]);
  // The crew request named the deleted id, so finding an origin under the new id shows that the
  // link was passed on.
  expect([...recordOrigins(db, [restored]).keys()]).toEqual([restored]);
});

test('what an output has used can go and come back by itself once the output is back', () => {
  const {db, deps, site, drill, priced, work, restore, material, buy} = trashBooks();
  const saw = material({name: 'Пила', is_reusable: true});
  buy(saw, 1, 800);
  const tools = [drill, saw].map(material_id => ({material_id, qty: 1}));
  const id = work(site, priced(site), {writeoffs: tools});
  const uses = () => db.select().from(materialUses).where(isNull(materialUses.deleted_at)).all();
  deps.at('2026-03-11T09:00:00.000Z');
  deleteOutput(db, id, deps);
  restore();
  deps.at('2026-03-12T09:00:00.000Z');
  // Deletes one of two uses that came back with the same output. The other stays live and must not
  // be mistaken for this one already restored by another device, which would refuse the restore
  // below.
  deleteUse(db, uses()[0]!.id, deps);
  expect(uses()).toHaveLength(1);
  restore();
  expect(uses()).toHaveLength(2);
});

test('a purchase comes back with its payment, if it had one', () => {
  const {db, deps, cable, buy, restore, card} = trashBooks();
  const input = {supplier: 'Петрович', photo_uris: ['file:1', 'file:2']};
  for (const [cash_out, payments] of [
    [true, 1],
    [false, 0],
  ] as const) {
    // Counted before the purchase, so the difference covers buying, deleting and restoring
    // together: one payment more with cash_out, none without.
    const before = db.select().from(cashOps).where(isNull(cashOps.deleted_at)).all().length;
    deletePurchase(db, buy(cable, 10, 200, null, {...input, cash_out}), deps);
    // The first round finds the initial 10 alone. Its restored purchase stays in the books, so the
    // second round finds 20 once its own purchase is deleted.
    expect(card(cable)[0]).toBe(cash_out ? 10 : 20);
    expect(getPurchaseForEdit(db, restore())).toMatchObject({
      purchase: {supplier: 'Петрович', total: 2000},
      photos: ['file:1', 'file:2'],
    });
    const after = db.select().from(cashOps).where(isNull(cashOps.deleted_at)).all().length;
    expect(after - before).toBe(payments);
  }
});

test('write-offs, moves, uses and cash are booked anew', () => {
  const {db, deps, site, cable, drill, restore, at} = trashBooks();
  // Half past one in the morning of the eleventh in Moscow.
  deps.at('2026-03-10T22:30:00.000Z');
  deleteWriteoff(db, createManualWriteoff(db, {material_id: cable, qty: 2}, deps), deps);
  deps.at('2026-03-12T09:00:00.000Z');
  // The write-off keeps the Moscow day on which it was entered, the eleventh, though it is
  // restored on the twelfth.
  expect(getWriteoff(db, restore())).toMatchObject({qty: 2, for_date: '2026-03-11'});

  const move = {material_id: cable, to_object_id: site, qty: 3, move_date: DAY};
  deleteMove(db, createMove(db, move, deps), deps);
  restore();
  // The restored write-off left 8 of the 10; the restored move takes 3 of these to the object, so
  // 5 remain in the general stock.
  expect([at(cable, null), at(cable, site)]).toEqual([
    [5, 0],
    [3, 0],
  ]);

  const use = {material_id: drill, object_id: site, use_date: DAY};
  deleteUse(db, createUse(db, use, deps).id, deps);
  restore();
  deleteUse(db, createUse(db, use, deps).id, deps);
  // Leaves a live use of the same drill on the same object while the deleted one is in the trash,
  // so the restore has nothing to add and is refused.
  createUse(db, use, deps);
  expectRefused(
    db,
    restore,
    'На этом объекте использование уже отмечено заново - возвращать нечего',
  );

  const payment = {kind: 'in', category: 'customer_payment', amount: 5, op_date: DAY} as const;
  const paid = {...payment, object_id: site, report_id: 'report', note: 'Аванс'};
  deleteCashOp(db, createCashOp(db, paid, deps), deps);
  const id = restore();
  expect(db.select().from(cashOps).all().at(-1)).toMatchObject({id, ...paid});
});

describe('an object, a material or a work', () => {
  it('comes back with what went with it', () => {
    const {db, deps, object, material, workType, priced, restore} = trashBooks();
    const [site, pipe, chasing] = [object('Дача'), material({name: 'Труба'}), workType()];
    // Two works are priced, but the second is removed before the object is deleted. The counts
    // below must therefore return to one work and one norm, not two works.
    const lines = [priced(site, 100, chasing), priced(site)];
    upsertNorm(db, {work_type_id: chasing, material_id: pipe, qty_per_unit: 1}, deps);
    removeObjectWork(db, lines[1]!, deps);
    const live = () =>
      [objectWorks, consumptionNorms].map(
        table => db.select().from(table).where(isNull(table.deleted_at)).all().length,
      );
    for (const [remove, id] of [
      [deleteObject, site],
      [deleteMaterial, pipe],
      [deleteWorkType, chasing],
    ] as const) {
      // Each deletion gets a second of its own, so that rows deleted in one round can't be taken
      // for those of another.
      deps.at(new Date(Date.parse(deps.now()) + 1000).toISOString());
      remove(db, id, deps);
      // Deleting the object takes its work, deleting the material takes the norm, and deleting the
      // work type takes both.
      expect(live()).not.toEqual([1, 1]);
      // A card is revived in its own row, so the id is the same, unlike that of a record posted
      // anew.
      expect(restore()).toBe(id);
      expect(live()).toEqual([1, 1]);
    }
  });

  it('finds its works again, also those that no price list offers', () => {
    const {db, deps, object, workType, priced, restore} = trashBooks();
    const site = object('Дача');
    const hidden = workType('Штроба');
    priced(site, 100, hidden);
    hideWorkType(db, hidden, deps);
    // This work exists on the object alone: alsoDefault is false, so the default price list
    // doesn't have it.
    const only = {name: 'Камин', unit: 'шт', price: 500, alsoDefault: false} as const;
    addObjectWork(db, site, only, deps);
    const trashed = workType('Щит');
    deleteWorkType(db, trashed, deps);
    addKnownWorkToObject(db, site, trashed, 100, deps);
    // As another device does it, which has no such trash.
    const leftInTrash = workType('Ниша');
    deleteWorkType(db, leftInTrash, deps);
    priced(site, 100, leftInTrash);
    deps.at('2026-03-11T09:00:00.000Z');
    deleteObject(db, site, deps);
    restore();
    const names = listObjectPrice(db, site).map(line => line.name);
    // Being hidden, missing from the default list or still deleted as a work type must not cost
    // the object its line.
    expect(names).toEqual(['Камин', 'Ниша', 'Штроба', 'Щит']);
  });

  it.each([
    ['object', 'work'],
    ['work', 'object'],
    ['material', 'work'],
    ['work', 'material'],
  ] as const)(
    'and what ties it to another wait for each other: the %s deleted before the %s',
    (...order) => {
      const {db, deps, object, material, workType, priced} = trashBooks();
      const ids = {object: object('Дача'), work: workType(), material: material({name: 'Труба'})};
      priced(ids.object, 100, ids.work);
      upsertNorm(db, {work_type_id: ids.work, material_id: ids.material, qty_per_unit: 1}, deps);
      const remove = {object: deleteObject, work: deleteWorkType, material: deleteMaterial};
      const isNorm = [...order].some(kind => kind === 'material');
      // An object and a work are tied by a price line, a work and a material by a norm, so the
      // pair decides which list is counted.
      const ties = () => (isNorm ? listNorms(db) : listObjectPrice(db, ids.object)).length;
      // The cards come back first in the order of deletion, then in reverse. Each round deletes
      // both again, so it starts with nothing tied.
      for (const backAgain of [order, [...order].reverse()]) {
        for (const kind of order) {
          deps.at(new Date(Date.parse(deps.now()) + 1000).toISOString());
          remove[kind](db, ids[kind], deps);
        }
        const tied = backAgain.map(kind => {
          // The last row for the card is the deletion just made; the line of the previous round
          // would be refused as already returned.
          const line = db.select().from(trash).where(eq(trash.record_id, ids[kind])).all().at(-1);
          restoreFromTrash(db, line!.id, deps);
          return ties();
        });
        // The first card back brings no tie, as the other end is still deleted; the second brings
        // it.
        expect(tied).toEqual([0, 1]);
      }
    },
  );

  it('has to come back before its records', () => {
    const {db, deps, object, material, priced, work, buy, restore} = trashBooks();
    const [site, pipe] = [object('Дача'), material({name: 'Труба'})];
    deleteOutput(db, work(site, priced(site)), deps);
    // The line is remembered before the object is deleted, because the object then takes the top
    // of the trash.
    const [output] = listTrash(db, deps);
    deleteObject(db, site, deps);
    expectRefused(db, () => restoreFromTrash(db, output!.id, deps), OBJECT_GONE);
    // The newest line is the object, and once it is back the same output line that was refused
    // goes through.
    restore();
    restoreFromTrash(db, output!.id, deps);

    deletePurchase(db, buy(pipe, 1, 100), deps);
    const [purchase] = listTrash(db, deps);
    deleteMaterial(db, pipe, deps);
    const message = 'Материал «Труба» удалён - сначала верните его из корзины';
    expectRefused(db, () => restoreFromTrash(db, purchase!.id, deps), message);
  });
});

test('a record comes back once, within thirty days, and only from the trash', () => {
  const {db, deps, cable} = trashBooks();
  const remove = () => {
    deleteWriteoff(db, createManualWriteoff(db, {material_id: cable, qty: 1}, deps), deps);
    return listTrash(db, deps)[0]!.id;
  };
  const [first, second] = [remove(), remove()];
  // Returns a function, so that expectRefused can make the call itself.
  const restore = (id: string) => () => restoreFromTrash(db, id, deps);
  expectRefused(db, restore('none'), 'В корзине этого уже нет');
  // Thirty days to the millisecond after the deletions at 09:00 on March 10. A line exactly that
  // old is still accepted, and one millisecond more is refused below.
  deps.at('2026-04-09T09:00:00.000Z');
  restore(first)();
  expectRefused(db, restore(first), 'Уже возвращено');
  deps.at('2026-04-09T09:00:00.001Z');
  expectRefused(db, restore(second), 'Прошло больше 30 дней - вернуть нельзя');
});

test('a payout to a crew is cancelled and made where crews are paid', () => {
  const {db, deps, restore} = trashBooks();
  const op = {kind: 'out', category: 'other', amount: 5, op_date: DAY} as const;
  const id = createCashOp(db, op, deps);
  deleteCashOp(db, id, deps);
  const payout = {id: 'p', space: 's', member_id: 'ivan', object_id: 'o', amount: 5, pay_date: DAY};
  const times = {created_at: deps.now(), updated_at: deps.now()};
  // The payout row makes the deleted cash operation a crew's, which is what the restore has to
  // notice.
  db.insert(teamPayouts)
    .values({...payout, cash_op_id: id, ...times})
    .run();
  expectRefused(db, restore, PAYOUT_LOCKED);
});
