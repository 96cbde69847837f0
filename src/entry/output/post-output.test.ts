import {expect, it} from 'vitest';
import {readManualDraft, saveManualDraft} from '#/ledger/output/output-drafts';
import {planOutputMove} from '#/ledger/output/output-edits';
import {createOutput, listOutputs} from '#/ledger/output/outputs';
import {addObjectWork, listObjectPrice} from '#/ledger/prices/object-price-list';
import {typedWork} from '#/ledger/prices/typed-work';
import {expectRefused, openBooks} from '../../../tests/books/books';
import type {OutputParams} from './open-output';
import {openOutput} from './open-output';
import {movedOutput} from './output-move';
import type {OutputEntry} from './output-state';
import {draftOf, emptyEntry} from './output-state';
import {postOutput} from './post-output';

function openWork() {
  const {db, deps, object, material} = openBooks();
  const house = object();
  const work = addObjectWork(db, house, {name: 'Штроба', unit: 'м', price: 10000}, deps);
  const cable = material();
  const begin = (note: string, entry: Partial<OutputEntry> = {}) =>
    saveManualDraft(db, house, draftOf({...emptyEntry(''), note, ...entry}), deps);
  const post = (params: OutputParams, qty: number, cableQty = 0, refused: string[] = []) => {
    const opened = openOutput(db, params, '2026-03-10')!;
    const items = [{object_work_id: work, qty}];
    const writeoffs = [{material_id: cable, qty: cableQty}];
    postOutput(db, opened, {state: opened.start, items, refused, writeoffs}, deps);
  };
  return {db, house, begin, post};
}

it('turns the draft into an output, and leaves drafts alone in edits and copies', () => {
  const {db, house, begin, post} = openWork();
  begin('первая');
  post({}, 5);
  expect(readManualDraft(db, house)).toBeNull();

  begin('вторая');
  const [first] = listOutputs(db);
  post({copyId: first!.id}, 2);
  post({editId: first!.id}, 3);
  expect(readManualDraft(db, house)?.note).toBe('вторая');
  const totals = Object.fromEntries(listOutputs(db).map(({note, total}) => [note ?? '', total]));
  expect(totals).toEqual({первая: 30000, '': 20000});
});

it('posts nothing while something that was typed would be left out', () => {
  const {db, begin, post} = openWork();
  begin('первая');
  expectRefused(
    db,
    () => post({}, 5, 0, ['Розетка']),
    'Объём работ должен быть больше нуля. Проверьте число: «Розетка»',
  );
  expectRefused(db, () => post({}, 5, -1), 'Проверьте количество списания');
  begin('первая', {extraWo: [{key: 0, material_id: null, qty: '5'}]});
  expectRefused(db, () => post({}, 5), 'Выберите материал для каждой позиции');
  begin('первая', {newWork: {...typedWork(), price: '700'}});
  expectRefused(
    db,
    () => post({}, 5),
    'Новая работа ещё не в выработке: добавьте её или сотрите её поля',
  );
});

it('repeats work on another object at the prices there, with what its price list lacks', () => {
  const {db, deps, object} = openBooks();
  const [house, garage] = [object('Дом'), object('Гараж')];
  const chase = {name: 'Штроба', unit: 'м', price: 100_00} as const;
  const items = [chase, {...chase, name: 'Розетка', price: 500_00}].map(work => {
    return {object_work_id: addObjectWork(db, house, work, deps), qty: 2};
  });
  addObjectWork(db, garage, {...chase, price: 120_00}, deps);
  const copyId = createOutput(
    db,
    {object_id: house, work_date: '2026-03-09', items, writeoffs: []},
    deps,
  );

  const opened = openOutput(db, {copyId}, '2026-03-10')!;
  const priced = [100_00, 500_00].map((price, i) => ({...items[i]!, price}));
  const plan = planOutputMove(db, priced, garage);
  const state = movedOutput(opened.start, {id: garage, name: 'Гараж'}, plan);
  const lines = state.move!.works.map(id => {
    return {object_work_id: id, qty: Number(state.entry.qty[id]), price: state.prices[id]!};
  });
  postOutput(db, opened, {state, items: lines, refused: [], writeoffs: []}, deps);
  expect(listOutputs(db).map(({object_id, total}) => [object_id, total])).toEqual([
    [garage, 1240_00],
    [house, 1200_00],
  ]);
  expect(listObjectPrice(db, garage).map(({name}) => name)).toContain('Розетка');
});
