/*
 * Takes one worker from the invite to the loss of access, with the owner's phone and the server as
 * witnesses. What the worker enters becomes requests that waitingOf reads back from the server,
 * while the owner sees their number in the crew's row. The steps build on one another: the output
 * of 10 m made in the first is changed to 12 m in the second, repriced in the third and kept as
 * history in the last.
 */
import {
  addPhoto,
  crewRow,
  giveShare,
  inviteCrew,
  joinByLink,
  openCrew,
  openHouse,
  openHub,
  openOwner,
  openWorker,
  output,
  volume,
  waitingOf,
} from './crews';
import {expect, test} from './fixtures';
import {expectShown, shown} from './opening';
import {answer, button} from './steps';

test('a worker joins, enters records with and without a network, and is revoked', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  await openOwner(owner, standIn);
  const code = await inviteCrew(owner);
  const worker = await anotherPhone();
  // The clock has to be installed before the app loads, so that its timers run on it and can be
  // skipped ahead later.
  await worker.clock.install();
  await openWorker(worker, standIn);
  await worker.evaluate(() => {
    const pipe = {name: 'Гофра', unit: 'м', is_consumable: false};
    app.ledger.createMaterial(app.appDb, pipe, app.seedDeps);
  });
  await joinByLink(worker, code);
  await giveShare(owner, 60);

  await test.step('he has the one object, at his own price', async () => {
    await openHouse(worker);
    await expect(worker.getByText('Гараж')).toHaveCount(0);
    await button(worker, 'Выработка вручную').first().click();
    await volume(worker).fill('10');
    // 60 % of the owner's 90 ₽ is 54 ₽, and 10 m of it make 540 ₽.
    await expectShown(worker, '540 ₽');
    await addPhoto(worker);
    await button(worker, 'Провести выработку').click();
    await expect(output(worker, 10)).toBeVisible();

    await button(worker, 'Закупка вручную').first().click();
    await worker.getByRole('radio', {name: 'Гофра'}).click();
    await worker.getByLabel(/^Количество/).fill('20');
    await worker.getByLabel('Цена за единицу').fill('50');
    await button(worker, 'Провести приход').click();
    await expect.poll(() => waitingOf(worker)).toHaveLength(2);
    // The output's photo has to reach the server as a file, besides the two waiting records.
    expect(standIn.spaceFiles(standIn.spaces()[0]!.id)).toHaveLength(1);
    await openHub(owner);
    await expect(crewRow(owner)).toContainText('ждут: 2');
  });

  await test.step('what he changes without a network follows', async () => {
    await worker.context().setOffline(true);
    await output(worker, 10).click();
    await volume(worker).fill('12');
    await button(worker, 'Сохранить изменения').click();
    await expect(output(worker, 12)).toBeVisible();
    const purchase = shown(worker, 'Закупка', {exact: true});
    await purchase.click();
    await button(worker, 'Удалить').click();
    await answer(worker, 'Удалить', 'Удалить');
    await expect(purchase).toBeHidden();

    await worker.context().setOffline(false);
    await expect(async () => {
      // A pass that has failed is followed by half a minute's rest.
      await worker.clock.fastForward('00:05');
      // For an array toMatchObject also compares the length, so this holds only when the deleted
      // purchase is gone as well as the volume changed. Each retry moves the clock on by five
      // seconds, until the app's pause is over.
      expect(await waitingOf(worker)).toMatchObject([{lines: [{qty: 12}]}]);
    }).toPass();
    await button(owner, 'Обновить').click();
    await expect(crewRow(owner)).toContainText('ждут: 1');
  });

  await test.step('his output follows a new rate', async () => {
    await expectShown(worker, '648 ₽');
    await giveShare(owner, 70);
    await openHouse(worker);
    // Volume entered earlier is repriced: 12 × 54 = 648 ₽ becomes 12 × 63 = 756 ₽ at 70 %.
    await expectShown(worker, '756 ₽');
  });

  await test.step('revoked, he keeps his history and can add nothing', async () => {
    await openCrew(owner);
    await button(owner, 'Отозвать доступ').click();
    await answer(owner, 'Отозвать доступ «Электрики»?', 'Отозвать');
    await expect(crewRow(owner)).toContainText('(доступ отозван)');
    await expect(button(owner, 'Отчёты бригад и долг')).toBeVisible();

    await worker.reload();
    await expect(shown(worker, 'доступ закрыт · объект в архиве')).toBeVisible();
    await expect(output(worker, 12)).toBeVisible();
    const closed = 'Заказчик закрыл доступ к этому объекту бригады: новые записи недоступны';
    await expectShown(worker, closed);
    await expect(button(worker, 'Выработка вручную')).toBeHidden();
    // The record still opens and shows its volume, but offers neither saving nor deleting.
    await output(worker, 12).click();
    await expectShown(worker, closed);
    await expect(volume(worker)).toHaveValue('12');
    for (const action of ['Сохранить изменения', 'Удалить']) {
      await expect(button(worker, action)).toBeHidden();
    }
  });
});
