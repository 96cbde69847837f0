/*
 * Walks that come into the app from outside its own screens: by a link, a web address, a tapped
 * notification or a share from another app. Every test starts from the tabs, then hands the event
 * to the page's `app` object or loads an address, and judges by the screen and URL that follow.
 * For shared files the URI ties the steps together: sharing gives it back, and a later look at the
 * disk tells whether the app kept or deleted its copy.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {openTabs, shown} from './opening';

/** Keeps a file in the app's cache, as the phone does with one that another app shares. */
function shareFile(page: Page, name: string): Promise<string> {
  return page.evaluate(async shared => {
    const {files} = app;
    const uri = files.fileIn(files.cache, 'shared', shared);
    // The bytes are all zero and no type is given, so the app has only the name to tell a receipt
    // from a price list. The length agrees with the size reported below, which the screen shows as
    // 2 КБ.
    await files.writeBytes(uri, new Uint8Array(2048));
    app.shareIn({files: [{uri, name: shared, type: null, size: 2048}], type: null});
    return uri;
  }, name);
}

const exists = (page: Page, uri: string) => page.evaluate(file => app.files.exists(file), uri);

test('a link from outside opens what it may and leads home otherwise', async ({page}) => {
  await openTabs(page);
  const open = (link: string) => page.evaluate(url => app.openLink(url), link);
  await open('zuradedoda://menu/profile');
  await expect(page.getByLabel('Имя (в шапку отчёта)')).toBeVisible();
  await open('zuradedoda://cash/new?amount=100000');
  await expect(page.getByRole('tab', {name: 'Главная', selected: true})).toBeVisible();

  await page.goto('/notify?route=%2Fmore');
  await expect(page.getByRole('tab', {name: 'Ещё', selected: true})).toBeVisible();
  // The last of these pages stays open after the loop, and the way home is then tried from there.
  for (const path of ['/no/such/screen', '/team/reports?object=1', '/crew/abc/rates']) {
    await page.goto(path);
    await expect(page.getByRole('heading', {name: 'Такого экрана нет'})).toBeVisible();
  }
  await page.getByRole('button', {name: 'На главную'}).click();
  await expect(page.getByRole('tab', {name: 'Главная', selected: true})).toBeVisible();
});

test('the tabs get ready once beneath a screen opened by its link', async ({page}) => {
  await openTabs(page);
  const id = await page.evaluate(() =>
    app.ledger.createObject(app.appDb, {name: 'Дом'}, app.seedDeps),
  );
  await page.goto(`/report/${id}`);
  // The tabs lie hidden beneath the report, and a search by role skips hidden elements unless told
  // otherwise. Waiting for this heading first keeps the count below from being taken before the
  // tabs are drawn.
  const last = page.getByRole('heading', {name: 'Склад', includeHidden: true});
  await expect(last).toBeAttached();
  const home = page.getByRole('tab', {name: 'Главная', includeHidden: true});
  await expect(home).toHaveCount(1);
});

test('a tapped notification opens its screen once', async ({page}) => {
  await openTabs(page);
  await page.evaluate(() => {
    const tap = {identifier: 'buy-tomorrow', date: 1, data: {open: 'buy'}};
    app.tapNotification(tap);
    app.tapNotification(tap);
  });
  await expect(page).toHaveURL(/\/warehouse\?view=buy&at=\d+$/);
  await expect(page.getByRole('tab', {name: 'Склад', selected: true})).toBeVisible();
  // A single step back must reach home; a second screen pushed by the repeated tap would still be
  // in the way.
  await page.goBack();
  await expect(page.getByRole('tab', {name: 'Главная', selected: true})).toBeVisible();
});

test('a shared receipt and a shared price list go where the user sends them', async ({page}) => {
  await openTabs(page);
  const receipt = page.getByRole('button', {name: 'УПД, накладная или чек → в закупку'});
  const price = page.getByRole('button', {name: 'Прайс работ → в мой прайс'});

  const first = await shareFile(page, 'Накладная 12.pdf');
  await expect(shown(page, 'Накладная 12.pdf · 2 КБ')).toBeVisible();
  // A second share takes the place of the first on the open screen.
  const second = await shareFile(page, 'Прайс.xlsx');
  await expect(shown(page, 'Прайс.xlsx · 2 КБ')).toBeVisible();
  await expect(shown(page, 'Накладная 12.pdf')).toBeHidden();
  await expect(receipt).toBeDisabled();
  await price.click();
  await expect(page).toHaveURL(/\/price-import\?shared=1$/);
  expect(await exists(page, second)).toBe(true);

  const photo = await shareFile(page, 'Чек.jpg');
  await receipt.click();
  await expect(page.getByRole('button', {name: 'Открыть фото'})).toBeVisible();
  // A photo taken as a receipt leaves no copy in the shared cache, while the price list above had
  // to outlive its hand-over to the import screen.
  expect(await exists(page, photo)).toBe(false);

  const refused = await shareFile(page, 'Чек 2.jpg');
  await expect(receipt).toBeVisible();
  await page.getByRole('button', {name: 'Отмена'}).click();
  await expect(receipt).toBeHidden();
  expect(await exists(page, refused)).toBe(false);
  // The first file was replaced, neither taken nor refused, and it stays on the disk.
  expect(await exists(page, first)).toBe(true);

  const log = await page.evaluate(
    () => app.expoDb.getAllSync(`SELECT value FROM settings WHERE key = 'share_log'`)[0]!.value,
  );
  // The first 15 characters of each line are cut off to leave the message. The newest line comes
  // first, so the screen's opening stands before the arrival that caused it.
  const events = (JSON.parse(log as string) as string[]).map(line => line.slice(15));
  expect(events.slice(0, 2)).toEqual(['экран открыт, файлов 1', 'пришло: Чек 2.jpg (?)']);
  expect(events).not.toContain('экран не открылся');
});

test('a shared text and a failed share are answered', async ({page}) => {
  await openTabs(page);
  const dialog = page.getByRole('dialog');
  await page.evaluate(() => app.shareIn({files: [], type: 'text/plain'}));
  await expect(dialog).toContainText('Нечего принять');
  await dialog.getByRole('button', {name: 'Понятно'}).click();
  // A plain string in place of the object reports a failure, and its text must reach the user.
  await page.evaluate(() => app.shareIn('нет места'));
  await expect(dialog).toContainText('Файл не принят');
  await expect(dialog).toContainText('нет места');
});
