import {beforeAll, describe, expect, it} from '@jest/globals';
import {screen} from '@testing-library/react-native';
import {expoDb} from '#/db/app-db';
import {fill, goBack, open, press, startApp} from './app';
import type {FilledBooks} from './filled-books';
import {fillBooks} from './filled-books';
import {LEADING_ON, ON_RECORDS, pathOf, ROUTES} from './routes';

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
    if (!LEADING_ON.includes(route)) expect(app.getPathname()).toBe(path);
    await goBack();
  }

  it.each(ROUTES)('opens %s', route => visit(route));

  it.each(ON_RECORDS)('opens %s with %s', (route, parameter, record) =>
    visit(route, `?${parameter}=${books[record]}`),
  );
});
