/*
 * Posts outputs through the real path, from a saved draft through `openOutput` to `postOutput`,
 * against books set up anew for each test. It checks which posts use up the draft, and that
 * anything typed but unfinished stops the post. The draft belongs to the object, so saving it
 * again replaces what the next plain post will open.
 */
import {expect, it} from 'vitest';
import {readManualDraft, saveManualDraft} from '#/ledger/output/output-drafts';
import {listOutputs} from '#/ledger/output/outputs';
import {addObjectWork} from '#/ledger/prices/object-price-list';
import {typedWork} from '#/ledger/prices/typed-work';
import {expectRefused, openBooks} from '../../../tests/books/books';
import type {OutputParams} from './open-output';
import {openOutput} from './open-output';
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
  // Opens the form anew each time, so `opened.start` reflects the draft or output as it is at that
  // moment. The lines are passed in ready-made, which lets a case pair good lines with a state
  // that must be refused.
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
  // Has to be read before the copy is posted: with one output in the list, `first` can only be the
  // one from the draft.
  const [first] = listOutputs(db);
  post({copyId: first!.id}, 2);
  post({editId: first!.id}, 3);
  expect(readManualDraft(db, house)?.note).toBe('вторая');
  // The edit replaces 5 × 10000 with 3 × 10000 = 30000 under the old note. The copy comes to 2 ×
  // 10000 and doesn't take the note along, so the two keys differ.
  const totals = Object.fromEntries(listOutputs(db).map(({note, total}) => [note ?? '', total]));
  expect(totals).toEqual({первая: 30000, '': 20000});
});

it('posts nothing while something that was typed would be left out', () => {
  const {db, begin, post} = openWork();
  begin('первая');
  // The volume of 5 is valid in each case, so the refusal can come only from the one thing that is
  // wrong.
  expectRefused(
    db,
    () => post({}, 5, 0, ['Розетка']),
    'Объём работ должен быть больше нуля. Проверьте число: «Розетка»',
  );
  expectRefused(db, () => post({}, 5, -1), 'Проверьте количество списания');
  // The passed lines say nothing of this row, since `writeoffLines` drops one without a material.
  // Only the form's state can reveal it.
  begin('первая', {extraWo: [{key: 0, material_id: null, qty: '5'}]});
  expectRefused(db, () => post({}, 5), 'Выберите материал для каждой позиции');
  begin('первая', {newWork: {...typedWork(), price: '700'}});
  expectRefused(
    db,
    () => post({}, 5),
    'Новая работа ещё не в выработке: добавьте её или сотрите её поля',
  );
});
