/*
 * Covers the questions a review puts to the user when a price list can be understood in several
 * ways: two price columns, section headings, doubled rows and names close to known works. Each
 * test scripts one reading, answers on the screen, saves, and checks the outcome. Answers must
 * carry over to every row they concern, survive leaving the screen, and stay in place when part of
 * the list cannot be saved.
 */
import {expect, test} from './fixtures';
import {shown} from './opening';
import {fileOf} from './picked-files';
import {chooseFiles, reviewPrices, savedPrices} from './price-steps';
import {answer, button, field} from './steps';

test('a list with two price columns asks once which is meant, and a ceiling is no wall', async ({
  page,
  standIn,
}) => {
  // The extra fields are spread last, so a row may replace the default unit as well as add a
  // column or section.
  const work = (name: string, rubles: number, more: object) => ({
    ...{name, work_match: null, unit: 'м', src: [1], price: rubles * 100, confidence: 1},
    ...more,
  });
  // Gives four rows, each of two works at 500 in one column and at 900 in the other.
  const works = ['Плинтус', 'Откос'].flatMap(name => [
    work(name, 500, {column: 'Эконом'}),
    work(name, 900, {column: 'Премиум'}),
  ]);
  works.push(work('Штроба', 400, {section: 'ПОТОЛОК'}));
  works.push(work('Розетка', 600, {section: 'ПОТОЛОК', unit: 'шт'}));
  await reviewPrices(page, standIn, {works});
  await button(page, 'Ответить на вопросы (4)').click();
  // One choice of column settles both skirting and slopes, and the next one settles both ceiling
  // works, so two clicks make four new works.
  await page.getByRole('radio', {name: 'Премиум', exact: true}).click();
  await page.getByRole('radio', {name: 'Другие работы: «… (Потолок)»'}).click();
  await expect(shown(page, /^новых 4\./)).toBeVisible();
  // An answer can be opened again; giving the same one must leave the count at four.
  await button(page, 'Будет новой работой · изменить ответ').first().click();
  await button(page, 'Нет, новая работа').click();
  await button(page, 'Сохранить в прайс (4)').click();
  await answer(page, 'новых работ: 4', 'Готово');
  expect((await savedPrices(page)).list).toEqual({
    ...{Розетка: 500, Штроба: 300},
    ...{Плинтус: 900, Откос: 900, 'Штроба (Потолок)': 400, 'Розетка (Потолок)': 600},
  });

  await page.goto('/price-import');
  // These rows have no heading, and each name now fits both a plain work and a ceiling one.
  // Choosing the ceiling once moves 400 to 450 and 600 to 650, while the plain prices stay.
  const unheaded = [work('Штроба', 450, {}), work('Розетка', 650, {unit: 'шт'})];
  const nothing = {materials: [], norms: [], warnings: []};
  standIn.model.script('price_import', {works: unheaded, ...nothing});
  await chooseFiles(page, 'Файл', fileOf('Прайс.csv', 'Штроба;450'));
  await button(page, 'Проверить').click();
  await expect(button(page, 'Ответить на вопросы (2)')).toBeVisible();
  await page.getByRole('radio', {name: 'Потолок', exact: true}).click();
  await button(page, 'Сохранить в прайс (2)').click();
  await answer(page, 'цен изменено: 2', 'Готово');
  expect((await savedPrices(page)).list).toMatchObject({
    ...{Розетка: 500, Штроба: 300, 'Штроба (Потолок)': 450, 'Розетка (Потолок)': 650},
  });
});

test('what only the user can say about a price list is asked, and none of his answers is lost', async ({
  page,
  standIn,
}) => {
  const work = (name: string, rubles: number, section?: string) => ({
    ...{name, section, work_match: null, unit: 'шт', src: [1]},
    ...{price: rubles * 100, confidence: 1},
  });
  // The headings tell the two niches apart, so they need no answer. Two questions remain: which
  // price the panel has, and whether the double socket is the known one.
  const works = [
    work('Ниша', 50, 'Стены'),
    work('Ниша', 70, 'Потолок'),
    work('Щит', 4000),
    work('Щит', 4500),
    work('Люстра', 900),
    work('Розетка двойная', 700),
  ];
  await reviewPrices(page, standIn, {works});

  await expect(shown(page, 'Ниша (Потолок)')).toBeVisible();
  await expect(shown(page, /^Нужен ваш ответ: 2\./)).toBeVisible();
  await page.getByRole('radio', {name: /^4\s500\s₽/}).click();
  await button(page, 'Да, обновить её').click();
  // Loading another address drops the screen's state, so the answers must come back from the saved
  // draft.
  await page.goto('/');
  await expect(shown(page, 'Прайс не проверен до конца')).toBeVisible();
  await button(page, 'Продолжить').click();
  await expect(shown(page, /^Черновик от .* - продолжаете с того же места\.$/)).toBeVisible();
  await button(page, 'Загрузить другие файлы').click();
  await answer(page, 'Ваши ответы и правки в нём пропадут.', 'Остаться');
  await button(page, 'Люстра, править').click();
  // Differs from a work in the books only by its capital letter, which is enough for a clash.
  await field(page, 'Название').fill('розетка');
  await button(page, 'Сохранить в прайс (5)').click();

  await answer(page, 'Ждут вас: «розетка». Причина - на карточке.');
  await expect(shown(page, /^«Розетка» уже есть в прайсе/)).toBeVisible();
  // Four of the five are saved, and the clashing row alone waits on its card.
  expect((await savedPrices(page)).list).toEqual({
    ...{Розетка: 700, Штроба: 300, Щит: 4500},
    ...{'Ниша (Стены)': 50, 'Ниша (Потолок)': 70},
  });
  await button(page, 'Нет, новая работа').click();
  await button(page, 'розетка, править').click();
  await field(page, 'Название').fill('Люстра');
  await button(page, 'Сохранить в прайс (1)').click();
  await button(page, 'Не надо').click();
  // The report adds up both saves: two niches, the panel and the lamp are new, and the socket has
  // changed.
  await answer(page, /новых работ: 4\sцен изменено: 1/, 'Готово');
  expect((await savedPrices(page)).list).toMatchObject({Люстра: 900, Розетка: 700});
});

test('a list that changes nothing is finished like any other', async ({page, standIn}) => {
  // 50000 is 500 ₽, just what the books already hold.
  const socket = {name: 'Розетка', work_match: null, unit: 'шт', price: 50000, confidence: 1};
  await reviewPrices(page, standIn, {works: [socket]});
  await expect(shown(page, /^без изменений 1\./)).toBeVisible();
  await button(page, 'Готово').click();
  await answer(page, 'Изменений нет', 'Готово');
  await expect(page).toHaveURL(/\/$/);
  // Home must be drawn before the next check, which would also pass on an empty screen.
  await expect(shown(page, 'Дом')).toBeVisible();
  await expect(shown(page, 'Прайс не проверен до конца')).toBeHidden();
});
