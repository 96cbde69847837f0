/*
 * Takes objects through their life: made, finished, archived, deleted, taken back into work and
 * repriced. Books are prepared by calling the ledger or SQL inside the page, the steps under test
 * go through the screens, and the outcome is read from the screen or straight from the database.
 * Double clicks stand at the places where a second press could do the work twice. One walk holds a
 * server answer back to see what a late deletion does to the screen opened meanwhile.
 */
import type {Page} from '@playwright/test';
import {inviteCrew, openOwner} from './crews';
import {expect, test} from './fixtures';
import {expectReady, openTabs, shown} from './opening';
import {answer} from './steps';

/**
 * With a string the whole name must match, so «Удалить» doesn't also find «Удалить объект…». For a
 * pattern the exact flag has no effect.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole('button', {name, exact: true});

/**
 * The query is passed as an argument, since the function runs in the page and can't see variables
 * of the test.
 */
const read = (page: Page, query: string) => page.evaluate(sql => app.expoDb.getAllSync(sql), query);

/** Two works on the default price list. */
async function openPriceList(page: Page): Promise<void> {
  await openTabs(page);
  await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    for (const name of ['Кабель', 'Розетка']) {
      // Prices are kept in hundredths of a rouble: 10_000 is the 100 ₽ that the screens show.
      ledger.createWorkType(db, {name, unit: 'шт', default_price: 10_000}, deps);
    }
  });
}

test('an object is made once, finished without its material, archived, and an empty one deleted', async ({
  page,
}) => {
  await openPriceList(page);
  await page.goto('/object/new');
  // A locator is looked up anew at each use, so this one also serves the second form further down.
  const create = button(page, 'Создать объект');
  // The right shape, but a day that doesn't exist. The name is filled in so that the date is the
  // only thing left to complain about.
  await page.getByLabel('Начало работ', {exact: true}).fill('31.02.2026');
  await page.getByLabel('Название *').fill('Дом');
  await create.click();
  await expect(page.getByRole('dialog')).toContainText('Проверьте дату начала: ДД.ММ.ГГГГ');
  await button(page, 'Понятно').click();
  // The refused field carries an error after its label, so the exact label used above no longer
  // finds it.
  await page.getByLabel(/^Начало работ - /).fill('');
  // Two presses must leave one object, which the single row read below proves. Its start date is
  // null because the field was emptied.
  await create.dblclick();
  await expect(page.getByRole('heading', {name: 'Дом'})).toBeVisible();
  await expect(page).not.toHaveURL(/new$/);
  expect(await read(page, 'SELECT name, start_date FROM objects')).toEqual([
    {name: 'Дом', start_date: null},
  ]);

  await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger, expoDb} = app;
    // The house is still the only object here. The query has no condition, so it must run before
    // the five flats are added.
    const [site] = expoDb.getAllSync<{id: string}>('SELECT id FROM objects');
    const cable = ledger.createMaterial(
      db,
      {name: 'Кабель', unit: 'м', is_consumable: false},
      deps,
    );
    const items = [{material_id: cable, qty: 10, price: 5000}];
    ledger.createManualPurchase(db, {doc_date: '2026-03-01', object_id: site!.id, items}, deps);
    // Long names of possible destinations, enough of them to overflow the small screen set below.
    for (const flat of [1, 2, 3, 4, 5]) {
      const name = `Жилой комплекс «Северное сияние», корпус 12, квартира ${flat}`;
      ledger.createObject(db, {name}, deps);
    }
  });
  await page.setViewportSize({width: 360, height: 640});
  await page.reload();
  await expectReady(page);
  await button(page, 'Завершить объект').click();
  await expect(page.getByRole('dialog')).toContainText('На объекте осталось: Кабель 10 м.');
  await button(page, 'Завершить и переместить остатки').click();
  // More answers than a small screen holds leave the question and the way out within reach.
  await expect(shown(page, /^Кабель - 10\sм/)).toBeInViewport();
  // Leaving the choice moves nothing: the material is still there to be moved by the object's own
  // button.
  await button(page, 'Отмена').click();
  await button(page, 'Переместить остатки').click();
  await button(page, 'На склад').click();
  await expect(page.getByRole('dialog')).toContainText('На склад: позиций 1.');
  await button(page, 'Понятно').click();
  await expect(shown(page, 'Завершён')).toBeVisible();
  await expect(shown(page, 'Ничего не лежит.')).toBeVisible();

  await button(page, /^Убрать в архив/).click();
  await button(page, 'В архив').click();
  await expect(page).not.toHaveURL(/\/object\//);

  await page.goto('/object/new');
  await page.getByLabel('Название *').fill('Ошибка');
  await create.click();
  await button(page, /^Удалить объект/).click();
  await button(page, 'Удалить').click();
  await expect(page).not.toHaveURL(/\/object\//);
  // Deleting only marks the row, so «Ошибка» is still found, with live 0. Archiving leaves the
  // mark empty and changes the status. The flats are left out by their name.
  expect(
    await read(
      page,
      `SELECT name, status, deleted_at IS NULL AS live FROM objects WHERE name NOT LIKE 'Жилой%' ORDER BY name`,
    ),
  ).toEqual([
    {name: 'Дом', status: 'archived', live: 1},
    {name: 'Ошибка', status: 'active', live: 0},
  ]);
});

test('an old customer’s object is taken back into work from the form, and its prices are looked at', async ({
  page,
}) => {
  await openPriceList(page);
  await page.evaluate(() => {
    app.ledger.createObject(app.appDb, {name: 'Мира 8, кв. 12'}, app.seedDeps);
    app.expoDb.execSync("UPDATE objects SET status = 'done'");
    // Raised after the object was made, so the object keeps 100 ₽ while the main list says 150 ₽.
    // That gap is the one work the question speaks of.
    app.expoDb.execSync("UPDATE work_types SET default_price = 15000 WHERE name = 'Кабель'");
    app.router.push('/output/new');
  });
  await button(page, 'Новый объект').click();
  // Differs from the stored name in case and punctuation, yet must be recognised: the last check
  // finds one object, active again.
  await page.getByLabel('Название *').fill('мира 8 кв 12');
  await button(page, 'Создать объект').click();
  await answer(page, 'выше цена у 1 работы', 'Взять и проверить цены');
  await expect(page.getByRole('button', {name: 'Цена «Кабель»'})).toHaveText('100\u00a0₽');
  await button(page, 'Вернуть цену основного').click();
  // Back on the output form that asked for an object: the old one is chosen there, at the price of
  // 150 ₽ just taken from the main list.
  await page.goBack();
  await expect(page.getByRole('radio', {name: 'Мира 8, кв. 12'})).toBeChecked();
  await expect(shown(page, /^150\s₽ за шт/)).toBeVisible();
  expect(await read(page, 'SELECT name, status FROM objects')).toEqual([
    {name: 'Мира 8, кв. 12', status: 'active'},
  ]);
});

test('an object whose crews the server is asked about goes without closing what was opened since', async ({
  page,
  standIn,
}) => {
  await openOwner(page, standIn);
  // The garage gets a crew, which gives the deletion a reason to ask the server.
  await inviteCrew(page, 'Электрики', ['Гараж']);
  await page.evaluate(() => app.router.dismissTo('/objects'));
  await shown(page, 'Гараж', {exact: true}).click();
  const asked = standIn.faults.hold(/\/requests$/, Infinity);
  await button(page, /^Удалить объект/).click();
  await button(page, 'Удалить').click();
  // Makes sure that the deletion is really waiting for the server before another screen is opened
  // over it.
  await asked.arrived;
  await expect(button(page, /^Удаляем объект/)).toBeVisible();

  await page.evaluate(() => app.router.push('/cash/new'));
  await page.getByLabel('Сумма, ₽').fill('700');
  asked.release();
  const gone = `SELECT count(*) AS objects FROM objects WHERE name = 'Гараж' AND deleted_at IS NOT NULL`;
  await expect.poll(() => read(page, gone)).toEqual([{objects: 1}]);
  // The deletion has finished by now. The typed sum is still there, so the form was neither closed
  // nor replaced.
  await expect(page.getByLabel('Сумма, ₽')).toHaveValue('700');
});

test('prices of an object change one by one and all at once, and find back', async ({page}) => {
  await openPriceList(page);
  const id = await page.evaluate(() =>
    app.ledger.createObject(app.appDb, {name: 'Дом'}, app.seedDeps),
  );
  await page.goto(`/object/${id}/price`);
  // A price is a button until it is pressed and a text field afterwards. Only one field is open at
  // a time, so «typed» needs no name of a work.
  const price = (work: string) => page.getByRole('button', {name: `Цена «${work}»`});
  const typed = page.getByRole('textbox', {name: /^Цена «/});

  // One price left for the next is taken, and goes to its own work.
  await price('Кабель').click();
  await typed.fill('90,50');
  await price('Розетка').click();
  await expect(price('Кабель')).toHaveText('90,50\u00a0₽');
  await typed.fill('дорого');
  await typed.press('Enter');
  await expect(page.getByRole('dialog')).toContainText('Введите сумму в рублях');
  await button(page, 'Понятно').click();
  await expect(page.getByRole('dialog')).toBeHidden();
  await typed.fill('200');
  await typed.press('Enter');
  await expect(price('Розетка')).toHaveText('200\u00a0₽');

  await button(page, 'Выбрать - поменять цены разом').click();
  await page.getByRole('checkbox', {name: /^Выбрать все/}).click();
  await button(page, '+ %').click();
  await button(page, 'Дальше').click();
  const preview = page.getByRole('dialog', {name: /^Было/});
  await preview.getByRole('checkbox', {name: /^Розетка/}).click();
  // The socket was unticked, which leaves one price to save. No percentage is typed, and the one
  // offered is 10: 90,50 ₽ becomes 99,55 ₽. If the second press counted, the price would have
  // risen twice.
  await button(page, 'Сохранить (1)').dblclick();
  await expect(price('Кабель')).toHaveText('99,55\u00a0₽');
  await expect(price('Розетка')).toHaveText('200\u00a0₽');

  // Both prices differ from the main list and have this button; the first belongs to the cable,
  // which returns to 100 ₽.
  await button(page, 'Вернуть цену основного').first().click();
  await expect(price('Кабель')).toHaveText('100\u00a0₽');
  await button(page, 'Убрать «Кабель»').click();
  await button(page, 'Убрать').click();
  await expect(price('Кабель')).toBeHidden();
  // A removed work stays on offer under its name, and pressing it puts the price line back.
  await button(page, /^Кабель.*вернуть/).click();
  await expect(price('Кабель')).toBeVisible();
});
