/*
 * Walks through the whole app: a new user's path to a first purchase, then every route over filled
 * books. Each visit starts the app, opens the path, lets the screen redraw while its records are
 * marked deleted, and goes back. Further tests check that forms name their object and that an open
 * form picks up photos attached by an owner's command.
 */
import {beforeAll, describe, expect, it} from '@jest/globals';
import {screen} from '@testing-library/react-native';
import {appDb, expoDb, seedDeps} from '#/db/app-db';
import {sha1Sync} from '#/sync/name-ids';
import {applyOwnerCommand} from '#/team/owner/commands/application';
import {fill, goBack, open, press, settle, startApp} from './app';
import type {FilledBooks} from './filled-books';
import {fillBooks} from './filled-books';
import {LEADING_ON, ON_RECORDS, pathOf, ROUTES} from './routes';

/** Meanwhile the sync has deleted whatever an open screen shows. */
async function withoutRecords(work: () => Promise<void>): Promise<void> {
  // Asks the schema which tables have a deleted_at column, so a new table with one is covered
  // without a change here.
  const tables = expoDb
    .getAllSync<{name: string}>(
      `SELECT name FROM sqlite_master WHERE type = 'table'
        AND EXISTS (SELECT 1 FROM pragma_table_info(sqlite_master.name) WHERE name = 'deleted_at')`,
    )
    .map(({name}) => name);
  const changeAll = (change: string) =>
    expoDb.execSync(tables.map(name => `UPDATE ${name} SET ${change}`).join(';'));
  // The marker 'gone' tells these rows from those deleted earlier; only the marked ones are
  // brought back below.
  changeAll(`deleted_at = 'gone' WHERE deleted_at IS NULL`);
  await work();
  changeAll(`deleted_at = NULL WHERE deleted_at = 'gone'`);
}

// Has to run before the books are filled, as it expects a single row in cash_ops. Filling happens
// in the beforeAll of the describe below, which runs after this test.
it('takes a new user through the onboarding to a first purchase', async () => {
  const app = await startApp();
  await press('checkbox', /Электромонтаж/);
  await press('button', /^Дальше/);
  await press('button', 'Пропустить');
  await press('button', 'Объект добавлю позже');

  await press('tab', 'Склад');
  await press('button', 'Приход вручную');
  await press('radio', 'Гофротруба ПВХ 20 мм');
  await fill('Количество, м', '60+40');
  await fill(/^Цена за единицу/, '50');
  await press('button', 'Провести приход');

  expect(app.getPathname()).toBe('/warehouse');
  expect(screen.getByText(/100\sм/)).toBeTruthy();
  // The field adds up 60+40 to 100 m; at 50 roubles each that is 5000 roubles, stored as 500000
  // hundredths.
  expect(expoDb.getAllSync('SELECT amount FROM cash_ops')).toEqual([{amount: 500000}]);
});

describe('over filled books', () => {
  let books: FilledBooks;
  beforeAll(() => {
    books = fillBooks();
  });

  async function visit(route: string, query = ''): Promise<void> {
    const path = pathOf(route, books);
    const app = await startApp();
    await open(path + query);
    // The pathname carries no query, so it is compared with path alone.
    if (!LEADING_ON.includes(route)) expect(app.getPathname()).toBe(path);
    await withoutRecords(settle);
    await goBack();
  }

  it.each(ROUTES)('opens %s', route => visit(route));

  it.each(ON_RECORDS)('opens %s with %s', (route, parameter, record) =>
    visit(route, `?${parameter}=${books[record]}`),
  );

  // OBJECT and REPORT hold the places of ids, because the books are still empty when this table is
  // built.
  it.each([
    ...['output', 'purchase', 'cash', 'writeoff'].map(kind => `/${kind}/new?objectId=OBJECT`),
    ...['/buy/edit?objectId=OBJECT', '/move/new?from=OBJECT', '/voice?objectId=OBJECT'],
    ...['/receipt?objectId=OBJECT', '/object/OBJECT/price', '/report/OBJECT/REPORT'],
  ])('names the object on which %s opens', async route => {
    const {object, report} = books;
    await startApp();
    await open(route.replace('OBJECT', object).replace('REPORT', report));
    expect(screen.getByText('Дом на Лесной')).toBeTruthy();
    await goBack();
  });

  it.each(['output', 'purchase'] as const)(
    'shows in the open form of the %s what is attached to it at the desk',
    async record => {
      await startApp();
      await open(`/${record}/new?editId=${books[record]}`);
      // The second round shows that the form keeps following the database and does not merely
      // catch up once. The form must start with no photo for the counts 1 and 2 to hold.
      for (const count of [1, 2]) {
        const payload = {
          ...{entity: `${record}s`, record_id: books[record]},
          file_id: seedDeps.newId(),
        };
        await applyOwnerCommand(
          appDb,
          {id: seedDeps.newId(), kind: 'attach_photo', payload},
          {
            now: () => seedDeps.now(),
            sha1: bytes => Promise.resolve(sha1Sync(bytes)),
            // Only answers with an address; no file is written.
            saveFile: id => Promise.resolve(`file:///${id}.jpg`),
          },
        );
        await settle();
        expect(screen.getAllByRole('button', {name: 'Открыть фото'})).toHaveLength(count);
      }
      await goBack();
    },
  );
});
