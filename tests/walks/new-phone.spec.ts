import type {Page} from '@playwright/test';
import {
  giveShare,
  inviteCrew,
  joinByLink,
  openHouse,
  openOwner,
  openWorker,
  output,
  sendReport,
  volume,
  waitingOf,
  WORKER,
} from './crews';
import type {ControlledStandIn} from '../server/controls';
import {expect, test} from './fixtures';
import {expectShown, openApp, shown} from './opening';
import {provePhone, signIn} from './signing-in';
import {answer, button} from './steps';

/**
 * Both walks use this number for an account without records: the first as a wrong sign-in, the
 * second as the one the worker moves to.
 */
const NEW_NUMBER = '+79005550009';

/**
 * Needs the object's screen to be open. It returns only once the new volume is in sight, so a
 * second call can't start while the first entry is still being posted.
 */
async function enterWork(worker: Page, room: string, metres: number): Promise<void> {
  await button(worker, 'Выработка вручную').first().click();
  await worker.getByLabel('Зона / место').fill(room);
  await volume(worker).fill(String(metres));
  await button(worker, 'Провести выработку').click();
  await expect(output(worker, metres)).toBeVisible();
}

async function signInFirst(page: Page, standIn: ControlledStandIn, phone: string): Promise<void> {
  await openApp(page);
  await button(page, /^Войти в аккаунт\./).click();
  await provePhone(page, standIn, phone, 'Подтвердить');
}

/**
 * Asks for the selected tab, not just for its presence, so a phone still standing at the first
 * questions fails here.
 */
const expectHome = (page: Page) =>
  expect(page.getByRole('tab', {name: 'Главная', selected: true})).toBeVisible();

test('an owner signs in on a new phone, and finds his books instead of the first questions', async ({
  page: old,
  standIn,
  anotherPhone,
}) => {
  await openOwner(old, standIn);
  // The purchase names no object, so the 40 m go to the warehouse; 26 m of them are then written
  // off on the garage. Both are entered through the ledger, without the forms.
  await old.evaluate(() => {
    const {appDb: db, expoDb, ledger, seedDeps: deps} = app;
    const idOf = (query: string) => expoDb.getAllSync<{id: string}>(query)[0]!.id;
    const material_id = idOf('SELECT id FROM materials');
    const object_id = idOf(`SELECT id FROM objects WHERE name = 'Гараж'`);
    const items = [{material_id, qty: 40, price: 4700}];
    ledger.createManualPurchase(db, {doc_date: '2026-03-09', items}, deps);
    ledger.createManualWriteoff(db, {material_id, object_id, qty: 26}, deps);
  });
  // The write-off is entered last. Without this wait the new phone could sign in before the server
  // has it.
  await expect
    .poll(() => standIn.spaces().flatMap(space => standIn.spaceRecords(space.id)))
    .toContainEqual(expect.objectContaining({entity: 'writeoffs'}));
  const phone = await anotherPhone();
  // Set before the phone signs in and kept for any number of requests; otherwise the records could
  // arrive before the loading message is looked at.
  const held = standIn.faults.hold(/^GET .*\/changes$/, Infinity);
  await test.step('with the wrong number first', async () => {
    await signInFirst(phone, standIn, NEW_NUMBER);
    await expectShown(phone, 'Записей в этом аккаунте ещё нет');
    await button(phone, /^Записи были\?/).click();
    await button(phone, 'Выйти. Данные на телефоне останутся').click();
    await answer(phone, 'Выйти', 'Выйти');
    await provePhone(phone, standIn, '+79001234567', 'Подтвердить');
  });
  await expectHome(phone);
  await test.step('on a slow network', async () => {
    await expectShown(phone, 'Ваши записи загружаются');
    // While records are on their way, a hint that there are no objects would be untrue, so it must
    // not stand beside the loading message.
    await expect(shown(phone, /^Пока нет объектов|^Заведите первый объект/)).toBeHidden();
    held.release();
  });
  await expectShown(phone, 'Дом', 'Гараж');
  await test.step('his warehouse is in the copy, and a receipt for it is used in part', async () => {
    await button(phone, 'Восстановить из копии').click();
    await expectShown(phone, 'С сервера по ключу');
    await phone.evaluate(() => app.router.push('/purchase/new'));
    await phone.getByRole('textbox', {name: 'Дата документа'}).fill('09.03.2026');
    await phone.getByRole('radio', {name: 'Кабель'}).click();
    // The date is that of the purchase made on the old phone, and 26 m is its write-off: the text
    // can appear only if both came over.
    await expectShown(phone, 'со склада уже списано: «Кабель» - 26 м');
  });
});

test('a worker finds his work on a new phone, and takes it over to a new number', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  // Triples the time limit: this walk drives three pages and several sign-ins.
  test.slow();
  await openOwner(owner, standIn);
  const code = await inviteCrew(owner);
  const lost = await anotherPhone();
  await openWorker(lost, standIn);
  await joinByLink(lost, code);
  await giveShare(owner, 60);
  await openHouse(lost);
  await enterWork(lost, 'кухня', 10);
  await enterWork(lost, 'спальня', 20);
  // Both entries are waited for before the page is closed, as a closed page can do no more work.
  await expect.poll(() => waitingOf(lost)).toHaveLength(2);
  await lost.close();

  const worker = await anotherPhone();
  await test.step('on an empty phone', async () => {
    await signInFirst(worker, standIn, WORKER);
    await expectHome(worker);
    await worker.goto('/objects');
    await shown(worker, 'Дом', {exact: true}).click();
    await expect(output(worker, 10)).toBeVisible();
    await expect(output(worker, 20)).toBeVisible();
  });

  await test.step('with a new number', async () => {
    // The crew gets a name of its own, so that the share of 70 given below goes to this invitation
    // and not to the first one.
    const again = await inviteCrew(owner, 'Снова');
    await worker.evaluate(() => app.router.push('/account'));
    await button(worker, 'Выйти. Данные на телефоне останутся').click();
    await answer(worker, 'Выйти', 'Выйти');
    await expectShown(worker, 'Другой номер - это другой аккаунт');
    await signIn(worker, standIn, NEW_NUMBER);
    await joinByLink(worker, again);
    await giveShare(owner, 70, 'Снова');
    await openHouse(worker);
    // The sum still follows the old share: 30 m at 60 % make 1 620 ₽, or 54 ₽ a metre. At the new
    // 70 % a metre is 63 ₽, hence the 1 890 ₽ in the report at the end.
    await expectShown(worker, 'Заказчику: с прежнего аккаунта', '1 620 ₽');
    await output(worker, 10).click();
    await button(worker, 'Взять на этот аккаунт').click();
    await expect(button(worker, 'Взять на этот аккаунт')).toBeHidden();

    await openHouse(worker);
    await button(worker, 'Отчёты').click();
    await button(worker, 'Новый отчёт').click();
    // Only the work taken over above counts. The other is named as left out until the button below
    // brings it in and the report holds 2.
    await expectShown(worker, 'Записей в отчёте: 1', 'Внесено с прежнего аккаунта: 1 (не входят)');
    await button(worker, 'Взять записи прежнего аккаунта').click();
    await answer(worker, 'Записей с прежнего аккаунта: 1.', 'Взять');
    await expectShown(worker, 'Записей в отчёте: 2');
    await expect(button(worker, 'Отправить заказчику')).toBeEnabled();
    await sendReport(worker, /1\s890\s₽/);
  });
});
