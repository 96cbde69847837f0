/*
 * Walks a report blank through its life in the browser: a spreadsheet is picked, the scripted
 * model maps its cells, a trial copy is downloaded, and the saved template fills a real report
 * before it is renamed, replaced and deleted. The two helpers turn a file chooser and a download
 * into plain calls. Between the steps the test looks at the files kept under templates, so a
 * leftover file fails it. The steps share one page and build on each other, so their order
 * matters.
 */
import {readFile} from 'node:fs/promises';
import type {Page} from '@playwright/test';
import {ACT_MAPPING, actBlank, cellsOf} from '../workbooks/act';
import {filesIn} from './devices';
import {expect, test} from './fixtures';
import {expectShown, shown} from './opening';
import {openDraft} from './report-steps';
import {answer, button} from './steps';

async function pick(page: Page, name: string): Promise<void> {
  // The wait starts before the click and is awaited after it: begun later it could miss the
  // chooser, awaited earlier it would hang.
  const chooser = page.waitForEvent('filechooser');
  await button(page, 'Выбрать .xlsx').click();
  const buffer = await actBlank();
  await (await chooser).setFiles({name, mimeType: 'application/octet-stream', buffer});
}

async function downloaded(page: Page, name: RegExp) {
  const handedOver = page.waitForEvent('download');
  await page.getByRole('button', {name}).click();
  const download = await handedOver;
  const cells = await cellsOf(await readFile(await download.path()));
  return {file: download.suggestedFilename(), cells};
}

test('a blank is mapped, tried out, filled with a report, replaced and deleted', async ({
  page,
  standIn,
}) => {
  await openDraft(page);
  const report = page.url();
  const files = () => filesIn(page, 'templates');
  await page.goto('/menu/refs');
  await shown(page, 'Мои бланки отчётов').click();
  await button(page, 'Загрузить бланк').click();
  await pick(page, 'Черновой.xlsx');
  await expect.poll(files).toHaveLength(1);
  // Leaving before the blank is mapped must drop its stored copy as well.
  await page.goBack();
  await expect(shown(page, 'Своих бланков пока нет.')).toBeVisible();
  await expect.poll(files).toEqual([]);

  const doubtful = {...ACT_MAPPING, notes: ['Не нашёл места для прораба']};
  // Two answers for two mappings: the 65 % one serves the new blank, the 90 % one its replacement
  // further down.
  standIn.model.script(
    'template_map',
    {mapping: doubtful, confidence: 0.65},
    {mapping: ACT_MAPPING, confidence: 0.9},
  );
  await button(page, 'Загрузить бланк').click();
  await pick(page, 'Акт Ромашка.xlsx');
  await button(page, 'Разметить бланк').click();
  await expectShown(page, 'Итого F20', 'Уверенность 65 %', 'Не нашёл места для прораба');
  // Saving stays closed here and opens once the preview has been downloaded.
  await expect(button(page, 'Сохранить шаблон')).toBeDisabled();
  const preview = await downloaded(page, /^Превью/);
  expect(preview.file).toMatch(/_Превью_Акт_Ромашка\.xlsx$/);
  expect(preview.cells('B8', 'F20')).toEqual(['Прокладка кабеля (пример)', 14_300]);
  // A double press must still leave one template, which the count below checks.
  await button(page, 'Сохранить шаблон').dblclick();
  await expect(button(page, 'Акт Ромашка')).toHaveCount(1);
  const [first] = await files();

  await page.goto(report);
  const sent = await downloaded(page, /Акт Ромашка/);
  // Ten sockets at 350 ₽ give 3 500 in F20, where the preview had its sample 14 300.
  expect(sent.cells('B3', 'B8', 'D8', 'F20')).toEqual(['Дом', 'Розетка', 10, 3_500]);
  await answer(page, 'Отправили заказчику?', 'Да');
  await expect(button(page, 'Заказчик принял')).toBeVisible();

  await page.goto('/settings/templates');
  await button(page, 'Акт Ромашка').click();
  await answer(page, 'Акт Ромашка', 'Переименовать');
  await page.getByLabel('Новое название').fill('КС-2');
  await button(page, 'Сохранить название').click();
  await button(page, 'КС-2').click();
  await answer(page, 'КС-2', 'Заменить бланк');
  await pick(page, 'Новый.xlsx');
  await button(page, 'Разметить бланк').click();
  await downloaded(page, /^Превью/);
  await button(page, 'Заменить бланк').click();
  await button(page, 'КС-2').click();
  // One file, and under another name: the replaced blank is gone from the disk, not kept beside
  // the new one.
  await expect.poll(files).toEqual([expect.not.stringContaining(first!)]);

  await answer(page, 'КС-2', 'Удалить');
  await answer(page, 'Удалить бланк?', 'Удалить');
  await expect(shown(page, 'Своих бланков пока нет.')).toBeVisible();
  await expect.poll(files).toEqual([]);
});
