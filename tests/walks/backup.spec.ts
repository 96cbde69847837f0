/*
 * Follows the books out of one phone and into another: by a saved file, by automatic copies in a
 * folder and by a copy on the server found by its key. It also starts the books over and takes
 * that or a restore back. A page plays the old phone and a second one from anotherPhone the new,
 * so what arrives there has come through the copy or the account. The helpers answer dialogs by
 * their text, so a changed wording fails the step that meets it.
 */
import {readFileSync} from 'node:fs';
import type {Page} from '@playwright/test';
import {enableCloud, openCopies, openRestoreOnNewPhone} from './copy-steps';
import {expect, test} from './fixtures';
import {expectReady, openTabs, shown} from './opening';
import {provePhone, signIn} from './signing-in';

const DAY_MS = 86_400_000;
const OBJECT = 'Дом на Лесной';
/**
 * A plain array of numbers, because it is handed to the page as an argument; the page turns it
 * back into bytes before writing the file.
 */
const PICTURE = [...readFileSync('assets/favicon.png')];

/**
 * A name given as a string has to match whole. A regular expression isn't bound by that, so it
 * serves for buttons whose label goes on after the known beginning.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole('button', {name, exact: true});

/** Answers the dialog that says this. */
async function answer(page: Page, text: string | RegExp, name: string): Promise<void> {
  const dialog = page.getByRole('dialog').filter({hasText: text});
  await dialog.getByRole('button', {name, exact: true}).click();
}

/** Books with an object and a purchase whose receipt is a photo. */
async function openBooks(page: Page): Promise<void> {
  await openTabs(page);
  await page.evaluate(
    async ([name, picture]) => {
      const {appDb: db, seedDeps: deps, ledger, files} = app;
      const uri = files.fileIn(files.documents, 'receipts', 'cable.png');
      await files.writeBytes(uri, Uint8Array.from(picture));
      ledger.createObject(db, {name}, deps);
      const cable = {name: 'Кабель', unit: 'м', is_consumable: false};
      const items = [{material_id: ledger.createMaterial(db, cable, deps), qty: 4, price: 5000}];
      ledger.createManualPurchase(db, {doc_date: '2026-03-10', items, photo_uris: [uri]}, deps);
    },
    [OBJECT, PICTURE] as const,
  );
}

async function pickCopy(page: Page, buffer: Buffer): Promise<void> {
  // The wait starts before the click and is awaited after it. Begun later it could miss the
  // chooser, and awaited at once it would hang, since nothing would have been clicked.
  const choosing = page.waitForEvent('filechooser');
  await button(page, 'Выбрать файл копии').click();
  await (await choosing).setFiles({name: 'copy.zip', mimeType: 'application/zip', buffer});
}

/**
 * Goes through both dialogs of a restore: the first names the date and the one file, the receipt
 * photo, and the second warns of what was entered after the copy. The second button differs for a
 * copy from the server, so it is a parameter. Success means that the object is seen on the first
 * screen.
 */
async function confirmRestore(page: Page, next = 'Понятно'): Promise<void> {
  await answer(page, /Копия от \d\d\.\d\d\.\d{4}, файлов: 1\./, 'Заменить');
  await answer(
    page,
    /из копии от .*Внесённого после \d\d\.\d\d\.\d{4} \d\d:\d\d в ней нет\./,
    next,
  );
  await expect(shown(page, OBJECT).first()).toBeVisible();
  await expect(page).toHaveURL('/');
}

async function takeBack(page: Page): Promise<void> {
  await openCopies(page);
  await button(page, 'Вернуть данные как было').click();
  await answer(page, 'Вернуть как было?', 'Вернуть');
  await answer(page, 'Данные возвращены к состоянию до восстановления.', 'Понятно');
}

test('a saved copy brings the books to a new phone, and the restore can be taken back', async ({
  page,
  anotherPhone,
}) => {
  await openBooks(page);
  await openCopies(page);
  await expect(shown(page, 'Копий ещё не было.')).toBeVisible();
  const downloading = page.waitForEvent('download');
  await button(page, 'Сохранить копию').click();
  const copy = readFileSync(await (await downloading).path());
  await expect(shown(page, 'Последняя копия:')).toBeVisible();

  const fresh = await anotherPhone();
  await openRestoreOnNewPhone(fresh);
  // A zip ends with its central directory and a closing record of at least 22 bytes, so without
  // the last 30 bytes the file looks like a broken download and has to be refused before anything
  // is replaced.
  await pickCopy(fresh, copy.subarray(0, -30));
  await answer(fresh, 'это не zip или архив оборван (не докачан?)', 'Понятно');
  await pickCopy(fresh, copy);
  await answer(fresh, 'Заменить данные копией?', 'Отмена');
  // Cancelling has to clear away what was unpacked into the cache. It is polled because the
  // clearing may end after the dialog has closed.
  await expect
    .poll(() => fresh.evaluate(() => app.files.listFiles(`${app.files.cache}restore`)))
    .toEqual([]);
  await pickCopy(fresh, copy);
  await confirmRestore(fresh);

  await fresh.goto('/stock-history');
  await expectReady(fresh);
  // An image that can't be loaded has a natural width of 0, so any other width shows that the
  // photo itself came with the copy, not just its row in the books.
  await expect(button(fresh, 'Открыть фото чека').locator('img')).not.toHaveJSProperty(
    'naturalWidth',
    0,
  );
  await button(fresh, 'Назад').click();

  // Taking the restore back returns this phone to what it had before, which was nothing, so it
  // asks the first question of the setup again.
  await takeBack(fresh);
  await expect(shown(fresh, 'Чем занимаетесь?')).toBeVisible();
});

test('a copy on a new phone leads to the account that has the later records, and offers nothing that waited in it', async ({
  page,
  standIn,
  anotherPhone,
}) => {
  await openBooks(page);
  await signIn(page, standIn);
  await shown(page, OBJECT).first().click();
  // The test waits until the records are on the server, because the new phone is later expected to
  // be sent to the account for them.
  await expect(shown(page, 'Кабинет на ПК: записи по объектам отправлены')).toBeVisible();
  await page.evaluate(() => {
    const {appDb, expoDb, ledger, seedDeps} = app;
    const [photo] = expoDb.getAllSync<{uri: string}>('SELECT uri FROM purchase_photos');
    const context = {kind: 'receipt' as const, object_id: null, ctx: {}};
    // The waiting receipt points at the photo of the purchase that already exists, so the copy
    // still holds one file, as confirmRestore expects.
    ledger.enqueueJob(appDb, {payload_uri: photo!.uri, context}, seedDeps);
    app.router.dismissTo('/');
  });
  await expect(shown(page, 'Неразобранный чек')).toBeVisible();
  await openCopies(page);
  const downloading = page.waitForEvent('download');
  await button(page, 'Сохранить копию').click();
  const copy = readFileSync(await (await downloading).path());

  const fresh = await anotherPhone();
  await openRestoreOnNewPhone(fresh);
  await pickCopy(fresh, copy);
  await confirmRestore(fresh);
  await expect(shown(fresh, 'Записи новее копии - в аккаунте')).toBeVisible();
  // The job was in the books when the copy was made, yet the new phone mustn't offer it: it waited
  // on the old one.
  await expect(shown(fresh, 'Неразобранный чек')).toBeHidden();
  await button(fresh, 'Войти в аккаунт').click();
  await provePhone(fresh, standIn, '+79001234567', 'Подтвердить');
  await expect(fresh).toHaveURL('/');
  await expect(shown(fresh, OBJECT).first()).toBeVisible();
  await expect(shown(fresh, 'Записи новее копии - в аккаунте')).toBeHidden();
});

test('a chosen folder gets a copy at once, and later ones while the browser allows it', async ({
  page,
}) => {
  // Replaces the browser's folder access before the app's own scripts run, and again on each load.
  // While the flag is set, the permission has to be asked for anew; asking clears the flag, and
  // from then on it counts as granted.
  await page.addInitScript(() => {
    const isAllowed = () => (sessionStorage.getItem('forgotten') ? 'prompt' : 'granted');
    Object.assign(FileSystemHandle.prototype, {
      queryPermission: () => Promise.resolve(isAllowed()),
      requestPermission: () => Promise.resolve(sessionStorage.removeItem('forgotten')),
    });
    Object.assign(window, {
      // The folder lies in the private file system of the site, so no native dialog opens, and the
      // test can list and empty the same folder that the app writes to.
      showDirectoryPicker: async () =>
        (await navigator.storage.getDirectory()).getDirectoryHandle('Мои копии', {create: true}),
    });
  });
  /** Gives their names. */
  const takeCopiesOut = () =>
    page.evaluate(async () => {
      const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle('Мои копии');
      const names: string[] = [];
      // The names are collected before anything is removed, so the folder isn't changed while it
      // is being read. Emptying it lets the next check see new copies alone.
      for await (const name of folder.keys()) names.push(name);
      for (const name of names) await folder.removeEntry(name);
      return names;
    });
  // Compared with toEqual, a list of one pattern also demands that there is exactly one file.
  const oneCopy = [expect.stringMatching(/^varnek-kelo-автокопия-[\d.]{10}-\d{4}\.zip$/)];

  await openBooks(page);
  await openCopies(page);
  await button(page, 'Выбрать папку').click();
  await expect(shown(page, 'Папка: Мои копии.')).toBeVisible();
  await expect(shown(page, 'Последняя копия:')).toBeVisible();
  await expect(button(page, 'Сделать копию сейчас')).toBeEnabled();
  expect(await takeCopiesOut()).toEqual(oneCopy);

  await page.evaluate(() => {
    app.ledger.createObject(app.appDb, {name: 'Гараж'}, app.seedDeps);
    // The flag is kept in sessionStorage, so it outlasts the page load below, and the app opens
    // without access to its folder. The new object gives it something that isn't copied yet.
    sessionStorage.setItem('forgotten', 'yes');
  });
  // Half a day more than four keeps the clock away from the change of the number, and the screens
  // are expected to count whole days: 4.
  await page.clock.setSystemTime(Date.now() + 4.5 * DAY_MS);
  await page.goto('/');
  await expectReady(page);
  await expect(shown(page, 'Копии данных нет 4 дн.')).toBeVisible();
  await button(page, 'Открыть «Ещё»').click();
  await button(page, /^Данные и копии/).click();
  await expect(shown(page, 'Копии нет 4 дн. - сохраните, пока телефон цел.')).toBeVisible();
  await expect(shown(page, 'не удалась: нет доступа к папке')).toBeVisible();

  // A press of the button lets the app ask for the folder again, after which the copy succeeds and
  // the message about the failed one goes.
  await button(page, 'Сделать копию сейчас').click();
  await expect(shown(page, 'Последняя автокопия не удалась')).toBeHidden();
  await expect(button(page, 'Сделать копию сейчас')).toBeEnabled();
  expect(await takeCopiesOut()).toEqual(oneCopy);
});

test('the cloud copy comes to a new phone by its key, until it is switched off', async ({
  page,
  anotherPhone,
}) => {
  await openBooks(page);
  await openCopies(page);
  const key = await enableCloud(page);

  const fresh = await anotherPhone();
  const find = button(fresh, 'Найти и восстановить');
  const findBy = async (typed: string) => {
    await fresh.getByLabel('Ключ восстановления').fill(typed);
    await find.click();
  };
  await openRestoreOnNewPhone(fresh);
  await expect(find).toBeDisabled();
  // One character short, so the key is refused for its length and not reported as unknown on the
  // server.
  await findBy(key.slice(1));
  await answer(fresh, 'Ключ - 24 символа', 'Понятно');
  // The network is taken from the new phone alone. The button has to be disabled although a key is
  // in the field, and the search works again once the network is back.
  await fresh.context().setOffline(true);
  await expect(shown(fresh, 'Нужна сеть.')).toBeVisible();
  await expect(find).toBeDisabled();
  await fresh.context().setOffline(false);
  // The key is typed in small letters, as a person might copy it by hand, and has to be accepted
  // all the same.
  await findBy(key.toLowerCase());
  await confirmRestore(fresh, 'Включить копии');

  await openCopies(fresh);
  await expect(shown(fresh, 'Последняя копия на сервере:')).toBeVisible();
  await button(fresh, 'Выключить и удалить с сервера').click();
  await answer(fresh, 'Выключить копию на сервере?', 'Выключить и удалить');
  await expect(button(fresh, 'Включить копию на сервере')).toBeVisible();
  await button(fresh, 'Восстановить из копии').click();
  // Switching off on this phone also deletes the copy from the server, so the very key that worked
  // a moment ago now finds nothing.
  await findBy(key);
  await answer(fresh, 'Копии с таким ключом на сервере нет.', 'Понятно');
});

test('after a start over the copy goes on only under its key', async ({page}) => {
  await openBooks(page);
  await openCopies(page);
  const key = await enableCloud(page);
  // Starting over switches the server copy off on this phone but leaves it on the server;
  // otherwise the old key couldn't be accepted at the end of the test.
  await page.goto('/start-over');
  await expect(shown(page, 'Копия на сервере на этом телефоне выключится.')).toBeVisible();
  await page.getByLabel('Чтобы подтвердить, напишите УДАЛИТЬ').fill('удалить');
  await button(page, 'Удалить всё и начать сначала').click();
  await answer(page, 'Данные удалены.', 'Понятно');

  await page.goto('/menu/data');
  await button(page, 'Включить копию на сервере').click();
  await answer(page, 'Хранить копию на сервере?', 'Даю согласие');
  // A key of the right length that no copy goes by is refused, so a mistyped key doesn't quietly
  // begin a second copy. The real one is accepted next, and copying goes on under it.
  await page.getByLabel('Ключ восстановления').fill('0'.repeat(24));
  await button(page, 'Продолжить с этим ключом').click();
  await answer(page, 'Копии с таким ключом на сервере нет.', 'Понятно');
  await page.getByLabel('Ключ восстановления').fill(key);
  await button(page, 'Продолжить с этим ключом').click();
  await expect(shown(page, 'Последняя копия на сервере:')).toBeVisible();
});

test('a browser that keeps no folder tells of the server copy too', async ({page, standIn}) => {
  // Removed before the app's scripts run, so that the app takes this for a browser that can't
  // offer a folder and hides that section.
  await page.addInitScript(() => Reflect.deleteProperty(window, 'showDirectoryPicker'));
  await openBooks(page);
  await openCopies(page);
  await enableCloud(page);
  await expect(shown(page, 'Автокопия в папку')).toBeHidden();
  // The server's own words are expected twice: in the dialog, and in the line that stays on the
  // screen after the dialog is closed.
  standIn.faults.answer('/backups/start', 507, {detail: 'На сервере кончилось место.'});
  await button(page, 'Отправить копию сейчас').click();
  await answer(page, 'На сервере кончилось место.', 'Понятно');
  await expect(
    shown(page, 'Последняя копия на сервер не удалась: На сервере кончилось место.'),
  ).toBeVisible();
});

test('the cloud copy goes by itself as the app is opened again, until the account is deleted', async ({
  page,
  standIn,
}) => {
  await openTabs(page);
  await signIn(page, standIn);
  await openCopies(page);
  await enableCloud(page);

  // A new object makes the books differ from the copy on the server, and with the clock moved on,
  // opening the app is enough to send another without any button.
  await page.evaluate(() => app.ledger.createObject(app.appDb, {name: 'Гараж'}, app.seedDeps));
  await page.clock.setSystemTime(Date.now() + 4.5 * DAY_MS);
  await page.goto('/');
  await expectReady(page);
  // Waiting for it to go would take the time in which the copy is made.
  expect(await shown(page, 'Копии данных нет').count()).toBe(0);
  // One finished copy comes from switching the copy on and the second from opening the app again.
  // The longer limit leaves time for it to be built and sent.
  await expect.poll(() => standIn.requests(/finish$/), {timeout: 60_000}).toHaveLength(2);

  await page.goto('/account');
  await button(page, /^Удалить аккаунт/).click();
  await page.getByLabel('Чтобы подтвердить, введите УДАЛИТЬ').fill('УДАЛИТЬ');
  await button(page, 'Удалить навсегда').click();
  await answer(page, 'Аккаунт удалён', 'Понятно');
  // With the account gone the screen offers to switch the server copy on, which shows that
  // deleting the account has switched it off.
  await page.goto('/menu/data');
  await expect(button(page, 'Включить копию на сервере')).toBeVisible();
});

test('starting over leaves no screen of the old books, and can be taken back', async ({page}) => {
  await openBooks(page);
  await openCopies(page);
  await button(page, 'Начать сначала').click();
  await answer(page, 'Удалить все данные?', 'Дальше');
  const downloading = page.waitForEvent('download');
  await answer(page, 'Сначала сохранить копию?', 'Сохранить копию');
  // The download has to be complete before the test goes on, since everything is deleted in the
  // next steps.
  await downloading;
  const deleteAll = button(page, 'Удалить всё и начать сначала');
  await expect(deleteAll).toBeDisabled();
  // The word is accepted in small letters and with spaces around it; until it is typed the button
  // stays disabled.
  await page.getByLabel('Чтобы подтвердить, напишите УДАЛИТЬ').fill(' удалить ');
  await deleteAll.click();
  await answer(page, 'Данные удалены.', 'Понятно');
  await expect(page).toHaveURL('/onboarding');
  // Asks for no such element at all, not merely a hidden one: a screen of the old books left
  // underneath could still be reached by going back.
  await expect(page.getByText('Резервная копия', {exact: true})).toHaveCount(0);

  await button(page, /^Настрою сам/).click();
  await button(page, 'Объект добавлю позже').click();
  await expect(shown(page, 'Пока нет объектов')).toBeVisible();
  // The deleted books come back even after the setup was gone through again. That can be done
  // once: the button is gone afterwards.
  await takeBack(page);
  await expect(shown(page, OBJECT).first()).toBeVisible();
  await openCopies(page);
  await expect(button(page, 'Вернуть данные как было')).toBeHidden();
});

test('a start over tells a signed-in user whom it reaches, and stays on the phone once he is signed out', async ({
  page,
  standIn,
}) => {
  await openBooks(page);
  await signIn(page, standIn);
  // Gives the names of the objects that live on the server, over all its spaces; deleted ones and
  // other kinds of records become empty lists, which flatMap drops. It is a function so that a
  // poll reads the server afresh.
  const objectsOnServer = () =>
    standIn
      .spaces()
      .flatMap(({id}) => standIn.spaceRecords(id))
      .flatMap(({entity, data, deleted}) => (entity === 'objects' && !deleted ? data.name : []));
  // The object has to be on the server before anything is deleted, or the later check couldn't
  // show that it was spared.
  await expect.poll(objectsOnServer).toEqual([OBJECT]);

  await page.goto('/start-over');
  const warning = shown(page, 'записи удалятся и на сервере, и на других ваших устройствах');
  await expect(warning).toBeVisible();
  // Signed in, a start over would reach the server and the user's other devices. After signing out
  // the warning goes, because the deletion then stays on this phone.
  await button(page, 'Сначала выйти из аккаунта').click();
  await answer(page, 'Выйти из аккаунта?', 'Выйти');
  await expect(warning).toBeHidden();
  await page.getByLabel('Чтобы подтвердить, напишите УДАЛИТЬ').fill('удалить');
  await button(page, 'Удалить всё и начать сначала').click();
  await answer(page, 'Данные удалены.', 'Понятно');

  await button(page, /^Настрою сам/).click();
  await button(page, 'Объект добавлю позже').click();
  await page.evaluate(() => app.ledger.createObject(app.appDb, {name: 'Гараж'}, app.seedDeps));
  standIn.moveClock(120);
  await signIn(page, standIn);
  // The old object is still on the server and the one made while signed out joins it, so the start
  // over took nothing from the account. The old one then shows on the phone again as well.
  await expect.poll(objectsOnServer).toEqual([OBJECT, 'Гараж']);
  await page.getByRole('tab', {name: 'Объекты'}).click();
  await expect(shown(page, OBJECT).first()).toBeVisible();
});
