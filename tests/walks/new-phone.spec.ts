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
} from './crews';
import {expect, test} from './fixtures';
import {expectShown, shown} from './opening';
import {signIn} from './signing-in';
import {answer, button} from './steps';

const NEW_NUMBER = '+79005550009';

async function enterWork(worker: Page, metres: number): Promise<void> {
  await button(worker, 'Выработка вручную').first().click();
  await volume(worker).fill(String(metres));
  await button(worker, 'Провести выработку').click();
  await expect(output(worker, metres)).toBeVisible();
}

test('a worker finds his work on a new phone, and takes it over to a new number', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  test.slow();
  await openOwner(owner, standIn);
  const code = await inviteCrew(owner);
  const lost = await anotherPhone();
  await openWorker(lost, standIn);
  await joinByLink(lost, code);
  await giveShare(owner, 60);
  await openHouse(lost);
  await enterWork(lost, 10);
  await enterWork(lost, 20);
  await expect.poll(() => waitingOf(lost)).toHaveLength(2);
  await lost.close();

  const worker = await anotherPhone();
  await test.step('on an empty phone', async () => {
    await openWorker(worker, standIn);
    await worker.goto('/objects');
    await shown(worker, 'Дом', {exact: true}).click();
    await expect(output(worker, 10)).toBeVisible();
    await expect(output(worker, 20)).toBeVisible();
  });

  await test.step('with a new number', async () => {
    const again = await inviteCrew(owner, 'Снова');
    await worker.evaluate(() => app.router.push('/account'));
    await button(worker, 'Выйти. Данные на телефоне останутся').click();
    await answer(worker, 'Выйти', 'Выйти');
    await expectShown(worker, 'Другой номер - это другой аккаунт');
    await signIn(worker, standIn, NEW_NUMBER);
    await joinByLink(worker, again);
    await giveShare(owner, 70, 'Снова');
    await openHouse(worker);
    await expectShown(worker, 'Заказчику: с прежнего аккаунта', '1 620 ₽');
    await output(worker, 10).click();
    await button(worker, 'Взять на этот аккаунт').click();
    await expect(button(worker, 'Взять на этот аккаунт')).toBeHidden();

    await openHouse(worker);
    await button(worker, 'Отчёты').click();
    await button(worker, 'Новый отчёт').click();
    await expectShown(worker, 'Записей в отчёте: 1', 'Внесено с прежнего аккаунта: 1 (не входят)');
    await button(worker, 'Взять записи прежнего аккаунта').click();
    await answer(worker, 'Записей с прежнего аккаунта: 1.', 'Взять');
    await expectShown(worker, 'Записей в отчёте: 2');
    await expect(button(worker, 'Отправить заказчику')).toBeEnabled();
    await sendReport(worker, /1\s890\s₽/);
  });
});
