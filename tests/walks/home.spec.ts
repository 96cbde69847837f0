/*
 * Checks what the home screen says as the books and the hour change: first steps, unbilled work,
 * margin, a late payment and the evening question about receipts. `bookWork` fills an empty
 * database with one house and one day of work, and the walks then read the sums and days that
 * follow from it. Two of them depend on the calendar: one counts days back from now, the other
 * sets the clock itself.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {openTabs, shown} from './opening';

/** A house on which work was done so many days ago and never billed, with cable that nobody has bought. */
async function bookWork(page: Page, daysAgo: number, cable = 0): Promise<void> {
  await page.evaluate(
    ([days, qty]) => {
      const {appDb: db, expoDb, seedDeps: deps, ledger} = app;
      ledger.createWorkType(db, {name: 'Штроба', unit: 'м', default_price: 30_000}, deps);
      const object_id = ledger.createObject(db, {name: 'Дом'}, deps);
      // Takes the first row without naming an object, which is right only while this house and
      // this work are the only ones; call it once for each database.
      const [line] = expoDb.getAllSync<{id: string}>('SELECT id FROM object_works');
      // 100 m at 30_000 hundredths of a rouble make the 30 000 ₽ that the walks look for.
      const items = [{object_work_id: line!.id, qty: 100}];
      // The Swedish locale writes dates as YYYY-MM-DD, and in local time, unlike `toISOString`.
      const work_date = new Date(Date.now() - days * 86_400_000).toLocaleDateString('sv');
      const card = {name: 'Кабель', unit: 'м', is_consumable: false};
      const writeoffs = [{material_id: ledger.createMaterial(db, card, deps), qty}];
      ledger.createOutput(db, {object_id, work_date, items, writeoffs}, deps);
    },
    [daysAgo, cable] as const,
  );
}

test('home leads a new user on, names what waits, and opens the margin of any period', async ({
  page,
}) => {
  await openTabs(page);
  const button = (name: string | RegExp) => page.getByRole('button', {name});
  await expect(page.getByRole('heading', {name: 'Заведите первый объект'})).toBeVisible();
  await expect(shown(page, 'Пока нет объектов')).toBeVisible();

  await bookWork(page, 20);
  await page.getByRole('tab', {name: 'Ещё'}).click();
  await page.getByRole('tab', {name: 'Главная'}).click();
  await expect(page.getByRole('heading', {name: 'Сфотографируйте чек с закупки'})).toBeVisible();
  // `\s` also matches a non-breaking space between the digits. The 20 days are those given to
  // `bookWork`.
  const task = shown(page, /^«Дом»: сделано на 30\s000\s₽ без отчёта, 20 дн\.$/);
  await expect(task).toBeVisible();
  await button('Скрыть').click();
  await button('До завтра').click();
  await expect(task).toBeHidden();

  await button('Подробнее').click();
  await expect(shown(page, 'сделано без отчёта (все объекты) - ещё не долг')).toBeVisible();
  await shown(page, /^Маржа · /).click();
  await page.getByRole('tab', {name: 'Всё время'}).click();
  // No cable was given to `bookWork`, so the write-off is of 0 m and the material costs nothing.
  await button(/^Дом\s*выручка 30\s000\s₽ · материал 0\s₽/).click();
  await expect(page).toHaveURL(/\/object\//);
  await page.goBack();
  await expect(shown(page, /^Маржа · /)).toBeVisible();
});

test('the last payment comes once the only object is closed', async ({page}) => {
  await openTabs(page);
  await bookWork(page, 20);
  await page.evaluate(() => app.expoDb.execSync(`UPDATE objects SET status = 'done'`));
  await expect(shown(page, 'Объектов в работе нет')).toBeVisible();

  await page.evaluate(() => app.router.push('/cash/new'));
  await page.getByRole('radio', {name: 'Приход'}).click();
  await page.getByLabel('Сумма, ₽').fill('30000');
  // The only object is finished and isn't chosen by itself, but it can still be picked for the
  // payment.
  await expect(shown(page, 'Выберите объект, за который заплатили.')).toBeVisible();
  await page.getByRole('radio', {name: 'Дом', exact: true}).click();
  await page.getByRole('button', {name: 'Сохранить', exact: true}).click();
  await expect(shown(page, /^поступило 30\s000\s₽$/)).toBeVisible();
});

test('an app that was left in the afternoon asks for receipts in the evening', async ({page}) => {
  // Set before the app opens, so the app and `bookWork` take the same day for today. Only the date
  // is fixed; timers go on running.
  await page.clock.setFixedTime('2026-03-18T15:00:00+03:00');
  await openTabs(page);
  await bookWork(page, 0, 5);
  await page.getByRole('tab', {name: 'Ещё'}).click();
  await page.getByRole('tab', {name: 'Главная'}).click();
  await expect(page.getByRole('heading', {name: 'Сфотографируйте чек с закупки'})).toBeVisible();
  const question = shown(page, 'Сегодня была работа, а чеков нет');
  await expect(question).toBeHidden();

  await page.clock.setFixedTime('2026-03-18T19:05:00+03:00');
  // Moving the clock tells the page nothing, so the event plays the user's return to the app.
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await expect(question).toBeVisible();
});
