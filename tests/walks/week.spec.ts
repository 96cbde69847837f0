/*
 * Walks one user through a working week, from the first-run questions to the month's totals, and
 * compares the figures on screen with sums that can be worked out by hand. Small functions press
 * buttons and fill forms by their visible names, and the test strings them into a step per day.
 * The steps share one page and one set of books: a step may start on the screen where the last one
 * stopped, and its figures build on earlier days. Changing an early quantity or price therefore
 * shifts the texts expected later, down to the closing totals.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {expectShown, openApp, shown} from './opening';

const CABLE = 'Кабель ВВГнг-LS 3×1,5';
const CLAMP = 'Дюбель-хомут';
const CONDUIT = 'Гофротруба ПВХ 20 мм';
const CROWN = 'Коронка';

/**
 * A string has to match the whole name, so 'Принят' doesn't also find 'Принят на словах'; a
 * pattern may match a part.
 */
const button = (page: Page, name: string | RegExp) =>
  page.getByRole('button', {name, exact: typeof name === 'string'});
const radio = (page: Page, name: string) => page.getByRole('radio', {name, exact: true}).last();
/** A record's line holds buttons of its own and is pressed by its text. */
const line = (page: Page, text: string | RegExp) => shown(page, text).first();

async function openTab(page: Page, name: string): Promise<void> {
  await page.getByRole('tab', {name, exact: true}).click();
}

async function openObject(page: Page, name: string): Promise<void> {
  await openTab(page, 'Объекты');
  await button(page, new RegExp(`${name}.*маржа`)).click();
  await expect(button(page, 'Выработка вручную').first()).toBeVisible();
}

const goBack = (page: Page) => button(page, 'Назад').click();

/** In the last line of the form. */
async function pickMaterial(page: Page, name: string): Promise<void> {
  await page.getByLabel('Материал - поиск, от 3 букв').last().fill(name);
  await radio(page, name).click();
}

type Bought = [material: string, qty: string, price?: string];

/** Fills the form that is open; material without a price is the customer's. */
async function buy(page: Page, ...items: Bought[]): Promise<void> {
  for (const [index, [material, qty, price]] of items.entries()) {
    // An open form already has its first line, so one is added only from the second item on. It
    // must be added before filling, because the fields are then found as the last of their kind.
    if (index > 0) await button(page, 'Ещё позиция').click();
    await pickMaterial(page, material);
    await page
      .getByLabel(/^Количество/)
      .last()
      .fill(qty);
    if (price)
      await page
        .getByLabel(/^Цена за единицу/)
        .last()
        .fill(price);
  }
  await save(page, 'Провести приход');
}

async function typeVolume(page: Page, work: string, unit: string, volume: string): Promise<void> {
  // Choosing a work brings up its volume field, and a second call on the same form brings up
  // another, so the last one is filled.
  await page.getByLabel('Найти работу - от 3 букв').fill(work);
  await radio(page, work).click();
  await page
    .getByRole('textbox', {name: `Объём, ${unit}`})
    .last()
    .fill(volume);
}

/** Presses the way gloves do, and waits until the form has closed. */
async function save(page: Page, name: string): Promise<void> {
  // The address is read before the press, as the form may close at once. The double press must
  // book one record, or the sums checked afterwards would be doubled. This suits only forms whose
  // closing changes the address.
  const form = page.url();
  await button(page, name).last().dblclick();
  await expect(page).not.toHaveURL(form);
}

/**
 * The text should match a single record on the screen: with a second match, something would still
 * be visible after the deletion and the last check would fail.
 */
async function remove(page: Page, record: string | RegExp): Promise<void> {
  await line(page, record).click();
  await button(page, 'Удалить').click();
  await page.getByRole('dialog').getByRole('button', {name: 'Удалить'}).click();
  await expect(line(page, record)).toBeHidden();
}

test('a foreman enters his week from an empty app, and every figure is right', async ({page}) => {
  // Takes one digit, since the zero is written into the date. The app stays open while the day
  // changes.
  const wake = (day: number) => page.clock.setSystemTime(`2026-03-0${day}T08:00:00+03:00`);
  await page.clock.install({time: '2026-03-02T08:00:00+03:00'});

  await test.step('Monday: two objects, a price, an advance and material', async () => {
    await openApp(page);
    await page.getByRole('checkbox', {name: /^Электромонтаж/}).click();
    await button(page, 'Дальше').click();
    await button(page, 'Пропустить').click();
    await page.getByLabel('Название').fill('Красная 15');
    await button(page, 'Готово').click();

    await button(page, 'Прайс объекта').click();
    await button(page, /^Цена «Прокладка кабеля»/).click();
    await page.getByRole('textbox', {name: /^Цена «/}).fill('100');
    await page.keyboard.press('Enter');
    await button(page, 'Оставить: цена этого объекта').click();
    await expectShown(page, 'по умолчанию 90 ₽');
    await goBack(page);
    await button(page, 'Платёж / расход').click();
    await page.getByLabel('Сумма, ₽').fill('20000');
    await save(page, 'Сохранить');
    await expectShown(page, 'Мы должны (аванс) 20 000 ₽', 'получено 20 000 ₽');
    await goBack(page);

    await openTab(page, 'Объекты');
    await button(page, 'Новый объект').click();
    await page.getByLabel('Название *').fill('Дача');
    await save(page, 'Создать объект');
    await goBack(page);
    await openTab(page, 'Склад');
    await button(page, 'Приход вручную').first().click();
    await buy(page, [CABLE, '100+100', '50'], [CLAMP, '500', '2']);
    await expectShown(page, 'На складе 11 000 ₽', 'ср. цена 50 ₽ за м 200 м');
  });

  await test.step('Tuesday: work with material by the norms', async () => {
    await wake(3);
    await openObject(page, 'Красная 15');
    await button(page, 'Выработка вручную').first().click();
    // The field adds up what is typed: 100 m at 100 and 20 points at 500 give 20 000. The norms
    // take 1.05 m of cable and 2 clamps per metre, so material costs 105 × 50 + 200 × 2 = 5 650.
    await typeVolume(page, 'Прокладка кабеля', 'м', '60+40');
    await typeVolume(page, 'Электроточка (розетка/выключатель)', 'шт', '12+8');
    await expectShown(page, 'Итого выработка 20 000 ₽', 'со склада 105 м', 'со склада 200 шт');
    await save(page, 'Провести выработку');
    await expectShown(page, 'Выручка 20 000 ₽', 'Материал › −5 650 ₽', 'Маржа 14 350 ₽');
    await goBack(page);
    await openTab(page, 'Главная');
    await expectShown(page, 'март 2026 14 350 ₽', 'поступило 20 000 ₽', 'потрачено 11 000 ₽');
  });

  await test.step('Wednesday: material of the customer, and a tool for several objects', async () => {
    await wake(4);
    await openObject(page, 'Дача');
    await button(page, 'Закупка вручную').click();
    // Though bought for one object at 60, this cable changes a common average: 95 m left at 50 and
    // 105 m at 60 cost 11 050, or 55.25 a metre.
    await buy(page, [CABLE, '105', '60']);
    await button(page, 'Закупка вручную').click();
    await page.getByRole('switch', {name: 'Материал заказчика'}).click();
    await buy(page, [CONDUIT, '30,5']);
    await button(page, 'Выработка вручную').first().click();
    await typeVolume(page, 'Прокладка кабеля', 'м', '20');
    await button(page, 'Списать материал').click();
    await pickMaterial(page, CONDUIT);
    await page.getByLabel('Количество, м').last().fill('20,5');
    await expectShown(page, 'с объекта 21 м');
    await save(page, 'Провести выработку');
    // 20 m at the default 90 give 1 800. Material is 21 m at 55.25 and 40 clamps at 2; the
    // customer's conduit adds no cost.
    await expectShown(page, 'Выручка 1 800 ₽', 'Материал › −1 240,25 ₽', 'Маржа 559,75 ₽');
    await goBack(page);

    await openTab(page, 'Склад');
    await button(page, 'Новый материал').click();
    await page.getByLabel('Название *').fill(CROWN);
    await radio(page, 'Многоразовое').click();
    await page.getByLabel(/^Ресурс/).fill('4');
    await save(page, 'Добавить');
    await button(page, 'Приход вручную').first().click();
    await buy(page, [CROWN, '1', '3000']);
    await button(page, 'Списать').click();
    await pickMaterial(page, CROWN);
    await radio(page, 'Красная 15').click();
    // Success is shown by a dialog, so that is awaited instead of a new address. One use of the
    // tool costs 3 000 / 4 = 750.
    await button(page, 'Отметить использование').dblclick();
    await expect(page.getByRole('dialog')).toContainText('В себестоимость объекта - 750');
    await button(page, 'Готово').click();
    // 179 m at 55.25, 260 clamps at 2 and the tool at its full 3 000: a use doesn't lower its
    // value in stock.
    await expectShown(page, 'На складе 13 409,75 ₽', 'ср. цена 55,25 ₽ за м 179 м');
  });

  await test.step('Thursday: purchases by the list, a move, and yesterday’s mistakes', async () => {
    await wake(5);
    await page.getByRole('tab', {name: /^Купить/}).click();
    await button(page, 'Добавить в список').click();
    await page.getByLabel(/^Из номенклатуры/).fill('подрозетник');
    await radio(page, 'Подрозетник 68 мм').click();
    await page.getByLabel('Сколько, шт').fill('30');
    await save(page, 'Добавить в список');
    await button(page, 'Приход вручную').first().click();
    await buy(page, ['Подрозетник 68 мм', '30', '12,5']);
    await expectShown(page, 'Куплено и привезено - последние Подрозетник 68 мм');

    await button(page, 'Списать').click();
    await pickMaterial(page, CABLE);
    await page.getByLabel('Количество, м').fill('5');
    await save(page, 'Списать');
    await button(page, 'Переместить').click();
    await pickMaterial(page, CABLE);
    // The form lists the places twice: the first Дача is where the cable leaves from, the last
    // Красная 15 is where it goes.
    await page.getByRole('radio', {name: 'Дача'}).first().click();
    await radio(page, 'Красная 15').click();
    await page.getByLabel('Количество, м').fill('30+4');
    await save(page, 'Переместить');
    await openTab(page, 'По местам');
    await expectShown(page, 'Красная 15 Кабель ВВГнг-LS 3×1,5 34 м');

    await button(page, 'История').click();
    await line(page, /^Перемещение · Кабель/).click();
    // With 44 m moved instead of 34, Дача keeps 105 − 21 − 44 = 40 m, the remainder named when
    // that object is finished.
    await page.getByLabel('Количество, м').fill('44');
    await save(page, 'Сохранить');
    await line(page, /^Списание · Кабель/).click();
    await page.getByLabel('Количество, м').fill('4');
    await save(page, 'Сохранить изменения');
    await expectShown(page, 'Дача → Красная 15 44 м', 'Кабель ВВГнг-LS 3×1,5: 4 м · склад 221 ₽');
    await line(page, /^Использовано · Коронка/).click();
    // The tool's 750 goes over to Дача, so Красная 15 still shows 5 650 of material below, and
    // Дача keeps 750 even with its work deleted.
    await radio(page, 'Дача').click();
    await save(page, 'Сохранить изменения');
    await goBack(page);

    await openObject(page, 'Красная 15');
    await line(page, /^Электроточка/).click();
    // 22 points at 500 and 100 m at 100 make 21 000. The points draw no material, so that sum must
    // not move.
    await page.getByRole('textbox', {name: 'Объём, шт'}).fill('22');
    await save(page, 'Сохранить изменения');
    await line(page, /^Оплата заказчика/).click();
    await page.getByLabel('Сумма, ₽').fill('25000');
    await save(page, 'Сохранить');
    // The cable's quantity is as it was, and so is its cost, though it has been bought dearer since.
    await expectShown(page, 'Выручка 21 000 ₽', 'Материал › −5 650 ₽', 'получено 25 000 ₽');
    await goBack(page);

    await openTab(page, 'Главная');
    await button(page, /^Деньги ДДС/).click();
    await button(page, 'Новая операция').click();
    await page.getByLabel('Сумма, ₽').fill('1250,50');
    await save(page, 'Сохранить');
    // Paid out: 11 000 on Monday, 6 300 for cable, 3 000 for the tool, 375 for 30 boxes at 12.50,
    // and this 1 250.50.
    await expectShown(page, 'Пришло 25 000 ₽', 'Ушло 21 925,50 ₽', 'Сальдо 3 074,50 ₽');
  });

  await test.step('Friday: what was deleted comes back, and an object is finished', async () => {
    await wake(6);
    // Thursday ended on the cash screen, so the expense is still in sight without any navigation.
    await remove(page, 'Топливо');
    await button(page, 'Вернуть удалённое').click();
    await expect(line(page, 'Топливо')).toBeVisible();
    await goBack(page);
    await openObject(page, 'Дача');
    await remove(page, /^Прокладка кабеля/);
    await goBack(page);
    await openObject(page, 'Дача');
    await expectShown(page, 'Выручка 0 ₽', 'Материал › −750 ₽');
    await goBack(page);
    await openTab(page, 'Ещё');
    await button(page, /^Данные и копии/).click();
    await button(page, /^Корзина/).click();
    await button(page, 'Вернуть «Выработка»').dblclick();
    await expectShown(page, 'Корзина пуста.');
    await goBack(page);
    await goBack(page);

    await openObject(page, 'Дача');
    await expectShown(page, 'Выручка 1 800 ₽', 'Материал › −1 990,25 ₽', 'Маржа −190,25 ₽');
    await button(page, 'Отчёты').click();
    await button(page, 'Новый отчёт').click();
    await button(page, 'Принят на словах').click();
    // Acceptance bills material on top of the work: 1 800 + 1 240.25 + 3 000 = 6 040.25. The cost
    // stays 1 990.25, with a single use of the tool in it, so the margin is 4 050.
    await button(page, 'Принят').click();
    await expect(button(page, 'Снять приёмку')).toBeVisible();
    await goBack(page);
    await goBack(page);
    // The customer pays for material too, and for the whole tool.
    await expectShown(page, 'Выручка 6 040,25 ₽', 'Маржа 4 050 ₽', 'Заказчик должен 6 040,25 ₽');

    const question = page.getByRole('dialog');
    await button(page, 'Завершить объект').click();
    await expect(question).toBeVisible();
    // Going back in history must close only the question and leave the object's screen open, as
    // the same button is pressed there again.
    await page.evaluate(() => history.back());
    await expect(question).toBeHidden();
    await button(page, 'Завершить объект').click();
    await expect(question).toContainText(`${CABLE} 40 м.`);
    await button(page, 'Завершить и переместить остатки').click();
    await button(page, 'На склад').click();
    await button(page, 'Понятно').click();
    await expectShown(page, 'Завершён');
    await goBack(page);
  });

  await test.step('the week’s figures', async () => {
    await openTab(page, 'Склад');
    await expectShown(page, 'На складе 13 563,75 ₽', 'Общий склад Дюбель-хомут 260 шт');
    // 131 m is 95 left in the common stock, less 4 written off, plus 40 returned from Дача. The
    // customer's 10 m is 30.5 − 20.5 of conduit.
    await expectShown(page, `${CABLE} 131 м`, `Красная 15 ${CABLE} 44 м`, '10 м (заказчика 10)');
    await openTab(page, 'Главная');
    // Revenue is 21 000 + 6 040.25, material 5 650 + 1 990.25 + 221 for the 4 m written off. The
    // difference is exactly 19 179, so the expense of 1 250.50, entered without an object, shows
    // in cash but not here.
    await expectShown(page, 'март 2026 19 179 ₽', '27 040,25 ₽ выручка', '−7 861,25 ₽ материал');
    // What was paid ahead of the work on the other object goes on its material.
    await expectShown(page, '6 040,25 ₽ заказчики должны', 'Маржа 15 350 ₽ · долг 0 ₽');
    await expectShown(page, 'поступило 25 000 ₽', 'потрачено 21 925,50 ₽');
  });
});
