/*
 * Shared steps for walks about backup copies: reaching the screen of copies, starting a restore in
 * a newly opened app, and switching the server copy on from that screen.
 */
import type {Page} from '@playwright/test';
import {expect} from '@playwright/test';
import {openApp, shown} from './opening';
import {answer, button} from './steps';

export async function openCopies(page: Page): Promise<void> {
  await page.getByRole('tab', {name: 'Ещё'}).click();
  await button(page, /^Данные и копии/).click();
  await expect(page.getByRole('heading', {name: 'Резервная копия'})).toBeVisible();
}

export async function openRestoreOnNewPhone(page: Page): Promise<void> {
  await openApp(page);
  await button(page, 'Восстановить данные из копии').click();
}

/** Switches the cloud copy on and sends the first one; gives the key as it was shown. */
export async function enableCloud(page: Page): Promise<string> {
  await button(page, 'Включить копию на сервере').click();
  await answer(page, 'Хранить копию на сервере?', 'Даю согласие');
  // Six groups of four characters joined by hyphens. The key is read before the next tap confirms
  // that it was saved.
  const key = await shown(page, /^(\w{4}-){5}\w{4}$/).innerText();
  await button(page, 'Я сохранил ключ').click();
  await expect(shown(page, 'Последняя копия на сервере:')).toBeVisible();
  return key;
}
