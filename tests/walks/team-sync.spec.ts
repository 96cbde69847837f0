import type {Page} from '@playwright/test';
import type {ControlledStandIn} from '../server/controls';
import {expect, test} from './fixtures';
import {expectReady, openTabs, shown} from './opening';
import {signIn} from './signing-in';

const ALL_SENT = 'Кабинет на ПК: записи по объектам отправлены';

/**
 * Exact, because «Открыть» would otherwise match «Открыть фото» too.
 */
const button = (page: Page, name: string) => page.getByRole('button', {name, exact: true});

/** One house, and a work to do on it. */
async function openBooks(page: Page): Promise<void> {
  await openTabs(page);
  // The work type is made before the object, and a later test takes the first line of that
  // object's price list for this work.
  await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    ledger.createWorkType(db, {name: 'Прокладка кабеля', unit: 'м', default_price: 9000}, deps);
    ledger.createObject(db, {name: 'Дом'}, deps);
  });
}

/** From the object's card, and back to it. */
async function enterOutput(page: Page, metres: number, photo?: Buffer): Promise<void> {
  await button(page, 'Выработка вручную').first().click();
  await page.getByRole('textbox', {name: /^Объём, м/}).fill(String(metres));
  if (photo) {
    // Listening starts before the click; a chooser that opened earlier would be missed and the
    // wait would time out.
    const chosen = page.waitForEvent('filechooser');
    await button(page, 'Из галереи').click();
    await (await chosen).setFiles({name: 'стена.png', mimeType: 'image/png', buffer: photo});
    // The output is posted only after the photo is attached to the form.
    await expect(button(page, 'Открыть фото')).toBeVisible();
  }
  await button(page, 'Провести выработку').click();
  await expect(shown(page, `Прокладка кабеля: ${metres} м`)).toBeVisible();
}

/**
 * Gathers one field from the records of all spaces, so a second space with the same books would
 * show up as doubled values. Callers sort the result where the order doesn't matter.
 */
function onServer(standIn: ControlledStandIn, entity: string, field: string): unknown[] {
  return standIn
    .spaces()
    .flatMap(space => standIn.spaceRecords(space.id))
    .filter(record => record.entity === entity)
    .map(record => record.data[field]);
}

/** Runs in the page. */
async function openNewCopy() {
  return app.backups.openBackupZip(await app.backups.buildBackupZip());
}

function volumesOnPhone(page: Page): Promise<number[]> {
  return page.evaluate(() =>
    app.expoDb
      .getAllSync<{qty: number}>('SELECT qty FROM output_items ORDER BY qty')
      .map(item => item.qty),
  );
}

/** The bytes of the only photo of an output, in Base64. */
function keptPhoto(page: Page): Promise<string> {
  return page.evaluate(async () => {
    const [photo] = app.expoDb.getAllSync<{uri: string}>('SELECT uri FROM output_photos');
    const bytes = await app.files.readBytes(photo!.uri);
    // `btoa` takes one character for each byte, hence the mapping through character codes. The
    // result can be compared with a Buffer's Base64.
    return btoa(Array.from(bytes, byte => String.fromCharCode(byte)).join(''));
  });
}

test('the books go to the server by themselves, wait for the network, and reach a new phone', async ({
  page,
  context,
  standIn,
  anotherPhone,
}) => {
  // Installed before the app opens, so that its timers run on the clock that `fastForward` moves
  // later.
  await page.clock.install();
  await openBooks(page);
  await shown(page, 'Дом', {exact: true}).click();
  await enterOutput(page, 10, await page.screenshot());
  await expect(shown(page, 'Кабинет на ПК')).toBeHidden();

  await signIn(page, standIn);
  await expect(shown(page, ALL_SENT)).toBeVisible();
  // The output was entered before the sign-in, so books that already exist are sent too.
  expect(onServer(standIn, 'output_items', 'qty')).toEqual([10]);
  const photo = await keptPhoto(page);
  const files = standIn.spaceFiles(standIn.spaces()[0]!.id);
  expect(files.map(file => Buffer.from(file.bytes).toString('base64'))).toEqual([photo]);
  // On the server the photo's record names the uploaded file by its id, not by a path on the
  // phone.
  expect(onServer(standIn, 'output_photos', 'uri')).toEqual([`razu-file:${files[0]!.id}`]);

  standIn.faults.dropRequest(/^/, Infinity);
  // All was sent before this, so the 2 waiting records both come from this one output.
  await enterOutput(page, 20);
  await expect(
    shown(page, /^Ждут отправки: 2 · следующая попытка .+ · нет связи с сервером$/),
  ).toBeVisible();
  // The count of waiting records must outlive the page, so it can't be held in memory alone.
  await page.reload();
  await expectReady(page);
  await context.setOffline(true);
  await expect(shown(page, 'Ждут отправки: 2')).toBeVisible();
  // Twenty minutes pass with no network, so a retry that falls due in them can't succeed.
  await page.clock.fastForward('20:00');
  // Cleared before the network returns; the other way round, an attempt made on reconnecting could
  // still be dropped.
  standIn.faults.clear();
  await context.setOffline(false);
  await expect(shown(page, ALL_SENT)).toBeVisible();
  expect(onServer(standIn, 'output_items', 'qty')).toEqual([10, 20]);

  const second = await anotherPhone();
  await openTabs(second);
  standIn.moveClock(120);
  await signIn(second, standIn);
  await expect(shown(second, 'Дом', {exact: true})).toBeVisible();
  await expect(shown(second, 'Заведите первый объект')).toBeHidden();
  await second.getByRole('tab', {name: 'Объекты'}).click();
  await button(second, 'Новый объект').click();
  await second.getByLabel('Название').fill('Гараж');
  await button(second, 'Создать объект').click();
  await expect(shown(second, ALL_SENT)).toBeVisible();
  await second.goto('/');
  await shown(second, 'Дом', {exact: true}).click();
  await shown(second, 'Прокладка кабеля: 10 м').click();
  // The photo has to reach the second phone before its bytes are read and compared with the first
  // phone's.
  await expect(button(second, 'Открыть фото')).toBeVisible();
  expect(await keptPhoto(second)).toBe(photo);
  expect(onServer(standIn, 'objects', 'name')).toEqual(['Дом', 'Гараж']);

  // A backup made on the second phone must contain the photo that came to it through the server.
  const copy = await second.evaluate(openNewCopy);
  expect(copy.manifest.files).toBe(1);
});

test('what two devices have both changed settles itself, and home tells of it until it is put away', async ({
  page,
  standIn,
  anotherPhone,
}) => {
  // Writes to the table past the app's screens, with a fresh `updated_at`. The pattern finds the
  // house under each of its names in this test, and leaves «Гараж» alone.
  const rename = (on: Page, name: string) =>
    on.evaluate(
      next =>
        app.appDb.run(
          `UPDATE objects SET name = '${next}', updated_at = '${new Date().toISOString()}'
          WHERE name LIKE 'Дом%'`,
        ),
      name,
    );
  await openBooks(page);
  await signIn(page, standIn);
  await expect.poll(() => onServer(standIn, 'objects', 'name')).toEqual(['Дом']);
  const desk = await anotherPhone();
  await openTabs(desk);
  await desk.evaluate(() => {
    app.ledger.createObject(app.appDb, {name: 'Гараж'}, app.seedDeps);
  });
  standIn.moveClock(120);
  await signIn(desk, standIn);
  await shown(desk, 'Дом', {exact: true}).click();
  // Both devices must agree before the renames, so that the two edits start from one common
  // record.
  await expect(shown(desk, ALL_SENT)).toBeVisible();

  await rename(page, 'Дом на горе');
  // The first name has to be on the server before the desk writes its own; the later edit then
  // wins, and the notice names the other as cancelled.
  await expect.poll(() => onServer(standIn, 'objects', 'name')).toContain('Дом на горе');
  await rename(desk, 'Дом у реки');
  await expect
    .poll(() => onServer(standIn, 'objects', 'name').sort())
    .toEqual(['Гараж', 'Дом у реки']);
  await expect(shown(desk, ALL_SENT)).toBeVisible();
  await desk.goBack();
  await expect(shown(desk, 'Объект · Дом у реки')).toBeVisible();
  await expect(shown(desk, 'Название: сейчас «Дом у реки», отменено «Дом на горе».')).toBeVisible();
  await button(desk, 'Открыть').click();
  await expect(desk.getByLabel('Название')).toHaveValue('Дом у реки');
  await desk.goBack();
  await button(desk, 'Понятно').click();
  await expect(shown(desk, 'Изменено на двух устройствах')).toBeHidden();
});

test('a record that can’t be sent is named on the card of its object, which leads to it', async ({
  page,
  standIn,
}) => {
  await openBooks(page);
  await signIn(page, standIn);
  await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const [house] = app.expoDb.getAllSync<{id: string}>('SELECT id FROM objects');
    const [line] = ledger.listObjectPrice(db, house!.id);
    const items = [{object_work_id: line!.object_work_id, qty: 5}];
    // The path leads to no file, which the photo chooser on the screen couldn't produce, so the
    // output is made through the ledger.
    const lost = {photo_uris: ['file:///photos/gone.jpg'], writeoffs: []};
    ledger.createOutput(db, {object_id: house!.id, work_date: '2026-03-10', items, ...lost}, deps);
    ledger.createObject(db, {name: 'Гараж'}, deps);
  });
  // «Гараж» was created after the output that can't be sent. Its card saying that all is sent
  // shows that the failure neither blocks later records nor appears on another object's card.
  await shown(page, 'Гараж', {exact: true}).click();
  await expect(shown(page, ALL_SENT)).toBeVisible();
  await page.goBack();
  await shown(page, 'Дом', {exact: true}).click();
  await expect(
    shown(page, /^Не отправлено записей: 1\. Файл не найден на телефоне\. /),
  ).toBeVisible();
  await button(page, 'Открыть: Выработка · 10.03.2026').click();
  await expect(page.getByRole('textbox', {name: /^Объём, м/})).toHaveValue('5');
});

test('a space that the server has lost is rebuilt, and home says so until it is tapped', async ({
  page,
  standIn,
}) => {
  await openBooks(page);
  await signIn(page, standIn);
  await expect.poll(() => onServer(standIn, 'objects', 'name')).toEqual(['Дом']);
  await expect(page.getByRole('button', {name: 'Открыть «Бригада»'})).toBeVisible();
  await shown(page, 'Дом', {exact: true}).click();
  await expect(shown(page, ALL_SENT)).toBeVisible();

  standIn.loseSpace(standIn.spaces()[0]!.id);
  // The new output gives the app something to send, and so a reason to meet the loss.
  await enterOutput(page, 10);
  await page.goBack();
  // The accessible name and the visible text end differently, so the button is found by one and
  // checked for the other.
  const notice = button(page, 'Кабинет на ПК восстановлен с телефона. Нажмите, чтобы скрыть');
  await expect(notice).toHaveText('Кабинет на ПК восстановлен с телефона · скрыть');
  // The house wasn't edited after the loss, so its return means that old records were sent again,
  // and one entry means they weren't doubled.
  expect(onServer(standIn, 'objects', 'name')).toEqual(['Дом']);
  await expect.poll(() => onServer(standIn, 'output_items', 'qty')).toEqual([10]);

  // The notice must survive a reload until it is tapped, and stay away over the next one.
  await page.reload();
  await notice.click();
  await expect(notice).toBeHidden();
  await page.reload();
  // Waits for home to be drawn; on a page still loading, the check for a hidden notice would pass
  // for nothing.
  await expect(shown(page, 'Объекты в работе')).toBeVisible();
  await expect(notice).toBeHidden();
});

test('a restore waits for no answer that a pass is waiting for, and sync then starts afresh', async ({
  page,
  standIn,
}) => {
  await openBooks(page);
  await signIn(page, standIn);
  await shown(page, 'Дом', {exact: true}).click();
  await enterOutput(page, 10);
  await expect(shown(page, ALL_SENT)).toBeVisible();
  // A handle keeps the opened copy alive in the page, where `restoreBackup` gets it later. It
  // holds only the first output, of 10.
  const copy = await page.evaluateHandle(openNewCopy);

  const push = standIn.faults.hold(/^POST .*\/changes$/);
  await enterOutput(page, 20);
  // From here a pass is surely waiting for its answer.
  await push.arrived;
  // The push is still held, so a restore that waited for the pass would hang until the test timed
  // out.
  await page.evaluate(picked => app.backups.restoreBackup(picked), copy);
  // Entered into the restored books while the old push is still unanswered; this output must not
  // be lost when the answer comes.
  await enterOutput(page, 30);
  push.release();

  // The pass has sent all before the restore, so the server gives back what the copy lacked.
  await expect.poll(() => volumesOnPhone(page)).toEqual([10, 20, 30]);
  // A push that the new start cuts off would be tried again only after half a minute.
  const unsent = () => page.evaluate(() => app.expoDb.getAllSync('SELECT 1 FROM _team_dirty'));
  await expect.poll(unsent).toEqual([]);
  await page.goto('/');
  await shown(page, 'Дом', {exact: true}).click();
  await expect(shown(page, ALL_SENT)).toBeVisible();
  expect(onServer(standIn, 'output_items', 'qty').sort()).toEqual([10, 20, 30]);
});
