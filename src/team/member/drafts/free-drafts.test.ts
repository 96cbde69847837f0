/*
 * Tests the life of free-standing drafts: what a save accepts, how drafts are listed, and when
 * they may be rewritten, retried or deleted. BODY is a valid work request, and input() overrides
 * parts of it for each case. withSent puts a draft into a state that a plain save cannot produce.
 * Refusals go through expectRefused with the exact message, so a change of wording in the service
 * shows up here. The last test calls command directly to see what would leave the phone.
 */
import {expect, test} from 'vitest';
import {teamDrafts} from '#/db/schema/team';
import {TOO_MUCH} from '#/ledger/limits';
import type {RequestKind} from '#/server/formats/team/requests';
import {writeTeamState} from '#/sync/capture/state';
import {resetMemberAccount} from '#/team/member/membership';
import {expectRefused} from '../../../../tests/books/books';
import {CHASING, HOUSE, openMemberBooks, ownerId, SPACE} from '../../../../tests/team/member-books';
import {command, OUT_OF_BOUNDS} from './command';
import type {DraftBodyInput, DraftStatus} from './draft-format';
import {DraftBody} from './draft-format';
import {changeDraft} from './draft-rows';
import {
  deleteDraft,
  deleteDraftLocally,
  getDraft,
  listDrafts,
  retryDraft,
  saveDraft,
  saveDraftTx,
} from './free-drafts';

const LINE = {ref: CHASING.id, qty: 10};
/**
 * Having no ref, this line depends on its name and unit, and it has no price. The refusal cases
 * below use one or the other of these gaps.
 */
const NEW_MATERIAL = {ref: null, name: 'Гофра', unit: 'м', qty: 5};
const BODY = {
  date: '2026-03-10',
  items: [LINE],
  note: '',
  customer: false,
  files: [],
  object_name: 'Дом',
};

const RETURN_FIRST = 'Отправленную запись сначала верните в черновики';
const ONLY_WORK = 'Работа - только из прайса объекта и объём';

/**
 * Without an id the input makes a new draft; with one it rewrites the draft of that id.
 */
function input(body: Partial<DraftBodyInput> = {}, kind: RequestKind = 'work', id?: string) {
  return {id, space: SPACE, object_id: HOUSE, kind, body: {...BODY, ...body}};
}

/** A draft whose send has started. */
function withSent(status: DraftStatus, error: string | null = null) {
  const {db, deps} = openMemberBooks();
  const id = saveDraft(db, input(), deps);
  // saveDraft resets the attempted mark on every save, so the mark has to be written afterwards
  // through changeDraft.
  const body = {...getDraft(db, id)!.body, attempted: true};
  changeDraft(db, id, {status, body, error, reject_reason: 'Не тот этаж'}, deps.now());
  return {db, id, saveAgain: () => saveDraft(db, input({note: 'Снова'}, 'work', id), deps)};
}

test('a body gets its defaults, loses what is unknown and holds something', () => {
  expect(DraftBody.parse({...BODY, extra: 1})).toEqual({
    ...BODY,
    attempted: false,
    paid_by: 'owner',
  });
  // Both ends of the item count are covered: an empty list without proposals is refused, and so
  // are 31 lines, one over the limit of 30.
  expect(() => DraftBody.parse({...BODY, items: []})).toThrow('Нет позиций');
  expect(DraftBody.safeParse({...BODY, items: Array(31).fill(LINE)}).success).toBe(false);
});

// Each row gives the refusal first. In the TOO_MUCH row every figure is within its own bound, and
// only the sum, 2 × 6000 × 1_000_000_00, is too large. The two OUT_OF_BOUNDS rows fail at
// different places: 1_000_001 breaks the body schema, while 0.0004 passes it as a positive number
// and is stopped only when command rounds it. The price of 0 on a work line shows that even a zero
// counts as a price.
test.each<[string, RequestKind, Partial<DraftBodyInput>]>([
  ['Списание уходит владельцу только с объекта бригады', 'writeoff', {}],
  [
    'Укажите материал из списка или название и единицу нового',
    'purchase',
    {items: [{...NEW_MATERIAL, unit: undefined}]},
  ],
  ['Укажите цену из своего документа', 'purchase', {items: [NEW_MATERIAL]}],
  [TOO_MUCH, 'purchase', {items: Array(2).fill({...NEW_MATERIAL, qty: 6000, price: 1_000_000_00})}],
  [ONLY_WORK, 'work', {customer: true}],
  [ONLY_WORK, 'work', {paid_by: 'member'}],
  [ONLY_WORK, 'work', {items: [NEW_MATERIAL]}],
  [ONLY_WORK, 'work', {items: [{...LINE, price: 0}]}],
  ['Одна позиция указана дважды', 'work', {items: [LINE, LINE]}],
  [OUT_OF_BOUNDS, 'work', {items: [{...LINE, qty: 1_000_001}]}],
  [OUT_OF_BOUNDS, 'work', {items: [{...LINE, qty: 0.0004}]}],
])('"%s" refuses a %s with %j', (refusal, kind, body) => {
  const {db, deps} = openMemberBooks();
  expectRefused(db, () => saveDraft(db, input(body, kind), deps), refusal);
});

test('drafts are listed newest first, for the member who is signed in, without damaged ones', () => {
  const {db, deps} = openMemberBooks();
  const [damaged, first] = [saveDraft(db, input(), deps), saveDraft(db, input(), deps)];
  const second = saveDraft(db, {...input(), object_id: ownerId(3)}, deps);
  // An empty body no longer parses, so readDraft gives null and the list leaves the row out.
  changeDraft(db, damaged, {body: {} as DraftBody}, deps.now());
  expect(listDrafts(db).map(({id}) => id)).toEqual([second, first]);
  expect(listDrafts(db, {space: SPACE, object_id: HOUSE})).toMatchObject([{id: first}]);
  // The drafts are still stored, but the list is bound to the account that is signed in. With no
  // account at all, saving is refused too.
  writeTeamState(db, {member_account: 8});
  expect(listDrafts(db)).toEqual([]);
  resetMemberAccount(db);
  expectRefused(db, () => saveDraft(db, input(), deps), 'Войдите в аккаунт участника бригады');
});

test('a draft under fixed ids is saved once, and keeps its request through an edit', () => {
  const {db, deps} = openMemberBooks();
  const fixed = {id: ownerId(50), request_id: ownerId(51)};
  saveDraftTx(db, input(), deps, fixed);
  // The second save under the same ids returns the id as if it had written, yet the note stays
  // empty because the existing row wins.
  expect(saveDraftTx(db, input({note: 'Снова'}), deps, fixed)).toBe(fixed.id);
  expect(listDrafts(db)).toMatchObject([{...fixed, body: {note: ''}}]);
  // Passing the id in the input, without fixed ids, is a real edit. The draft was never attempted,
  // so its request id is kept.
  saveDraft(db, input({note: 'Кухня'}, 'work', fixed.id), deps);
  expect(listDrafts(db)).toMatchObject([{...fixed, body: {note: 'Кухня'}}]);
});

test.each(['rejected', 'cancelled'] as const)('a %s draft is saved as a new request', status => {
  const {db, id, saveAgain} = withSent(status);
  const {request_id} = getDraft(db, id)!;
  saveAgain();
  const draft = getDraft(db, id)!;
  expect(draft).toMatchObject({status: 'draft', reject_reason: null, body: {attempted: false}});
  // A new request id keeps the second attempt apart from the request that was rejected or
  // cancelled.
  expect(draft.request_id).not.toBe(request_id);
  // Saving has cleared the attempted mark, so the draft can be deleted again.
  deleteDraft(db, id);
  expect(listDrafts(db)).toEqual([]);
});

// For the status "draft" the attempted mark alone blocks the rewrite, hence its different message.
// The other two fail earlier, because their status is not editable.
test.each([
  ['draft', 'Запись могла уйти на сервер. Сначала верните её в черновики'],
  ['pending', RETURN_FIRST],
  ['approved', RETURN_FIRST],
] as const)('a sent draft that is "%s" is neither changed nor deleted', (status, refusal) => {
  const {db, id, saveAgain} = withSent(status);
  expectRefused(db, saveAgain, refusal);
  expectRefused(db, () => deleteDraft(db, id), RETURN_FIRST);
});

test('only a draft with an error is deleted locally, and a retry clears the error', () => {
  const {db, id} = withSent('draft', 'Объект не найден');
  // Once the error is cleared, the condition for a local deletion is gone although nothing else
  // has changed.
  retryDraft(db, id);
  const refusal = 'Удалить локально можно только неотправленную запись с ошибкой';
  expectRefused(db, () => deleteDraftLocally(db, id), refusal);
  // The error is put back directly in the table, which holds this one row. The deletion then
  // succeeds even though the send had started.
  db.update(teamDrafts).set({error: 'Объект не найден'}).run();
  deleteDraftLocally(db, id);
  expect(getDraft(db, id)).toBeNull();
});

test("a record's revision is not touched here", () => {
  const {db, deps, work, rows} = openMemberBooks();
  work(10);
  // Entering work on the object has made this row, so it is bound to a record and each of the
  // three calls must refuse it.
  const {id} = rows()[0]!;
  const refusal = 'Это запись объекта бригады: правьте или удаляйте её на самом объекте';
  expectRefused(db, () => saveDraft(db, input({}, 'work', id), deps), refusal);
  expectRefused(db, () => deleteDraft(db, id), refusal);
  expectRefused(db, () => deleteDraftLocally(db, id), refusal);
});

// The last two columns are the fields expected on the request and on each line. A price leaves
// only with a purchase that is not for the customer. A write-off drops paid_by and reports
// customer as false, whatever its body says.
test.each<[RequestKind, boolean, object, object]>([
  ['purchase', false, {customer: false, paid_by: 'member'}, {price: 100}],
  ['purchase', true, {customer: true, paid_by: 'member'}, {}],
  ['writeoff', true, {customer: false}, {}],
])('what leaves for a %s, customer %s', (kind, customer, head, price) => {
  const shown = {label: 'Гофра 16', price: 100};
  const items = [
    {...NEW_MATERIAL, ...shown, qty: 2.0004},
    {...NEW_MATERIAL, ...shown, ref: ownerId(9), given: true},
  ];
  const materials = [{name: 'Гофра', unit: 'м', qty: 1}];
  // The materials are there to be ignored, since only work sends them. The strict comparison would
  // also notice a leftover label, or a name and unit beside a ref; 2.0004 must arrive as 2.
  const body = DraftBody.parse({...BODY, items, customer, materials, paid_by: 'member'});
  expect(command({request_id: ownerId(5), object_id: HOUSE, kind, body})).toStrictEqual({
    ...{id: ownerId(5), object_id: HOUSE, kind, date: BODY.date, note: '', files: [], ...head},
    items: [
      {name: 'Гофра', unit: 'м', qty: 2, ...price},
      {ref: ownerId(9), qty: 5, given: true, ...price},
    ],
  });
});
