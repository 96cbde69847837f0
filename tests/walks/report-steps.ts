/*
 * Shared steps of the report walks: one prepares a draft straight through the ledger, the other
 * takes a sent link from the clipboard. Both end by checking the screen or the message, so a
 * caller can go on at once.
 */
import type {Page} from '@playwright/test';
import {expect} from '@playwright/test';
import {openTabs} from './opening';
import {answer, button, giveConsent} from './steps';

/** The draft of a report on ten sockets at 350 ₽, and on so many further works that cost nothing. */
export async function openDraft(page: Page, further = 0): Promise<void> {
  await openTabs(page);
  await giveConsent(page);
  const house = await page.evaluate(count => {
    const {appDb: db, expoDb, seedDeps: deps, ledger} = app;
    ledger.createWorkType(db, {name: 'Розетка', unit: 'шт', default_price: 350_00}, deps);
    for (let number = 1; number <= count; number += 1) {
      ledger.createWorkType(db, {name: `Штроба ${number}`, unit: 'м', default_price: 0}, deps);
    }
    const object_id = ledger.createObject(db, {name: 'Дом'}, deps);
    const works = expoDb.getAllSync<{id: string}>('SELECT id FROM object_works');
    // Ten units of each work; the further ones cost 0, so the total stays 3 500 however long the
    // list grows.
    const items = works.map(({id}) => ({object_work_id: id, qty: 10}));
    ledger.createOutput(db, {object_id, work_date: '2025-03-10', items, writeoffs: []}, deps);
    return object_id;
  }, further);
  await page.goto(`/report/${house}`);
  await button(page, 'Новый отчёт').click();
  await expect(button(page, 'Отправить PDF')).toBeVisible();
}

/**
 * The default start fits work dated 10.03.2026; openDraft above dates its own a year earlier. The
 * end of the period is not compared.
 */
export async function copiedLink(page: Page, from = '10.03.2026 - '): Promise<string> {
  await answer(page, 'Текст скопирован');
  // The message comes first and the address on the line after it.
  const [message, url] = (await page.evaluate(() => navigator.clipboard.readText())).split('\n');
  expect(message).toContain(`Отчёт о работах: Дом, ${from}`);
  return url!;
}
