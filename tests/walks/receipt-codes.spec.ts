/*
 * Holds QR codes to a fake camera and follows each one to a booked receipt, a repeat, a photo
 * instead, a wait or a refusal. A test that needs the receipt to be found files it on standIn
 * under the numbers in CODE before it scans. The lines that come back are then matched to
 * materials by the scripted model, and booked reads the outcome from the app's database. Requests
 * are counted where a code must not be asked for twice.
 */
import type {Page} from '@playwright/test';
import {RECEIPT, receiptItem} from '../server/receipts';
import {expectOnlyNamedFiles} from './captured-files';
import {fakeDevices, watchDevices} from './devices';
import {CAMERA_FILE, holdCodeToCamera} from './fake-camera';
import {expect, test} from './fixtures';
import {shown} from './opening';
import {book, booked, choose, line, openWithCable} from './receipt-steps';
import {answer, button} from './steps';

test.use({...fakeDevices({picture: CAMERA_FILE}), permissions: ['camera']});
test.afterEach(expectOnlyNamedFiles);

const NUMBERS = {fn: '9960440300000001', i: '4021', fp: '0123456789'};
/**
 * The sum stands here in roubles, while receipts are filed in kopecks: s=1310.50 is the total
 * 131050 below. The three numbers must equal those given to fileReceipt, or the code finds
 * nothing.
 */
const CODE = `t=20250310T1415&s=1310.50&fn=${NUMBERS.fn}&i=${NUMBERS.i}&fp=${NUMBERS.fp}&n=1`;

let devicesOn: () => Promise<number>;
// The watch is set before a test opens the app, so that it is there when the camera is first asked
// for.
test.beforeEach(async ({page}) => {
  devicesOn = await watchDevices(page);
});

const expectCamera = (state: 'on' | 'off') => expect.poll(devicesOn).toBe(state === 'on' ? 1 : 0);

/**
 * Puts the code before the camera first, then goes to the scanner from a screen that has the «Чек
 * на склад» button. It returns on the press, without waiting for the code to be read.
 */
async function scan(page: Page, text: string): Promise<void> {
  holdCodeToCamera(text);
  await button(page, 'Чек на склад').click();
  await page.getByRole('radio', {name: 'Дом', exact: true}).click();
  await button(page, 'Сканировать QR-код чека').click();
}

test("a QR code brings the tax service's own figures", async ({page, standIn}) => {
  const cable = await openWithCable(page);
  const items = [
    {name: 'КАБЕЛЬ ВВГ', qty: 20, price: 6250},
    {name: 'ИЗОЛЕНТА', qty: 1, price: 6050},
  ];
  // The lines make up the total: 20 × 6250 + 1 × 6050 = 131050. The model matches index 0 alone,
  // so the second line still needs a name for its new material.
  standIn.fileReceipt(NUMBERS, {supplier: 'База', doc_date: '2025-03-10', total: 131050, items});
  const matches = [{index: 0, material_match: cable, unit: 'м', confidence: 0.9}];
  standIn.model.script('receipt_match', {matches, warnings: []});
  await scan(page, CODE);

  await expect(shown(page, 'Чек из ФНС - позиции, цены и итог точные')).toBeVisible();
  await expectCamera('off');
  await line(page, 2).getByLabel('Название нового материала').fill('Изолента');
  await book(page);
  expect(await booked(page)).toMatchObject({
    stock: [
      ['Изолента', 1, 'шт', 6050],
      ['Кабель', 20, 'м', 6250],
    ],
    paid: [[131050, 'Дом']],
  });
  expect(standIn.requests('/llm/receipt-qr')).toHaveLength(1);
});

test('a receipt that is booked already waits behind its purchase until it is called a repeat', async ({
  page,
  standIn,
}) => {
  await openWithCable(page);
  const items = [{name: 'Кабель', qty: 20, price: 6250}];
  standIn.fileReceipt(NUMBERS, {supplier: 'База', doc_date: '2025-03-10', total: 125000, items});
  const unmatched = {matches: [], warnings: []};
  // Each of the two scans has its lines matched anew, so the answer is scripted twice.
  standIn.model.script('receipt_match', unmatched, unmatched);
  await scan(page, CODE);
  await book(page);
  await page.evaluate(() => app.router.push('/'));
  await scan(page, CODE);
  await button(page, 'Провести приход').click();
  // The same question is answered in three ways: the first two leave the receipt unbooked, so it
  // can be asked again, and the third drops the repeat.
  await answer(
    page,
    /Такой чек уже проведён \d+ [а-я]+База · от 10\.03\.2025 · 1\s250\s₽/,
    'Отмена',
  );
  await button(page, 'Провести приход').click();
  await answer(page, 'Такой чек уже проведён', 'Открыть закупку');
  await expect(button(page, 'Сохранить изменения')).toBeVisible();
  await button(page, 'Назад').click();
  await button(page, 'Провести приход').click();
  await answer(page, 'Такой чек уже проведён', 'Убрать повтор');
  await expect(button(page, 'Сохранить изменения')).toBeVisible();
  expect((await booked(page)).paid).toEqual([[125000, 'Дом']]);
  await page.evaluate(() => app.router.push('/jobs'));
  await expect(shown(page, 'Всё сделано, ничего не ждёт.')).toBeVisible();
});

test('a code that is scanned again while it is read is asked for once, and opens once', async ({
  page,
  standIn,
}) => {
  await openWithCable(page);
  const items = [{name: 'Кабель', qty: 20, price: 6250}];
  standIn.fileReceipt(NUMBERS, {supplier: 'База', doc_date: '2025-03-10', total: 125000, items});
  standIn.model.script('receipt_match', {matches: [], warnings: []});
  const reading = standIn.faults.hold('/llm/receipt-qr');
  await scan(page, CODE);
  // Going back before the request has arrived could leave nothing under way for the second scan to
  // join.
  await reading.arrived;
  await button(page, 'Назад').click();
  await scan(page, CODE);
  await expect(shown(page, 'Получаю чек из ФНС…')).toBeVisible();
  reading.release();
  await expect(shown(page, 'Чек из ФНС - позиции, цены и итог точные')).toBeVisible();
  // One step back reaches the start screen; a receipt opened twice would leave its second copy
  // there.
  await page.goBack();
  await expect(button(page, 'Чек на склад')).toBeVisible();
  expect(standIn.requests('/llm/receipt-qr')).toHaveLength(1);
});

test('a receipt that the tax service lacks is photographed instead', async ({page, standIn}) => {
  await openWithCable(page);
  await scan(page, CODE);
  await answer(page, /Чек не найден в ФНС\s+Можно снять чек на фото\./, 'Снять фото');
  await expect(page.getByRole('radio', {name: 'Дом', exact: true})).toBeChecked();
  await expectCamera('off');

  // Five at 200 kopecks, the price an item has unless told otherwise, give the 1000 that is paid.
  const items = [receiptItem({qty: 5, unit: 'м'})];
  standIn.model.script('receipt', {...RECEIPT, supplier: 'База', items});
  await choose(page, 'Снять', 'assets/icon.png');
  await button(page, 'Разобрать сейчас').click();
  await book(page);
  expect((await booked(page)).paid).toEqual([[1000, 'Дом']]);
  await page.evaluate(() => app.router.push('/jobs'));
  await expect(shown(page, 'Всё сделано, ничего не ждёт.')).toBeVisible();
});

test('without a network a code is read, and waits', async ({page, context}) => {
  await openWithCable(page);
  // The network goes only after the app has loaded, since opening the page needs it.
  await context.setOffline(true);
  await scan(page, CODE);
  await answer(page, /Чек от 10\.03\.2025 на 1\s310,50\s₽ - получу из ФНС, когда появится связь\./);
  await expect(button(page, 'Требует внимания: 1 в очереди').first()).toBeVisible();
});

test('another code is refused, and the camera rests behind another screen', async ({page}) => {
  await openWithCable(page);
  await scan(page, 'https://example.org/menu');
  await answer(page, 'Это не QR кассового чека', 'Ещё раз');
  // The same code is still before the camera, so the dialog comes back as soon as reading resumes.
  await expect(page.getByRole('dialog')).toContainText('Это не QR кассового чека');
  await expectCamera('on');

  await page.evaluate(() => app.router.push('/jobs'));
  // The dialog outlasts the change of screen and has to be answered before the jobs beneath it are
  // checked.
  await answer(page, 'Это не QR кассового чека', 'Ещё раз');
  await expect(shown(page, 'Всё сделано, ничего не ждёт.')).toBeVisible();
  await expectCamera('off');
});
