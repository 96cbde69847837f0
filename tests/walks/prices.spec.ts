/*
 * Takes the price list out of the app as a workbook, changes it as a spreadsheet program would,
 * and brings it back by file choice or by a share. The workbook is unzipped into its parts, one
 * sheet is edited as text and all is zipped again, so the app reads its own format with real
 * changes in it. The last walk is about long lists and checks that they can be scrolled to the
 * end.
 */
import {readFile} from 'node:fs/promises';
import type {Page} from '@playwright/test';
import {strFromU8, strToU8, unzipSync, zipSync} from 'fflate';
import {expect, test} from './fixtures';
import {openTabs, shown} from './opening';
import {fileOf} from './picked-files';
import {chooseFiles} from './price-steps';
import {button} from './steps';

const SHEET = 'xl/worksheets/sheet1.xml';

/** The price list for editing, as the app hands it over. */
async function download(page: Page): Promise<Record<string, Uint8Array>> {
  // The wait starts before the click, or a quick download could be missed.
  const handedOver = page.waitForEvent('download');
  await button(page, 'Скачать для правки в Excel').click();
  return unzipSync(await readFile(await (await handedOver).path()));
}

/** What a spreadsheet program does to it. */
function edited(workbook: Record<string, Uint8Array>, edit: (sheet: string) => string): Buffer {
  const sheet = strToU8(edit(strFromU8(workbook[SHEET]!)));
  // Only the sheet is replaced; the other parts go back as they came, since a workbook is not
  // readable without them.
  return Buffer.from(zipSync({...workbook, [SHEET]: sheet}));
}

const text = (value: string) => `<is><t>${value}</t></is>`;
/**
 * The texts stand inside the cells, so no shared table of strings has to be extended. Neither row
 * nor cells carry an address, and their order alone makes them name, unit and price.
 */
const addedRow = `<row><c t="inlineStr">${text('Монтаж щита')}</c><c t="inlineStr">${text('шт')}</c><c><v>4500</v></c></row>`;

test('a price list edited in a spreadsheet comes back, without a network', async ({
  page,
  context,
}) => {
  await openTabs(page);
  await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const works = [
      ['Розетка', 50000],
      ['Штроба', 30000],
      ['Выключатель', 40000],
    ] as const;
    for (const [name, default_price] of works) {
      ledger.createWorkType(db, {name, unit: 'шт', default_price}, deps);
    }
    // The house is made after the works and so receives their prices; that is why two updates on
    // objects are reported later.
    ledger.createObject(db, {name: 'Дом'}, deps);
  });
  await page.goto('/settings/prices');
  const workbook = await download(page);
  // Each replacement changes the first match only. Prices stand in the sheet in rubles, so 50000
  // in the books is found as 500. The switch at 400 is left as it was.
  const file = edited(workbook, sheet =>
    sheet
      .replace('<v>500</v>', '<v>650</v>')
      .replace('Штроба', 'Штробление стен')
      .replace('<v>300</v>', '<v>350</v>')
      .replace('</sheetData>', `${addedRow}</sheetData>`),
  );

  await button(page, 'Фото или файл').click();
  await context.setOffline(true);
  await expect(shown(page, /^Нужна сеть - файлы/)).toBeVisible();
  // A PDF needs the model and therefore the network, while the workbook below is read on the
  // phone.
  await chooseFiles(page, 'Файл', fileOf('Смета.pdf', '%PDF-1.7'));
  await button(page, 'Проверить').click();
  const dialog = page.getByRole('dialog');
  await expect(dialog).toContainText('Нет сети');
  await dialog.getByRole('button', {name: 'Понятно'}).click();
  // Takes the PDF off the list, so that the next check has only the workbook to read.
  await page.getByRole('button', {name: /Смета.pdf/}).click();

  await chooseFiles(page, 'Файл', fileOf('Прайс.xlsx', file));
  await button(page, 'Проверить').click();
  await expect(shown(page, '500 ₽ → 650 ₽ за шт')).toBeVisible();
  // The renamed row is still recognised as «Штроба»: its new price is taken and its new name is
  // not.
  await expect(shown(page, /^Из файла беру только цены.*«Штроба»/)).toBeVisible();
  await button(page, 'Монтаж щита, править').click();
  // A correction made in the review wins over the file: 4700 is saved, not 4500.
  await page.getByLabel('Цена за шт, ₽').fill('4700');
  await button(page, 'Сохранить в прайс (3)').click();
  await button(page, 'Обновить (2)').click();
  await expect(dialog).toContainText('новых работ: 1');
  await expect(dialog).toContainText('обновлено на объектах: 2');
  await dialog.getByRole('button', {name: 'Готово'}).click();

  await expect(page).toHaveURL(/\/settings\/prices$/);
  const prices = await page.evaluate(() =>
    app.expoDb.getAllSync('SELECT name, default_price AS price FROM work_types ORDER BY name'),
  );
  expect(prices).toEqual([
    {name: 'Выключатель', price: 40000},
    {name: 'Монтаж щита', price: 470000},
    {name: 'Розетка', price: 65000},
    {name: 'Штроба', price: 35000},
  ]);
});

test('a price list shared by another app lands in the review', async ({page}) => {
  await openTabs(page);
  await page.evaluate(() => {
    const work = {name: 'Розетка', unit: 'шт', default_price: 50000} as const;
    app.ledger.createWorkType(app.appDb, work, app.seedDeps);
  });
  await page.goto('/settings/prices');
  const file = edited(await download(page), sheet => sheet.replace('<v>500</v>', '<v>550</v>'));
  // The workbook goes into the browser as a plain array of numbers, because arguments are
  // serialized on the way, and is made into bytes again there.
  await page.evaluate(
    async bytes => {
      const {files} = app;
      const uri = files.fileIn(files.cache, 'shared', '1.xlsx');
      await files.writeBytes(uri, new Uint8Array(bytes));
      app.shareIn({files: [{uri, name: 'Прайс.xlsx', type: null, size: 2048}], type: null});
    },
    [...file],
  );
  await button(page, 'Прайс работ → в мой прайс').click();
  await button(page, 'Проверить').click();
  await expect(shown(page, '500 ₽ → 550 ₽ за шт')).toBeVisible();
});

test('the long lists of both price screens’ sheets scroll to their ends', async ({page}) => {
  await openTabs(page);
  const house = await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    // Made before any work exists, this house has none of them, so its price screen can offer all
    // twenty. The garage, made afterwards, has them all and gives the bulk change something to
    // update.
    const withoutWorks = ledger.createObject(db, {name: 'Дом'}, deps);
    // Numbers from 10 to 29 have two digits each, so sorting by name keeps their order and no name
    // is part of another.
    for (let n = 10; n < 30; n++) {
      ledger.createWorkType(db, {name: `Работа ${n}`, unit: 'шт', default_price: 50000}, deps);
    }
    ledger.createObject(db, {name: 'Гараж'}, deps);
    return withoutWorks;
  });
  const sheet = page.getByRole('dialog');
  async function scrollToLastWork(): Promise<void> {
    await sheet.getByText('Работа 10').hover();
    // One turn of the wheel may not reach the end, so it is repeated. The short timeout gives up
    // on a look soon enough to turn again.
    await expect(async () => {
      await page.mouse.wheel(0, 1000);
      await expect(sheet.getByText('Работа 29')).toBeInViewport({timeout: 500});
    }).toPass();
  }

  await page.evaluate(() => app.router.push('/settings/prices'));
  await button(page, 'Выбрать - поменять цены разом').click();
  await page.getByRole('checkbox', {name: /^Выбрать все/}).click();
  // Going back ends the choosing but stays on the price screen, where it can be started anew.
  await page.evaluate(() => history.back());
  await button(page, 'Выбрать - поменять цены разом').click();
  await page.getByRole('checkbox', {name: /^Выбрать все/}).click();
  for (const title of ['+ %', 'Дальше', 'Сохранить (20)']) await button(page, title).click();
  await expect(button(page, 'Обновить (20)')).toBeVisible();
  await scrollToLastWork();

  await page.goto(`/object/${house}/price?pull=1`);
  await scrollToLastWork();
});
