/*
 * Drives the purchase, write-off, history and trash screens in the browser and compares the
 * outcome with the app's own database. Every test starts from openBooks, so the drill's 1 000 ₽ is
 * part of each expected cash sum. Setup goes straight into the ledger through page.evaluate, where
 * prices are in kopecks; the form fields take roubles. books() then turns stock and cash into
 * short strings, reading them once without waiting, so a test first waits for the screen to settle
 * or repeats the read.
 */
import type {Locator, Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {openTabs, shown} from './opening';
import {answer} from './steps';

/**
 * The match is exact because one name can begin another: 'Открыть фото' would otherwise also find
 * 'Открыть фото чека'. Names with changing text, such as history lines, are looked up by regular
 * expression instead.
 */
const button = (page: Page, name: string) => page.getByRole('button', {name, exact: true});
const radio = (page: Page, name: string) => page.getByRole('radio', {name, exact: true});
/**
 * The unit is part of the label, so this suits materials counted in metres; tests with шт or кг
 * spell out their own label. When the form has several positions, callers pick one with last().
 */
const quantities = (page: Page) => page.getByLabel('Количество, м');

/** Twice before the screen has closed. */
async function pressTwice(page: Page, name: string): Promise<void> {
  // Unlike a Playwright click, evaluate does not wait for the button to become enabled, so that is
  // waited for first.
  await expect(button(page, name)).toBeEnabled();
  // Both clicks run in one synchronous callback, with no round trip between them. A purchase saved
  // twice would show in the books: 5 125 ₽ counted double makes 11 250 ₽ with the drill instead of
  // 6 125 ₽.
  await button(page, name).evaluate((pressed: HTMLElement) => {
    pressed.click();
    pressed.click();
  });
}

/** A house, pipe, cable of which the customer will bring 7 m, and a drill for 1 000 ₽. */
async function openBooks(page: Page): Promise<{cable: string; wanted: string}> {
  await openTabs(page);
  return page.evaluate(() => {
    // This callback runs in the browser, where `app` is a global. Variables of the test are out of
    // its reach, which is why later callbacks get material_id as an argument.
    const {appDb: db, seedDeps: deps, ledger} = app;
    const plain = {unit: 'м', is_consumable: false};
    const cable = ledger.createMaterial(db, {name: 'Кабель', ...plain}, deps);
    ledger.createMaterial(db, {name: 'Гофра', ...plain}, deps);
    // The cost of a reusable tool is spread over resource_objects: 1 000 ₽ over 4 objects puts 250
    // ₽ on each use.
    const tool = {name: 'Коронка', is_reusable: true, resource_objects: 4};
    const drill = ledger.createMaterial(db, {...plain, ...tool}, deps);
    // 100000 kopecks are 1 000 ₽. The purchase names no object, so the drill lies in the
    // warehouse.
    const items = [{material_id: drill, qty: 1, price: 100000}];
    ledger.createManualPurchase(db, {doc_date: '2026-03-01', items}, deps);
    const object_id = ledger.createObject(db, {name: 'Дом'}, deps);
    const item = {name: '', material_id: cable, qty: 7, object_id, who: 'customer' as const};
    return {cable, wanted: ledger.addBuyItem(db, item, deps)};
  });
}

/** What lies where, the customer's after the plus, and what was paid. */
function books(page: Page): Promise<string[]> {
  return page.evaluate(() => {
    // The LEFT JOIN keeps stock that belongs to no object and calls it 'склад'. Rows with both
    // quantities at zero are dropped, so an emptied place disappears from the list. The fixed
    // order lets tests compare whole arrays.
    const stock = app.expoDb.getAllSync<{name: string; place: string; own: number; his: number}>(
      `SELECT m.name, coalesce(o.name, 'склад') AS place, own_qty AS own, s.customer_qty AS his
       FROM material_stock s JOIN materials m ON m.id = material_id
       LEFT JOIN objects o ON o.id = object_id
       WHERE own_qty OR s.customer_qty ORDER BY m.name, place`,
    );
    // Deleted operations do not count. If none are left, sum gives NULL, which the division by 100
    // turns into 0 ₽.
    const [cash] = app.expoDb.getAllSync<{paid: number}>(
      'SELECT sum(amount) AS paid FROM cash_ops WHERE deleted_at IS NULL',
    );
    return [
      ...stock.map(({name, place, own, his}) => `${name} ${place} ${own}${his ? `+${his}` : ''}`),
      `${cash!.paid / 100} ₽`,
    ];
  });
}

/** The button of a line lies under what the line shows; a photo there has a button of its own. */
const openLine = (line: Locator) => line.click({force: true, position: {x: 80, y: 16}});

async function openHistory(page: Page): Promise<void> {
  await page.getByRole('tab', {name: 'Склад'}).click();
  await button(page, 'История').click();
}

// One set of books runs through the whole test, so each expected sum builds on the steps before
// it.
test('material is bought, brought by the customer, corrected and split', async ({page}) => {
  const {wanted} = await openBooks(page);
  await page.getByRole('tab', {name: 'Склад'}).click();
  await button(page, 'Приход вручную').first().click();
  await page.getByLabel('Поставщик').fill('База');
  await radio(page, 'Кабель').click();
  // The field takes an expression: 60+40 becomes 100 m, which at 50 ₽ makes 5 000 ₽.
  await quantities(page).fill('60+40');
  await page.getByLabel('Цена за единицу').fill('50');
  await button(page, 'Ещё позиция').click();
  // The second position is still empty, and that alone must hold the purchase back.
  await expect(button(page, 'Провести приход')).toBeDisabled();
  await radio(page, 'Гофра').last().click();
  await quantities(page).last().fill('10');
  // A zero price raises a question; going back keeps the form open for a real one. 10 m at 12,5 ₽
  // add 125 ₽ to the 5 000 ₽.
  await page.getByLabel('Цена за единицу').last().fill('0');
  await button(page, 'Провести приход').click();
  await answer(page, '«Гофра» - в себестоимость', 'Вернуться');
  await page.getByLabel('Цена за единицу').last().fill('12,5');
  await expect(shown(page, '5 125 ₽')).toBeVisible();
  await pressTwice(page, 'Провести приход');
  // books() does not retry, so the return to the tabs has to be seen before it reads.
  await expect(page.getByRole('tab', {name: 'Склад'})).toBeVisible();
  expect(await books(page)).toEqual([
    'Гофра склад 10',
    'Кабель склад 100',
    'Коронка склад 1',
    '6125 ₽',
  ]);

  // Opened from the wish, the form takes over its 7 m and the fact that they are the customer's:
  // no price is asked for, and the cash sum does not grow.
  await page.goto(`/purchase/new?buyId=${wanted}`);
  await expect(quantities(page)).toHaveValue('7');
  await expect(shown(page, /^Материал заказчика: в ДДС ничего не уйдёт/)).toBeVisible();
  await expect(page.getByLabel('Цена за единицу')).toBeHidden();
  await button(page, 'Провести приход').click();
  await openHistory(page);
  const purchase = page.getByRole('button', {name: /^Закупка · База/});
  await openLine(purchase);
  // 12 m at 12,5 ₽ make 150 ₽ in place of 125 ₽, so the purchase rises to 5 150 ₽.
  await quantities(page).last().fill('12');
  await pressTwice(page, 'Сохранить изменения');
  await expect(purchase).toHaveAccessibleName(/5\s150/);

  await openLine(purchase);
  // Only the cable is switched to the house; the rest stays in the warehouse, and one history line
  // becomes two. Splitting moves no money: 5 150 ₽ and the drill are still 6 150 ₽. The house then
  // holds 100 bought metres plus the customer's 7.
  await page.getByRole('button', {name: /^Разделить на два места/}).click();
  await page.getByRole('switch', {name: /^Кабель/}).click();
  await radio(page, 'Дом').last().click();
  await pressTwice(page, 'Разделить');
  await expect(purchase).toHaveCount(2);
  expect(await books(page)).toEqual([
    'Гофра склад 12',
    'Кабель Дом 100+7',
    'Коронка склад 1',
    '6150 ₽',
  ]);

  await page.goto('/writeoff/new');
  await radio(page, 'Кабель').click();
  await radio(page, 'Дом').click();
  await button(page, 'Открыть объект').click();
  await button(page, 'Вернуть заказчику').click();
  await answer(page, 'Кабель - 7 м', 'Да, забрал');
  await expect(button(page, 'Вернуть заказчику')).toBeHidden();
  // toContain compares whole entries, so 'Кабель Дом 100+7' would not pass: the customer's metres
  // must be gone and the bought ones untouched.
  expect(await books(page)).toContain('Кабель Дом 100');
});

test('the price of a coil is asked about before each of its metres costs it', async ({page}) => {
  const {cable} = await openBooks(page);
  await page.evaluate(material_id => {
    // 68 ₽ a metre is the earlier price that both questions below compare with.
    const items = [{material_id, qty: 100, price: 68_00}];
    app.ledger.createManualPurchase(app.appDb, {doc_date: '2026-03-02', items}, app.seedDeps);
  }, cable);
  await page.getByRole('tab', {name: 'Склад'}).click();
  await button(page, 'Приход вручную').first().click();
  await radio(page, 'Кабель').click();
  await quantities(page).fill('1');
  const price = page.getByLabel('Цена за единицу');
  // The price of the whole coil is typed for a single metre. Entered as 100 m at 69 ₽, the sum is
  // the same 6 900 ₽, but the price is close to 68 ₽ and the purchase goes through.
  await price.fill('6900');
  await button(page, 'Провести приход').click();
  await answer(page, /«Кабель»: 6\s900\s₽ за м, а раньше было 68\s₽/, 'Исправить здесь');
  await quantities(page).fill('100');
  await price.fill('69');
  await button(page, 'Провести приход').click();
  await openHistory(page);
  // The total tells the two purchases apart: 6 900 ₽ here against 6 800 ₽ for the earlier one.
  await openLine(page.getByRole('button', {name: /^Закупка.*6\s900/}));
  await price.fill('690');
  await button(page, 'Сохранить изменения').click();
  const asked = /«Кабель»: 690\s₽ за м, а раньше было 68\s₽/;
  await answer(page, asked, 'Исправить закупку от 02.03.2026');
  // A locator is resolved anew at each use, so `price` now finds the field of the earlier
  // purchase. The filter leaves out any form that is still in the page but hidden.
  await expect(price.filter({visible: true})).toHaveValue('68');
});

test('a purchase takes what was written off of it along to its right object', async ({page}) => {
  const {cable} = await openBooks(page);
  const id = await page.evaluate(material_id => {
    const {appDb: db, expoDb, seedDeps: deps, ledger} = app;
    // The house is read before the second object is created: the query has no order, and the first
    // row is taken.
    const [house] = expoDb.getAllSync<{id: string}>('SELECT id FROM objects');
    ledger.createObject(db, {name: 'Дача'}, deps);
    const place = {object_id: house!.id};
    const items = [{material_id, qty: 50, price: 5000}];
    const bought = {doc_date: deps.now().slice(0, 10), items, ...place};
    const id = ledger.createManualPurchase(db, bought, deps);
    ledger.createManualWriteoff(db, {material_id, qty: 40, ...place}, deps);
    return id;
  }, cable);
  await page.goto(`/purchase/new?editId=${id}`);
  await radio(page, 'Дача').click();
  await button(page, 'Сохранить изменения').click();
  await answer(page, /«Кабель»: списано 40\sм на «Дом», станет 40\sм на «Дача»/, 'Перенести');
  await expect(button(page, 'Сохранить изменения')).toBeHidden();
  // 50 m bought less 40 written off leave 10 at the new object, and nothing at the house to list.
  // The money stays as it was: 50 × 50 ₽ and the drill make 3 500 ₽.
  expect(await books(page)).toEqual(['Кабель Дача 10', 'Коронка склад 1', '3500 ₽']);
});

test('a purchase is corrected at once after the write-off that stood against it was deleted', async ({
  page,
}) => {
  const {cable} = await openBooks(page);
  const id = await page.evaluate(material_id => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const items = [{material_id, qty: 10, price: 5000}];
    const id = ledger.createManualPurchase(db, {doc_date: '2026-03-02', items}, deps);
    // With 8 of the 10 m written off, cutting the purchase to 2 m would leave the stock 6 m short,
    // so the save below is stopped with questions.
    ledger.createManualWriteoff(db, {material_id, qty: 8, for_date: '2026-03-03'}, deps);
    return id;
  }, cable);
  await page.goto(`/purchase/new?editId=${id}`);
  await quantities(page).fill('2');
  await button(page, 'Сохранить изменения').click();
  await answer(page, 'Возврат уже списан?', 'Списано другое');
  await answer(page, 'Материал уже списан', 'Списание от 03.03.2026');
  await button(page, 'Удалить').click();
  await page.getByRole('dialog').getByRole('button', {name: 'Удалить'}).click();
  await expect(button(page, 'Вернуть удалённое')).toBeVisible();
  // The quantity is not typed again: the form must have kept its 2 m while the write-off was
  // opened and deleted.
  await button(page, 'Сохранить изменения').click();
  await expect(button(page, 'Сохранить изменения')).toBeHidden();
  expect(await books(page)).toEqual(['Кабель склад 2', 'Коронка склад 1', '1100 ₽']);
});

test('material is used up, a tool is marked, both are deleted and one is brought back', async ({
  page,
}) => {
  const {cable} = await openBooks(page);
  await page.evaluate(material_id => {
    const items = [{material_id, qty: 100, price: 5000}];
    const input = {doc_date: '2026-03-02', supplier: 'База', items};
    app.ledger.createManualPurchase(app.appDb, input, app.seedDeps);
  }, cable);
  await page.getByRole('tab', {name: 'Склад'}).click();
  await button(page, 'Списать').click();
  await radio(page, 'Коронка').click();
  // Marking a use needs an object, because that is where the share of the tool's cost goes.
  await expect(button(page, 'Отметить использование')).toBeDisabled();
  await radio(page, 'Дом').click();
  await pressTwice(page, 'Отметить использование');
  await expect(shown(page, 'В себестоимость объекта - 250 ₽.')).toBeVisible();
  await button(page, 'Готово').click();

  await button(page, 'Списать').click();
  await radio(page, 'Кабель').click();
  await expect(shown(page, 'На складе 100 м, средняя 50 ₽')).toBeVisible();
  await quantities(page).fill('30');
  await pressTwice(page, 'Списать');
  // 70 m, not the 40 that a write-off made twice would leave. The drill is still in stock after
  // its use, and neither step touches the cash.
  const written = ['Кабель склад 70', 'Коронка склад 1', '6000 ₽'];
  await expect(async () => expect(await books(page)).toEqual(written)).toPass();

  await button(page, 'История').click();
  const use = page.getByRole('button', {name: /^Использовано · Коронка/});
  const writeoff = page.getByRole('button', {name: /^Списание · Кабель/});
  // Waiting for the line to vanish keeps the next step from acting on a list that still shows it.
  const remove = async (line: Locator) => {
    await openLine(line);
    await button(page, 'Удалить').click();
    await page.getByRole('dialog').getByRole('button', {name: 'Удалить'}).click();
    await expect(line).toBeHidden();
  };
  await remove(writeoff);
  await button(page, 'Вернуть удалённое').click();
  await expect(writeoff).toBeVisible();
  await remove(use);
  await remove(writeoff);
  await button(page, 'Назад').click();
  // Deleting the write-off gives back its 30 m; the other entries stay the same.
  const returned = ['Кабель склад 100', ...written.slice(1)];
  await expect(async () => expect(await books(page)).toEqual(returned)).toPass();

  await page.getByRole('tab', {name: 'Ещё'}).click();
  await page.getByRole('button', {name: /^Данные и копии/}).click();
  await page.getByRole('button', {name: /^Корзина/}).click();
  const restore = button(page, 'Вернуть «Списание · Кабель, 30 м»');
  // Two presses must restore one record only: the stock ends at 70 m, and the use of the drill is
  // still waiting in the trash.
  await restore.dblclick({delay: 100});
  await expect(restore).toBeHidden();
  await expect(button(page, 'Вернуть «Использование · Коронка»')).toBeVisible();
  expect(await books(page)).toEqual(written);
});

test('the photo of a receipt survives an abandoned edit and goes with a saved one', async ({
  page,
}) => {
  await openBooks(page);
  // Lists the stored files themselves, so a photo deleted too early or left behind shows up
  // whatever the screens say.
  const photos = () => page.evaluate(() => app.files.listFiles(`${app.files.documents}photos/`));
  const viewer = page.getByLabel('Просмотр фото');
  // Takes the photo off the open form and stops there. The caller then either leaves or saves, and
  // that decides the fate of the file.
  const removePhoto = async () => {
    await openLine(page.getByRole('button', {name: /^Закупка · База/}));
    await button(page, 'Открыть фото').click();
    await viewer.getByRole('button', {name: 'Удалить'}).click();
    const question = page.getByRole('dialog', {name: 'Удалить фото?'});
    await question.getByText('Удалить', {exact: true}).click();
    await expect(button(page, 'Из галереи')).toBeVisible();
  };
  await page.getByRole('tab', {name: 'Склад'}).click();
  await button(page, 'Приход вручную').first().click();
  await page.getByLabel('Поставщик').fill('База');
  await radio(page, 'Гофра').click();
  await quantities(page).fill('1');
  await page.getByLabel('Цена за единицу').fill('1');
  // The wait is set up before the click, or the event could fire with nobody listening.
  const chosen = page.waitForEvent('filechooser');
  await button(page, 'Из галереи').click();
  const photo = {name: 'чек.png', mimeType: 'image/png', buffer: await page.screenshot()};
  await (await chosen).setFiles(photo);
  await expect(button(page, 'Открыть фото')).toBeVisible();
  await expect(button(page, 'Из галереи')).toBeHidden();
  await button(page, 'Провести приход').click();

  await button(page, 'История').click();
  await button(page, 'Открыть фото чека').click();
  await viewer.getByText('двойное касание или два пальца - увеличить').click();
  await viewer.getByRole('button', {name: 'Закрыть'}).click();
  await removePhoto();
  await button(page, 'Назад').click();
  await answer(page, 'Уйти без сохранения?', 'Уйти');
  // The edit was abandoned, so the file has to be there still.
  expect(await photos()).toHaveLength(1);
  await removePhoto();
  await button(page, 'Сохранить изменения').click();
  await expect(button(page, 'Сохранить изменения')).toBeHidden();
  expect(await photos()).toEqual([]);
});

test('what was bought under a new name is typed once', async ({page}) => {
  await openBooks(page);
  await page.evaluate(() => {
    // A short list is shown whole, without a search.
    for (const name of ['Бокс', 'Гильза', 'Клемма', 'Муфта']) {
      app.ledger.createMaterial(app.appDb, {name, unit: 'шт', is_consumable: false}, app.seedDeps);
    }
  });
  await page.getByRole('tab', {name: 'Склад'}).click();
  await button(page, 'Приход вручную').first().click();
  // Two positions are filled side by side: the last gets a new material, the first an existing
  // one, and each choice must land in its own position.
  await button(page, 'Ещё позиция').click();
  await page.getByLabel('Материал - поиск, от 3 букв').last().fill('Лоток');
  await button(page, 'Завести «Лоток»').click();
  await expect(page.getByLabel('Название *')).toHaveValue('Лоток');
  await button(page, 'Добавить').click();
  await expect(radio(page, 'Лоток')).toBeChecked();
  await page.getByLabel('Материал - поиск, от 3 букв').first().fill('Клеммник');
  await button(page, 'Новый материал').click();
  await expect(page.getByLabel('Название *')).toHaveValue('Клеммник');
  // The changed name is close to an existing card, which is then offered; taking it puts the
  // purchase on 'Клемма' instead of a new material.
  await page.getByLabel('Название *').fill('Клеммы');
  await page.getByRole('button', {name: /^Клемма.*это он$/}).click();
  // 5 and 2 pieces at 100 ₽ make 700 ₽, which with the drill is 1 700 ₽.
  for (const [index, qty] of ['5', '2'].entries()) {
    await page.getByLabel('Количество, шт').nth(index).fill(qty);
    await page.getByLabel('Цена за единицу, ₽').nth(index).fill('100');
  }
  // The browser's back and the form's own button must both ask. Staying must keep the entries, as
  // the purchase is posted afterwards without retyping.
  for (const leave of [
    () => page.evaluate(() => history.back()),
    () => button(page, 'Назад').click(),
  ]) {
    await leave();
    await answer(page, 'Уйти без сохранения?', 'Остаться');
  }
  await button(page, 'Провести приход').click();
  await expect
    .poll(() => books(page))
    .toEqual(['Клемма склад 5', 'Коронка склад 1', 'Лоток склад 2', '1700 ₽']);

  await page.goto('/buy/edit');
  await page.getByLabel('Из номенклатуры - поиск, от 3 букв').fill('Герметик');
  await button(page, 'Записать «Герметик»').click();
  await expect(page.getByLabel('Или название')).toHaveValue('Герметик');
});

test('sticks that were typed as metres are counted anew for the sum that was paid', async ({
  page,
}) => {
  await openBooks(page);
  await page.goto('/purchase/new');
  await button(page, 'Новый материал').click();
  await page.getByLabel('Название *').fill('Гофра жёсткая 2,5 м');
  await page.getByRole('button', {name: /^Гофра.*это он$/}).click();
  await answer(page, /10 шт по 2,5\s?м - это 25\s?м\. Цена тоже за м\./);
  // 16 is the number of sticks: 16 × 420 ₽ = 6 720 ₽. In metres they are 16 × 2,5 = 40, which at
  // the same price would come to 16 800 ₽.
  await quantities(page).fill('16');
  await page.getByLabel('Цена за единицу, ₽').fill('420');
  await button(page, 'Провести приход').click();
  await expect.poll(() => books(page)).toContain('Гофра склад 16');
  await openHistory(page);
  await openLine(page.getByRole('button', {name: /^Закупка.*6\s720/}));
  await quantities(page).fill('40');
  await button(page, 'Сохранить изменения').click();
  // Keeping the paid sum corrects the metres alone, so the cash stays at 6 720 ₽ plus the drill's
  // 1 000 ₽.
  await answer(page, /Закупка стоила 6\s720\s₽, а теперь 16\s800\s₽/, 'Оставить 6\u00a0720\u00a0₽');
  await expect.poll(() => books(page)).toEqual(['Гофра склад 40', 'Коронка склад 1', '7720 ₽']);
});

test('sacks that were entered as kilos are counted anew with what was used of them', async ({
  page,
}) => {
  await openBooks(page);
  const id = await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const glue = {name: 'Клей 25 кг', unit: 'кг', is_consumable: false};
    const material_id = ledger.createMaterial(db, glue, deps);
    // 8 sacks at 500 ₽ cost 4 000 ₽, the sum kept below.
    const items = [{material_id, qty: 8, price: 500_00}];
    const id = ledger.createManualPurchase(db, {doc_date: '2026-03-02', items}, deps);
    ledger.createManualWriteoff(db, {material_id, qty: 2, object_id: null}, deps);
    return id;
  });
  await page.goto(`/purchase/new?editId=${id}`);
  await page.getByLabel('Количество, кг').fill('200');
  await button(page, 'Сохранить изменения').click();
  await answer(page, 'Закупка стоила', 'Оставить 4\u00a0000\u00a0₽');
  // Going from 8 to 200 is a factor of 25, so the 2 written off become 50, and 200 − 50 leaves 150
  // kg.
  await answer(page, /«Клей 25 кг»: списано 2\sкг, станет 50\sкг/, 'Пересчитать');
  await expect.poll(() => books(page)).toContain('Клей 25 кг склад 150');
});

test('no second card is made of a material unasked', async ({page}) => {
  await openBooks(page);
  await page.evaluate(() => {
    const card = {name: 'Коробка Tyco 80х80', unit: 'шт', is_consumable: false};
    app.ledger.createMaterial(app.appDb, card, app.seedDeps);
  });
  const name = page.getByLabel('Название *');
  const known = page.getByRole('button', {name: /^Коробка Tyco 80х80.*это он$/});
  await page.getByRole('tab', {name: 'Склад'}).click();
  await button(page, 'Новый материал').click();
  // The start of a name is enough to offer the card, and a different size rules it out. Letter
  // case, or * in place of х, makes no difference.
  await name.fill('Коробка Tyco');
  await expect(known).toBeVisible();
  await name.fill('Коробка Tyco 100х100');
  await expect(known).toBeHidden();
  await name.fill('коробка tyco 80*80');
  await expect(known).toBeVisible();
  await button(page, 'Добавить').click();
  // The s flag lets the dot run across line breaks in the question's text.
  await answer(
    page,
    /Такой материал уже есть.*«Коробка Tyco 80х80», остаток 0\sшт/s,
    'Открыть его',
  );
  await expect(shown(page, 'Движений пока нет.')).toBeVisible();
  await expect(name).toHaveValue('Коробка Tyco 80х80');
});
