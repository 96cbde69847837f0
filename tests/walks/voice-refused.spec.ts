/*
 * With the microphone refused, a day's work can still be entered by hand, and the form opens for
 * the object that was chosen before recording was tried.
 */
import {fakeDevices} from './devices';
import {expect, test} from './fixtures';
import {openTabs, shown} from './opening';

test.use(fakeDevices({refused: true}));

test('without the microphone the work is entered by hand, on the object chosen', async ({page}) => {
  const button = (name: string) => page.getByRole('button', {name, exact: true});
  await openTabs(page);
  await button('Надиктовать выработку').click();
  await expect(shown(page, 'Сначала создайте объект на вкладке «Объекты».')).toBeVisible();
  await expect(button('Начать запись')).toBeDisabled();

  // Two objects are needed: with neither chosen, recording stays disabled even after the reload.
  // The second one's id is kept to check the address of the form.
  const garage = await page.evaluate(() => {
    app.ledger.createObject(app.appDb, {name: 'Дом'}, app.seedDeps);
    return app.ledger.createObject(app.appDb, {name: 'Гараж'}, app.seedDeps);
  });
  await page.reload();
  await expect(button('Начать запись')).toBeDisabled();
  await page.getByRole('radio', {name: 'Гараж'}).click();
  await button('Начать запись').click();
  await expect(page.getByRole('dialog')).toContainText(
    /Нет доступа к микрофону.*Разрешите микрофон в настройках телефона/,
  );
  await button('Понятно').click();
  await button('Ввести вручную').click();
  await expect(page).toHaveURL(`/output/new?objectId=${garage}`);
});
