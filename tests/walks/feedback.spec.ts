import type {Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {expectReady, openTabs, shown} from './opening';
import {fileOf} from './picked-files';
import {signIn} from './signing-in';

const KEPT = 'Не отправлено, сохранили черновик.';

const button = (page: Page, name: string) => page.getByRole('button', {name, exact: true});
const letterField = (page: Page) => page.getByLabel('Текст отзыва');

async function openForm(page: Page): Promise<void> {
  await page.getByRole('tab', {name: 'Ещё'}).click();
  await page.getByRole('button', {name: /^Написать нам/}).click();
}

async function attach(page: Page, picture: Buffer): Promise<void> {
  const chooser = page.waitForEvent('filechooser');
  await button(page, 'Прикрепить скриншот').click();
  await (await chooser).setFiles(fileOf('экран.png', picture));
}

test('a letter with a screenshot, written offline, arrives once', async ({
  page,
  context,
  standIn,
}) => {
  await openTabs(page);
  await openForm(page);
  await expect(button(page, 'Отправить')).toBeDisabled();
  await context.setOffline(true);

  await letterField(page).fill('Не вижу отчёт');
  const picture = await page.screenshot();
  // The real picture with 5 MiB of zeros behind it is refused; the same picture without them is
  // accepted next.
  await attach(page, Buffer.concat([picture, Buffer.alloc(5 * 1024 * 1024)]));
  await expect(shown(page, 'Скриншот слишком большой')).toBeVisible();
  await button(page, 'Понятно').click();
  await attach(page, picture);
  await expect(page.getByRole('img', {name: 'Скриншот'})).toBeVisible();
  await button(page, 'Отправить').click();
  await expect(shown(page, KEPT)).toBeVisible();

  // The network is back, but no answer gets through; then the app is opened anew.
  standIn.faults.loseAnswer('/feedback', Infinity);
  await context.setOffline(false);
  // The server has the letter, but the app hasn't heard so and must still treat it as unsent.
  await expect.poll(() => standIn.letters()).toHaveLength(1);
  // Leaving the app's screens ends the old page before the faults change, so it can't receive an
  // answer in between.
  await page.goto('/metadata.json');
  standIn.faults.clear();
  // Set before the form opens, so that the request made on opening is caught and the restored
  // draft can be looked at meanwhile.
  const answer = standIn.faults.hold('/feedback');
  await page.goto('/feedback');
  await expectReady(page);
  await expect(letterField(page)).toHaveValue('Не вижу отчёт');
  await expect(page.getByRole('img', {name: 'Скриншот'})).toBeVisible();
  await answer.arrived;
  answer.release();
  const draft = () =>
    page.evaluate(() =>
      app.expoDb.getAllSync("SELECT value FROM settings WHERE key = 'feedback_draft'"),
    );
  await expect.poll(draft).toEqual([{value: ''}]);

  await button(page, 'Повторить').click();
  await expect(shown(page, 'Отзыв отправлен')).toBeVisible();
  // The letter was sent again after the lost answers, yet the list holds a single one, still
  // numbered 1.
  expect(standIn.letters()).toMatchObject([{id: 1, text: 'Не вижу отчёт', screen: 'menu'}]);
  expect(picture.equals(standIn.letters()[0]!.screenshot!)).toBe(true);
});

test('a double press sends one letter, with the support number', async ({page, standIn}) => {
  await openTabs(page);
  await signIn(page, standIn);
  await openForm(page);
  await letterField(page).fill('Спасибо');
  await page.goBack();
  await page.getByRole('button', {name: /^Написать нам/}).click();
  await expect(letterField(page)).toHaveValue('Спасибо');
  // While the answer is held, the form stays in its sending state long enough to be checked.
  const answer = standIn.faults.hold('/feedback');
  await button(page, 'Отправить').dblclick();
  await expect(button(page, 'Отправляем…')).toBeDisabled();
  await answer.arrived;
  // Read once, without retries, so it has to follow `answer.arrived`.
  const [letter] = standIn.letters();
  await expect(shown(page, `Номер для поддержки: ${letter?.support_id} - добавим`)).toBeVisible();
  expect(letter).toMatchObject({can_reply: true, app_version: expect.stringMatching(/^[1-9]/)});
  answer.release();

  await expect(shown(page, 'Спасибо! Отзыв №1 получен')).toBeVisible();
  expect(standIn.requests('/feedback')).toHaveLength(1);
  await button(page, 'Написать ещё').click();
  await expect(letterField(page)).toHaveValue('');
});
