/*
 * Checks what outlives the end of the app: typed input, photos, open questions and deletions still
 * waiting. Most tests start the app, leave something unfinished, call `endApp` and start again
 * over the same data; a path of `/` then means that nothing was brought back. Some store a form
 * directly with `leaveUnfinished` instead. The books are filled once and shared, and a form left
 * unanswered would open at the next test's start, so several tests end by dismissing what they
 * brought back.
 */
import {beforeAll, expect, it, jest} from '@jest/globals';
import {act, fireEvent, screen} from '@testing-library/react-native';
import {getPendingResultAsync, launchCameraAsync} from 'expo-image-picker';
import {renderRouter} from 'expo-router/testing-library';
import {createElement} from 'react';
import {AppState} from 'react-native';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {booksWatch} from '#/backup/replacement';
import {PayoutEditForm} from '#/crews/money/PayoutForm';
import {appDb, seedDeps} from '#/db/app-db';
import {openConnection} from '#/db/connection';
import {dataRevision} from '#/backup/due';
import {writtenRows} from '#/db/kept-reading';
import {brigadeHandovers, brigadeLinks} from '#/db/schema/team';
import {localDay} from '#/domain';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createObject} from '#/ledger/objects/objects';
import {createCashOp, listCashOps} from '#/ledger/money/cash';
import {createMaterial} from '#/ledger/stock/materials';
import {forgetSuccessors} from '#/ledger/successors';
import {storeUnsavedInput} from '#/db/unsaved-input';
import type {UnfinishedForm} from '#/widgets/forms/unfinished-forms';
import {getReportHead} from '#/reports/records/records';
import {listPayouts, queuePayout} from '#/team/owner/payouts/payouts';
import {closeDialog, currentDialog} from '#/ui/dialogs/app-alert';
import {PersonalWorkspaceProvider} from '#/ui/workspace/context';
import {forgetForms, holdForm, takeEndedForms} from '#/widgets/forms/unfinished-forms';
import {endApp, fill, goBack, goInto, isAsked, open, press, settle, startApp} from './app';
import {answerCamera} from './camera';
import type {FilledBooks} from './filled-books';
import {fillBooks} from './filled-books';

jest.mock('expo-image-picker');
// The PDF is never finished, so a bill is still on its way out when the app ends.
jest.mock('expo-print', () => ({printToFileAsync: () => new Promise(() => {})}));

let books: FilledBooks;
beforeAll(() => {
  books = fillBooks();
  answerCamera();
});

/**
 * What is stored is a list, since several forms can lie above each other; here it holds one.
 */
const leaveUnfinished = (form: UnfinishedForm) => storeUnsavedInput(JSON.stringify([form]));

it('leads back to a form and to the one above it, and asks on each', async () => {
  // `goInto` calls every listener the mock has recorded. Without this it would also call those of
  // apps that earlier tests have ended.
  jest.mocked(AppState).addEventListener.mockClear();
  await startApp();
  await open('/purchase/new');
  await fill('Поставщик', 'Другой');
  await open('/material/new?back=1');
  await fill('Название *', 'Клипса');
  // Tells the app that it leaves the screen, as the phone does before it ends it. Tests without
  // this step show what is kept when no such notice comes.
  goInto('background');
  endApp();

  const app = await startApp();
  // The form on top comes first and is emptied by this answer. The one beneath keeps its own text
  // and asks its own question after the step back.
  await press('button', 'Начать заново');
  expect(screen.getByLabelText('Название *').props.value).toBe('');
  await goBack();
  expect(app.getPathname()).toBe('/purchase/new');
  await press('button', 'Продолжить');
  expect(screen.getByLabelText('Поставщик').props.value).toBe('Другой');
});

// Both records stand at `/purchase/new` and differ only in `editId`, so the path alone cannot tell
// whose input is whose.
it.each([
  ['', false],
  [', and with the photos of the upper one', true],
])('leads back to two records that stand in the same form%s', async (_, takesPhoto) => {
  jest.mocked(AppState).addEventListener.mockClear();
  await startApp();
  await open(`/purchase/new?editId=${books.purchase}`);
  await fill('Поставщик', 'Нижний');
  await open('/purchase/new');
  await fill('Поставщик', 'Верхний');
  if (takesPhoto) {
    // Asks the mock for a finished photo before the launch that never answers is queued; the other
    // way round this line would wait for ever. The photo then comes back as the result that the
    // picker kept over the restart.
    const taken = await launchCameraAsync();
    jest.mocked(getPendingResultAsync).mockResolvedValueOnce(taken);
    jest.mocked(launchCameraAsync).mockReturnValueOnce(new Promise(() => {}));
    await press('button', 'Снять');
  }
  goInto('background');
  endApp();

  await startApp();
  const supplier = () => screen.getByLabelText('Поставщик').props.value as string;
  await press('button', 'Продолжить');
  expect(supplier()).toBe('Верхний');
  // Leaving the upper form for good uncovers the lower one, which has to bring its own supplier
  // and not the upper one's.
  await goBack();
  await press('button', 'Уйти');
  await press('button', 'Продолжить');
  expect(supplier()).toBe('Нижний');
  await goBack();
  // Drops the last form, so that the next test starts with nothing to bring back.
  await press('button', 'Уйти');
});

it('leads back to the photos of a receipt that was not read yet', async () => {
  jest.mocked(AppState).addEventListener.mockClear();
  const photos = () => screen.queryAllByRole('button', {name: 'Открыть фото'});
  await startApp();
  await open('/receipt');
  await press('radio', /^Упаковка/);
  await press('button', 'Снять');
  goInto('background');
  endApp();

  await startApp();
  expect(photos()).toHaveLength(1);
  expect(screen.getByRole('radio', {name: /^Упаковка/})).toBeChecked();
  // Once the photos are handed over for reading they are no longer unfinished input, so the start
  // after this one shows none.
  await press('button', 'Распознать упаковку');
  endApp();
  await startApp();
  expect(photos()).toHaveLength(0);
});

it('asks about a bill that went to a messenger until it is answered', async () => {
  const {object, report} = books;
  const address = `/report/${object}/${report}`;
  const question = () => screen.queryByText('Отправили заказчику?');
  await startApp();
  await open(address);
  await press('button', 'Отправить PDF');
  await press('button', 'Всё верно');
  // The PDF is still being made, so there is nothing to ask yet. The question comes with the next
  // start.
  expect(question()).toBeNull();
  endApp();
  expect((await startApp()).getPathname()).toBe(address);
  expect(question()).not.toBeNull();
  endApp();
  // It ends with the app.
  closeDialog(currentDialog()!.id);
  // The app ended with the question unanswered, so it leads back to the report once more, and the
  // report does not count as sent until the answer is given.
  expect((await startApp()).getPathname()).toBe(address);
  expect(getReportHead(appDb, report)?.sent_at).toBeNull();
  await press('button', 'Да');
  expect(getReportHead(appDb, report)).toMatchObject({format: 'pdf', sent_at: expect.anything()});
  endApp();
  expect((await startApp()).getPathname()).toBe('/');
});

it('keeps the photos of a receipt until the user has said what becomes of them', async () => {
  const photos = () => screen.queryAllByRole('button', {name: 'Открыть фото'});
  await startApp();
  await open('/receipt');
  await press('button', 'Снять');
  await goBack();
  const complaints = jest.spyOn(console, 'error').mockImplementation(() => {});
  // Makes every new job fail to be stored, so putting the receipt off for later cannot succeed and
  // its photo must stay with the form.
  appDb.run("CREATE TRIGGER full BEFORE INSERT ON llm_jobs BEGIN SELECT RAISE(FAIL, 'full'); END");
  await press('button', 'Разобрать позже');
  appDb.run('DROP TRIGGER full');
  complaints.mockRestore();
  // Pressed without the settling that `press` does, so the app ends right after the message is
  // dismissed.
  fireEvent.press(screen.getAllByRole('button', {name: 'Понятно'}).at(-1)!);
  endApp();

  await startApp();
  expect(photos()).toHaveLength(1);
  await press('button', 'Удалить');
  await goBack();
  await press('button', 'Удалить');
  endApp();
  // With the photo deleted there is nothing to lead back to.
  expect((await startApp()).getPathname()).toBe('/');
});

it('goes on with what a material was merged into before the phone ended the app', async () => {
  const cable = {name: 'Кабель', unit: 'м', is_consumable: false};
  const [kept, merged] = [cable, {...cable, name: 'Провод'}].map(card =>
    createMaterial(appDb, card, seedDeps),
  );
  // `start` is the form as it was opened and `fields` as it was left; they differ in the material
  // and the quantity, which is what the user entered.
  const start = {material_id: null, from: null, to: books.object, qty: '', date: '01.03.2026'};
  const fields = {...start, material_id: merged, qty: '2'};
  leaveUnfinished({
    pathname: '/move/new',
    params: {},
    input: {start, fields, today: '2026-03-01'},
  });
  // The stored form still names the merged material. It has to open with the kept one: the unit in
  // the label below shows that a material was found, and the quantity that the input came along.
  mergeMaterials(appDb, kept!, merged!, seedDeps);
  forgetSuccessors();
  await startApp();
  expect(screen.getByLabelText(/^Количество, м/).props.value).toBe('2');
  await press('button', 'Начать заново');
});

// The stored route is the pattern with `[id]`, which both receipts share. The second must show its
// own supplier and offer nothing to continue.
it('gives what was typed for one record to no other', async () => {
  const params = {id: 'gone', from: 'assistant'};
  const form = {pathname: '/confirm/receipt/[id]', params, input: {}};
  leaveUnfinished(form);
  const app = await startApp();
  expect(app.getPathname()).toBe('/confirm/receipt/gone');
  await open(`/confirm/receipt/${books.receipt}`);
  expect(screen.getByLabelText('Поставщик').props.value).toBe('База');
  expect(screen.queryByRole('button', {name: 'Продолжить'})).toBeNull();
});

it('brings back what was typed a moment before a crash, and nothing once it was saved', async () => {
  await startApp();
  await open('/cash/new');
  // Typing must leave both counters of the books as they are, because unsaved input is no change
  // of the books.
  const before = [dataRevision(appDb), writtenRows(appDb)];
  await fill('Сумма, ₽', '5');
  expect([dataRevision(appDb), writtenRows(appDb)]).toEqual(before);
  endApp();

  await startApp();
  await press('button', 'Продолжить');
  const payments = listCashOps(appDb).length;
  // No settling between the press and the end of the app: the payment must be written, and the
  // typed input forgotten, within the press itself.
  fireEvent.press(screen.getByRole('button', {name: 'Сохранить'}));
  endApp();
  expect(listCashOps(appDb)).toHaveLength(payments + 1);
  expect((await startApp()).getPathname()).toBe('/');
});

// A form is handed out at two starts and dropped at the third, so input whose screen ends the app
// each time cannot hold up every start after it.
it('brings input back once more when the app ends before its screen is there, and not for ever', () => {
  leaveUnfinished({pathname: '/cash/new', params: {}, input: {}});
  const starts = [1, 2, 3].map(() => takeEndedForms().length);
  expect(starts).toEqual([1, 1, 0]);
});

it('stores what is typed without a pause', () => {
  jest.useFakeTimers();
  // The same owner holds the form each time, so a newer input replaces the older one and a single
  // form is stored.
  const owner = {};
  for (const amount of [1, 2, 3, 4]) {
    holdForm(owner, {pathname: '/cash/new', params: {}, input: {amount}});
    jest.advanceTimersByTime(400);
  }
  jest.useRealTimers();
  // The amounts are held at 0, 400, 800 and 1200 ms. Finding 3 means that it was written between
  // 800 and 1200, while the changes went on. A wait that began again at each change would have
  // stored 4 or nothing.
  expect(takeEndedForms()).toMatchObject([{input: {amount: 3}}]);
  forgetForms();
});

it('keeps the form and its question while the disk is too full to save', async () => {
  // A second connection to the file of unsaved input, through which the trigger below makes every
  // insert there fail.
  const store = openConnection('unsaved-input.db');
  const complaints = (['error', 'warn'] as const).map(level =>
    jest.spyOn(console, level).mockImplementation(() => {}),
  );
  await startApp();
  await open('/cash/new');
  await fill('Сумма, ₽', '7');
  store.execSync(
    "CREATE TRIGGER full BEFORE INSERT ON input BEGIN SELECT RAISE(FAIL, 'disk is full'); END",
  );
  const payments = listCashOps(appDb).length;
  // This save fails and shows a message. The form has to stay as it was, which the question on the
  // way back proves.
  await press('button', 'Сохранить');
  await press('button', 'Понятно');
  await goBack();
  expect(isAsked()).toBe(true);
  await press('button', 'Остаться');
  await fill('Сумма, ₽', '');
  await fill('Сумма, ₽', '6');
  store.execSync('DROP TRIGGER full');
  store.closeSync();
  complaints.forEach(level => level.mockRestore());
  await press('button', 'Сохранить');
  endApp();
  // Exactly one more payment: the failed attempt left none behind, and the second press stored
  // one.
  expect(listCashOps(appDb)).toHaveLength(payments + 1);
  expect((await startApp()).getPathname()).toBe('/');
});

it('brings back nothing that is saved while the form still stands under a message', async () => {
  jest.mocked(AppState).addEventListener.mockClear();
  // A reusable tool, for which the form marks a use.
  const drill = {name: 'Дрель', unit: 'шт', is_consumable: false, is_reusable: true};
  const items = [{new_material: drill, qty: 1, price: 100000}];
  createManualPurchase(appDb, {doc_date: '2026-03-01', items}, seedDeps);
  await startApp();
  await open('/writeoff/new');
  await press('radio', /^Дрель/);
  await press('radio', /^Дом на Лесной/);
  await press('button', 'Отметить использование');
  expect(screen.getByText('Отмечено')).toBeTruthy();
  // The record is already saved, but its form is still mounted under the message. Going into the
  // background now must not store it as unfinished.
  goInto('background');
  endApp();
  expect((await startApp()).getPathname()).toBe('/');
  // The message is not part of the unmounted screen and outlives it, so it is dismissed here for
  // the sake of later tests.
  await press('button', 'Готово');
});

it('carries a deletion out before the phone can end the app', async () => {
  jest.mocked(AppState).addEventListener.mockClear();
  const today = localDay(seedDeps.now());
  const paid = {kind: 'in', category: 'other', op_date: today, amount: 5650000} as const;
  const twice = createCashOp(appDb, paid, seedDeps);
  const stands = () => listCashOps(appDb).some(({id}) => id === twice);
  await startApp();
  await open(`/cash/new?editId=${twice}`);
  await press('button', 'Удалить');
  // The last button of that name is the one in the confirmation; `press` would take the first,
  // which belongs to the form.
  fireEvent.press(screen.getAllByRole('button', {name: 'Удалить'}).at(-1)!);
  await settle();
  expect(screen.getByRole('button', {name: 'Вернуть удалённое'})).toBeTruthy();
  // While the deletion can be undone the payment is still in the books. Leaving the screen carries
  // it out at once, without waiting for the time to undo to run out.
  expect(stands()).toBe(true);
  goInto('background');
  endApp();
  expect(stands()).toBe(false);
});

it('brings back nothing that was typed for books that a copy has replaced', async () => {
  await startApp();
  await open('/cash/new');
  await fill('Сумма, ₽', '5');
  // Announces a restore without doing one: the announcement alone has to make the app forget what
  // was typed.
  act(() => booksWatch.announce('restore'));
  endApp();
  expect((await startApp()).getPathname()).toBe('/');
});

it('gives a correction of one payout to no other', async () => {
  const payout = {space: books.space, member_id: books.crew, brigade: null, pay_date: '2026-03-01'};
  const lines = [{object_id: books.object, report_id: null, amount: 20000}];
  queuePayout(appDb, {...payout, lines}, seedDeps);
  const start = {amount: '100', note: '', object_id: books.object, basis: '', date: '01.03.2026'};
  const input = {start, fields: {...start, amount: '777'}, today: '2026-03-01'};
  // Stored for the same path but for a record called `other`, so only the record tells it from the
  // payout opened below.
  leaveUnfinished({pathname: '/desk', params: {}, record: 'other', input});
  // Called by hand, because the small router below does not go through `startApp`.
  takeEndedForms();
  const {id} = listPayouts(appDb, {})[0]!;
  const close = () => {};
  const form = {db: appDb, id, objects: [], reports: [], onDone: close, onCancel: close};
  const desk = () =>
    createElement(PersonalWorkspaceProvider, {
      db: appDb,
      children: createElement(PayoutEditForm, form),
    });
  renderRouter({desk}, {initialUrl: '/desk'});
  await settle();
  // The payout's own 20000 is shown as 200, a hundredth of it; 777 would be the input of the other
  // record.
  expect(screen.getByLabelText('Сумма, ₽').props.value).toBe('200');
  storeUnsavedInput('');
});

it('leads back to the reasons that one screen held, each at its record', async () => {
  const object_id = createObject(appDb, {name: 'Дом заказчика'}, seedDeps);
  const [created_at, updated_at] = [seedDeps.now(), seedDeps.now()];
  const shared = {space: books.space, object_id, created_at, updated_at};
  const link = {account: 7, owner_object_id: 'house', space_name: 'Петров'};
  appDb
    .insert(brigadeLinks)
    .values({...shared, ...link})
    .run();
  const sent = {...shared, rev: 1, status: 'sent', lines: '[]'};
  // Two handovers of one object, so one screen holds two fields with the same label.
  const ids = ['first', 'second'];
  appDb
    .insert(brigadeHandovers)
    .values(ids.map(id => ({...sent, id})))
    .run();
  const notes = () =>
    screen.getAllByLabelText(/^Что не так/).map(({props}) => props.value as string);
  await startApp();
  await open(`/object/${object_id}/given`);
  // `press` takes the first button of that name. A pressed one gives way to its field, so the
  // second round reaches the other handover.
  for (const _ of ids) await press('button', 'Не получил / не всё');
  fireEvent.changeText(screen.getAllByLabelText(/^Что не так/)[0]!, 'Пришло 8');
  await settle();
  endApp();

  await startApp();
  await press('button', 'Продолжить');
  // Both fields are open again, and the text is in the one it was typed into; the other is still
  // empty.
  expect(notes()).toEqual(['Пришло 8', '']);
  await goBack();
  expect(isAsked()).toBe(true);
  await press('button', 'Остаться');
  // What was typed about it is gone from the screen.
  appDb.update(brigadeHandovers).set({status: 'received'}).run();
  // Lets the screen take in the new status. With the fields gone there is nothing left to lose, so
  // the way back asks no question.
  await settle();
  await goBack();
  expect(isAsked()).toBe(false);
});
