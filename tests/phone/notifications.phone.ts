/*
 * Follows two reminders, the evening one about receipts and the one about tomorrow's shopping, by
 * the calls that reach the mocked expo-notifications. The clock stands at noon on 10 March 2026,
 * and the books are reduced to a day with work but no purchase. The tests share the books, the
 * clock and the mocks, and later ones build on earlier ones, so their order matters.
 */
import {beforeAll, expect, it, jest} from '@jest/globals';
import {act, fireEvent, screen} from '@testing-library/react-native';
import {AppState} from 'react-native';
import {
  cancelScheduledNotificationAsync,
  getPermissionsAsync,
  requestPermissionsAsync,
  scheduleNotificationAsync,
} from 'expo-notifications';
import {appDb, expoDb, seedDeps} from '#/db/app-db';
import {setSetting} from '#/db/settings';
import {addBuyItem, deleteBuyItem} from '#/ledger/buying/buy-list';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {deleteOutput} from '#/ledger/output/output-edits';
import {open, press, settle, startApp} from './app';
import type {FilledBooks} from './filled-books';
import {fillBooks} from './filled-books';

const permission = (granted: boolean, canAskAgain: boolean) => ({granted, canAskAgain}) as never;

let books: FilledBooks;

beforeAll(() => {
  // Set before the books are filled, so that their records are dated 10 March. Months count from 0
  // here, so 2 is March.
  jest.useFakeTimers({now: new Date(2026, 2, 10, 12)});
  books = fillBooks();
  // Work was done today that took nothing from stock, and nothing was bought.
  expoDb.execSync('UPDATE writeoffs SET deleted_at = created_at');
  // Only the time of entry moves to 1 March; the document keeps its own date.
  expoDb.execSync(`UPDATE purchases SET created_at = '2026-03-01T09:00:00.000Z'`);
  expoDb.execSync(`DELETE FROM llm_jobs WHERE kind = 'receipt'`);
  // Leaves the list without this wish before the last test counts what it adds.
  deleteBuyItem(appDb, books.wanted, seedDeps);
});

it("leads to the phone's settings when the permission is refused for good, and to RuStore", async () => {
  await startApp();
  await open('/menu/notifications');
  expect(screen.getByRole('button', {name: 'Открыть настройки телефона'})).toBeTruthy();
  expect(screen.getByRole('button', {name: 'Установить RuStore'})).toBeTruthy();
  expect(screen.queryByText('Разрешить')).toBeNull();
  expect(requestPermissionsAsync).not.toHaveBeenCalled();
});

it("schedules the day's reminder once it is permitted, and takes it back with its switch", async () => {
  await startApp();
  jest.mocked(getPermissionsAsync).mockResolvedValue(permission(false, true));
  // Once granted, the permission stays for the tests below as well: `clearAllMocks` forgets calls
  // but keeps these answers.
  jest.mocked(requestPermissionsAsync).mockImplementation(() => {
    jest.mocked(getPermissionsAsync).mockResolvedValue(permission(true, true));
    return getPermissionsAsync();
  });
  await open('/menu/notifications');
  await press('button', 'Разрешить');
  expect(screen.getByText('Уведомления разрешены')).toBeTruthy();
  expect(scheduleNotificationAsync).toHaveBeenCalledWith({
    identifier: 'evening-receipts',
    content: {
      title: 'Сегодня что-то докупал?',
      body: 'Сфотографируй чек - разберу потом, в отчёт попадёт.',
    },
    trigger: {type: 'date', date: new Date(2026, 2, 10, 19), channelId: 'reminders'},
  });

  // Forgets the scheduling checked above, so that what follows sees only the effect of the switch.
  jest.clearAllMocks();
  fireEvent(screen.getByLabelText('Напоминать о чеках вечером'), 'valueChange', false);
  await settle();
  expect(cancelScheduledNotificationAsync).toHaveBeenCalledWith('evening-receipts');
  expect(scheduleNotificationAsync).not.toHaveBeenCalled();
});

it('schedules it again for work from the trash, and takes it back for a purchase that no screen made', async () => {
  // The test before this one has turned the switch off.
  setSetting(appDb, 'evening_reminder', '1', seedDeps);
  // Without this output the day has no work, so opening the trash schedules nothing until the
  // output is restored.
  deleteOutput(appDb, books.output, seedDeps);
  await startApp();
  await open('/trash');
  expect(scheduleNotificationAsync).not.toHaveBeenCalled();
  await press('button', 'Вернуть «Выработка»');
  expect(scheduleNotificationAsync).toHaveBeenCalledTimes(1);

  jest.clearAllMocks();
  // Booked by the ledger call alone. It is dated on the clock's today, and that has to be enough
  // to take the reminder back.
  const items = [{material_id: books.material, qty: 1, price: 100}];
  createManualPurchase(appDb, {doc_date: '2026-03-10', items}, seedDeps);
  await settle();
  expect(cancelScheduledNotificationAsync).toHaveBeenCalledWith('evening-receipts');
  expect(scheduleNotificationAsync).not.toHaveBeenCalled();
});

it('reminds of what to buy tomorrow, whoever has put it on the list, also on a later day', async () => {
  // Both reminders go through the same mock, so calls are picked by identifier. Gives the text of
  // the latest one, or undefined if there was none.
  const reminder = () =>
    jest
      .mocked(scheduleNotificationAsync)
      .mock.calls.filter(([{identifier}]) => identifier === 'buy-tomorrow')
      .at(-1)?.[0].content.body;
  await startApp();
  // Due in two days by the clock, so nothing is to be announced until 11 March, when it becomes
  // tomorrow's.
  const cement = {name: 'Цемент', who: 'self' as const, due_date: '2026-03-12'};
  addBuyItem(appDb, cement, seedDeps);
  await settle();
  expect(reminder()).toBeUndefined();

  // Moving the clock tells the app nothing, so the listeners it gave to AppState are called by
  // hand, as on a return to the screen.
  jest.setSystemTime(new Date(2026, 2, 11, 9));
  act(() => {
    for (const [event, listener] of jest.mocked(AppState).addEventListener.mock.calls) {
      if (event === 'change') listener('active');
    }
  });
  await settle();
  expect(reminder()).toBe('купить 1 позицию. Открой «Склад → Купить».');
  // The same due day, so the reminder is replaced by one that counts both.
  addBuyItem(appDb, {...cement, name: 'Песок'}, seedDeps);
  await settle();
  expect(reminder()).toBe('купить 2 позиции. Открой «Склад → Купить».');
});
