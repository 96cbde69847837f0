/*
 * Walks a price list from its source to the saved prices: files and photos chosen on the phone, or
 * a file sent from a computer with a code. The model's replies are scripted beforehand, so each
 * test knows which prices the review must show. Most begin with the same books, where sockets cost
 * 500 ₽, and consent is given before anything is read. The saved result is then checked in the
 * report and, for several walks, in the database as well.
 */
import type {Page} from '@playwright/test';
import {PDF, PNG} from '../server/pictures';
import {expect, test} from './fixtures';
import {filesIn} from './devices';
import {shown} from './opening';
import {fileOf} from './picked-files';
import {answerFiles, chooseFiles, openWithPrices, reviewPrices, savedPrices} from './price-steps';
import {answer, button, giveConsent} from './steps';

/**
 * An empty reading; tests spread it and replace just the lists they need.
 */
const NOTHING = {works: [], materials: [], norms: [], warnings: []};
/**
 * A function, because the output path it asks for exists only while a test is running.
 */
const table = () => fileOf('Смета.csv', 'Розетка;600');

/**
 * Rubles become hundredths, so 600 is sent as 60000. With no match given, it is left to the app to
 * compare the name with the books.
 */
function work(name: string, rubles: number, src = [1], work_match: string | null = null) {
  return {name, work_match, unit: 'шт', price: rubles * 100, confidence: 0.9, src};
}

test('a price list is read from files and a photo, with its materials and norms', async ({
  page,
  standIn,
}) => {
  const {socket, cable} = await openWithPrices(page);
  await giveConsent(page);
  await page.goto('/settings/prices');
  await button(page, 'Фото или файл').click();
  const blurred = {...NOTHING, warnings: ['Фото размыто']};
  // Each file has its own queue of replies. The table's first check takes the blurred reading, and
  // its second takes the works. The PDF gets two broken replies within one check, which makes that
  // part fail, and the empty reading is left for the next attempt.
  answerFiles(standIn, {
    'Смета.csv': [
      blurred,
      {
        works: [work('Розетка', 600, [1], socket), work('Щит', 4000)],
        materials: [
          {name: 'кабель ввг 3х1,5', material_match: cable, unit: 'м', confidence: 1},
          {name: 'Рейка', material_match: null, unit: 'шт', confidence: 1},
          {name: 'Обед', material_match: null, unit: 'шт', confidence: 1},
        ],
        norms: [{work_name: 'Щит', material_name: 'кабель ввг 3х1,5', qty_per_unit: 0.0125}],
        warnings: ['Итог сметы пропущен'],
      },
    ],
    'Прайс.pdf': ['{"works": [', '{"works": [', NOTHING],
    'стр-3.jpg': [{...NOTHING, works: [work('Розетка', 650, [1], socket)]}],
  });
  await chooseFiles(page, 'Файл', table());
  await button(page, 'Проверить').click();
  await answer(page, /Расценок не нашлось\s*Фото размыто/);

  // 12,000,000 bytes is over 10 MB by either way of counting, so this file is refused while the
  // PDF chosen with it is kept.
  const scan = fileOf('Скан.pdf', new Uint8Array(12_000_000));
  await chooseFiles(page, 'Файл', scan, fileOf('Прайс.pdf', PDF));
  await answer(page, /Файл больше 10 МБ\s*Скан.pdf/);
  await chooseFiles(page, 'Из галереи', fileOf('IMG.png', PNG));
  // The picture is listed under its place, third after the table and the PDF, and not as IMG.png.
  // The scripted replies are looked up by this name.
  await expect(shown(page, 'стр-3.jpg')).toBeVisible();
  await button(page, 'Проверить (3)').click();
  await answer(page, 'Не удалось разобрать ответ модели.');
  await expect(shown(page, 'Прочитано частей: 2 из 3')).toBeVisible();
  await button(page, 'Назад').click();
  await answer(page, 'Что ещё не прочитано, придётся разбирать заново.', 'Остаться');
  // Only the failed PDF is still to be read; the queues of the other two files are already empty.
  await button(page, 'Дочитать').click();

  await expect(shown(page, 'Щит: кабель ввг 3х1,5 - 0,0125 на единицу')).toBeVisible();
  // Of three materials one is added: the cable has a card already, the lunch is switched off here,
  // and the rail remains.
  await page.getByRole('switch', {name: 'Обед, шт'}).click();
  // Both files price the socket. The later file's 650 is chosen at first, and the click below goes
  // back to 600.
  await expect(page.getByRole('radio', {name: /^650\s₽.*стр-3.jpg$/})).toBeChecked();
  await page.getByRole('radio', {name: /^600\s₽.*Смета.csv$/}).click();
  // The second click must not save again: the report still counts one new work and one norm.
  await button(page, 'Сохранить в прайс (2)').dblclick();
  await button(page, 'Обновить (1)').click();
  await answer(
    page,
    /новых работ: 1\sцен изменено: 1\sматериалов добавлено: 1\sнорм расхода: 1\sобновлено на объектах: 1/,
    'Готово',
  );
  await expect(page).toHaveURL(/\/settings\/prices$/);
  // Chasing was not in the files and keeps its 300, and the new panel work reaches the list but
  // not the house.
  expect(await savedPrices(page)).toEqual({
    list: {Розетка: 600, Штроба: 300, Щит: 4000},
    object: {Розетка: 600},
  });
  const norms = await page.evaluate(() =>
    app.expoDb.getAllSync('SELECT material_id, qty_per_unit FROM consumption_norms'),
  );
  // The norm named the cable in the list's own words, yet it is stored under the id of the
  // existing card.
  expect(norms).toEqual([{material_id: cable, qty_per_unit: 0.0125}]);
});

/** Gives the way to do what the phone's screen says. */
async function told(phone: Page): Promise<(computer: Page) => Promise<void>> {
  const address = `http://${await shown(phone, /^localhost/).innerText()}`;
  const code = await shown(phone, /^\d{3} \d{3}$/).innerText();
  // The address and code are read at once, but used only when the returned function is called. The
  // phone may therefore leave that screen before the computer sends anything.
  return async computer => {
    await computer.goto(address);
    await computer.getByLabel('Код').fill(code);
    await computer.getByLabel('Файлы прайса').setInputFiles(table());
    await computer.getByRole('button', {name: 'Отправить'}).click();
    await expect(computer.getByRole('status')).toContainText('Готово');
  };
}

test('a price list from the computer waits until it is saved or rejected', async ({
  page,
  standIn,
  anotherPhone,
}) => {
  const {socket} = await openWithPrices(page);
  await page.goto('/price-import');
  await button(page, 'С компьютера').click();
  await answer(page, 'Нужно согласие на распознавание', 'Не сейчас');
  // Refusing consent must stop the app before it asks the server for a code.
  expect(standIn.requests('/import/session')).toEqual([]);
  await giveConsent(page);

  // A code made by a clock that is behind has run out.
  standIn.moveClock(-600);
  // The clock is 600 seconds behind, the whole ten minutes that a code lives, so this one is out
  // of date on arrival. Setting the clock right below lets the next one work.
  await button(page, 'С компьютера').click();
  await expect(shown(page, 'Код истёк (10 минут). Получите новый.')).toBeVisible();
  standIn.moveClock(600);
  await button(page, 'Новый код').click();
  await expect(shown(page, /^Жду файл… Код действует до \d\d:\d\d\./)).toBeVisible();

  const computer = await anotherPhone();
  const reading = (rubles: number) => ({...NOTHING, works: [work('Розетка', rubles, [1], socket)]});
  // Replies are used in order: 700 for the list that is rejected, 600 for the one that is saved.
  // The second review still starts from 500 ₽, which shows that rejecting changed nothing.
  standIn.model.script('price_import', reading(700), reading(600));
  await (
    await told(page)
  )(computer);
  await expect(shown(page, '500 ₽ → 700 ₽ за шт')).toBeVisible();
  await button(page, 'Отклонить').click();

  await button(page, 'С компьютера').click();
  await (
    await told(page)
  )(computer);
  await expect(shown(page, '500 ₽ → 600 ₽ за шт')).toBeVisible();
  // Leaving the review unanswered must not lose the list; home offers it until it is saved.
  await page.goto('/');
  await expect(shown(page, 'Прайс с компьютера готов')).toBeVisible();
  await button(page, 'Проверить').click();
  await button(page, 'Сохранить в прайс (1)').click();
  await button(page, 'Обновить (1)').click();
  await answer(page, 'цен изменено: 1', 'Готово');
  await expect(page.getByRole('tab', {name: 'Главная', selected: true})).toBeVisible();
  await expect(shown(page, 'Прайс с компьютера готов')).toBeHidden();
  expect((await savedPrices(page)).list).toEqual({Розетка: 600, Штроба: 300});
  // The server may forget the import a little after the screen has changed, so the question is
  // repeated until nothing is pending.
  await expect.poll(() => page.evaluate(() => app.keloClient().importPending())).toEqual([]);
});

test('a price list from the computer shows on home when the phone is taken up again', async ({
  page,
  standIn,
  anotherPhone,
}) => {
  const {socket} = await openWithPrices(page);
  await giveConsent(page);
  // Moves inside the running app, where loading the address would start it afresh; the back button
  // then has a screen to return to.
  await page.evaluate(() => app.router.push('/price-import'));
  await button(page, 'С компьютера').click();
  const send = await told(page);
  await button(page, 'Назад').click();
  standIn.model.script('price_import', {...NOTHING, works: [work('Розетка', 700, [1], socket)]});
  await send(await anotherPhone());

  // The page never really went to the background, so the event that marks a return is raised by
  // hand.
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await expect(shown(page, 'Прайс с компьютера готов')).toBeVisible();
});

test('of a thousand prices only those near are drawn, a question leads back to its row, and all are saved', async ({
  page,
  standIn,
}) => {
  const works = Array.from({length: 999}, (_, n) => work(`Монтаж узла № ${n + 1}`, n + 1));
  const materials = Array.from({length: 300}, (_, n) => ({
    ...{name: `Гайка № ${n + 1}`, unit: 'шт'},
    ...{material_match: null, confidence: 1},
  }));
  // With the 999 numbered works this makes 1000. The last name is close to «Розетка» in the books
  // and comes without a match, so it raises the one question, far from the top of the list.
  await reviewPrices(page, standIn, {materials, works: [...works, work('Розетки', 700)]});
  await expect(button(page, 'Монтаж узла № 1, править')).toBeVisible();
  // The count does not wait, so the first row has to be visible before it is taken.
  expect(await page.getByRole('checkbox').count()).toBeLessThan(100);

  // Switches the 300 materials off; the report at the end goes straight from the count of works to
  // the next heading.
  await page.getByRole('switch', {name: 'Добавить материалы'}).click();
  // The wheel scrolls whatever lies under the pointer, so the pointer is first put over the list.
  await page.mouse.move(195, 400);
  await page.mouse.wheel(0, 4000);
  // Shows that the row is still out of sight, so that only the question button can have brought it
  // into view.
  await expect(button(page, 'Розетки, править')).not.toBeInViewport();
  await button(page, 'Ответить на вопросы (1)').click();
  await expect(button(page, 'Розетки, править')).toBeInViewport();
  await button(page, 'Нет, новая работа').click();
  await expect(button(page, /^Ответить на вопросы/)).toBeHidden();
  await button(page, 'Сохранить в прайс (1000)').click();
  await answer(page, /новых работ: 1000\s*Новые работы/, 'Готово');
});

test('a price list that was photographed without a network waits until it is read', async ({
  page,
  context,
  standIn,
}) => {
  const {socket} = await openWithPrices(page);
  await giveConsent(page);
  await page.goto('/settings/prices');
  await button(page, 'Фото или файл').click();
  // The network goes only after the screen has loaded, and returns before the next address is
  // opened, since loading a page needs it.
  await context.setOffline(true);
  await chooseFiles(page, 'Из галереи', fileOf('IMG.png', PNG));
  await button(page, 'Проверить').click();
  await answer(page, /Нет сети\s*Фото сохранены/);
  await button(page, 'Назад').click();
  await context.setOffline(false);
  await page.goto('/');
  await expect(shown(page, 'Фото прайса не разобраны')).toBeVisible();
  await button(page, 'Открыть').click();

  // No reply was scripted for the offline attempt; the stored photo is read for the first time
  // here.
  answerFiles(standIn, {'стр-1.jpg': [{...NOTHING, works: [work('Розетка', 650, [1], socket)]}]});
  await button(page, 'Проверить').click();
  await button(page, 'Сохранить в прайс (1)').click();
  await button(page, 'Обновить (1)').click();
  await answer(page, 'цен изменено: 1', 'Готово');
  await page.goto('/');
  await expect(page.getByRole('tab', {name: 'Главная', selected: true})).toBeVisible();
  await expect(shown(page, 'Фото прайса не разобраны')).toBeHidden();
  // Once its prices are saved, the photo itself must be gone from the app's storage.
  expect(await filesIn(page, 'photos')).toEqual([]);
});
