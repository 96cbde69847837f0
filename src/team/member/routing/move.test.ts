/*
 * Checks how a day of personal outputs becomes drafts for the crew's owner: what the plan
 * promises, what stays and why, and what a repeated, disturbed or refused move leaves behind. The
 * tests share a fixture with one personal object and one crew object, whose works match only in
 * part. They enter outputs through it, read the plan or run the move, then look at the drafts and
 * at what a fresh plan still lists.
 */
import {expect, it} from 'vitest';
import {teamState} from '#/db/schema/team';
import {deleteOutput} from '#/ledger/output/output-edits';
import type {OutputInput} from '#/ledger/output/outputs';
import {createOutput} from '#/ledger/output/outputs';
import {addObjectWork} from '#/ledger/prices/object-price-list';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import type {Sha1} from '#/sync/name-ids';
import {sha1Sync} from '#/sync/name-ids';
import {listDrafts} from '#/team/member/drafts/free-drafts';
import {openBooks} from '../../../../tests/books/books';
import {CABLE, shareObject} from '../../../../tests/team/shared-object';
import {describeMovePlan, moveTodayToBrigade, planMoveToBrigade} from './move';

const TODAY = '2026-03-10';
/**
 * The hash is computed at once but handed over as a promise, as the move awaits it.
 */
const digest: Sha1 = bytes => Promise.resolve(sha1Sync(bytes));
const photos = (count: number) => Array.from({length: count}, (_, n) => `file:///photos/${n}.jpg`);

function twins() {
  const books = openBooks(`${TODAY}T09:00:00.000Z`);
  const {db, deps} = books;
  const own = books.object();
  const target = shareObject(db);
  const line = (name: string, unit: 'м' | 'шт', qty: number) => ({
    object_work_id: addObjectWork(db, own, {name, unit, price: 100}, deps),
    qty,
  });
  // The double space and the small letter are deliberate: the cable must still match the crew's
  // work, while the chase finds none there.
  const [cable, chase] = [line('прокладка  кабеля', 'м', 12.5), line('Штроба', 'м', 2.5)];
  const day = {object_id: own, work_date: TODAY, items: [cable], writeoffs: []};
  return {
    ...books,
    cable,
    chase,
    socketsByMetre: line('Розетка', 'м', 1),
    // With 144 letters the note is exactly 500 long: 27 for the opening phrase, 2 for the
    // separator, 300 of own note, 2 more, 21 for the words before the list, 144 for the name and 4
    // for the space and the quantity.
    wordy: (letters: number) => ({
      note: 'я'.repeat(300),
      items: [cable, line('я'.repeat(letters), 'м', 1)],
    }),
    enter: (input: Partial<OutputInput> = {}) => createOutput(db, {...day, ...input}, deps),
    plan: () => planMoveToBrigade(db, own, target, TODAY),
    move: (sha1 = digest) => moveTodayToBrigade(db, own, target, TODAY, {...deps, sha1}),
  };
}

it('moves what it can of the day, and tells beforehand what stays', async () => {
  const {db, cable, chase, enter, plan, move} = twins();
  const photo_uris = ['file:///photos/1.PNG', 'razu-file:elsewhere'];
  enter({items: [cable, chase], note: 'Второй этаж', photo_uris});
  const staying = enter({items: [chase]});
  enter({work_date: '2026-03-09'});
  expect(describeMovePlan(plan())).toBe(
    `Запись 1 - работами:
• Прокладка кабеля (м) - 12,5
Примечанием (нет в прайсе бригады): Штроба 2,5\u00a0м
Фото: 1

Запись 2: останется в личном учёте - ни одна работа не нашлась в прайсе бригады - перенесите вручную.`,
  );

  expect(await move()).toMatchObject({moved: 1, kept: [{outputId: staying}]});
  expect(plan()).toHaveLength(1);
  expect(listDrafts(db).map(draft => draft.body)).toMatchObject([
    {
      date: TODAY,
      items: [{ref: CABLE.id, qty: 12.5}],
      note: 'Перенесено из личного учёта. Второй этаж. Не нашлось в прайсе: Штроба 2,5\u00a0м',
      files: [{name: '1.PNG', mime: 'image/png', uploaded: false}],
    },
  ]);
});

it.each<[string, (books: ReturnType<typeof twins>) => Partial<OutputInput>, RegExp | null]>([
  ['another unit', books => ({items: [books.socketsByMetre]}), /^ни одна работа/],
  [
    'a write-off',
    books => ({items: [books.chase], writeoffs: [{material_id: books.material(), qty: 1}]}),
    /^по ней списан материал/,
  ],
  ['a note that just fits', books => books.wordy(144), null],
  ['a longer note', books => books.wordy(145), /^примечание вышло бы длиннее 500/],
  ['ten photos', () => ({photo_uris: photos(10)}), null],
  ['eleven photos', () => ({photo_uris: photos(11)}), /^фото больше 10/],
])('judges an output with %s', (_, input, reason) => {
  const books = twins();
  books.enter(input(books));
  // A null reason passes through the && and so demands that nothing blocks the move.
  expect(books.plan()[0]!.blocked).toEqual(reason && expect.stringMatching(reason));
});

it('asks the owner once for an output that is restored and moved again and again', async () => {
  const {db, deps, enter, plan, move} = twins();
  enter({photo_uris: photos(1)});
  await move();
  const drafts = listDrafts(db);
  // Each restored output has a new id, yet its draft ids come from the first one, so the list of
  // drafts must not change.
  for (const _ of [1, 2]) {
    restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
    expect(await move()).toEqual({moved: 1, kept: []});
  }
  expect(plan()).toEqual([]);
  expect(listDrafts(db)).toEqual(drafts);
});

it('leaves alone what is entered or deleted while the ids are worked out', async () => {
  const {db, deps, enter, move} = twins();
  const first = enter();
  let late = '';
  // The hash callback is the only gap in which the books can change. Its first call deletes the
  // planned output and enters another, which then has no ids and must be kept.
  const outcome = await move(bytes => {
    if (!late) deleteOutput(db, first, deps);
    late ||= enter();
    return digest(bytes);
  });
  expect(outcome).toMatchObject({moved: 0, kept: [{outputId: late}]});
  expect(listDrafts(db)).toEqual([]);
});

it('keeps the outputs when their drafts are refused', async () => {
  const {db, enter, plan, move} = twins();
  enter();
  db.update(teamState).set({member_account: null}).run();
  // Without a member account the draft is refused, and the error must reach the caller with the
  // output still in the books.
  await expect(move()).rejects.toThrow('Войдите в аккаунт участника бригады');
  expect(plan()).toHaveLength(1);
});
