import type {Page} from '@playwright/test';
import * as maker from '#/domain/maker';
import {build, INSTALLED} from '../update/builds';
import {expect, test} from './fixtures';
import {expectReady, openApp, openTabs, shown} from './opening';

const DEMAND = 'Нужно обновить приложение';
const DAY_MS = 24 * 60 * 60_000;

const button = (page: Page, name: string) => page.getByRole('button', {name, exact: true});
/**
 * Matches the start of the name only, since a row's name may go on after its title.
 */
const row = (page: Page, title: string) => page.getByRole('button', {name: RegExp(`^${title}`)});

async function reload(page: Page): Promise<void> {
  await page.reload();
  await expectReady(page);
}

/**
 * Also closes the dialog, so the next step finds the page uncovered.
 */
async function expectDialog(page: Page, text: string | RegExp): Promise<void> {
  await expect(shown(page, text)).toBeVisible();
  await button(page, 'Понятно').click();
}

async function expectOpens(page: Page, title: string, address: string): Promise<void> {
  // The wait begins before the click, or a tab that opened quickly would be missed.
  const opened = page.waitForEvent('popup');
  await row(page, title).click();
  const tab = await opened;
  await expect(tab).toHaveURL(address);
  await tab.close();
}

test.beforeEach(async ({context}) => {
  // Runs in every new page ahead of its own scripts, so the app finds the build number already set
  // when it starts.
  await context.addInitScript(code => void (globalThis.installedBuild = code), INSTALLED);
  // Outside pages open empty and without the network, but the tab still has the address that
  // `expectOpens` compares.
  await context.route(/^https:/, route => route.fulfill({body: ''}));
});

test('a build that was put off stays away, and the next one is offered', async ({
  page,
  standIn,
}) => {
  standIn.publishVersion(build(45, {notes: 'Отчёты быстрее'}));
  await openTabs(page);
  await expect(shown(page, 'Вышла сборка 1.45 (45)')).toBeVisible();
  await expect(shown(page, 'Отчёты быстрее')).toBeVisible();
  await button(page, 'Позже').click();
  await expect(shown(page, 'Вышла сборка')).toBeHidden();

  standIn.publishVersion(build(46));
  // Build 46 is already out, but a reload on the same day neither shows it nor asks again: the
  // server has had one request in all.
  await reload(page);
  // Home must be drawn first, or the absence of the notice would prove nothing.
  await expect(shown(page, 'Объекты в работе')).toBeVisible();
  await expect(shown(page, 'Вышла сборка')).toBeHidden();
  expect(standIn.requests('/version')).toHaveLength(1);

  const now = await page.evaluate(() => Date.now());
  // A day later the app asks again. Putting off build 45 doesn't silence 46.
  await page.clock.setSystemTime(now + DAY_MS);
  await reload(page);
  await expect(shown(page, 'Вышла сборка 1.46 (46)')).toBeVisible();
  await button(page, 'Обновить').click();
  // The `s` flag lets the pattern run over line breaks in the message.
  await expect(shown(page, /контрольную сумму.*Можно скачать через браузер/s)).toBeVisible();
  await expectOpens(page, 'Через браузер', build(46).url);
  await expectDialog(page, 'Сборка 1.46 (46) качается в браузере');
  await button(page, 'Обновить').click();
  // A second try while the first download is taken to be running gets a message instead of another
  // tab.
  await button(page, 'Через браузер').click();
  await expectDialog(page, 'Загрузка уже идёт');
});

test('a required build blocks, offline too, until the server takes the demand back', async ({
  page,
  context,
  standIn,
}) => {
  const demand = page.getByRole('dialog', {name: DEMAND});
  // The demand comes from `min_code`: 42 is required, while 45 is the build offered to meet it.
  // The address on another host is refused further down.
  standIn.publishVersion(build(45, {min_code: 42, url: 'https://other.example/app.apk'}));
  await openApp(page);
  await expect(demand).toContainText('Установите 1.45 (45) поверх');

  // With the request dropped, the demand after the reload can come only from what the app has
  // kept.
  standIn.faults.dropRequest('/version', Infinity);
  await reload(page);
  await expect(demand).toBeVisible();
  await page.keyboard.press('Escape');
  // After Escape, five Tab presses must each leave the focus inside the dialog, so the keyboard
  // can't reach the page behind it.
  for (let step = 0; step < 5; step++) {
    await page.keyboard.press('Tab');
    await expect(demand.locator(':focus')).toHaveCount(1);
  }
  await button(page, 'Скачать через браузер').click();
  await expectDialog(page, '- не открываю.');
  await context.setOffline(true);
  await button(page, 'Проверить снова').click();
  await expectDialog(page, /^Нет связи с сервером$/);
  // A failed check must not lift the demand; only an answer from the server does.
  await expect(demand).toBeVisible();

  await context.setOffline(false);
  standIn.faults.clear();
  standIn.publishVersion(null);
  await button(page, 'Проверить снова').click();
  await expect(shown(page, DEMAND)).toBeHidden();
  // The click works only if nothing covers the page any more.
  await row(page, 'Настрою сам').click();
});

test('a check by hand says what it has found, or that it failed', async ({page, standIn}) => {
  await openTabs(page);
  await page.getByRole('tab', {name: 'Ещё'}).click();
  await row(page, 'О приложении').click();
  const check = () => button(page, 'Проверить обновление').click();
  await check();
  await expectDialog(page, 'У вас последняя версия: ');

  // The answer is a success by its status but lacks the other fields, so it must be reported as
  // broken and not taken for build 45.
  standIn.faults.answer('/version', 200, {code: 45});
  await check();
  await expectDialog(page, 'ответ сервера не по контракту');

  // With a checksum given, the update gets past the checksum message of the first test and stops
  // at being possible on a phone only.
  standIn.publishVersion(build(45, {sha256: '0'.repeat(64)}));
  await check();
  await button(page, 'Обновить').click();
  await expect(shown(page, 'Обновление устанавливается только на телефоне.')).toBeVisible();
  await button(page, 'Отмена').click();
  await expect(button(page, 'Обновить')).toBeEnabled();

  // The browser's Back doesn't get past a demand.
  standIn.publishVersion(build(46, {min_code: 46}));
  await check();
  await expect(page.getByRole('dialog', {name: DEMAND})).toBeVisible();
  await page.evaluate(() => history.back());
  // The same build without `min_code` is an offer, no longer a demand. The address checked below
  // shows that going back didn't leave the page.
  standIn.publishVersion(build(46));
  await button(page, 'Проверить снова').click();
  await expect(shown(page, DEMAND)).toBeHidden();
  await expect(page).toHaveURL('/menu/about');
});

/**
 * The patterns are tied to the end of the address only.
 */
const SCREENS: [row: string, path: RegExp][] = [
  ['Нужна помощь', /feedback$/],
  ['Справочники', /menu\/refs$/],
  ['Деньги ДДС', /cash$/],
  ['Данные и копии', /menu\/data$/],
  ['Уведомления', /menu\/notifications$/],
  ['Написать нам', /feedback$/],
];

const PAGES_OF_MENU = {
  Справка: maker.HELP_URL,
  'Канал в MAX': maker.MAX_CHANNEL_URL,
  'Канал в Telegram': maker.TELEGRAM_CHANNEL_URL,
  'Сообщество VK': maker.VK_COMMUNITY_URL,
};

const PAGES_OF_ABOUT = {
  'Все возможности': maker.HELP_URL,
  Оферта: maker.OFFER_URL,
  'Политика обработки данных': maker.PRIVACY_URL,
};

for (const colorScheme of ['light', 'dark'] as const) {
  test(`every row of the menu leads somewhere, ${colorScheme} and in the largest text`, async ({
    page,
  }) => {
    await page.emulateMedia({colorScheme});
    await openTabs(page);
    await page.getByRole('tab', {name: 'Ещё'}).click();
    await row(page, 'Настройки').click();
    // Five steps up on the first slider, applied before the rows are walked, so that each must
    // still be reachable in large text.
    for (let i = 0; i < 5; i++) await page.getByRole('slider').first().press('ArrowRight');
    await button(page, 'Применить').click();
    await page.goBack();

    await shown(page, 'вход в аккаунт').click();
    await expect(page).toHaveURL('/menu/profile');
    await page.goBack();
    for (const [title, path] of SCREENS) {
      await row(page, title).click();
      await expect(page).toHaveURL(path);
      await page.goBack();
    }
    // Each entry is a title and an address, spread into the last two parameters of `expectOpens`.
    for (const entry of Object.entries(PAGES_OF_MENU)) await expectOpens(page, ...entry);
    await row(page, 'О приложении').click();
    // A ratio of 1 asks for the whole line to be on the screen, even in the enlarged text.
    await expect(shown(page, maker.DEVELOPER.email)).toBeInViewport({ratio: 1});
    for (const entry of Object.entries(PAGES_OF_ABOUT)) await expectOpens(page, ...entry);
    await button(page, 'Проверить обновление').click();
    await expectDialog(page, 'Обновлений нет');
  });
}
