/*
 * Checks that the audit finds faults planted in the books and mends them with the network off. The
 * seed makes a duplicate material, a duplicate work, a write-off at zero cost, a price below the
 * default and a negative stock. The test fixes the first three, hides the other two, brings one
 * back and fixes it too, and then compares stock and margin with sums that follow from the seed.
 * The counts on the tabs depend on that order.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {expectReady, expectShown, openTabs, shown} from './opening';
import {answer, button} from './steps';

/**
 * Takes visible tabs alone, so that a tab of the same name on a screen that is in the page but
 * hidden isn't matched.
 */
const tab = (page: Page, name: string) => page.getByRole('tab', {name}).filter({visible: true});

/** The card of the finding with this title. */
const finding = (page: Page, title: string) =>
  page.getByRole('heading', {name: title}).locator('..');

async function press(page: Page, title: string, name: string): Promise<void> {
  await finding(page, title).getByRole('button', {name}).click();
}

async function fix(page: Page, title: string): Promise<void> {
  await press(page, title, 'Исправить');
  await answer(page, 'Исправить?', 'Исправить');
  // Waiting for the card to go means that the next step starts from books already mended.
  await expect(finding(page, title)).toBeHidden();
}

/**
 * On the house: 10 m of chase at 300 ₽, 5 m of its twin at 250 ₽ and 2 sockets at 200 ₽ make 4 650 ₽,
 * with 4 m of cable at 100 ₽, 10 boxes at 20 ₽ that another device has used without knowing a price, and 3 dowels never bought.
 * The cable's twin has 18 m at 140 ₽. The customer has paid 1 000 ₽.
 */
async function openBooks(page: Page): Promise<void> {
  await openTabs(page);
  await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const day = new Date().toLocaleDateString('sv');
    const work = (name: string, unit: 'м' | 'шт', default_price: number) =>
      ledger.createWorkType(db, {name, unit, default_price}, deps);
    const material = (name: string, unit: string) =>
      ledger.createMaterial(db, {name, unit, is_consumable: false}, deps);
    const buy = (material_id: string, qty: number, price: number) =>
      ledger.createManualPurchase(db, {doc_date: day, items: [{material_id, qty, price}]}, deps);

    work('Штроба', 'м', 30_000);
    work('штроба', 'м', 25_000);
    const socket = work('Розетка', 'шт', 20_000);
    const object_id = ledger.createObject(db, {name: 'Дом'}, deps);
    // The default price is raised after the object was created with the old one. The object keeps
    // 200 ₽ against 400 ₽, which the audit reports as cheaper than the list.
    app.expoDb.getAllSync('UPDATE work_types SET default_price = 40000 WHERE id = ?', [socket]);
    const [cable, box] = [material('ВВГ 3х2,5', 'м'), material('Подрозетник', 'шт')];
    buy(cable, 10, 10_000);
    buy(material('ввг 3x2.5', 'м'), 18, 14_000);
    // The keys differ by the case of the first letter, which keeps the volumes of the twins apart:
    // 10 m and 5 m.
    const volumes: Record<string, number> = {Штроба: 10, штроба: 5, Розетка: 2};
    const items = ledger
      .listObjectPrice(db, object_id)
      .map(({object_work_id, name}) => ({object_work_id, qty: volumes[name] ?? 0}));
    const writeoffs = [
      {material_id: cable, qty: 4},
      {material_id: box, qty: 10},
      {material_id: material('Дюбель', 'шт'), qty: 3},
    ];
    ledger.createOutput(db, {object_id, work_date: day, items, writeoffs}, deps);
    buy(box, 50, 2000);
    // The boxes were used before they were bought, and the cost is set to 0 by SQL. The later
    // purchase at 20 ₽ gives the fix a price to go by: 10 boxes add 200 ₽ to the cost.
    app.expoDb.getAllSync('UPDATE writeoffs SET cost = 0 WHERE material_id = ?', [box]);
    const payment = {kind: 'in', category: 'customer_payment', amount: 100_000} as const;
    ledger.createCashOp(db, {...payment, op_date: day, object_id}, deps);
  });
}

test('the books are checked and mended without a network', async ({page, context}) => {
  const [MINUS, CHEAP] = ['Минус на складе: «Дюбель»', '«Розетка» на «Дом» дешевле прайса'];
  await openBooks(page);
  await context.setOffline(true);
  await tab(page, 'Ещё').click();
  await shown(page, 'Данные и копии').click();
  await shown(page, 'Проверить данные').click();
  await expectShown(page, 'Нашёл: 5.', `Ошибка ${MINUS}`);

  await press(page, 'Задвоен материал', 'Исправить');
  await answer(page, 'остатки сложатся', 'Отмена');
  await fix(page, 'Задвоен материал «ВВГ 3х2,5»');
  await fix(page, 'Задвоена работа «Штроба»');
  await expectShown(page, 'себестоимость вырастет на 200 ₽');
  await fix(page, 'Списано по 0 ₽: Подрозетник');

  await press(page, CHEAP, 'Открыть');
  await expectShown(page, 'Прайс объекта', 'по умолчанию 400 ₽');
  // After the merge the object's price list has one chase, and the dropped twin mustn't turn up
  // among the works removed from the object either.
  await expect(shown(page, /^штроба$/i)).toHaveCount(1);
  await expect(shown(page, 'Убранные из объекта')).toBeHidden();
  await page.goBack();

  // The second click of the pair mustn't reach the card that moves up into the place of the hidden
  // one: one finding has to remain.
  await finding(page, MINUS).getByRole('button', {name: 'Скрыть'}).dblclick();
  await expectShown(page, 'Находки 1 Скрытые 1');
  await press(page, CHEAP, 'Скрыть');
  await expectShown(page, 'Всё сходится');

  // Only the page itself needs the network.
  await context.setOffline(false);
  await page.reload();
  await expectReady(page);
  await context.setOffline(true);
  // What was hidden is still hidden after a reload, so it is stored and not just held by the
  // screen.
  await expectShown(page, 'Находки Скрытые 2', 'Всё сходится');
  await tab(page, 'Скрытые').click();
  await expect(finding(page, CHEAP)).toBeVisible();
  await expect(button(page, 'Исправить')).toBeHidden();
  await press(page, CHEAP, 'Вернуть');
  await tab(page, 'Находки').click();
  await fix(page, CHEAP);
  // The new price is kept for the future, so the two sockets recorded at 200 ₽ stay as they were
  // and the revenue below is still 4 650 ₽.
  await answer(page, '• записанная работа, ', 'Оставить: новая цена на будущее');
  await expectShown(page, 'Всё сходится');

  await page.evaluate(() => app.router.dismissTo('/warehouse'));
  // The cable had 6 m left at 100 ₽ and its twin 18 m at 140 ₽: (600 + 2 520) / 24 = 130 ₽. Of 50
  // boxes 10 were used.
  await expectShown(page, 'ср. цена 130 ₽ за м 24 м', 'ср. цена 20 ₽ за шт 40 шт');
  await tab(page, 'Объекты').click();
  await shown(page, 'Дом', {exact: true}).click();
  // The material is 4 m of cable at 100 ₽ and 10 boxes at 20 ₽, 600 ₽ in all; the dowels have no
  // price and add nothing. 4 650 − 600 = 4 050 ₽.
  await expectShown(page, 'Выручка 4 650 ₽', 'Материал › −600 ₽', 'Маржа 4 050 ₽');
  await expectShown(page, 'Заказчик должен 0 ₽', 'получено 1 000 ₽');
});
