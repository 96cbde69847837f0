/*
 * Checks that a half-filled form survives being left through a notification, and that on return it
 * works with the books as they have become. Three forms are interrupted in turn: a new output, a
 * change to a saved output, and a purchase. Meanwhile the draft is posted, a material is merged
 * into another, or the object is deleted. After each, books reads the tables and must give the
 * exact list of records.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {openTabs, shown} from './opening';
import {answer, button, field} from './steps';

/** A house with one work and its cable, the same cable under another name, and a garage without records. */
async function openBooks(page: Page): Promise<{house: string; garage: string}> {
  await openTabs(page);
  return page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const work = {name: 'Прокладка кабеля', unit: 'м' as const, default_price: 9000};
    const work_type_id = ledger.createWorkType(db, work, deps);
    // Both materials get 100 m at 50 ₽ with no object, so they lie in stock. These purchases name
    // no supplier, which keeps them out of what books returns.
    const [cable] = ['Кабель', 'Провод'].map(name => {
      const material_id = ledger.createMaterial(db, {name, unit: 'м', is_consumable: false}, deps);
      const items = [{material_id, qty: 100, price: 5000}];
      ledger.createManualPurchase(db, {doc_date: '2026-03-01', items}, deps);
      return material_id;
    });
    // The norm makes an output write off cable by itself: 50 m × 0.2 = 10 m.
    ledger.upsertNorm(db, {work_type_id, material_id: cable!, qty_per_unit: 0.2}, deps);
    const [house, garage] = ['Дом', 'Гараж'].map(name => ledger.createObject(db, {name}, deps));
    return {house: house!, garage: garage!};
  });
}

/**
 * Gives each tap a date of its own, as the identifier is the same for them all.
 */
let taps = 0;

async function tapNotification(page: Page, data: Record<string, string>): Promise<void> {
  const tap = {identifier: 'walk', date: ++taps, data};
  await page.evaluate(given => app.tapNotification(given), tap);
}

/** Live outputs with what they wrote off, and the purchases with their places. */
function books(page: Page): Promise<string[]> {
  return page.evaluate(() => {
    const read = (query: string) => app.expoDb.getAllSync<{line: string}>(query);
    // Outputs come first, then purchases, and the expected lists rely on that. An output without a
    // live write-off gives no line, as the joins are inner, while a purchase without an object is
    // kept and shown as 'склад'.
    const rows = [
      ...read(`SELECT (o.total / 100) || ' ₽, ' || m.name || ' ' || cast(w.qty AS integer) AS line FROM outputs o
        JOIN writeoffs w ON w.output_id = o.id AND w.deleted_at IS NULL
        JOIN materials m ON m.id = w.material_id WHERE o.deleted_at IS NULL`),
      ...read(`SELECT p.supplier || ': ' || coalesce(o.name, 'склад') AS line FROM purchases p
        LEFT JOIN objects o ON o.id = p.object_id WHERE p.supplier IS NOT NULL`),
    ];
    return rows.map(({line}) => line);
  });
}

test('a form that notifications led away from goes on from the books as they are by then', async ({
  page,
}) => {
  const {house, garage} = await openBooks(page);
  await tapNotification(page, {route: `/object/${house}`});
  await button(page, 'Выработка вручную').click();
  await field(page, /^Объём, м/).fill('50');

  await tapNotification(page, {open: 'buy'});
  await page.getByRole('tab', {name: 'Работы'}).filter({visible: true}).click();
  // The unfinished output is reached from the list of works this time, not by going back, and must
  // still hold its 50 m.
  await shown(page, /^Дом · вручную/).click();
  await expect(field(page, /^Объём, м/)).toHaveValue('50');
  await button(page, 'Провести выработку').click();
  await expect(shown(page, 'Прокладка кабеля: 50 м')).toBeVisible();
  const stale = shown(page, 'Этот черновик уже проведён или удалён.');
  // How many screens lie between is not fixed, so each try takes one step back and looks for a
  // second. The old form, once reached, must refuse to post the draft again.
  await expect(async () => {
    await page.goBack();
    await expect(stale).toBeVisible({timeout: 1000});
  }).toPass();
  await expect(button(page, 'Провести выработку')).toBeHidden();
  // 50 m × 90 ₽ = 4500 ₽, a single output with its 10 m of cable.
  expect(await books(page)).toEqual(['4500 ₽, Кабель 10']);

  await page.goBack();
  await shown(page, 'Прокладка кабеля: 50 м').click();
  await field(page, /^Зона/).fill('этаж 2');
  await tapNotification(page, {open: 'buy'});
  await page
    .getByRole('tab', {name: /^Всего/})
    .filter({visible: true})
    .click();
  await button(page, /^Кабель ср/).click();
  // The cable that the open form wrote off is merged into the wire, so by the time of saving its
  // material has gone.
  await button(page, /^Объединить с другим материалом/).click();
  await page
    .getByRole('radio', {name: /^Провод/})
    .filter({visible: true})
    .click();
  await answer(page, 'Объединить?', 'Объединить');
  const save = button(page, 'Сохранить изменения');
  await expect(async () => {
    // It may have come up since the last look: one step more would leave it.
    if (!page.url().includes('/output/')) await page.goBack();
    expect(page.url()).toContain('/output/');
  }).toPass();
  await expect(field(page, /^Зона/)).toHaveValue('этаж 2');
  await save.click();
  await expect(save).toBeHidden();
  // The saved output now takes its 10 m from the wire, and its sum is unchanged.
  expect(await books(page)).toEqual(['4500 ₽, Провод 10']);

  await tapNotification(page, {route: `/object/${garage}`});
  await button(page, 'Закупка вручную').click();
  await field(page, 'Поставщик').fill('База');
  await page.getByRole('radio', {name: 'Провод'}).filter({visible: true}).click();
  await field(page, 'Количество, м').fill('7');
  await field(page, /^Цена за единицу/).fill('20');
  const chosen = page.waitForEvent('filechooser');
  await button(page, 'Из галереи').click();
  // While the file chooser is open the photo counts as being added and the button is locked; the
  // file is handed over only afterwards.
  await expect(button(page, 'Фото добавляется…')).toBeDisabled();
  const photo = {name: 'чек.png', mimeType: 'image/png', buffer: await page.screenshot()};
  await (await chosen).setFiles(photo);
  await expect(button(page, 'Провести приход')).toBeEnabled();

  // Deletes the very object that the open purchase is meant for. The form must then hide its
  // posting button until another place is chosen, here the stock.
  await tapNotification(page, {route: `/object/${garage}`});
  await button(page, /^Удалить объект/).click();
  await answer(page, 'Удалить объект?', 'Удалить');
  await expect(shown(page, 'Объект удалён - выберите другой.')).toBeVisible();
  await expect(button(page, 'Провести приход')).toBeHidden();
  await page.getByRole('radio', {name: 'На склад'}).filter({visible: true}).click();
  await button(page, 'Провести приход').click();
  await expect(button(page, 'Провести приход')).toBeHidden();
  expect(await books(page)).toEqual(['4500 ₽, Провод 10', 'База: склад']);
});
