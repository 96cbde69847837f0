/*
 * Tests both ways of updating: a downloaded script that is applied by a reload, and a new version
 * from the store. The native store module and expo-updates are mocked, so the tests set what the
 * store answers and count reloads and update starts. They also check that a form with typed text
 * is not lost to an update without the user's consent.
 */
import {beforeAll, expect, it, jest} from '@jest/globals';
import {act, screen} from '@testing-library/react-native';
import {reloadAsync} from 'expo-updates';
import {appDb, seedDeps} from '#/db/app-db';
import {ruStoreUpdateModule} from '#/platform/rustore-update';
import {checkForUpdate} from '#/update/check';
import {build, storeCheck} from '../update/builds';
import {fill, goBack, open, press, settle, startApp} from './app';
import {fillBooks} from './filled-books';

// The store's build, with a downloaded script that waits.
jest.mock('expo-application', () => ({nativeBuildVersion: '40'}));

// Jest lifts this above the imports, so '#/platform/rustore-update' finds the fake module as it
// loads. Other native modules still come from the real expo.
jest.mock('expo', () => {
  const expo = jest.requireActual<{requireOptionalNativeModule: (name: string) => unknown}>('expo');
  const store = {channel: () => 'rustore', checkUpdate: jest.fn(), startUpdate: jest.fn()};
  return {
    ...expo,
    requireOptionalNativeModule: (name: string) =>
      name === 'RuStoreUpdate' ? store : expo.requireOptionalNativeModule(name),
  };
});

jest.mock('expo-updates', () => ({
  isEnabled: true,
  reloadAsync: jest.fn(() => Promise.resolve()),
  // Reports a waiting script on every render; as reloadAsync is mocked too, the offer remains
  // after a reload until the user hides it.
  useUpdates: () => ({
    isUpdatePending: true,
    downloadedUpdate: {updateId: 'a', manifest: {metadata: {message: 'раз, два, три'}}},
  }),
}));

/**
 * The same object that the factory above made, so answers set here reach the app.
 */
const store = jest.mocked(ruStoreUpdateModule!);

beforeAll(() => void fillBooks());

it("offers the waiting script and the store's version, each until it is put off", async () => {
  store.checkUpdate.mockResolvedValue(storeCheck());
  await startApp();
  expect(screen.getByText('Доступна новая версия 2.0')).toBeTruthy();
  await press('button', 'Позже');
  expect(screen.queryByText(/Доступна новая версия/)).toBeNull();

  await open('/menu/settings');
  await press('button', 'Подробнее (ещё 1)');
  // The message 'раз, два, три' is shown as separate points with capital letters; the third
  // appears only after the details are opened.
  expect(screen.getByText('• Три')).toBeTruthy();
  await press('button', 'Обновить');
  expect(reloadAsync).toHaveBeenCalledTimes(1);

  await open('/purchase/new');
  await fill('Поставщик', 'База');
  // With text typed into the form, the update asks first. Staying leaves the count at 1; leaving
  // raises it to 2.
  await press('button', 'Обновить');
  await press('button', 'Остаться');
  expect(reloadAsync).toHaveBeenCalledTimes(1);
  await press('button', 'Обновить');
  await press('button', 'Уйти');
  expect(reloadAsync).toHaveBeenCalledTimes(2);
  await press('button', 'Скрыть');
  expect(screen.queryByText('Доступно обновление')).toBeNull();
});

it('does not call the build the latest when neither store nor server was reached', async () => {
  // Only the store's answer is set to a failure; the message must speak of the missing connection
  // and not claim that the build is current.
  store.checkUpdate.mockResolvedValue({ok: false, error: 'offline'});
  await startApp();
  await open('/menu/about');
  expect(screen.getByText('RuStore')).toBeTruthy();
  await press('button', 'Проверить обновление');
  expect(screen.getByText('Нет связи с сервером')).toBeTruthy();
  await press('button', 'Понятно');
});

it("takes a required update to the store's own screen, once the open form is left", async () => {
  // The installed build is 40 and the server demands at least 45, which makes the update required.
  const server = {version: () => Promise.resolve(build(45, {min_code: 45}))};
  store.checkUpdate.mockResolvedValue(storeCheck());
  store.startUpdate.mockResolvedValue({ok: true, resultCode: -1});
  await startApp();
  await open('/purchase/new');
  await fill('Поставщик', 'База');
  await act(() => checkForUpdate(appDb, server, seedDeps, true, 'rustore'));
  await settle();
  // The demand is held back while the filled form is open and appears once the user agrees to
  // leave it.
  expect(screen.queryByText('Нужно обновить приложение')).toBeNull();
  await goBack();
  await press('button', 'Уйти');
  expect(screen.getByText(/Обновите приложение до 1.45 через RuStore/)).toBeTruthy();
  await press('button', 'Обновить сейчас');
  // Exactly one start, with true as its only argument.
  expect(store.startUpdate.mock.calls).toEqual([[true]]);
});
