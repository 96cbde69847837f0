/*
 * Takes the app's forms through the ways of leaving them: the app ended in the background, a step
 * back, and a save. FORMS describes a form by its address, one field and some optional traits, and
 * three parametrised tests choose their rows by these traits. The books are filled once, so
 * whatever one row saves is there for the rows and tests after it, which makes the order of the
 * table matter. Two single tests follow a price import over two screens and a wish into a
 * purchase.
 */
import {beforeAll, expect, it, jest} from '@jest/globals';
import {fireEvent, screen} from '@testing-library/react-native';
import {AppState} from 'react-native';
import {appDb, seedDeps} from '#/db/app-db';
import {isImportKept, keepImport} from '#/recognition/prices/kept-import';
import {planImport} from '#/recognition/prices/price-import';
import {endApp, fill, goBack, goInto, isAsked, open, press, settle, startApp} from './app';
import {answerCamera} from './camera';
import type {FilledBooks} from './filled-books';
import {fillBooks} from './filled-books';

jest.mock('expo-image-picker');

let books: FilledBooks;
beforeAll(() => {
  books = fillBooks();
  answerCamera();
});

interface Form {
  /**
   * A function, because the table is built while the module loads, before `beforeAll` has filled
   * `books`.
   */
  address: () => string;
  /** A text field, and what is typed there. */
  field: string | RegExp;
  /**
   * Without it 'Другое' is typed, so fields for a number have to name one here.
   */
  typed?: string;
  takesPhotos?: boolean;
  /** What was typed is there on the next visit. */
  keepsDraft?: boolean;
  /** The button that saves the form with that alone. */
  save?: string;
  /** The field of the day on which it was done or paid. */
  day?: string;
}

/**
 * The kind is given while the table is built; the inner function reads `books` only when a test
 * asks for the address.
 */
const crewDraft = (kind: string) => () =>
  `/team/draft?kind=${kind}&space=${books.space}&object=${books.sharedObject}`;

/** A repeat comes before the edit, which makes a new record of the old one. */
const FORMS: Record<string, Form> = {
  'a purchase': {address: () => '/purchase/new', field: 'Поставщик', takesPhotos: true},
  'an edited purchase': {
    address: () => `/purchase/new?editId=${books.purchase}`,
    field: 'Поставщик',
    save: 'Сохранить изменения',
    day: 'Дата документа',
  },
  'a repeated output': {
    address: () => `/output/new?copyId=${books.output}`,
    field: /^Объём, м/,
    typed: '7',
    takesPhotos: true,
    save: 'Провести выработку',
    day: 'Дата работ',
  },
  'an edited output': {
    address: () => `/output/new?editId=${books.output}`,
    field: /^Объём, м/,
    typed: '7',
    takesPhotos: true,
    save: 'Сохранить изменения',
    day: 'Дата работ',
  },
  'a write-off': {address: () => '/writeoff/new', field: /^Количество/, typed: '2'},
  'an edited write-off': {
    address: () => `/writeoff/new?editId=${books.writeoff}`,
    field: /^Количество/,
    typed: '2',
    save: 'Сохранить изменения',
    day: 'Дата',
  },
  'a move': {
    address: () => `/move/new?materialId=${books.material}&to=${books.object}`,
    field: /^Количество/,
    typed: '2',
    save: 'Переместить',
    day: 'Дата',
  },
  'a recognised receipt': {
    address: () => `/confirm/receipt/${books.receipt}`,
    field: 'Поставщик',
    keepsDraft: true,
    save: 'Провести приход',
    day: 'Дата документа',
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
    day: 'Дата',
  },
  'a new material': {address: () => '/material/new', field: 'Название *', save: 'Добавить'},
  'a material': {
    // The row above saves a material called 'Другое' into the same books, so this one gets another
    // name.
    address: () => `/material/${books.material}`,
    typed: 'Третье',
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

it.each(Object.entries(FORMS).filter(([, {keepsDraft}]) => !keepsDraft))(
  'leads back to %s when the phone has ended the app behind a call',
  async (_, {address, field, typed = 'Другое'}) => {
    // Drops the recorded calls, so that listeners added by earlier starts of the app are no longer
    // among them.
    jest.mocked(AppState).addEventListener.mockClear();
    const value = () => screen.getByLabelText(field).props.value as string;
    await startApp();
    await open(address());
    // Starting over has to bring back this value and not an empty field: the edited write-off has
    // 3 m in the books, and 2 is typed over it.
    const before = value();
    await fill(field, typed);
    goInto('background');
    endApp();

    // No address is opened after this start: the form has to come back by itself, with the typed
    // text in it.
    const app = await startApp();
    expect(value()).toBe(typed);
    await press('button', 'Начать заново');
    expect(value()).toBe(before);
    // The form is as it was at first, so one step back reaches the home screen with no question to
    // answer.
    await goBack();
    expect(app.getPathname()).toBe('/');
  },
);

it('shows a price list on no earlier screen once it was given up on a later one', async () => {
  const result = {works: [], norms: [], warnings: []};
  const materials = [{name: 'Клипса', unit: 'шт', material_match: null, confidence: 1}];
  const plan = planImport(appDb, {...result, materials});
  await startApp();
  // The plan is stored directly, so the screen has something to show without any file being read.
  keepImport(appDb, {plan, saved: []}, seedDeps);
  await open('/price-import');
  const toggle = () => screen.getByLabelText('Добавить материалы');
  fireEvent(toggle(), 'valueChange', false);
  // A second screen of the same import goes on top of the first. The switch turned off below has
  // to be still off after the return.
  await open('/price-import?shared=1');
  await goBack();
  expect(toggle().props.on).toBe(false);
  await open('/price-import?shared=1');
  // The plan is given up on the upper screen. The lower one must not show it either, and once that
  // is left too, nothing is kept in the database.
  await press('button', 'Загрузить другие файлы');
  await goBack();
  expect(screen.queryAllByText('Проверьте, что изменится')).toHaveLength(0);
  await goBack();
  expect(isImportKept(appDb)).toBe(false);
});

it.each(Object.entries(FORMS).filter(([, {day}]) => day))(
  'asks before %s is booked on a day to come',
  async (_, {address, field, typed = 'Другое', save, day}) => {
    await startApp();
    await open(address());
    await fill(field, typed);
    // Put back later, so that the future day is not what the form is left with.
    const before = screen.getByLabelText(day!).props.value as string;
    await fill(day!, '25.03.2062');
    await press('button', save!);
    expect(screen.getByText('Этот день ещё не наступил')).toBeTruthy();
    await press('button', 'Исправить дату');
    // With a future day in it the field has a longer label, and a string matches only the whole
    // label, so `day` alone would not find it here.
    await fill(`${day} - этот день ещё не наступил`, before);
    await goBack();
    // The date is restored but the typed text is not, so most forms still ask. The recognised
    // receipt keeps its draft and does not.
    if (isAsked()) await press('button', 'Уйти');
  },
);

it.each(Object.entries(FORMS))(
  'asks before %s is left where something would be lost, and only there',
  async (_, {address, field, typed = 'Другое', takesPhotos, keepsDraft, save}) => {
    const app = await startApp();
    const type = () => fill(field, typed);
    // Each entry is one way to touch the form, and its name is put into `asked` if leaving then
    // raises the question.
    const entries = {
      nothing: () => {},
      typed: type,
      async typedBack() {
        const before = screen.getByLabelText(field).props.value as string;
        await type();
        await fill(field, before);
      },
      // Pressing a choice that is already made changes nothing, so it must not count as an entry
      // that could be lost.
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
      // Opened afresh for each entry, so that no entry finds what the one before it did.
      await open(address());
      await enter();
      await goBack();
      if (isAsked()) {
        asked.push(name);
        await press('button', 'Уйти');
      }
      expect(app.getPathname()).toBe('/');
    }
    // In the order of `entries`, since `asked` is filled in that order. Doing nothing, typing the
    // old value back and choosing the same again are never expected here.
    const losing = takesPhotos ? ['typed', 'photographed'] : ['typed'];
    expect(asked).toEqual(keepsDraft ? [] : losing);

    // Rows without a save button, such as a norm or a member's day, end here.
    if (!save) return;
    await open(address());
    await type();
    // Saving may raise a question first, and each check below answers one only if it is on the
    // screen. For the outputs, 7 is typed over a volume of 12 for which 12 m of material were
    // entered.
    await press('button', save);
    // Its material was entered for another volume.
    if (screen.queryByText('Проверьте списание')) await press('button', 'Провести всё равно');
    // One of its lines stands there twice.
    if (screen.queryByText('Проверьте сумму')) await press('button', 'Провести всё равно');
    // Something of it was bought that day already.
    if (screen.queryByText('Провести отдельно')) await press('button', 'Провести отдельно');
    // It counts in pieces what the books have in metres.
    if (screen.queryByText('Проверьте количество')) await press('button', 'Провести всё равно');
    expect(isAsked()).toBe(false);
    // Only the part before the question mark is compared: a saved `/purchase/new?editId=…` must no
    // longer be at `/purchase/new`.
    expect(app.getPathname()).not.toBe(address().split('?')[0]);
  },
);

it('buys a wish as it was corrected', async () => {
  await startApp();
  await open(`/buy/edit?id=${books.wanted}`);
  // The wish was entered with 7. The purchase has to start from the 25 typed here, although the
  // wish's own save button is not pressed.
  await fill(/^Сколько/, '25');
  await press('button', 'Привезли - оформить приход');
  expect(screen.getByLabelText(/^Количество/).props.value).toBe('25');
});
