/*
 * Walks the long lists of the app: the journal, the feed of an object, the warehouse, the buy list
 * and the stock history. Each test writes its records into the app's database through app.ledger
 * and then looks at the screens; openBooks lays out one set of books for two of them. Where the
 * outcome depends on today's date, the clock is fixed before the app opens. Whether a list keeps
 * its place is judged by the position of one row before and after another screen was open.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {expectReady, openTabs, shown} from './opening';

const tab = (page: Page, name: string) => page.getByRole('tab', {name, exact: true});
const button = (page: Page, name: string) => page.getByRole('button', {name, exact: true});

/** Work on each weekday of March so far, and cable bought on the 10th. */
async function openBooks(page: Page): Promise<void> {
  await page.clock.setFixedTime('2026-03-18T12:00:00+03:00');
  await openTabs(page);
  await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    ledger.createWorkType(db, {name: 'Прокладка кабеля', unit: 'м', default_price: 10_000}, deps);
    // The threshold is 50 and the purchase below brings 40, so the cable counts as running low
    // from the start.
    const material = {name: 'Кабель', unit: 'м', is_consumable: false, low_stock_threshold: 50};
    const cable = ledger.createMaterial(db, material, deps);
    const [house] = ['Дом', 'Гараж'].map(name => ledger.createObject(db, {name}, deps));
    // Nothing here adds a line of work to the house, it comes with createObject. The work type
    // therefore has to exist before the object does.
    const [line] = app.expoDb.getAllSync<{id: string}>(
      'SELECT id FROM object_works WHERE object_id = ?',
      [house!],
    );
    // The 13th, a Friday, is the one weekday left out before the 18th, which is today; the other
    // gaps are weekends. The quantity equals the day, so the metres add up to 95, and a record can
    // be found by its number.
    for (const day of [2, 3, 4, 5, 6, 9, 10, 11, 12, 16, 17]) {
      const work_date = `2026-03-${String(day).padStart(2, '0')}`;
      const items = [{object_work_id: line!.id, qty: day}];
      ledger.createOutput(db, {object_id: house!, work_date, items, writeoffs: []}, deps);
    }
    const items = [{material_id: cable, qty: 40, price: 5000}];
    ledger.createManualPurchase(db, {doc_date: '2026-03-10', items}, deps);
  });
}

test('the journal shows a day or a month, and keeps its place while a record is open', async ({
  page,
}) => {
  await openBooks(page);
  await tab(page, 'Работы').first().click();
  // 95 metres at 10 000 hundredths, that is 100 ₽, come to 9 500 ₽ for the month.
  await expect(shown(page, '9 500 ₽').first()).toBeVisible();
  await expect(shown(page, 'Пропущенные будни · 1 - не забыли записать?')).toBeVisible();
  await expect(button(page, '13, пропущен')).toBeVisible();
  await shown(page, 'Пропущенные будни · 1 - не забыли записать?').click();
  await expect(page.getByLabel('Дата работ', {exact: true})).toHaveValue('13.03.2026');
  await page.goBack();

  await button(page, '10, есть записи').click();
  await expect(shown(page, 'Выработка 10.03.2026')).toBeVisible();
  await expect(shown(page, 'Закупка')).toBeVisible();
  await expect(shown(page, '17.03.2026')).toBeHidden();
  await tab(page, 'Материалы').click();
  await expect(shown(page, 'Записей 10.03.2026')).toBeVisible();
  await tab(page, 'Всё').click();
  // A second press on the chosen day lets it go and brings the whole month back. Until then the
  // day stays chosen while the kind of record changes.
  await button(page, '10, есть записи').click();

  const record = shown(page, 'Прокладка кабеля: 3 м');
  // Each round scrolls further and looks again. The short timeout of 200 ms ends a round quickly;
  // with the usual one, a round would wait long for a row that only more scrolling can bring.
  await expect(async () => {
    await page.mouse.move(200, 400);
    await page.mouse.wheel(0, 600);
    await expect(record).toBeVisible({timeout: 200});
  }).toPass();
  await record.scrollIntoViewIfNeeded();
  const place = await record.boundingBox();
  await record.click();
  await expect(button(page, 'Сохранить изменения')).toBeVisible();
  await page.goBack();
  await expect(button(page, 'Сохранить изменения')).toBeHidden();
  // A precision of -1 lets the row move by less than 5 pixels.
  expect((await record.boundingBox())!.y).toBeCloseTo(place!.y, -1);
});

test('what stands below a feed comes with its last day, and never slides from under the finger', async ({
  page,
}) => {
  await openTabs(page);
  const id = await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const object_id = ledger.createObject(db, {name: 'Дом'}, deps);
    for (const day of [2, 3, 4, 5, 6, 9, 10]) {
      const op_date = `2026-03-${String(day).padStart(2, '0')}`;
      const op = {kind: 'out', category: 'other', amount: 100_00, op_date, object_id} as const;
      ledger.createCashOp(db, op, deps);
    }
    return object_id;
  });
  await page.goto(`/object/${id}`);
  // The function gives false until the button's text is there, and then the whole text of that
  // same moment. Asking for the text in a second call would miss the point, since the last day
  // could have arrived in between.
  const card = await page.waitForFunction(() => {
    const text = document.querySelector('#root')!.textContent;
    return text.includes('Завершить объект') && text;
  });
  expect(await card.jsonValue()).toContain('02.03.2026');
});

test('the warehouse keeps its place while its materials are opened one after the other', async ({
  page,
}) => {
  await openTabs(page);
  await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    // Twenty pipes, from «Труба 10» to «Труба 29». Only the first has a threshold, 50 against 11
    // in stock, which makes one position run low. The price stands for 1 234 567,89 ₽ and makes
    // the total very wide.
    const items = Array.from({length: 20}, (_, i) => {
      const card = {name: `Труба ${10 + i}`, unit: 'м', is_consumable: false};
      const new_material = {...card, low_stock_threshold: i === 0 ? 50 : null};
      return {new_material, qty: 11, price: 1_234_567_89};
    });
    ledger.createManualPurchase(db, {doc_date: '2026-03-10', items}, deps);
  });
  await tab(page, 'Склад').click();
  await tab(page, 'По местам').click();
  // Beside so large a sum there is no room for what runs low.
  await expect(shown(page, '1 поз.')).toBeVisible();
  const material = shown(page, 'Труба 25');
  await material.scrollIntoViewIfNeeded();
  const place = await material.boundingBox();
  const form = page.getByRole('heading', {name: 'Перемещение'});
  // Three rounds, so that a small shift on each return would add up. The precision of 0 at the end
  // allows less than half a pixel.
  for (let time = 0; time < 3; time++) {
    await material.click();
    await expect(form).toBeVisible();
    await page.goBack();
    await expect(form).toBeHidden();
  }
  expect((await material.boundingBox())!.y).toBeCloseTo(place!.y, 0);
});

test('what runs low goes onto the buy list and is ticked off there', async ({page}) => {
  await openBooks(page);
  await tab(page, 'Склад').click();
  await expect(shown(page, '1 поз.', {exact: true})).toBeVisible();
  const group = page.getByRole('button', {name: /^Кабель и провод, 1 поз\./});
  await expect(group).toHaveAttribute('aria-expanded', 'true');
  await group.click();
  await expect(shown(page, 'ср. цена 50 ₽ за м · мало')).toBeHidden();

  await page.getByRole('tab', {name: /^Купить/}).click();
  await button(page, 'Выбрать, что добавить в «Купить»').click();
  await expect(button(page, 'Отметьте, что купить')).toBeDisabled();
  await page.getByRole('checkbox', {name: 'Кабель'}).click();
  await button(page, 'Добавить выбранные: 1').click();
  await expect(page.getByRole('tab', {name: 'Купить 1'})).toBeVisible();
  // Ticking an item off books no purchase, so the stock doesn't grow: the cable is still counted
  // as running low.
  await page.getByRole('checkbox', {name: 'Куплено'}).click();
  await expect(shown(page, 'приход не внесён')).toBeVisible();
  await expect(shown(page, 'Заканчивается: 1')).toBeVisible();

  await page.reload();
  await expectReady(page);
  // The group was folded before the buy list was opened, and has to be found folded after a new
  // start.
  await expect(group).toHaveAttribute('aria-expanded', 'false');
});

test('the history of the stock reads on while it is scrolled', async ({page}) => {
  await page.clock.setFixedTime('2026-03-18T12:00:00+03:00');
  await openTabs(page);
  await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const material = {name: 'Кабель', unit: 'м', is_consumable: false};
    const material_id = ledger.createMaterial(db, material, deps);
    const buy = (doc_date: string, qty: number) =>
      ledger.createManualPurchase(db, {doc_date, items: [{material_id, qty, price: 100}]}, deps);
    // The 120 purchases of 2026 stand before the one of 2025, so its 77 metres can be reached only
    // after a long scroll, with older records read on the way.
    for (let i = 0; i < 120; i++) buy('2026-03-10', 1);
    buy('2025-03-10', 77);
  });
  await page.goto('/stock-history');
  await expect(shown(page, '10.03.2026')).toBeVisible();
  await expect(async () => {
    await page.mouse.move(200, 400);
    await page.mouse.wheel(0, 3000);
    await expect(shown(page, 'Кабель - 77 м')).toBeVisible({timeout: 200});
  }).toPass();
});
