/*
 * Walks the first start: the wizard from trade to first object, a reload halfway, and fonts that
 * never load. Double presses are used on purpose, since a second click may land on the next page
 * or create a second object.
 */
import {expect, test} from './fixtures';
import {expectReady, openApp} from './opening';

test('a new user gets to the first object without a network, and never back into the wizard', async ({
  page,
  context,
}) => {
  await openApp(page);
  await page.reload();
  await expectReady(page);
  await context.setOffline(true);
  await expect(page.getByRole('tablist')).toBeHidden();

  // Names match by substring here, so this locator still finds the button when its text grows to
  // "Дальше - 2 специальности".
  const next = page.getByRole('button', {name: 'Дальше'});
  await expect(next).toBeDisabled();
  await page.getByRole('checkbox', {name: /Электромонтаж/}).click();
  await page.getByRole('checkbox', {name: /Сантехника/}).click();
  await expect(next).toHaveText('Дальше - 2 специальности');
  // The next page has a button of that name at the same place.
  await next.dblclick();
  // The prices are still on show, so the second click didn't skip them.
  await expect(page.getByText('Прокладка кабеля')).toBeVisible();
  await page.getByRole('button', {name: 'Пропустить'}).click();

  const done = page.getByRole('button', {name: 'Готово'});
  // A name made of spaces counts as no name.
  await page.getByLabel('Название').fill('  ');
  await expect(done).toBeDisabled();
  await page.getByLabel('Название').fill('Красная 15, кв. 42');
  await done.dblclick();
  await expect(page).toHaveURL(/\/object\/[^/]+$/);
  // One row for each object, so a second object from the double press would show up. SQLite gives
  // a comparison as 1 or 0, hence `priced: 1` for more than 13 works.
  const read = () =>
    page.evaluate(() =>
      app.expoDb.getAllSync(
        `SELECT objects.name, count(object_works.id) > 13 AS priced
         FROM objects JOIN object_works ON object_id = objects.id GROUP BY objects.id`,
      ),
    );
  expect(await read()).toEqual([{name: 'Красная 15, кв. 42', priced: 1}]);

  await page.goBack();
  await expect(page.getByRole('tab', {name: 'Главная', selected: true})).toBeVisible();
  await page.goBack();
  expect(new URL(page.url()).pathname).not.toBe('/onboarding');
});

test('a reload after the trade was chosen leads to the tabs', async ({page}) => {
  await openApp(page);
  await page.getByRole('checkbox', {name: /Сантехника/}).click();
  await page.getByRole('button', {name: 'Дальше'}).click();
  await expect(page.getByText('По каким ценам работаете?')).toBeVisible();
  await page.reload();
  await expect(page.getByRole('tab', {name: 'Главная', selected: true})).toBeVisible();
});

test('fonts that never answer don’t hold up the start', async ({page}) => {
  // A handler that neither answers nor aborts leaves the request hanging for good.
  await page.route('**/*.ttf', () => {});
  // They are asked for only once the database is open.
  await Promise.all([
    page.waitForRequest('**/*.ttf', {timeout: 0}),
    page.goto('/', {waitUntil: 'commit'}),
  ]);
  await expect(page.getByText('Чем занимаетесь?')).toBeVisible();
});
