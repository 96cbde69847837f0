/*
 * Changes a price and reads it back from the database, the Excel file and the PDF, then does the
 * same kind of export for a whole object. `openBooks` prepares both walks and returns the id of
 * the second house. Prices are stored in hundredths of a rouble, while the screen and the
 * documents show roubles: 650 typed is 65000 stored.
 */
import type {Page} from '@playwright/test';
import {downloaded} from './downloads';
import {expect, test} from './fixtures';
import {openTabs} from './opening';

/**
 * `exact` counts for strings only; Playwright ignores it when the name is a regular expression.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole('button', {name, exact: true});

/** Two houses with the same price for sockets. */
async function openBooks(page: Page): Promise<string> {
  await openTabs(page);
  return page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    ledger.createWorkType(db, {name: 'Розетка', unit: 'шт', default_price: 50000}, deps);
    ledger.createObject(db, {name: 'Баня'}, deps);
    return ledger.createObject(db, {name: 'Дом'}, deps);
  });
}

test('a new price reaches the objects and the price list that goes out', async ({page}) => {
  await openBooks(page);
  await page.goto('/settings/prices');
  await page.getByRole('button', {name: /^Цена «Розетка»/}).click();
  await page.getByRole('textbox', {name: 'Цена «Розетка», ₽'}).fill('650');
  await page.keyboard.press('Enter');
  // This click takes the house out of the update: one object is left on the button, and Баня keeps
  // its 50000 below.
  await page.getByRole('checkbox', {name: /^Баня/}).click();
  await button(page, 'Обновить (1)').click();
  // The query below runs once and isn't retried, so the update has to be over first.
  await expect(button(page, 'Обновить (1)')).toBeHidden();
  const prices = await page.evaluate(() =>
    app.expoDb.getAllSync(
      'SELECT name, price FROM object_works w JOIN objects o ON o.id = w.object_id ORDER BY name',
    ),
  );
  expect(prices).toEqual([
    {name: 'Баня', price: 50000},
    {name: 'Дом', price: 65000},
  ]);

  const {file, sheet} = await downloaded(page, 'Excel');
  expect(file).toMatch(/^Прайс_\d\d\.\d\d\.\d{4}\.xlsx$/);
  expect(sheet).toContain('<v>650</v>');
  await button(page, 'PDF').click();
  await expect(page.frameLocator('iframe').getByRole('row', {name: 'Розетка'})).toContainText(
    '650',
  );
});

test('everything about an object goes out in one document', async ({page}) => {
  const house = await openBooks(page);
  await page.goto(`/object/${house}`);
  await button(page, 'Полная сводка объекта').click();
  const {file, sheet} = await downloaded(page, 'Выгрузить Excel');
  expect(file).toMatch(/^Сводка_Дом_\d{17}\.xlsx$/);
  expect(sheet).toContain('Маржа по правилам приложения');
  await button(page, 'Выгрузить PDF').click();
  const summary = page.frameLocator('iframe');
  await expect(summary.getByRole('heading', {name: 'Дом - полная сводка'})).toBeAttached();
});
