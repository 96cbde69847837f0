/*
 * Walks what is left to a user whose browser denies microphone and camera: typing the work in by
 * hand, and a hint about the phone's settings. The denial comes from the launch arguments, so it
 * holds for both walks.
 */
import {expectOnlyNamedFiles} from './captured-files';
import {fakeDevices} from './devices';
import {expect, test} from './fixtures';
import {openTabs, shown} from './opening';
import {openWithCable} from './receipt-steps';
import {answer, button} from './steps';

test.use(fakeDevices({refused: true}));
test.afterEach(expectOnlyNamedFiles);

test('without the microphone the work is entered by hand, on the finished object chosen', async ({
  page,
}) => {
  await openTabs(page);
  await button(page, 'Надиктовать выработку').click();
  await expect(shown(page, 'Сначала создайте объект на вкладке «Объекты».')).toBeVisible();
  await expect(button(page, 'Начать запись')).toBeDisabled();

  const garage = await page.evaluate(() => {
    app.ledger.createObject(app.appDb, {name: 'Дом'}, app.seedDeps);
    const id = app.ledger.createObject(app.appDb, {name: 'Гараж'}, app.seedDeps);
    // There is no WHERE, so both objects are finished, and the walk goes on with nothing but
    // finished ones.
    app.expoDb.execSync("UPDATE objects SET status = 'done'");
    return id;
  });
  await page.reload();
  // With two objects to choose from, recording waits until one of them is picked.
  await expect(button(page, 'Начать запись')).toBeDisabled();
  await page.getByRole('radio', {name: 'Гараж'}).click();
  await button(page, 'Начать запись').click();
  await answer(page, /Нет доступа к микрофону.*Разрешите микрофон в настройках телефона/);
  await button(page, 'Ввести вручную').click();
  // The address carries the id of the garage, so the choice made for dictation isn't lost on the
  // way to the form.
  await expect(page).toHaveURL(`/output/new?objectId=${garage}`);
});

test('a refused camera says where to allow it', async ({page}) => {
  await openWithCable(page);
  await button(page, 'Чек на склад').click();
  await button(page, 'Сканировать QR-код чека').click();
  await button(page, 'Разрешить камеру').click();
  await answer(page, 'Разрешите камеру в настройках телефона');
  await expect(shown(page, 'Камера нужна, чтобы прочитать QR-код чека.')).toBeVisible();
});
