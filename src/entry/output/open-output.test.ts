/*
 * Checks what `openOutput` puts into the form for each way in: a draft, a given object, an edit, a
 * copy, or a job already closed. Each test fills its own books and passes today's date explicitly,
 * so the results do not depend on the clock.
 */
import {expect, it} from 'vitest';
import {whatWaits} from '#/entry/object/what-waits';
import {createCashOp} from '#/ledger/money/cash';
import {setObjectStatus} from '#/ledger/objects/objects';
import {saveManualDraft} from '#/ledger/output/output-drafts';
import {deleteOutput, updateOutput} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {upsertNorm} from '#/ledger/prices/norms';
import {addObjectWork, objectWorksByIds} from '#/ledger/prices/object-price-list';
import {openBooks} from '../../../tests/books/books';
import {openReportBooks} from '../../../tests/books/report-books';
import {openOutput} from './open-output';
import {draftOf, emptyEntry} from './output-state';
import {leftOut} from './writeoff-stock';

/**
 * One day after the drafts below are saved, which shows that an opened draft takes today's date.
 */
const TODAY = '2026-03-10';

it('goes on with the draft saved last among the active objects, or with that of its object', () => {
  const {db, deps, object} = openBooks();
  const [house, garage, shed] = [object('Дом'), object('Гараж'), object('Сарай')];
  [house, garage, shed].forEach((id, hour) => {
    // The drafts are saved at 10:00, 11:00 and 12:00, so the shed has the newest.
    deps.at(`2026-03-09T1${hour}:00:00.000Z`);
    saveManualDraft(db, id, draftOf({...emptyEntry(''), note: `часть ${hour}`}), deps);
  });
  // Takes the newest draft out of the running, which leaves the garage's from 11:00. Naming the
  // shed below still opens its draft, although it is done.
  setObjectStatus(db, shed, 'done', deps);

  const latest = openOutput(db, {}, TODAY)!;
  expect(latest.start).toMatchObject({
    objectId: garage,
    entry: {note: 'часть 1', date: '10.03.2026'},
  });
  expect(latest.objectIsGiven).toBe(false);
  const given = openOutput(db, {objectId: shed}, TODAY)!;
  expect(given.start).toMatchObject({objectId: shed, entry: {note: 'часть 2'}});
  expect(given.objectIsGiven).toBe(true);
  // An object id that is not found gives the same result as no id.
  expect(openOutput(db, {objectId: 'unknown'}, TODAY)).toEqual(latest);
});

it('edits or copies a saved output, never a deleted one, and leaves drafts aside', () => {
  const {db, deps, object} = openBooks();
  const house = object();
  const work = addObjectWork(db, house, {name: 'Штроба', unit: 'м', price: 100}, deps);
  saveManualDraft(db, house, draftOf({...emptyEntry(''), note: 'черновик'}), deps);
  const day = {object_id: house, work_date: '2026-03-01', writeoffs: []};
  const id = createOutput(db, {...day, items: [{object_work_id: work, qty: 3}]}, deps);

  // `editId` wins over the other two parameters: the missing copy does no harm, and the object
  // does not count as given.
  expect(openOutput(db, {editId: id, copyId: 'gone', objectId: house}, TODAY)).toMatchObject({
    mode: 'edit',
    objectIsGiven: false,
    start: {entry: {date: '01.03.2026', note: '', qty: {[work]: '3'}}},
  });
  // A copy takes today's date and an empty note. The note of the house's draft does not slip in,
  // even though the house is given.
  expect(openOutput(db, {copyId: id, objectId: house}, TODAY)).toMatchObject({
    mode: 'copy',
    objectIsGiven: true,
    start: {entry: {date: '10.03.2026', note: ''}},
  });
  deleteOutput(db, id, deps);
  expect(openOutput(db, {editId: id}, TODAY)).toBeNull();
  expect(openOutput(db, {copyId: id}, TODAY)).toBeNull();
});

it('shows a tool as the record had it: in use, or left out', () => {
  const {db, deps, object, material} = openBooks();
  const house = object();
  const bit = material({name: 'Коронка', unit: 'шт', is_reusable: true});
  const work = addObjectWork(db, house, {name: 'Сверление', unit: 'шт', price: 100}, deps);
  const {work_type_id} = objectWorksByIds(db, [work])[0]!;
  const items = [{object_work_id: work, qty: 3}];
  const day = {object_id: house, work_date: '2026-03-01', items};
  // Three are written off, yet the form shows '1' for this reusable material, as the first
  // expectation below states.
  const used = [{material_id: bit, qty: 3}];
  const id = createOutput(db, {...day, writeoffs: used}, deps);
  const shown = (editId: string) => {
    const opened = openOutput(db, {editId}, TODAY)!;
    return {wo: opened.start.entry.wo, off: leftOut(db, opened, items)};
  };

  // No norm names it yet, so that only the record tells of it.
  expect(shown(id)).toEqual({wo: {[bit]: '1'}, off: {}});
  upsertNorm(db, {work_type_id, material_id: bit, qty_per_unit: 1}, deps);
  // Later steps use the id that the update returns, not the earlier `id`.
  const without = updateOutput(db, id, {...day, writeoffs: []}, deps);
  // The norm asks for 1 per unit and the work has 3 units, so the bit is reported as left out with
  // 3.
  expect(shown(without)).toEqual({wo: {}, off: {[bit]: 3}});
  // A second record of the same day and object uses the bit. After that, its absence from the
  // first record no longer counts as leaving it out.
  createOutput(db, {...day, writeoffs: used}, deps);
  expect(shown(without)).toEqual({wo: {}, off: {}});
});

it('opens the last work of a job that was closed at a price for everything on its day, the morning after', () => {
  const [day, morning, later] = ['2026-04-05', '2026-04-06', '2026-04-07'] as const;
  const {db, deps, site, priced, work} = openReportBooks(`${day}T15:00:00.000Z`);
  work(priced('Смеситель', 1_200_00), 1, day);
  const payment = {kind: 'in', category: 'customer_payment', op_date: day} as const;
  createCashOp(db, {...payment, amount: 2_000_00, object_id: site}, deps);
  // Work for 1 200 ₽ and a payment of 2 000 ₽ leave something waiting on the object. Its first way
  // to settle is booked, and the `!` marks make the test fail if there is none.
  whatWaits(db, site, day)[0]!.settle![0]!.book(db, deps);
  const dayOn = (today: string) => openOutput(db, {objectId: site}, today)!.start.entry.date;
  // While the object is still active, the morning after opens on its own date.
  expect(dayOn(morning)).toBe('06.04.2026');
  setObjectStatus(db, site, 'done', deps);
  // Once the object is done, the next morning opens on the day of the work, 5 April. A day later
  // this no longer applies, and the form opens on 7 April.
  expect([morning, later].map(dayOn)).toEqual(['05.04.2026', '07.04.2026']);
});
