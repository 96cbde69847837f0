/*
 * Walks a computer through its whole stay in the owner's books: sign-in, changes, revocation. The
 * computer is played by standIn, which also holds the records that the phones send; the owner and
 * a worker are two browser pages. Changes are left with computer.leave and take effect when the
 * owner's app picks them up, so each step first polls for the records it needs and then reopens or
 * wakes the app. The steps share the house, the material and the ids found earlier, and must run
 * in this order.
 */
import type {Page} from '@playwright/test';
import {OFFICE_PC} from '../server/cabinet-controls';
import {
  giveShare,
  inviteCrew,
  joinByLink,
  openHouse,
  openOwner,
  openWorker,
  output,
  volume,
} from './crews';
import {expect, test} from './fixtures';
import {shown, startAt} from './opening';
import {answer, button} from './steps';

const OWNER = '+79001234567';

/**
 * Wakes the app as if the user had come back to it, without navigation, so an open form stays open
 * while changes arrive.
 */
const returnToApp = (page: Page) =>
  page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));

test('a computer is let in, changes the books and is revoked', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  await openOwner(owner, standIn);
  const code = await inviteCrew(owner);
  const worker = await anotherPhone();
  await openWorker(worker, standIn);
  await joinByLink(worker, code);
  await giveShare(owner, 60);
  await openHouse(owner);
  await button(owner, 'Выработка вручную').first().click();
  await volume(owner).fill('100');
  await button(owner, 'Провести выработку').click();
  await expect(output(owner, 100)).toBeVisible();

  const {computer, number} = standIn.cabinet.askSignIn(OWNER);
  const listed = shown(owner, OFFICE_PC.user_agent);
  await test.step('the owner picks its number', async () => {
    await owner.goto('/');
    await button(owner, `Число ${number}`).click();
    await expect(shown(owner, 'Вход разрешён')).toBeVisible();
    await owner.goto('/account');
    await expect(listed).toBeVisible();
  });

  const space = standIn.spaces()[0]!.id;
  // Gives the first record of a kind. The ! only quiets the compiler: before the phone has sent
  // the record the result is undefined, hence the poll below.
  const seen = (entity: string) => standIn.spaceRecords(space).find(row => row.entity === entity)!;
  await expect.poll(() => seen('output_items')).toBeDefined();
  const {id: output_id, data: recorded} = seen('outputs');
  const {object_id, work_date} = recorded;

  await test.step('its changes reach the phone, but for the stale one', async () => {
    computer.leave('purchase_create', {
      object_id,
      doc_date: work_date,
      supplier: 'Петрович',
      items: [{new_material: {name: 'Гофра', unit: 'м'}, qty: 20, price: 50_00}],
      file_id: computer.upload(Uint8Array.from(await owner.screenshot()), 'image/png'),
    });
    // The delete states what it expects to find, and its total of 1 is what makes it stale. It
    // must fail without stopping the edit left after it, which gives 2 done and 1 failed.
    const stale = computer.leave('output_delete', {
      output_id,
      expected: {object_id, work_date, total: 1, note: null},
    });
    const items = [{object_work_id: seen('output_items').data.object_work_id, qty: 110}];
    computer.leave('output_edit', {output_id, object_id, work_date, items});

    await openHouse(owner);
    await expect(output(owner, 110)).toBeVisible();
    const error = 'Выработка изменилась на телефоне - обновите страницу кабинета и повторите';
    expect(computer.outcome(stale)).toEqual({status: 'failed', error});
    await button(owner, 'Изменения с ПК: проведено 2, ошибок 1').click();
    await expect(shown(owner, 'Удаление выработки')).toBeVisible();
    await expect(shown(owner, error)).toBeVisible();
    await owner.goBack();
    await shown(owner, 'Петрович').click();
    await expect(button(owner, 'Открыть фото')).toBeVisible();
  });

  await test.step('an open form names the material that they bring into its purchase', async () => {
    // The total is required too, so the poll goes on until the purchase has its sum: 20 m at 50 ₽
    // are the 1000_00 kopecks expected by the edit.
    const bought = () =>
      standIn.spaceRecords(space).find(({data}) => data.supplier === 'Петрович' && data.total);
    await expect.poll(bought).toBeDefined();
    const expected = {object_id, doc_date: work_date, supplier: 'Петрович', total: 1000_00};
    computer.leave('purchase_edit', {
      ...{purchase_id: bought()!.id, expected: {...expected, is_customer_supplied: false}},
      ...{object_id, doc_date: work_date, supplier: 'Петрович'},
      items: [{new_material: {name: 'Лоток 50', unit: 'м'}, qty: 3, price: 200_00}],
    });
    await returnToApp(owner);
    await expect(shown(owner, 'Лоток 50: 3 м × 200 ₽')).toBeVisible();
  });

  await test.step('and an open move, what they have left of its material', async () => {
    const isCable = ({data}: {data: Record<string, unknown>}) => data.name === 'Кабель';
    const material_id = standIn.spaceRecords(space).find(isCable)!.id;
    // The move form stays open while 20 m are written off, and its 100 m must turn into 80.
    await startAt(owner, `/move/new?materialId=${material_id}&from=${object_id as string}`);
    await expect(shown(owner, 'Там своего: 100 м.')).toBeVisible();
    computer.leave('writeoff', {material_id, object_id, qty: 20});
    await returnToApp(owner);
    await expect(shown(owner, 'Там своего: 80 м.')).toBeVisible();
  });

  await test.step('a work that it adds reaches the crew', async () => {
    const new_work_type = {name: 'Лоток', unit: 'м'};
    computer.leave('object_work_add', {object_id, new_work_type, price: 200_00});
    await owner.goto('/account');
    const works = () => standIn.spaceRecords(space).filter(row => row.entity === 'object_works');
    // The work has to be among the records before the share is given anew and the worker looks for
    // it.
    await expect.poll(works).toHaveLength(3);
    await giveShare(owner, 50);

    await openHouse(worker);
    await button(worker, 'Выработка вручную').first().click();
    await expect(shown(worker, 'Лоток')).toBeVisible();
  });

  await test.step('revoked, it is out', async () => {
    await owner.goto('/account');
    await button(owner, 'Отозвать').click();
    await answer(owner, 'Отозвать доступ этого компьютера?', 'Отозвать');
    await expect(listed).toBeHidden();
    // Beyond leaving the owner's list, the computer itself must have lost its access.
    expect(computer.isIn()).toBe(false);
  });
});
