import type {Page} from '@playwright/test';
import {downloaded} from './downloads';
import {expect, test} from './fixtures';
import {expectShown, openTabs, shown} from './opening';
import {copiedLink} from './report-steps';
import {answer, button} from './steps';

// copiedLink reads the clipboard from the page, and the browser grants that by permission.
test.use({permissions: ['clipboard-read', 'clipboard-write']});

const DEAD = 'Ссылка больше не действует';

/** Sockets at 350 ₽ in two rooms, with 20 m of cable at 50 ₽ and a photo; `strange`, too, is named .jpg. */
async function openDraft(page: Page, strange?: string): Promise<void> {
  await openTabs(page);
  // The callback runs in the page and can't see variables of the test, so the strange content goes
  // in as an argument.
  const id = await page.evaluate(async strangeContent => {
    const {appDb: db, expoDb, seedDeps: deps, ledger, files} = app;
    // An untouched canvas is 300 pixels wide, which is the width the customer's picture is checked
    // for later. The part after the comma is the bare base64.
    const picture = document.createElement('canvas').toDataURL('image/jpeg').split(',')[1]!;
    // With strange content there are two photos, the unreadable one first; without it there is one
    // good picture.
    const contents = strangeContent ? [btoa(strangeContent), picture] : [picture];
    const photo_uris = contents.map((_, n) => files.fileIn(files.documents, 'photos', `${n}.jpg`));
    for (const [n, uri] of photo_uris.entries()) await files.writeBase64(uri, contents[n]!);
    ledger.createWorkType(db, {name: 'Монтаж розетки', unit: 'шт', default_price: 350_00}, deps);
    const cable = {name: 'Кабель', unit: 'м', is_consumable: false} as const;
    const material_id = ledger.createMaterial(db, cable, deps);
    const bought = [{material_id, qty: 100, price: 50_00}];
    ledger.createManualPurchase(db, {doc_date: '2026-03-01', items: bought}, deps);
    const object_id = ledger.createObject(db, {name: 'Дом'}, deps);
    // The object's work row is not created by hand: it is there once both the work type and the
    // object exist, so the query has to come after them.
    const object_work_id = expoDb.getAllSync<{id: string}>('SELECT id FROM object_works')[0]!.id;
    const output = (note: string, qty: number) => ({
      object_id,
      work_date: '2026-03-10',
      note,
      items: [{object_work_id, qty}],
      writeoffs: [{material_id, qty: 10}],
    });
    // Kitchen 6 × 350 = 2 100 and bedroom 4 × 350 = 1 400, with 10 m of cable each at 50 ₽, make 4
    // 500. The photos belong to the kitchen entry alone.
    ledger.createOutput(db, {...output('Кухня', 6), photo_uris}, deps);
    ledger.createOutput(db, output('Спальня', 4), deps);
    return object_id;
  }, strange);
  await page.goto(`/object/${id}`);
  await button(page, 'Отчёты').click();
  await button(page, 'Новый отчёт').click();
}

async function addDiscount(page: Page): Promise<void> {
  await button(page, 'Добавить строку сверх учёта').click();
  await button(page, 'Своя строка').click();
  await page.getByLabel('Наименование').fill('Скидка');
  // The lines already in the draft have price fields under the same label; that of the new line
  // comes last. The comma is typed as a user would, and the amount is negative.
  await page.getByLabel('Цена, ₽').last().fill('-100,50');
  await button(page, 'Добавить в отчёт').click();
}

test('the customer reads, comments and accepts a link, and a link taken back dies', async ({
  page,
  context,
  standIn,
  anotherPhone,
}) => {
  await openDraft(page);
  await addDiscount(page);
  // The refusal meets the first press; the second press below gets through and yields the link.
  standIn.faults.answer('POST /reports', 500, {detail: 'Сервер занят.'});
  await button(page, 'Ссылкой').click();
  await answer(page, 'Сервер занят.');
  // After a refused upload there is nothing to ask the server about, so no report may have been
  // read from it.
  expect(standIn.requests(/^GET \/reports/)).toEqual([]);
  await button(page, 'Ссылкой').click();
  const first = await copiedLink(page);
  await expect(button(page, 'Провести оплату 4 399,50 ₽')).toBeVisible();

  const customer = await anotherPhone();
  await customer.goto(first);
  // The filter keeps rows that carry money, and the list checks their order and number too. Cells
  // run together in the text: 1, the work, шт, 6, 350 ₽, 2 100 ₽. Works give 3 500 - 100,50 = 3
  // 399,50, and 1 000 of cable brings the total to 4 399,50.
  await expect(customer.locator('.rows tbody tr').filter({hasText: '₽'})).toHaveText([
    /1Монтаж розеткишт6350\s₽2\s100\s₽/,
    /Итого: Кухня2\s100\s₽/,
    /2Монтаж розеткишт4350\s₽1\s400\s₽/,
    /Итого: Спальня1\s400\s₽/,
    /3Скидка.*100,50\s₽/,
    /Итого по работам3\s399,50\s₽/,
    /4Кабельм2050\s₽1\s000\s₽/,
    /Итого по материалам1\s000\s₽/,
    /Итого4\s399,50\s₽/,
  ]);
  // A natural width shows that the picture was really loaded and decoded, not merely that its tag
  // is there.
  await expect(customer.locator('img')).toHaveJSProperty('naturalWidth', 300);
  for (const text of ['Когда закончите?', 'Купите наши окна']) {
    // The page has two name fields: the first belongs to the acceptance, the last to the comment.
    await customer.getByLabel('Ваше имя').last().fill('Анна');
    await customer.getByLabel('Комментарий').fill(text);
    await button(customer, 'Отправить комментарий').click();
    await expect(customer.getByRole('article').last()).toContainText(text);
  }
  await customer.getByLabel('Ваше имя').first().fill('Анна Смирнова');
  await button(customer, 'Принять работы').click();
  await expect(customer.getByRole('status')).toContainText('Работы приняты: Анна Смирнова');

  // The address is kept because the walk goes back to the list and on to the object, and has to
  // return to this report later.
  const report = page.url();
  await button(page, 'Назад').click();
  await expect(button(page, 'Новый отчёт')).toBeVisible();
  await button(page, 'Назад').click();
  await expectShown(page, 'Принят: Анна Смирнова', 'Заказчик должен 4 399,50 ₽');
  await button(page, 'Анна: Когда закончите?').click();
  await answer(page, 'Когда закончите?', 'Скрыть');
  await expect(shown(page, 'Когда закончите?')).toBeHidden();
  await button(page, 'Анна: Купите наши окна').click();
  await answer(page, 'Купите наши окна', 'Пожаловаться');
  await expect(page.locator('textarea')).toHaveValue(/Текст: «Купите наши окна»/);

  await page.goto(report);
  await button(page, 'Ссылкой (новая версия)').click();
  await page.evaluate(() => {
    const {clipboard} = navigator;
    // The first copy is refused as a browser does when the press is too old. The stub deletes
    // itself on that call, so the next one reaches the real method; it must be in place before the
    // new version is confirmed.
    clipboard.writeText = () => {
      Reflect.deleteProperty(clipboard, 'writeText');
      return Promise.reject(new DOMException('The press is long past', 'NotAllowedError'));
    };
  });
  await answer(page, 'Отчёт уже принят', 'Отправить новую версию');
  // The refused copy makes the app ask for a fresh press, and this one succeeds.
  await answer(page, 'Отчёт о работах: Дом', 'Скопировать');
  const second = await copiedLink(page);
  // A new version ends the earlier link, even on a page the customer has already opened.
  await customer.reload();
  await expect(customer.getByRole('heading')).toHaveText(DEAD);

  await context.setOffline(true);
  // Excel is built on the server, so without a network the button gives way to an explanation.
  await expect(shown(page, 'собираются на сервере - нужна сеть')).toBeVisible();
  await expect(button(page, 'Excel')).toBeHidden();
  await button(page, 'Отменить отправку').click();
  await answer(page, 'без сети она пока доступна', 'Отозвать');
  await answer(page, 'Отзыв ожидает подключения');
  const note = shown(page, 'Отзыв прежней ссылки ещё не подтверждён');
  await expect(note).toBeVisible();
  // The withdrawal is still waiting on the contractor's phone while the customer is online, so the
  // second link opens as usual.
  await customer.goto(second);
  await customer.getByLabel('Ваше имя').first().fill('Анна');
  await context.setOffline(false);
  // The note goes once the server has confirmed the withdrawal. Waiting for it matters: an earlier
  // press could still be accepted.
  await expect(note).toBeHidden();
  await button(customer, 'Принять работы').click();
  await expect(customer.getByRole('heading')).toHaveText(DEAD);

  const {file, sheet} = await downloaded(page, 'Excel');
  expect(file).toMatch(/^Отчёт_Дом_10\.03\.2026-.+\.xlsx$/);
  // The total is stored as a number, 4399.5, and not as formatted text.
  expect(sheet).toContain('<v>4399.5</v>');
  await answer(page, 'Отправили заказчику?', 'Да');
  await expect(button(page, 'Провести оплату 4 399,50 ₽')).toBeVisible();
});

test('a report that its customer accepts while it is on the screen is not taken back', async ({
  page,
  anotherPhone,
}) => {
  await openDraft(page);
  await button(page, 'Ссылкой').click();
  const link = await copiedLink(page);
  const customer = await anotherPhone();
  await customer.goto(link);
  await customer.getByLabel('Ваше имя').first().fill('Анна');
  await button(customer, 'Принять работы').click();
  await expect(customer.getByRole('status')).toContainText('Работы приняты: Анна');

  // The contractor's screen has not yet heard of the acceptance, so withdrawing is still offered;
  // the answer must refuse it and leave the link alive.
  await button(page, 'Отменить отправку').click();
  await answer(page, 'Отозвать отчёт?', 'Отозвать');
  await answer(page, 'Заказчик уже принял отчёт');
  await expectShown(page, 'принят: Анна');
  await expect(button(page, 'Отменить отправку')).toBeHidden();
  await customer.reload();
  await expect(customer.getByRole('status')).toContainText('Работы приняты: Анна');
});

test('work and material that come after the link are named, and it is not offered for their sum', async ({
  page,
}) => {
  await openDraft(page);
  await button(page, 'Ссылкой').click();
  // The link itself is not used, but waiting for it ensures that the report has gone out before
  // the walk leaves the screen.
  await copiedLink(page);
  await button(page, 'Назад').click();
  await expect(button(page, 'Новый отчёт')).toBeVisible();
  await page.evaluate(() => {
    const {appDb: db, expoDb, seedDeps: deps, ledger} = app;
    const idOf = (table: string) =>
      expoDb.getAllSync<{id: string}>(`SELECT id FROM ${table}`)[0]!.id;
    const items = [{object_work_id: idOf('object_works'), qty: 1}];
    const writeoffs = [{material_id: idOf('materials'), qty: 10}];
    // One more socket and 10 m of cable on the next day: 350 + 500 = 850, which takes the books
    // from 4 500 to 5 350.
    const late = {object_id: idOf('objects'), work_date: '2026-03-11', items, writeoffs};
    ledger.createOutput(db, late, deps);
  });

  await button(page, 'Назад').click();
  await expectShown(page, 'В отчёте 4 500 ₽, сейчас по учёту 5 350 ₽.');
  // The report still equals what the customer holds, so forwarding the old link is still offered.
  await expect(button(page, 'Переслать ссылку')).toBeVisible();
  await button(page, 'Открыть отчёт').click();
  await expectShown(page, 'в отчёте 4 500 ₽, по учёту сейчас 5 350 ₽.');
  await button(page, 'Сохранить по учёту').click();
  await expectShown(page, 'заказчику ушла прежняя версия');
  await expect(shown(page, 'по учёту сейчас')).toBeHidden();

  await button(page, 'Назад').click();
  await expectShown(page, 'ждём оплату 5 350 ₽ · у заказчика прежняя версия, отправьте новую');
  await expectShown(
    page,
    'изменён после отправки',
    'У заказчика прежняя версия - отправьте новую.',
  );
  // Once the report is saved at 5 350 the old link shows another sum, so it may no longer be
  // forwarded.
  await expect(button(page, 'Переслать ссылку')).toBeHidden();
});

test('a change made while the link is on its way outlasts the link', async ({page, standIn}) => {
  await openDraft(page);
  // The upload is held at the server: arrived tells that it got there, and nothing comes back
  // until release. What lies between the two happens while the link is under way.
  const upload = standIn.faults.hold('POST /reports');
  await button(page, 'Ссылкой').click();
  await upload.arrived;
  await button(page, 'Назад').click();
  await page.getByRole('button', {name: /^Отчёт .*черновик/}).click();
  await expectShown(page, 'Готовлю ссылку…');
  await addDiscount(page);
  await expectShown(page, 'Черновик сохраняется сам');
  await button(page, 'Ссылкой').click();
  // A second press during an upload gets a message instead of a second link.
  await answer(page, 'Ссылка на этот отчёт уже готовится');
  upload.release();

  // The held upload carried the report without its discount, so its link is dropped and a new
  // press is needed.
  await answer(page, 'Пока готовилась ссылка, отчёт изменился, и она отменена');
  await button(page, 'Ссылкой').click();
  const sent = await standIn.fetch(await copiedLink(page));
  // The tag right after the word picks the grand total out from the totals of works and materials.
  expect(await sent.text()).toMatch(/Итого<.*4\s399,50\s₽/);
  await button(page, 'Назад').click();
  await expectShown(page, '4 399,50 ₽ отправлен');

  const renewal = standIn.faults.hold('POST /reports');
  await page.getByRole('button', {name: /^Отчёт .*отправлен$/}).click();
  // Switching the materials off takes 1 000 away: 4 399,50 becomes 3 399,50.
  await page.getByRole('switch', {name: 'Включить материалы по факту'}).click();
  await button(page, 'Ссылкой (новая версия)').click();
  await renewal.arrived;
  await button(page, 'Назад').click();
  // Declining to save concerns the screen; the version already on its way to the server goes on.
  await answer(page, 'Сохранить изменения?', 'Не сохранять');
  await expect(button(page, 'Новый отчёт')).toBeVisible();
  await button(page, 'Назад').click();
  // Until the new version has arrived, the debt follows the version the customer already has.
  await expectShown(page, 'Заказчик должен 4 399,50 ₽');
  renewal.release();
  await copiedLink(page);
  await expectShown(page, 'Заказчик должен 3 399,50 ₽');
});

test('a photo that this browser can not read is named, and the report goes without it', async ({
  page,
  standIn,
}) => {
  // The first photo holds bytes that are no picture, although its file is named .jpg.
  await openDraft(page, '0000ftypheic');
  const question = 'В отчёт не попадут фото за 10.03.2026';
  // Both ways of sending have to ask before a photo is left out, and a cancel must lead back to
  // the draft so that the next press can ask again.
  for (const way of ['Отправить PDF', 'Ссылкой']) {
    await button(page, way).click();
    await answer(page, question, 'Отмена');
    await expect(page.getByRole('dialog')).toBeHidden();
  }
  await button(page, 'Ссылкой').click();
  await answer(page, question, 'Отправить без них');
  const sent = await standIn.fetch(await copiedLink(page));
  // Two photos were attached, and the readable one is left.
  expect((await sent.text()).match(/<img/g)).toHaveLength(1);
});

test('home tells what a customer has written under his bill, and leads there', async ({
  page,
  anotherPhone,
}) => {
  await openDraft(page);
  await button(page, 'Ссылкой').click();
  const customer = await anotherPhone();
  await customer.goto(await copiedLink(page));
  // The last name field is the one beside the comment.
  await customer.getByLabel('Ваше имя').last().fill('Анна');
  await customer.getByLabel('Комментарий').fill('Розеток было пять');
  await button(customer, 'Отправить комментарий').click();
  await expect(customer.getByRole('article')).toContainText('Розеток было пять');
  await page.goto('/');
  await expectShown(page, '«Дом»: заказчик написал к отчёту', 'Анна: Розеток было пять');
  await button(page, 'Открыть объект').click();
  await expect(button(page, 'Анна: Розеток было пять')).toBeVisible();
  await page.goto('/');
  await button(page, 'Скрыть').click();
  // Hiding the reminder is confirmed first, since it affects the home screen while the words stay
  // with the object.
  await answer(page, 'Слова заказчика останутся на объекте', 'Больше не напоминать');
  await expect(page.getByText('Анна: Розеток было пять')).toBeHidden();
});
