/*
 * Holds locators and small steps for the walks; its locators for buttons and text fields skip
 * hidden matches, so a hidden element of the same name doesn't get in the way.
 */
import type {Page} from '@playwright/test';
import {expect} from '@playwright/test';

export const button = (page: Page, name: string | RegExp) =>
  page.getByRole('button', {name, exact: true}).filter({visible: true});

/** Expects the dialog, and answers it. */
export async function answer(page: Page, text: string | RegExp, name = 'Понятно'): Promise<void> {
  const dialog = page.getByRole('dialog');
  await expect(dialog).toContainText(text);
  // Looked for inside the dialog, as the page behind may have a button of the same name.
  await dialog.getByRole('button', {name, exact: true}).click();
}

export const giveConsent = (page: Page) =>
  page.evaluate(() => app.identity.giveAiConsent(app.appDb, app.seedDeps));

export const field = (page: Page, name: string | RegExp) =>
  page.getByRole('textbox', {name, exact: true}).filter({visible: true});
