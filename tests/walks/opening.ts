import type {Locator, Page} from '@playwright/test';
import {expect} from '@playwright/test';

/** A first start makes and fills the database: on a starved machine far more than an element's wait. */
const START = {timeout: 60_000};

export async function openApp(page: Page): Promise<void> {
  await page.goto('/');
  await expectReady(page);
}

/** A new user who skips the questions: the tabs over empty books. */
export async function openTabs(page: Page): Promise<void> {
  await openApp(page);
  await page.getByRole('button', {name: 'Настрою сам'}).click();
  await page.getByRole('button', {name: 'Объект добавлю позже'}).click();
  await expect(page.getByRole('tab', {name: 'Главная'})).toBeVisible();
}

/** Until the database is ready there is no text on the page, only the sign that it is loading. */
export async function expectReady(page: Page): Promise<void> {
  await expect(page.locator('#root')).toContainText(/\S/, START);
  await expect(page.getByText('Не удалось открыть базу.')).toBeHidden();
}

export async function expectNotOpened(page: Page, reason: string): Promise<void> {
  const message = page.getByText('Не удалось открыть базу.');
  await expect(message).toBeVisible(START);
  await expect(message).toContainText(reason);
}

/** A page of the app's origin without the app, from which its database files can be reached. */
export async function openBesideApp(page: Page): Promise<void> {
  await page.goto('/metadata.json');
  await expect(async () => {
    await page.evaluate(async () => {
      const root = await navigator.storage.getDirectory();
      const pool = await root.getDirectoryHandle('.opfs-sahpool');
      for await (const file of (await pool.getDirectoryHandle('.opaque')).values()) {
        // Refused while the app that was left still holds the file.
        await (await (file as FileSystemFileHandle).createWritable()).abort();
      }
    });
  }).toPass();
}

/** A text in sight: tabs that are not open stand in the page, too. */
export function shown(page: Page, text: string | RegExp, {exact = false} = {}): Locator {
  return page.getByText(text, {exact}).filter({visible: true});
}

/** The screen in view says this, whatever parts it draws it from. */
export async function expectShown(page: Page, ...texts: string[]): Promise<void> {
  for (const text of texts) {
    const escaped = text.replaceAll(/[.()+]/g, String.raw`\$&`).replaceAll(' ', String.raw`\s*`);
    await expect(page.locator('#root')).toContainText(new RegExp(escaped), {useInnerText: true});
  }
}

/** A start of the app, with the pass that it brings. */
export async function startAt(page: Page, path: string): Promise<void> {
  await page.goto(path);
  await expectReady(page);
}
