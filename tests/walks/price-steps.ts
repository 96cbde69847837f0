import type {Page} from '@playwright/test';
import {expect} from '@playwright/test';
import type {ControlledStandIn} from '../server/controls';
import {openTabs, shown} from './opening';
import {fileOf} from './picked-files';
import {button, giveConsent} from './steps';

export async function chooseFiles(page: Page, tile: string, ...files: string[]) {
  const chooser = page.waitForEvent('filechooser');
  await button(page, tile).click();
  await (await chooser).setFiles(files);
  await expect(shown(page, 'убрать').first()).toBeVisible();
}

/** The model's answers to each file, in turn: files are read side by side. */
export function answerFiles(
  {services}: ControlledStandIn,
  answers: Record<string, (string | object)[]>,
): void {
  services.model = {
    ask({messages}) {
      const asked = JSON.stringify(messages[1]);
      const [, own = []] = Object.entries(answers).find(([name]) => asked.includes(name)) ?? [];
      const answer = own.shift() ?? '';
      const text = typeof answer === 'string' ? answer : JSON.stringify(answer);
      return Promise.resolve({text, toolCalls: []});
    },
  };
}

/** Books with a house that has sockets at 500 ₽, chasing at 300 ₽ that it lacks, and a card for cable. */
export async function openWithPrices(page: Page) {
  await openTabs(page);
  return page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const card = {name: 'Кабель ВВГнг-LS 3×1,5', unit: 'м', is_consumable: false};
    return {
      socket: ledger.createWorkType(db, {name: 'Розетка', unit: 'шт', default_price: 50000}, deps),
      house: ledger.createObject(db, {name: 'Дом'}, deps),
      chasing: ledger.createWorkType(db, {name: 'Штроба', unit: 'м', default_price: 30000}, deps),
      cable: ledger.createMaterial(db, card, deps),
    };
  });
}

/** Those books, with a price list read from a file and under review. */
export async function reviewPrices(page: Page, {model}: ControlledStandIn, reading: object) {
  await openWithPrices(page);
  await giveConsent(page);
  await page.goto('/price-import');
  model.script('price_import', {works: [], materials: [], norms: [], warnings: [], ...reading});
  await chooseFiles(page, 'Файл', fileOf('Прайс.csv', 'Щит;4000'));
  await button(page, 'Проверить').click();
}

/** Rubles by the work's name: in the default price list, and on objects. */
export function savedPrices(page: Page) {
  return page.evaluate(() => {
    const read = (query: string) =>
      Object.fromEntries(
        app.expoDb
          .getAllSync<{name: string; price: number}>(query)
          .map(({name, price}) => [name, price / 100]),
      );
    return {
      list: read('SELECT name, default_price AS price FROM work_types WHERE deleted_at IS NULL'),
      object: read('SELECT name, price FROM object_works JOIN work_types w ON w.id = work_type_id'),
    };
  });
}
