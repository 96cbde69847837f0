/*
 * Walks through stock, purchases and cash as a user would, and checks the figures that result.
 * Every test starts from the same small books, changes them through the forms and, where the app
 * doubts an entry, answers its dialog. The sums build on each other: the two purchases of the
 * start cost 100 × 90 + 20 × 60 = 10 200 ₽, and the expected totals follow from that figure and
 * from what the test has entered so far.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {openTabs, shown} from './opening';
import {answer} from './steps';

/** A house, 100 m of cable for 90 ₽ and 20 m of the same cable for 60 ₽ under another name. */
async function openBooks(page: Page): Promise<void> {
  await openTabs(page);
  await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    ledger.createObject(db, {name: 'Дом'}, deps);
    // The sv locale writes a date as YYYY-MM-DD, and the local day keeps the purchases in the
    // user's current month.
    const today = new Date().toLocaleDateString('sv');
    // The price is in kopecks: 9000 is 90 ₽.
    const buy = (name: string, qty: number, price: number) => {
      const cable = ledger.createMaterial(db, {name, unit: 'м', is_consumable: false}, deps);
      const items = [{material_id: cable, qty, price}];
      ledger.createManualPurchase(db, {doc_date: today, items}, deps);
    };
    buy('Кабель ВВГ', 100, 9000);
    buy('Провод ВВГ', 20, 6000);
  });
}

/**
 * A plain string matches a part of the name here, while exactly asks for the whole. Patterns serve
 * for names that go on with a quantity or a sum.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole('button', {name});
const exactly = (page: Page, name: string) => page.getByRole('button', {name, exact: true});
const radio = (page: Page, name: string) => page.getByRole('radio', {name, exact: true});
/**
 * A tab may have more text after its title, so the match covers the beginning.
 */
const tab = (page: Page, name: string) => page.getByRole('tab', {name: new RegExp(`^${name}`)});

/** The rows of the card, each as «label value». */
async function expectRows(page: Page, ...rows: string[]): Promise<void> {
  for (const row of rows) {
    // The pattern also takes no-break spaces, or no space at all between a label and its value.
    const pattern = row.replaceAll(' ', '\\s*');
    await expect(page.locator('#root')).toContainText(new RegExp(pattern));
  }
}

test('material is entered, moved, merged and bought, and the money follows', async ({page}) => {
  await openBooks(page);
  await tab(page, 'Склад').click();
  await exactly(page, 'Новый материал').click();
  await page.getByLabel('Название *').fill('Подрозетник');
  // A double click must add the material once, which the count below confirms.
  await exactly(page, 'Добавить').dblclick();
  await tab(page, 'Склад').click();
  await expect(button(page, /^Подрозетник/)).toHaveCount(1);

  await exactly(page, 'Переместить').click();
  await radio(page, 'Кабель ВВГ').click();
  await expect(shown(page, 'Там своего: 100 м.')).toBeVisible();
  await radio(page, 'Дом').last().click();
  // The field works out sums: 12+18 makes 30.
  await page.getByLabel('Количество, м').fill('12+18');
  await exactly(page, 'Переместить').dblclick();

  await tab(page, 'Склад').click();
  await button(page, /^Кабель ВВГ/).click();
  await shown(page, 'Перемещение · склад → Дом').click();
  // The store holds 70 m after the move of 30, but the move being edited is not counted against
  // itself, so 100 is shown again.
  await expect(shown(page, 'Там своего: 100 м.')).toBeVisible();
  await page.getByLabel('Количество, м').fill('40');
  await exactly(page, 'Сохранить').click();
  // One row of 40 m shows both that the double click made a single move and that the edit replaced
  // its 30.
  await expect(button(page, /^Перемещение · склад → Дом, 40 м/)).toHaveCount(1);

  await button(page, /^Объединить с другим материалом/).click();
  // Кабель goes into Провод: 100 + 20 = 120 m, and (9000 + 1200) / 120 = 85 ₽ on average. The 40 m
  // moved to the house still count.
  await radio(page, 'Провод ВВГ · 20 м').click();
  await exactly(page, 'Объединить').click();
  await expect(button(page, /^Кабель ВВГ/)).toBeHidden();
  await button(page, /^Провод ВВГ/).click();
  await expectRows(page, 'Остаток 120 м', 'Средняя цена 85 ₽');
  await page.goBack();

  await tab(page, 'Купить').click();
  await exactly(page, 'Добавить в список').click();
  await radio(page, 'Провод ВВГ').click();
  await page.getByLabel('Сколько, м').fill('12+8');
  // The button that opened the form has the same name, so the last one is taken.
  await exactly(page, 'Добавить в список').last().dblclick();
  await tab(page, 'Склад').click();
  await shown(page, /^20\sм · к /).click();
  await exactly(page, 'Купил - оформить приход').click();
  // The quantity comes over from the shopping list, where 12+8 was entered.
  await expect(page.getByLabel('Количество, м')).toHaveValue('20');
  await page.getByLabel('Цена за единицу, ₽').fill('100');
  await exactly(page, 'Провести приход').click();
  await expect(shown(page, 'Куплено и привезено - последние')).toBeVisible();
  await tab(page, 'Всего').click();
  // 120 m and the 20 just bought.
  await expect(shown(page, '140 м')).toBeVisible();

  await page.goto('/cash');
  // The first two purchases cost 10 200 ₽ and the new one 20 × 100 = 2000, which makes 12 200. The
  // move and the merge add nothing.
  await expectRows(page, 'Пришло 0 ₽', 'Ушло 12 200 ₽', 'Сальдо −12 200 ₽');
  await exactly(page, 'Новая операция').click();
  await radio(page, 'Приход').click();
  await radio(page, 'Прочее').click();
  await expect(shown(page, /^Возврат в магазин\?/)).toBeVisible();
  await radio(page, 'Оплата заказчика').click();
  await radio(page, 'Дом').click();
  await page.getByLabel('Сумма, ₽').fill('10000+5000,50');
  await exactly(page, 'Сохранить').dblclick();
  // 15 000,50 − 12 200 = 2 800,50, so the double click was counted once.
  await expectRows(page, 'Пришло 15 000,50 ₽', 'Сальдо 2 800,50 ₽');

  const payment = button(page, /^Оплата заказчика/);
  await payment.click();
  await exactly(page, 'Удалить').click();
  await page.getByRole('dialog').getByRole('button', {name: 'Удалить'}).click();
  await expect(payment).toBeHidden();
  // A locator is looked up anew at each use, so this one serves on the output page too.
  const undo = exactly(page, 'Вернуть удалённое');
  const add = (await button(page, 'Новая операция').boundingBox())!;
  // The lower edge of the add button must lie above the undo button, so that neither covers the
  // other.
  expect(add.y + add.height).toBeLessThan((await undo.boundingBox())!.y);
  await undo.click();
  await expect(payment).toHaveCount(1);
  await exactly(page, 'Прошлый месяц').click();
  await expect(shown(page, 'В этом месяце операций нет.')).toBeVisible();

  // A mistyped day is asked about, and hides nothing for good.
  await exactly(page, 'Новая операция').click();
  await radio(page, 'Приход').click();
  await radio(page, 'Дом').click();
  await page.getByLabel('Сумма, ₽').fill('700');
  await page.getByLabel('Дата', {exact: true}).fill('13.03.2022');
  await exactly(page, 'Сохранить').click();
  await answer(page, 'Дата верная?', 'Исправить дату');
  await page.getByLabel('Дата', {exact: true}).fill('13.03.2062');
  await expect(page.getByLabel('Дата - этот день ещё не наступил')).toBeVisible();
  await exactly(page, 'Сохранить').click();
  await expect(page.getByRole('dialog')).toContainText('долг, если это его оплата, уменьшится уже');
  await exactly(page, 'Сохранить всё равно').click();
  // The arrow skips empty months: from last month it goes to the current one, and from there
  // straight to March 2062. The first title is a pattern, so it fits whatever the current month is
  // called.
  for (const title of [/^ДДС/, 'ДДС · март 2062']) {
    await exactly(page, 'Следующий месяц').click();
    await expect(shown(page, title)).toBeVisible();
  }
  await expectRows(page, 'Пришло 700 ₽');
  // Going back skips the empty years as well and lands on the current month with its payment.
  await exactly(page, 'Прошлый месяц').click();
  await expectRows(page, 'Пришло 15 000,50 ₽');
  await page.goto('/output');
  await exactly(page, 'Следующий месяц').click();
  await expect(shown(page, 'Март 2062')).toBeVisible();
  await button(page, '13, есть записи').click();
  await shown(page, 'Оплата заказчика').click();
  await exactly(page, 'Удалить').click();
  await page.getByRole('dialog').getByRole('button', {name: 'Удалить'}).click();
  await expect(undo).toBeVisible();

  // Left within the five seconds, the page carries the deletion out: nothing lies ahead any more.
  await page.goto('/output');
  await expect(exactly(page, 'Следующий месяц')).toBeDisabled();
});

/**
 * The finding that openBooks itself brings about, with its two names for one cable.
 */
const ALIKE = 'Похоже, один материал: «Кабель ВВГ» и «Провод ВВГ»';

/**
 * Given an array, toHaveText compares the number and the order of the headings too, so an extra
 * finding fails the test.
 */
const expectFindings = (page: Page, titles: string[]) =>
  expect(page.getByRole('heading', {level: 2}).filter({visible: true})).toHaveText(titles);

test('a payment that stands in the books already is asked about, and isn’t told of once it is confirmed', async ({
  page,
}) => {
  await openBooks(page);
  const pay = async () => {
    // Opens the form inside the running app, without the reload that goto causes.
    await page.evaluate(() => app.router.push('/cash/new'));
    await radio(page, 'Приход').click();
    await radio(page, 'Дом').click();
    await page.getByLabel('Сумма, ₽').fill('4975');
    await exactly(page, 'Сохранить').dblclick();
  };
  await page.goto('/cash');
  await expectRows(page, 'Пришло 0 ₽');
  await pay();
  // Waits until the first payment is counted; before that, the second would have nothing to
  // repeat.
  await expectRows(page, 'Пришло 4 975 ₽');
  await pay();
  await answer(page, /Такая операция уже записана \d+ [а-я]+Оплата заказчика/, 'Открыть операцию');
  await expect(exactly(page, 'Удалить').filter({visible: true})).toBeVisible();
  // Going back finds the form as it was typed, so saving it raises the question once more.
  await page.goBack();
  await exactly(page, 'Сохранить').filter({visible: true}).click();
  await answer(page, 'Такая операция уже записана', 'Записать ещё раз');
  // 2 × 4975 = 9 950: after the confirmation both payments count.
  await expectRows(page, 'Пришло 9 950 ₽');
  await page.goto('/audit');
  await expectFindings(page, [ALIKE]);
});

test('an expense and a payment are told apart by their comment and sum, whatever the form opened with', async ({
  page,
}) => {
  await openBooks(page);
  const save = async (amount: string, note: string) => {
    await page.getByLabel('Сумма, ₽').fill(amount);
    await page.getByLabel('Комментарий').fill(note);
    await exactly(page, 'Сохранить').click();
  };
  await tab(page, 'Объекты').click();
  await button(page, /^Дом/).first().click();
  await button(page, 'Платёж / расход').click();
  // No direction is chosen in the form, so the comment is what marks this sum as an expense.
  await save('1000', 'бензин');
  await answer(page, /Это расход\?/, 'Да, расход');
  await expect(button(page, /^Топливо.*бензин/)).toBeVisible();

  await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    // 413 895 kopecks are 4138,95 ₽, the very sum that is typed into the cash form below.
    const drilling = {name: 'Штробление', unit: 'м', default_price: 413_895} as const;
    ledger.createWorkType(db, drilling, deps);
    const object_id = ledger.createObject(db, {name: 'Чехова'}, deps);
    // The output needs the id of the work within this object, which the object's price list gives;
    // works of other names are dropped.
    const items = ledger
      .listObjectPrice(db, object_id)
      .flatMap(({name, object_work_id}) =>
        name === drilling.name ? {object_work_id, qty: 1} : [],
      );
    const work_date = new Date().toLocaleDateString('sv');
    ledger.createOutput(db, {object_id, work_date, items, writeoffs: []}, deps);
  });
  await page.goto('/cash');
  await exactly(page, 'Новая операция').click();
  // Neither an object nor a comment is given. The sum equals the work just recorded for Чехова, so
  // the sum has to raise the question.
  await save('4138,95', '');
  await answer(page, /Это оплата заказчика\?/, 'Да, оплата заказчика');
  await expectRows(page, 'Пришло 4 138,95 ₽');
});

test('a payment makes the object on the way that it is the first to name', async ({page}) => {
  await openBooks(page);
  await page.goto('/cash');
  await expectRows(page, 'Пришло 0 ₽');
  await page.evaluate(() => app.router.push('/cash/new'));
  await radio(page, 'Приход').click();
  await page.getByLabel('Сумма, ₽').fill('3500');
  // The sum is typed before this detour, and the total at the end shows that it has survived.
  await exactly(page, 'Новый объект').click();
  await page.getByRole('textbox', {name: /^Название/}).fill('Мира 8');
  await button(page, 'Создать объект').click();
  await expect(radio(page, 'Мира 8')).toBeChecked();
  await exactly(page, 'Сохранить').click();
  await expectRows(page, 'Пришло 3 500 ₽');
});

test('money that goes back to a customer lowers what he has paid, unless it is an expense after all', async ({
  page,
}) => {
  await openBooks(page);
  // Unless isOther says otherwise, an expense is filed under Прочее and an income keeps the kind
  // that the form proposes.
  const enter = async (
    direction: 'Приход' | 'Расход',
    amount: string,
    isOther = direction === 'Расход',
    note = '',
  ) => {
    await page.evaluate(() => app.router.push('/cash/new'));
    await radio(page, direction).click();
    if (isOther) await radio(page, 'Прочее').click();
    await radio(page, 'Дом').click();
    await page.getByLabel('Сумма, ₽').fill(amount);
    await page.getByLabel('Комментарий').fill(note);
    await exactly(page, 'Сохранить').dblclick();
  };
  await page.goto('/cash');
  await expectRows(page, 'Пришло 0 ₽');
  await enter('Приход', '20900');
  await expectRows(page, 'Пришло 20 900 ₽');
  // This sum differs from the payment's and passes without a question: 10 200 + 900 = 11 100.
  await enter('Расход', '900');
  await expectRows(page, 'Ушло 11 100 ₽');
  // The same sum as the payment raises the question. After a no it stays an expense: 11 100 + 20
  // 900 = 32 000.
  await enter('Расход', '20900');
  await answer(page, /Это возврат заказчику\?/, 'Нет, это расход');
  await expectRows(page, 'Ушло 32 000 ₽');
  await page.goto('/audit');
  await expectFindings(page, [ALIKE]);

  await page.goto('/cash');
  await button(page, /^Прочее.*20 900/).click();
  // 32 000 − 20 900 + 100 = 11 200.
  await page.getByLabel('Сумма, ₽').fill('100');
  await exactly(page, 'Сохранить').click();
  await expectRows(page, 'Ушло 11 200 ₽');
  // This time the refund is taken off the payment, 20 900 − 20 900 = 0, and the expenses stay at
  // 11 200.
  await enter('Расход', '20900');
  await answer(page, /Это возврат заказчику\?/, 'Да, уменьшить платёж');
  await expectRows(page, 'Пришло 0 ₽', 'Ушло 11 200 ₽');
  // The kind isn't touched here, so it is the comment about a shop that calls for the question.
  await enter('Приход', '500', false, 'Вернул в магазин розетки');
  await answer(page, /Это деньги заказчика\?/, 'Да, оплата заказчика');
  await expect(button(page, /^Оплата.*500/)).toBeVisible();
  // The comment names the refund outright, so no dialog has to be answered: 500 − 150 leaves a
  // payment of 350.
  await enter('Расход', '150', true, 'Возврат заказчику');
  await expect(button(page, /^Оплата.*350/)).toBeVisible();
  await enter('Приход', '4000', true);
  await answer(page, /Это деньги заказчика\?/, 'Да, оплата заказчика');
  await expect(button(page, /^Оплата.*4 000/)).toBeVisible();
  // The repeat meets two questions in turn: first whose money it is, then whether it is a second
  // entry of the same operation.
  await enter('Приход', '4000', true);
  await answer(page, /Это деньги заказчика\?/, 'Да, оплата заказчика');
  await answer(page, /Такая операция уже записана/, 'Отмена');
});

test('an expense that was material becomes its purchase, and is paid once', async ({page}) => {
  await openBooks(page);
  await page.goto('/cash/new');
  await radio(page, 'Прочее').click();
  await radio(page, 'Дом').click();
  await page.getByLabel('Сумма, ₽').fill('930');
  await exactly(page, 'Сохранить').click();
  await page.goto('/cash');
  // 10 200 + 930 = 11 130.
  await expectRows(page, 'Ушло 11 130 ₽');
  await button(page, /^Прочее.*930/).click();
  await radio(page, 'Материал').click();
  await exactly(page, 'Приход вручную').click();
  await radio(page, 'Кабель ВВГ').click();
  await page.getByLabel(/^Количество/).fill('10');
  // He had rounded it.
  await page.getByLabel(/^Цена за единицу/).fill('91');
  await exactly(page, 'Провести приход').click();
  // The s flag lets the dot run over line breaks between the title and the sum.
  await answer(page, /Такая операция уже записана.*930/s, 'Провести вместо неё');
  await page.goto('/cash');
  // The purchase of 10 × 91 = 910 takes the place of the 930, so 10 200 + 910 = 11 110. Counted
  // both ways, it would be 12 040.
  await expectRows(page, 'Ушло 11 110 ₽');
  await expect(button(page, /^Материал.*Дом.*910/)).toBeVisible();
  await expect(button(page, /^Прочее/)).toBeHidden();
});

test('material that is told as an expense of another day is a purchase of that day', async ({
  page,
}) => {
  await openBooks(page);
  // The day in the address has to pass through the cash form into the purchase form.
  await page.goto('/cash/new?kind=out&date=2026-03-05');
  await radio(page, 'Материал').click();
  await exactly(page, 'Приход вручную').click();
  await expect(page.getByLabel('Дата документа', {exact: true})).toHaveValue('05.03.2026');
});

test('money back from a shop is counted once, whichever way it was entered first', async ({
  page,
}) => {
  await openBooks(page);
  const chooseOther = async () => {
    await page.goto('/cash/new');
    await radio(page, 'Приход').click();
    await radio(page, 'Прочее').click();
  };
  const enterIncome = async () => {
    await radio(page, 'Дом').click();
    // 450 ₽ are 5 m at 90 ₽, which is what the purchase loses when its 100 m become 95.
    await page.getByLabel('Сумма, ₽').fill('450');
    await exactly(page, 'Сохранить').click();
  };
  await chooseOther();
  await enterIncome();
  // The answer keeps the income, so that the purchase can be lowered after it.
  await answer(page, /Вернули товар в магазин - уменьшите закупку/, 'Нет, прочее');
  await expect(shown(page, 'Операция ДДС')).toBeHidden();

  await chooseOther();
  await exactly(page, 'Найти закупку').click();
  await expect(radio(page, 'Приход').filter({visible: true})).toBeChecked();
  await shown(page, /Кабель ВВГ - 100/).click();
  await page.getByLabel('Количество, м').fill('95');
  await exactly(page, 'Сохранить изменения').click();
  // The income came first and the purchase now goes down by the same 450 ₽, so the income is the
  // one to be dropped.
  await answer(page, /^Деньги за возврат уже записаны.*посчитаются дважды/, 'Убрать приход');
  await expect(shown(page, /Кабель ВВГ - 95/)).toBeVisible();

  // Back in the cash form the order is reversed: the purchase is lowered already, and the income
  // is what comes second.
  await page.goBack();
  await enterIncome();
  await answer(page, /^Это деньги за возврат.*уже уменьшена на эту сумму/, 'Да, не записывать');
  await expect(shown(page, 'Операция ДДС')).toBeHidden();
  await page.goto('/cash');
  // 95 × 90 + 20 × 60 = 9 750, with the returned money counted in the purchase alone.
  await expectRows(page, 'Пришло 0 ₽', 'Ушло 9 750 ₽');

  await page.goto('/writeoff/new');
  await page.getByRole('radio', {name: /^Кабель ВВГ/}).click();
  await page.getByLabel('Количество, м').fill('5');
  await exactly(page, 'Найти закупку').click();
  await expect(shown(page, /\+95\sм Кабель ВВГ/)).toBeVisible();
  await page.goBack();
  await expect(exactly(page, 'Найти закупку')).toBeHidden();

  await page.goto('/writeoff/new');
  await page.getByRole('radio', {name: /^Кабель ВВГ/}).click();
  await page.getByLabel('Количество, м').fill('5');
  await exactly(page, 'Списать').click();
  // The purchase has lost these 5 m already, so writing them off would take them from the stock
  // twice.
  await answer(page, /уже уменьшена на 5.*Если это тот же возврат/, 'Не списывать');
  await expect(exactly(page, 'Найти закупку')).toBeHidden();

  await page.goto('/writeoff/new');
  await page.getByRole('radio', {name: /^Кабель ВВГ/}).click();
  // 10 m differ from the 5 already taken off the purchase, so this write-off goes through without
  // a question.
  await page.getByLabel('Количество, м').fill('10');
  await exactly(page, 'Списать').click();
  await page.goto('/stock-history');
  await shown(page, /Кабель ВВГ - 95/).click();
  // 95 − 85 = 10 m, as much as was just written off, so the same return now comes from the other
  // side.
  await page.getByLabel('Количество, м').fill('85');
  await exactly(page, 'Сохранить изменения').click();
  await answer(page, /^Возврат уже списан.*товар уйдёт дважды/, 'Убрать списание');
  await expect(shown(page, /Кабель ВВГ - 85/)).toBeVisible();
});
