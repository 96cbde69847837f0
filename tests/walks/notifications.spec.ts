import type {Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {expectReady, expectShown, openTabs, shown} from './opening';
import {signIn} from './signing-in';

const UNSAVED = 'Сохранится, когда появится связь с сервером.';
const OFFLINE = 'Нет связи с сервером - показаны последние сохранённые настройки.';
/**
 * Names the method too, so that only saving is refused and the screen can still read its settings.
 */
const SAVE = 'PUT /notify/prefs';

/** Of the news, the last group. */
const newsBy = (page: Page, name: string) => page.getByRole('switch', {name, exact: true}).last();

/**
 * Asks the server through the app's own client, not the screen. A missing third group gives
 * undefined, so a poll for false can't pass by accident.
 */
const serverPushesNews = (page: Page) =>
  page.evaluate(async () => (await app.keloClient().notify.prefs()).groups[2]?.phone);

/** Choices count from the phone's registration on, which the first pass brings about. */
async function openRegistered(page: Page): Promise<void> {
  await openTabs(page);
  await page.evaluate(() => app.runQueue());
}

async function openScreen(page: Page): Promise<void> {
  await page.getByRole('tab', {name: 'Ещё'}).click();
  await page.getByRole('button', {name: /^Уведомления/}).click();
  await expectShown(page, 'Уведомления на телефон не настроены - включите MAX или почту.');
}

test('signed out, only the phone and the reminders can be switched', async ({page}) => {
  await openRegistered(page);
  await openScreen(page);
  await expectShown(
    page,
    'MAX и почта - после входа в аккаунт («Ещё → Профиль и план»).',
    'В браузере напоминания не приходят.',
  );
  await expect(shown(page, 'RuStore')).toBeHidden();
  await expect(page.getByRole('switch', {disabled: true, checked: false})).toHaveCount(6);

  const evening = page.getByRole('switch', {name: 'Напоминать о чеках вечером'});
  await evening.uncheck();
  await newsBy(page, 'Телефон').uncheck();
  await expect.poll(() => serverPushesNews(page)).toBe(false);
  await expect(shown(page, UNSAVED)).toBeHidden();
  await page.reload();
  await expectReady(page);
  await expect(evening).not.toBeChecked();
  // Its neighbour was switched off above; this one shows that the two reminders are kept apart.
  await expect(page.getByRole('switch', {name: 'Напоминать, что купить завтра'})).toBeChecked();
  await expect(newsBy(page, 'Телефон')).not.toBeChecked();
});

test('signed in, a bound channel can be chosen, and a refused choice goes back', async ({
  page,
  standIn,
}) => {
  await openRegistered(page);
  await signIn(page, standIn);
  // Has to come before the screen is opened, so that mail is already bound when the settings are
  // read. MAX stays unbound, and its switch disabled.
  standIn.services.store.run(`UPDATE accounts SET email = 'ivan@mail.example'`);
  await openScreen(page);
  await expectShown(page, 'MAX не привязан: войдите через MAX в «Профиль и план».');
  await expect(newsBy(page, 'MAX')).toBeDisabled();

  standIn.faults.answer(SAVE, 422);
  // A plain click, because check() also demands that the switch ends up on, and a refused one goes
  // back.
  await newsBy(page, 'Почта').click();
  await expectShown(page, 'Сервер не принял настройки');
  await expect(newsBy(page, 'Почта')).not.toBeChecked();
  await page.getByRole('button', {name: 'Повторить'}).click();
  await expect(shown(page, 'Сервер не принял настройки')).toBeHidden();

  await newsBy(page, 'Почта').check();
  await expect(shown(page, UNSAVED)).toBeHidden();
  await expect(newsBy(page, 'Почта')).toBeChecked();
});

test('a choice made offline outlives a restart and arrives without the screen', async ({
  page,
  context,
  standIn,
}) => {
  await openRegistered(page);
  // Covers reading as well as saving, which is why both messages are expected below.
  standIn.faults.dropRequest('/notify/prefs', Infinity);
  await openScreen(page);
  await newsBy(page, 'Телефон').uncheck();
  await expectShown(page, OFFLINE, UNSAVED);
  await page.reload();
  await expectReady(page);
  await expectShown(page, OFFLINE, UNSAVED);
  await expect(newsBy(page, 'Телефон')).not.toBeChecked();

  // Listening starts before the page moves, or the failed request could be missed. It comes from
  // the start page, so the unsent choice is retried without the notifications screen.
  const failed = page.waitForEvent('requestfailed', request => request.method() === 'PUT');
  await page.goto('/');
  await failed;
  // The fault is lifted while the browser is offline, so coming back online is what the app has to
  // react to, and its next attempt can succeed.
  await context.setOffline(true);
  standIn.faults.clear();
  await context.setOffline(false);
  await expect.poll(() => serverPushesNews(page)).toBe(false);
});
