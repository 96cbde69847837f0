/*
 * Presses an export button, catches the file and unzips it in memory, so that walks can search the
 * sheet's raw XML. The download is awaited before the click, so it can't be missed.
 */
import {readFile} from 'node:fs/promises';
import type {Page} from '@playwright/test';
import {strFromU8, unzipSync} from 'fflate';
import {button} from './steps';

/** The first sheet of the workbook that the button hands over. */
export async function downloaded(page: Page, name: string): Promise<{file: string; sheet: string}> {
  const handedOver = page.waitForEvent('download');
  await button(page, name).click();
  const download = await handedOver;
  const parts = unzipSync(await readFile(await download.path()));
  return {
    file: download.suggestedFilename(),
    sheet: strFromU8(parts['xl/worksheets/sheet1.xml']!),
  };
}
