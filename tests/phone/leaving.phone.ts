import {beforeAll, expect, it, jest} from '@jest/globals';
import {act, fireEvent, screen} from '@testing-library/react-native';
import {File, Paths} from 'expo-file-system';
import {
  getPendingResultAsync,
  launchCameraAsync,
  requestCameraPermissionsAsync,
} from 'expo-image-picker';
import {renderRouter} from 'expo-router/testing-library';
import {createElement} from 'react';
import type {AppStateStatus} from 'react-native';
import {AppState} from 'react-native';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {booksWatch} from '#/backup/replacement';
import {PayoutEditForm} from '#/crews/money/PayoutForm';
import {appDb, seedDeps} from '#/db/app-db';
import {openConnection} from '#/db/connection';
import {dataRevision} from '#/backup/due';
import {writtenRows} from '#/db/kept-reading';
import {brigadeHandovers, brigadeLinks} from '#/db/schema/team';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {createObject} from '#/ledger/objects/objects';
import {listCashOps} from '#/ledger/money/cash';
import {createMaterial} from '#/ledger/stock/materials';
import {forgetSuccessors} from '#/ledger/successors';
import {storeUnsavedInput} from '#/db/unsaved-input';
import type {UnfinishedForm} from '#/widgets/forms/unfinished-forms';
import {isImportKept, keepImport} from '#/recognition/prices/kept-import';
import {planImport} from '#/recognition/prices/price-import';
import {listPayouts, queuePayout} from '#/team/owner/payouts/payouts';
import {PersonalWorkspaceProvider} from '#/ui/workspace/context';
import {takeEndedForms} from '#/widgets/forms/unfinished-forms';
import {fill, goBack, open, press, settle, startApp} from './app';
import {writePhoto} from './camera-photos';
import type {FilledBooks} from './filled-books';
import {fillBooks} from './filled-books';

jest.mock('expo-image-picker');

let books: FilledBooks;
beforeAll(() => {
  books = fillBooks();
  const size = {width: 4, height: 3};
  const uri = writePhoto(new File(Paths.cache, 'ImagePicker', 'a.jpg'), {...size, detail: 100});
  jest.mocked(requestCameraPermissionsAsync).mockResolvedValue({granted: true} as never);
  jest
    .mocked(launchCameraAsync)
    .mockResolvedValue({canceled: false, assets: [{uri, ...size}]} as never);
});

interface Form {
  address: () => string;
  /** A text field, and what is typed there. */
  field: string | RegExp;
  typed?: string;
  takesPhotos?: boolean;
  /** What was typed is there on the next visit. */
  keepsDraft?: boolean;
  /** The button that saves the form with that alone. */
  save?: string;
}

const crewDraft = (kind: string) => () =>
  `/team/draft?kind=${kind}&space=${books.space}&object=${books.sharedObject}`;

/** A repeat comes before the edit, which makes a new record of the old one. */
const FORMS: Record<string, Form> = {
  'a purchase': {address: () => '/purchase/new', field: 'Поставщик', takesPhotos: true},
  'an edited purchase': {
    address: () => `/purchase/new?editId=${books.purchase}`,
    field: 'Поставщик',
    save: 'Сохранить изменения',
  },
  'a repeated output': {
    address: () => `/output/new?copyId=${books.output}`,
    field: /^Объём, м/,
    typed: '7',
    takesPhotos: true,
    save: 'Провести выработку',
  },
  'an edited output': {
    address: () => `/output/new?editId=${books.output}`,
    field: /^Объём, м/,
    typed: '7',
    takesPhotos: true,
    save: 'Сохранить изменения',
  },
  'a write-off': {address: () => '/writeoff/new', field: /^Количество/, typed: '2'},
  'an edited write-off': {
    address: () => `/writeoff/new?editId=${books.writeoff}`,
    field: /^Количество/,
    typed: '2',
    save: 'Сохранить изменения',
  },
  'a move': {
    address: () => `/move/new?materialId=${books.material}&to=${books.object}`,
    field: /^Количество/,
    typed: '2',
    save: 'Переместить',
  },
  'a recognised receipt': {
    address: () => `/confirm/receipt/${books.receipt}`,
    field: 'Поставщик',
    keepsDraft: true,
    save: 'Провести приход',
  },
  'a wish': {
    address: () => '/buy/edit',
    field: 'Или название',
    save: 'Добавить в список',
  },
  'an edited wish': {
    address: () => `/buy/edit?id=${books.wanted}`,
    field: 'Комментарий',
    save: 'Сохранить',
  },
  'a payment': {address: () => '/cash/new', field: 'Сумма, ₽', typed: '5', save: 'Сохранить'},
  'an edited payment': {
    address: () => `/cash/new?editId=${books.payment}`,
    field: 'Комментарий',
    save: 'Сохранить',
  },
  'a new material': {address: () => '/material/new', field: 'Название *', save: 'Добавить'},
  'a material': {
    address: () => `/material/${books.material}`,
    field: 'Название *',
    save: 'Сохранить',
  },
  'a new object': {address: () => '/object/new', field: 'Название *', save: 'Создать объект'},
  'an object': {
    address: () => `/object/${books.object}/edit`,
    field: 'Заметка',
    save: 'Сохранить',
  },
  'a norm': {address: () => '/settings/norm', field: /^Расход/, typed: '2'},
  "a member's day": {address: crewDraft('work'), field: 'Примечание'},
  "a member's purchase": {
    address: crewDraft('purchase'),
    field: 'Примечание',
    takesPhotos: true,
  },
};

function goInto(state: AppStateStatus): void {
  AppState.currentState = state;
  act(() => {
    for (const [event, listener] of jest.mocked(AppState).addEventListener.mock.calls) {
      if (event === 'change') listener(state);
    }
  });
}

/** Without a word to the script: what is drawn is gone, and nothing was told to close. */
function endApp(): void {
  AppState.currentState = 'background';
  screen.unmount();
  AppState.currentState = 'active';
}

const leaveUnfinished = (form: UnfinishedForm) => storeUnsavedInput(JSON.stringify([form]));

it.each(Object.entries(FORMS).filter(([, {keepsDraft}]) => !keepsDraft))(
  'leads back to %s when the phone has ended the app behind a call',
  async (_, {address, field, typed = 'Другое'}) => {
    jest.mocked(AppState).addEventListener.mockClear();
    const value = () => screen.getByLabelText(field).props.value as string;
    await startApp();
    await open(address());
    const before = value();
    await fill(field, typed);
    goInto('background');
    endApp();

    const app = await startApp();
    expect(value()).toBe(typed);
    await press('button', 'Начать заново');
    expect(value()).toBe(before);
    await goBack();
    expect(app.getPathname()).toBe('/');
  },
);

it('leads back to a form and to the one above it, and asks on each', async () => {
  jest.mocked(AppState).addEventListener.mockClear();
  await startApp();
  await open('/purchase/new');
  await fill('Поставщик', 'Другой');
  await open('/material/new?back=1');
  await fill('Название *', 'Клипса');
  goInto('background');
  endApp();

  const app = await startApp();
  await press('button', 'Начать заново');
  expect(screen.getByLabelText('Название *').props.value).toBe('');
  await goBack();
  expect(app.getPathname()).toBe('/purchase/new');
  await press('button', 'Продолжить');
  expect(screen.getByLabelText('Поставщик').props.value).toBe('Другой');
});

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
  await goBack();
  await press('button', 'Уйти');
  await press('button', 'Продолжить');
  expect(supplier()).toBe('Нижний');
  await goBack();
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
  await press('button', 'Распознать упаковку');
  endApp();
  await startApp();
  expect(photos()).toHaveLength(0);
});

it('keeps the photos of a receipt until the user has said what becomes of them', async () => {
  const photos = () => screen.queryAllByRole('button', {name: 'Открыть фото'});
  await startApp();
  await open('/receipt');
  await press('button', 'Снять');
  await goBack();
  const complaints = jest.spyOn(console, 'error').mockImplementation(() => {});
  appDb.run("CREATE TRIGGER full BEFORE INSERT ON llm_jobs BEGIN SELECT RAISE(FAIL, 'full'); END");
  await press('button', 'Разобрать позже');
  appDb.run('DROP TRIGGER full');
  complaints.mockRestore();
  fireEvent.press(screen.getAllByRole('button', {name: 'Понятно'}).at(-1)!);
  endApp();

  await startApp();
  expect(photos()).toHaveLength(1);
  await press('button', 'Удалить');
  await goBack();
  await press('button', 'Удалить');
  endApp();
  expect((await startApp()).getPathname()).toBe('/');
});

it('goes on with what a material was merged into before the phone ended the app', async () => {
  const cable = {name: 'Кабель', unit: 'м', is_consumable: false};
  const [kept, merged] = [cable, {...cable, name: 'Провод'}].map(card =>
    createMaterial(appDb, card, seedDeps),
  );
  const start = {material_id: null, from: null, to: books.object, qty: '', date: '01.03.2026'};
  const fields = {...start, material_id: merged, qty: '2'};
  leaveUnfinished({
    pathname: '/move/new',
    params: {},
    input: {start, fields, today: '2026-03-01'},
  });
  mergeMaterials(appDb, kept!, merged!, seedDeps);
  forgetSuccessors();
  await startApp();
  expect(screen.getByLabelText(/^Количество, м/).props.value).toBe('2');
  await press('button', 'Начать заново');
});

it('gives what was typed for one record to no other', async () => {
  const params = {id: 'gone', from: 'assistant'};
  const form = {pathname: '/confirm/receipt/[id]', params, input: {}};
  leaveUnfinished(form);
  const app = await startApp();
  expect(app.getPathname()).toBe('/confirm/receipt/gone');
  await open(FORMS['a recognised receipt']!.address());
  expect(screen.getByLabelText('Поставщик').props.value).toBe('База');
  expect(screen.queryByRole('button', {name: 'Продолжить'})).toBeNull();
});

it('brings back what was typed a moment before a crash, and nothing once it was saved', async () => {
  await startApp();
  await open('/cash/new');
  const before = [dataRevision(appDb), writtenRows(appDb)];
  await fill('Сумма, ₽', '5');
  expect([dataRevision(appDb), writtenRows(appDb)]).toEqual(before);
  endApp();

  await startApp();
  await press('button', 'Продолжить');
  const payments = listCashOps(appDb).length;
  fireEvent.press(screen.getByRole('button', {name: 'Сохранить'}));
  endApp();
  expect(listCashOps(appDb)).toHaveLength(payments + 1);
  expect((await startApp()).getPathname()).toBe('/');
});

it('brings input back once more when the app ends before its screen is there, and not for ever', () => {
  leaveUnfinished({pathname: '/cash/new', params: {}, input: {}});
  const starts = [1, 2, 3].map(() => takeEndedForms().length);
  expect(starts).toEqual([1, 1, 0]);
});

it('keeps the form and its question while the disk is too full to save', async () => {
  const store = openConnection('unsaved-input.db');
  const complaints = (['error', 'warn'] as const).map(level =>
    jest.spyOn(console, level).mockImplementation(() => {}),
  );
  await startApp();
  await open('/cash/new');
  await fill('Сумма, ₽', '5');
  store.execSync(
    "CREATE TRIGGER full BEFORE INSERT ON input BEGIN SELECT RAISE(FAIL, 'disk is full'); END",
  );
  const payments = listCashOps(appDb).length;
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
  expect(listCashOps(appDb)).toHaveLength(payments + 1);
  expect((await startApp()).getPathname()).toBe('/');
});

it('brings back nothing that is saved while the form still stands under a message', async () => {
  jest.mocked(AppState).addEventListener.mockClear();
  const drill = {name: 'Дрель', unit: 'шт', is_consumable: false, is_reusable: true};
  const items = [{new_material: drill, qty: 1, price: 100000}];
  createManualPurchase(appDb, {doc_date: '2026-03-01', items}, seedDeps);
  await startApp();
  await open('/writeoff/new');
  await press('radio', /^Дрель/);
  await press('radio', /^Дом на Лесной/);
  await press('button', 'Отметить использование');
  expect(screen.getByText('Отмечено')).toBeTruthy();
  goInto('background');
  endApp();
  expect((await startApp()).getPathname()).toBe('/');
  await press('button', 'Готово');
});

it('brings back nothing that was typed for books that a copy has replaced', async () => {
  await startApp();
  await open('/cash/new');
  await fill('Сумма, ₽', '5');
  act(() => booksWatch.announce('restore'));
  endApp();
  expect((await startApp()).getPathname()).toBe('/');
});

it('shows a price list on no earlier screen once it was given up on a later one', async () => {
  const result = {works: [], norms: [], warnings: []};
  const materials = [{name: 'Клипса', unit: 'шт', material_match: null, confidence: 1}];
  const plan = planImport(appDb, {...result, materials});
  await startApp();
  keepImport(appDb, {plan, saved: []}, seedDeps);
  await open('/price-import');
  const toggle = () => screen.getByLabelText('Добавить материалы');
  fireEvent(toggle(), 'valueChange', false);
  await open('/price-import?shared=1');
  await goBack();
  expect(toggle().props.on).toBe(false);
  await open('/price-import?shared=1');
  await press('button', 'Загрузить другие файлы');
  await goBack();
  expect(screen.queryAllByText('Проверьте, что изменится')).toHaveLength(0);
  await goBack();
  expect(isImportKept(appDb)).toBe(false);
});

it('gives a correction of one payout to no other', async () => {
  const payout = {space: books.space, member_id: books.crew, brigade: null, pay_date: '2026-03-01'};
  const lines = [{object_id: books.object, report_id: null, amount: 20000}];
  queuePayout(appDb, {...payout, lines}, seedDeps);
  const start = {amount: '100', note: '', object_id: books.object, basis: '', date: '01.03.2026'};
  const input = {start, fields: {...start, amount: '777'}, today: '2026-03-01'};
  leaveUnfinished({pathname: '/desk', params: {}, record: 'other', input});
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
  expect(screen.getByLabelText('Сумма, ₽').props.value).toBe('200');
  storeUnsavedInput('');
});

const isAsked = () => screen.queryByRole('button', {name: 'Остаться'}) !== null;

it.each(Object.entries(FORMS))(
  'asks before %s is left where something would be lost, and only there',
  async (_, {address, field, typed = 'Другое', takesPhotos, keepsDraft, save}) => {
    const app = await startApp();
    const type = () => fill(field, typed);
    const entries = {
      nothing: () => {},
      typed: type,
      async typedBack() {
        const before = screen.getByLabelText(field).props.value as string;
        await type();
        await fill(field, before);
      },
      chosenAgain() {
        for (const chosen of screen.queryAllByRole('radio', {checked: true})) {
          fireEvent.press(chosen);
        }
        return settle();
      },
      ...(takesPhotos && {photographed: () => press('button', 'Снять')}),
    };

    const asked: string[] = [];
    for (const [name, enter] of Object.entries(entries)) {
      await open(address());
      await enter();
      await goBack();
      if (isAsked()) {
        asked.push(name);
        await press('button', 'Уйти');
      }
      expect(app.getPathname()).toBe('/');
    }
    const losing = takesPhotos ? ['typed', 'photographed'] : ['typed'];
    expect(asked).toEqual(keepsDraft ? [] : losing);

    if (!save) return;
    await open(address());
    await type();
    await press('button', save);
    expect(isAsked()).toBe(false);
    expect(app.getPathname()).not.toBe(address().split('?')[0]);
  },
);

it('buys a wish as it was corrected', async () => {
  await startApp();
  await open(`/buy/edit?id=${books.wanted}`);
  await fill(/^Сколько/, '25');
  await press('button', 'Привезли - оформить приход');
  expect(screen.getByLabelText(/^Количество/).props.value).toBe('25');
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
  const ids = ['first', 'second'];
  appDb
    .insert(brigadeHandovers)
    .values(ids.map(id => ({...sent, id})))
    .run();
  const notes = () =>
    screen.getAllByLabelText(/^Что не так/).map(({props}) => props.value as string);
  await startApp();
  await open(`/object/${object_id}/given`);
  for (const _ of ids) await press('button', 'Не получил / не всё');
  fireEvent.changeText(screen.getAllByLabelText(/^Что не так/)[0]!, 'Пришло 8');
  await settle();
  endApp();

  await startApp();
  await press('button', 'Продолжить');
  expect(notes()).toEqual(['Пришло 8', '']);
  await goBack();
  expect(isAsked()).toBe(true);
  await press('button', 'Остаться');
  // What was typed about it is gone from the screen.
  appDb.update(brigadeHandovers).set({status: 'received'}).run();
  await settle();
  await goBack();
  expect(isAsked()).toBe(false);
});
