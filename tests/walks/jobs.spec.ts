import type {Page} from '@playwright/test';
import type {JobContext} from '#/ledger/jobs/jobs';
import type {Faults} from '../server/faults';
import {ConnectionLost} from '../server/faults';
import {JPEG} from '../server/pictures';
import {limitUntil, RECEIPT, RECEIPT_JOB, RECEIPT_ROUTE} from '../server/receipts';
import {expect, test} from './fixtures';
import {openTabs, shown} from './opening';
import {booked} from './receipt-steps';

const button = (page: Page, name: string) => page.getByRole('button', {name, exact: true});
/**
 * The label goes into the expression unescaped, so it must hold no signs that are special there.
 * The dot after it ends the label, so one that merely begins with the same words doesn't match.
 */
const row = (page: Page, label: string) =>
  page.getByRole('button', {name: new RegExp(`^${label} · `)});
/**
 * The exact name matters: «Повторить» would otherwise match «Повторить сейчас» as well.
 */
const answer = (page: Page, name: string) =>
  page.getByRole('dialog').getByRole('button', {name, exact: true}).click();
const card = (page: Page, name: string) => page.getByRole('heading', {name, exact: true});
const chip = (page: Page, text: string) =>
  button(page, `Требует внимания: ${text}`).filter({visible: true}).first();
const keptFiles = (page: Page) =>
  page.evaluate(() => app.files.listFiles(`${app.files.documents}photos/`));

/** Does what a capture screen does: keeps the file, queues its job and asks for a pass. */
function capture(page: Page, context: JobContext): Promise<void> {
  return page.evaluate(
    async ({context, bytes}) => {
      const {appDb, files, ledger, seedDeps} = app;
      const payload_uri = files.fileIn(files.documents, 'photos', `${seedDeps.newId()}.jpg`);
      // The file is written before the job is queued, so a pass of the queue can't meet a job
      // whose file isn't there yet.
      await files.writeBytes(payload_uri, Uint8Array.from(bytes));
      ledger.enqueueJob(appDb, {payload_uri, context}, seedDeps);
      // The page's promise is awaited, so capture returns only when runQueue has settled.
      await app.runQueue();
    },
    {context, bytes: [...JPEG]},
  );
}

/** A house with a price for sockets, and cable. */
function fillBooks(page: Page): Promise<string> {
  return page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    ledger.createMaterial(db, {name: 'Кабель', unit: 'м', is_consumable: false}, deps);
    // Prices are whole hundredths of a rouble: 30000 is 300 ₽.
    ledger.createWorkType(db, {name: 'Розетка', unit: 'шт', default_price: 30000}, deps);
    return ledger.createObject(db, {name: 'Дом'}, deps);
  });
}

/**
 * Needs fillBooks to have run: the radio is the material's name, and the field's label carries its
 * unit.
 */
async function buyCable(page: Page): Promise<void> {
  await page.getByRole('radio', {name: 'Кабель', exact: true}).click();
  await page.getByLabel('Количество, м').fill('10');
  await page.getByLabel('Цена за единицу').fill('50');
  await button(page, 'Провести приход').click();
}

test('a receipt waits for the consent, the network and a limit, fails, and is read at last', async ({
  page,
  context,
  standIn,
}) => {
  await openTabs(page);
  await capture(page, RECEIPT_JOB);
  await chip(page, '1 в очереди').click();
  await expect(card(page, 'В очереди')).toBeVisible();
  await expect(shown(page, /нужно согласие на распознавание - нажмите$/)).toBeVisible();
  await button(page, 'Разобрать сейчас').click();
  await expect(page.getByRole('dialog')).toContainText('Нужно согласие на распознавание');
  // Putting the consent off must leave the job in the queue, where the next steps find it.
  await answer(page, 'Не сейчас');

  // The network goes away before the consent is given, so the first attempt that is allowed to
  // send fails for want of a connection.
  await context.setOffline(true);
  await page.evaluate(() => app.identity.giveAiConsent(app.appDb, app.seedDeps));
  await button(page, 'Разобрать сейчас').click();
  await expect(shown(page, /^не отправилось \(нет связи с сервером\)/)).toBeVisible();

  // The refusal is set while the page is still offline, because the queue starts again by itself
  // when the network returns: no button is pressed between that and the new heading.
  standIn.faults.answer(RECEIPT_ROUTE, 402, limitUntil('2099-01-01'));
  await context.setOffline(false);
  await expect(card(page, 'Ждёт лимита плана')).toBeVisible();
  const receipt = row(page, 'Чек / накладная');
  await expect(receipt).toContainText('разберу после 01.01.2099');
  expect(standIn.consentEvents()).toMatchObject([{event: 'given'}]);

  // Two readings are lined up in order: the first can't be understood and makes the job fail, the
  // second is a proper receipt for the retry.
  standIn.model.script('receipt', 'не могу прочитать', RECEIPT);
  await page.reload();
  await receipt.click();
  await expect(page.getByRole('dialog')).toContainText('Лимит чеков исчерпан.');
  await answer(page, 'Повторить сейчас');
  await expect(card(page, 'Не разобрано')).toBeVisible();
  await expect(button(page, 'Разобрать сейчас')).toBeHidden();

  // Holding the answer back keeps the job in its reading state long enough to be seen. Without the
  // hold it could pass before the check looks.
  const reading = standIn.faults.hold(RECEIPT_ROUTE);
  await receipt.click();
  await answer(page, 'Повторить');
  await expect(card(page, 'Разбирается')).toBeVisible();
  reading.release();
  await expect(card(page, 'Готово - подтвердите')).toBeVisible();
  // Three requests reached the server: the one refused with 402, the unreadable reading and the
  // good one. The attempt made offline never got there.
  expect(standIn.requests(RECEIPT_ROUTE)).toHaveLength(3);
  await receipt.click();
  await expect(page).toHaveURL(/\/confirm\/receipt\/[\w-]{36}$/);
});

test('a failed job keeps its file until it is entered or deleted, and a purchase takes the receipt', async ({
  page,
  standIn,
}) => {
  // Infinity keeps the refusal in force for each later request, so the three jobs fail and stay
  // failed.
  standIn.faults.answer(/^\/llm/, 409, {detail: 'Распознавание не подключено.'}, Infinity);
  await openTabs(page);
  const object_id = await fillBooks(page);
  await page.evaluate(() => app.identity.giveAiConsent(app.appDb, app.seedDeps));
  for (const kind of ['receipt', 'voice_output', 'voice_receipt'] as const) {
    await capture(page, {...RECEIPT_JOB, kind, object_id});
  }
  await chip(page, '3 не разобрано').click();
  const byHand = async (label: string) => {
    await row(page, label).click();
    await answer(page, 'Ввести вручную');
  };

  // Opening the form and going back books nothing, so the job's row has to return and the three
  // files have to stay.
  for (const label of ['Чек / накладная', 'Голос']) {
    await byHand(label);
    await expect(page.getByRole('button', {name: /^Провести/})).toBeVisible();
    await button(page, 'Назад').click();
    await expect(row(page, label)).toBeVisible();
  }
  expect(await keptFiles(page)).toHaveLength(3);

  await byHand('Чек / накладная');
  // The job was captured with an object_id, and the form opened by hand has to start from that
  // object.
  await expect(page.getByRole('radio', {name: 'Дом', exact: true})).toBeChecked();
  await expect(button(page, 'Открыть фото')).toBeVisible();
  await buyCable(page);
  await byHand('Голос');
  await page.getByRole('textbox', {name: /^Объём, шт/}).fill('4');
  // The draft remembers its job when it is taken up by another way.
  await button(page, 'Сохранить черновик и выйти').click();
  // The draft is reopened from its own row instead of the job's. Booking it still has to close the
  // voice job, which is why a single failed job is left afterwards.
  await shown(page, /^Дом · вручную/).click();
  await button(page, 'Провести выработку').click();
  await expect(row(page, 'Приход голосом')).toBeVisible();
  await expect(shown(page, 'Распознавание не подключено.')).toHaveCount(1);
  // Three files become two: the photo, now attached to the purchase, and the recording that has
  // still failed. The recording that was entered as work is gone.
  expect(await keptFiles(page)).toHaveLength(2);

  await row(page, 'Приход голосом').click();
  await answer(page, 'Удалить');
  await expect(shown(page, 'Всё сделано, ничего не ждёт.')).toBeVisible();
  const {attached} = await booked(page);
  expect(attached).toHaveLength(1);
  // The deleted recording can be brought back.
  expect(await keptFiles(page)).toHaveLength(2);
});

test('a receipt that can’t be sent holds up nothing behind it, and is entered with its photos', async ({
  page,
  standIn,
}) => {
  // Only a request with more than one image loses its connection, so the fault follows one job and
  // not the route as a whole. The body is read from a clone, because a body can be read once and
  // pass still needs it.
  standIn.faults.add(
    RECEIPT_ROUTE,
    async (request, pass) => {
      const pages = (await request.clone().formData()).getAll('images').length;
      if (pages > 1) throw new ConnectionLost();
      return pass(request);
    },
    Infinity,
  );
  standIn.model.script('receipt', RECEIPT, RECEIPT);
  await openTabs(page);
  await fillBooks(page);
  // The second page has to be a kept file before its job is captured, as the job carries only the
  // file's address.
  const extra_uri = await page.evaluate(
    async bytes => {
      const uri = app.files.fileIn(app.files.documents, 'photos', `${app.seedDeps.newId()}.jpg`);
      await app.files.writeBytes(uri, Uint8Array.from(bytes));
      return uri;
    },
    [...JPEG],
  );
  // The job with two photos is queued first, ahead of the two that can be sent. The consent comes
  // only after the three captures, so one pass meets them together, in this order.
  await capture(page, {...RECEIPT_JOB, extra_uris: [extra_uri]});
  await capture(page, RECEIPT_JOB);
  await capture(page, RECEIPT_JOB);
  await page.evaluate(() => {
    app.identity.giveAiConsent(app.appDb, app.seedDeps);
    return app.runQueue();
  });
  await chip(page, '2 к подтверждению · 1 в очереди').click();
  // The three rows share a label, so the stuck one is told apart by its promise to try again.
  const stuck = row(page, 'Чек / накладная').filter({hasText: 'повторю сам, когда будет связь'});
  await stuck.click();
  await answer(page, 'Ввести вручную');
  await expect(button(page, 'Открыть фото')).toHaveCount(2);
  await buyCable(page);
  await expect(card(page, 'Готово - подтвердите')).toBeVisible();
  await expect(stuck).toBeHidden();
  // Both photos of the stuck job, the first and the extra one, must end up with the purchase.
  expect((await booked(page)).attached).toHaveLength(2);
});

/**
 * The expression /^/ matches whatever path is asked for, and Infinity keeps the trouble up for the
 * whole test. What is held in the slow case is never released. The nonsense comes with status 200,
 * so the status alone can't tell the app that something is wrong.
 */
const TROUBLES: Record<string, (faults: Faults) => unknown> = {
  dead: faults => faults.dropRequest(/^/, Infinity),
  slow: faults => faults.hold(/^/, Infinity),
  'answering nonsense': faults => faults.answer(/^/, 200, '<html>Оплатите интернет', Infinity),
};

for (const [trouble, begin] of Object.entries(TROUBLES)) {
  test(`the app starts and books a purchase with the server ${trouble}`, async ({
    page,
    standIn,
  }) => {
    const errors: Error[] = [];
    page.on('pageerror', error => errors.push(error));
    // The trouble begins before the app is opened, so its very first requests meet it. The
    // listener for page errors is set earlier still, to catch what is thrown at the start.
    begin(standIn.faults);
    await openTabs(page);
    await fillBooks(page);
    // The second start finds books that are already filled, with the server still in trouble.
    await page.reload();
    await page.getByRole('tab', {name: 'Склад'}).click();
    await button(page, 'Приход вручную').first().click();
    await buyCable(page);
    // \s also matches a no-break space between number and unit, which a plain space here would
    // not.
    await expect(shown(page, /^10\sм/).first()).toBeVisible();
    await expect(page.getByRole('dialog')).toBeHidden();
    // Proves that the app did turn to the server. Without this the test would also pass if nothing
    // had been sent and the trouble had never been met.
    expect(standIn.requests()).not.toEqual([]);
    expect(errors).toEqual([]);
  });
}
