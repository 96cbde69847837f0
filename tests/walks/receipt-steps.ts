import type {Page} from '@playwright/test';
import {expect} from '@playwright/test';
import {openTabs} from './opening';
import {button, giveConsent} from './steps';

/** The card of a receipt's line, counted from 1. */
export const line = (page: Page, number: number) =>
  page.getByRole('group', {name: `Позиция ${number}`, exact: true});

/** The tabs over books with a house and a card for cable; gives the cable's id. */
export async function openWithCable(page: Page, {consent = true} = {}): Promise<string> {
  await openTabs(page);
  if (consent) await giveConsent(page);
  return page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    ledger.createObject(db, {name: 'Дом'}, deps);
    return ledger.createMaterial(db, {name: 'Кабель', unit: 'м', is_consumable: false}, deps);
  });
}

export async function book(page: Page): Promise<void> {
  await button(page, 'Провести приход').click();
  await expect(page).toHaveURL(/\/warehouse$/);
}

/** What is in stock at which price, what was paid for where, and the files: named ones and all. */
export function booked(page: Page) {
  return page.evaluate(() => {
    const rows = (query: string) => app.expoDb.getAllSync(query).map(row => Object.values(row));
    return {
      stock: rows(
        'SELECT name, stock_qty, unit, avg_price FROM materials WHERE stock_qty > 0 ORDER BY name',
      ),
      paid: rows(
        `SELECT amount, name FROM cash_ops c LEFT JOIN objects o ON o.id = object_id
        WHERE c.deleted_at IS NULL`,
      ),
      attached: rows('SELECT uri FROM purchase_photos ORDER BY uri').flat(),
      kept: app.files.listFiles(`${app.files.documents}receipts/`).sort(),
    };
  });
}

export async function choose(page: Page, way: string, file: string): Promise<void> {
  const chooser = page.waitForEvent('filechooser');
  await button(page, way).click();
  await (await chooser).setFiles(file);
}

export async function photograph(page: Page, count = 1): Promise<void> {
  await button(page, 'Чек на склад').click();
  for (let taken = 1; taken <= count; taken++) {
    await choose(page, 'Снять', 'assets/icon.png');
    await expect(button(page, 'Открыть фото')).toHaveCount(taken);
  }
}
