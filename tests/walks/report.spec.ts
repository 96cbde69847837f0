/*
 * Walks bills through the books of one object: drafting, sending, accepting, paying, changing and
 * leaving them, with the sums compared on the report, its list and the object's card. The helpers
 * write work straight into the ledger, while what is under test is pressed on the screen. The
 * browser clock is installed before the app opens and moved on by hand, because the periods of the
 * bills follow from the day. Each test starts with its own books, and its figures build on the
 * steps before them.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {expectShown, openTabs, shown} from './opening';
import {answer} from './steps';

/**
 * Hidden matches are filtered out, so a button that is in the DOM but not shown can't make the
 * name ambiguous.
 */
const button = (page: Page, name: string | RegExp) =>
  page.getByRole('button', {name, exact: true}).filter({visible: true});
const price = (page: Page) => page.getByLabel('Цена, ₽').filter({visible: true});

/**
 * Six in the evening at +03:00 is 15:00 UTC, so the date is the same in both zones.
 */
const evening = (day: string) => new Date(`${day}T18:00:00+03:00`);

/** A house, sockets at 350 ₽ and 100 m of cable that cost 50 ₽ each. */
async function openBooks(page: Page): Promise<string> {
  // The clock has to be set before the app opens, so that the app meets this day from its start.
  await page.clock.install({time: evening('2026-03-31')});
  await openTabs(page);
  return page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    ledger.createWorkType(db, {name: 'Монтаж розетки', unit: 'шт', default_price: 350_00}, deps);
    const cable = ledger.createMaterial(
      db,
      {name: 'Кабель', unit: 'м', is_consumable: false},
      deps,
    );
    // Bought without an object, the cable goes to the warehouse; a purchase that names an object
    // lies there instead.
    const items = [{material_id: cable, qty: 100, price: 50_00}];
    ledger.createManualPurchase(db, {doc_date: '2026-03-01', items}, deps);
    return ledger.createObject(db, {name: 'Дом'}, deps);
  });
}

async function work(
  page: Page,
  sockets: number,
  cable: number,
  day: string,
  note = '',
): Promise<void> {
  await page.evaluate(
    ([qty, used, work_date, note]) => {
      const {appDb: db, expoDb, seedDeps: deps, ledger} = app;
      // Takes the first row, which is enough while the books hold a single object and work type.
      // Materials are looked up only when some are used, so a second material does no harm to
      // calls with 0.
      const idOf = (table: string) =>
        expoDb.getAllSync<{id: string}>(`SELECT id FROM ${table}`)[0]!.id;
      const items = [{object_work_id: idOf('object_works'), qty}];
      const writeoffs = used > 0 ? [{material_id: idOf('materials'), qty: used}] : [];
      const object_id = idOf('objects');
      ledger.createOutput(db, {object_id, work_date, items, writeoffs, note}, deps);
    },
    [sockets, cable, day, note] as const,
  );
}

/** What the screen at the address says, each figure after its label. */
async function expectTexts(page: Page, address: string, ...texts: string[]): Promise<void> {
  await page.goto(address);
  for (const text of texts) {
    // Labels, figures and their no-break spaces are joined differently on each screen, so a space
    // stands for any or no white space: "3 500" becomes 3\s*500. Dots and plus signs are the
    // characters escaped, so a text must hold no other pattern signs.
    const pattern = text.replace(/[.+]/g, '\\$&').replaceAll(' ', '\\s*');
    await expect(page.locator('#root')).toContainText(new RegExp(pattern));
  }
}

test('two months of work are billed, accepted and paid, and every figure agrees', async ({
  page,
}) => {
  const id = await openBooks(page);
  const card = `/object/${id}`;
  const list = `/report/${id}`;
  await work(page, 10, 20, '2026-03-10');
  // Revenue is 10 × 350 = 3 500 and the cable used cost 20 × 50 = 1 000, hence a margin of 2 500.
  // Nothing is billed yet, so nothing is owed.
  await expectTexts(page, card, 'Выручка 3 500 ₽', 'Маржа 2 500 ₽', 'Заказчик должен 0 ₽');

  await button(page, 'Отчёты').click();
  await button(page, 'Новый отчёт').dblclick();
  await expect(shown(page, '10.03.2026 - 31.03.2026')).toBeVisible();
  // 350 + 10 % = 385, so the sockets come to 3 850.
  await page.getByRole('radio', {name: '+10 %'}).first().click();
  await button(page, 'Собрать: работы, материал, итого').click();
  // The second price belongs to the cable once material is included: 20 × 60 = 1 200.
  await price(page).nth(1).fill('60');
  await button(page, 'Добавить строку сверх учёта').click();
  await button(page, 'Своя строка').click();
  await page.getByLabel('Наименование').fill('Выезд');
  await price(page).last().fill('500');
  // The extra line has been typed but not added, so leaving has to ask first.
  await page.evaluate(() => history.back());
  await answer(page, 'То, что вы ввели или изменили, пропадёт.', 'Остаться');
  // Sending is refused as well while that line is open, or the bill would go out without it.
  await button(page, 'Отправить PDF').click();
  await answer(page, '«Выезд» ещё не в отчёте: добавьте эту строку или закройте её');
  await button(page, 'Добавить в отчёт').click();

  await button(page, 'Отправить PDF').dblclick();
  await button(page, 'Да').click();
  // The printed page sits in the frame's srcdoc. Its no-break spaces are made plain so that the
  // sums can be written normally below: 3 850 + 1 200 + 500 = 5 550.
  const sent = (await page.locator('iframe').getAttribute('srcdoc'))!.replaceAll('\u00a0', ' ');
  for (const text of ['Монтаж розетки', '3 850 ₽', '1 200 ₽', 'Выезд', 'Итого: 5 550 ₽']) {
    expect(sent).toContain(text);
  }
  await button(page, 'Заказчик принял').click();
  await button(page, 'Принят').click();
  await button(page, 'Провести оплату 5 550 ₽').click();
  await page.getByLabel('Сумма, ₽').fill('2000');
  // Pressed twice, the payment must be booked once: otherwise 4 000 would show as paid.
  await button(page, 'Сохранить').dblclick();
  await expect(shown(page, 'оплачено 2 000 ₽ из 5 550 ₽, осталось 3 550 ₽').first()).toBeVisible();
  // The bill now sets the revenue, 5 550 instead of 3 500; the cost of 1 000 stays, and 3 550 is
  // still owed.
  await expectTexts(page, card, 'Выручка 5 550 ₽', 'Маржа 4 550 ₽', 'Заказчик должен 3 550 ₽');

  await page.clock.setSystemTime(evening('2026-04-30'));
  await work(page, 4, 10, '2026-04-20');
  await page.goto(list);
  await button(page, 'Новый отчёт').click();
  // The next period starts on the day after the last bill's end.
  await expect(shown(page, '01.04.2026 - 30.04.2026')).toBeVisible();
  await button(page, 'Принят на словах').click();
  await button(page, 'Принят').dblclick();
  // The +10 % carries over and gives 4 × 385 = 1 540. The cable is billed at its cost of 50 ₽, not
  // at the 60 ₽ typed last time, which adds 500.
  await button(page, 'Провести оплату 2 040 ₽').click();
  await button(page, 'Сохранить').click();
  await expect(shown(page, 'оплачен', {exact: true}).first()).toBeVisible();
  // Revenue is 5 550 + 2 040, and the margin grows by 2 040 - 500 = 1 540. The debt is what the
  // first bill still lacks.
  await expectTexts(page, card, 'Выручка 7 590 ₽', 'Маржа 6 090 ₽', 'Заказчик должен 3 550 ₽');

  await page.goto(list);
  await button(page, 'Отчёт 10.03.2026 - 31.03.2026, принят').click();
  await button(page, 'Провести оплату 3 550 ₽').click();
  await page.getByLabel('Сумма, ₽').fill('3400');
  await button(page, 'Сохранить').click();
  // The last 150 ₽ are waived, so the bill closes at 5 400 and the margin falls from 6 090 to 5
  // 940. Received are 2 000 + 2 040 + 3 400 = 7 440.
  await button(page, 'Простить 150 ₽').click();
  await expect(shown(page, 'оплачен', {exact: true}).first()).toBeVisible();
  await expectTexts(page, card, 'Маржа 5 940 ₽', 'Заказчик должен 0 ₽', 'получено 7 440 ₽');
  await expectTexts(page, list, '30.04.2026 2 040 ₽ оплачен', '31.03.2026 5 400 ₽ оплачен');
});

test('a new report goes on with the draft that was forgotten, or begins after it', async ({
  page,
}) => {
  const id = await openBooks(page);
  await work(page, 10, 0, '2026-03-10');
  await page.goto(`/report/${id}`);
  await button(page, 'Новый отчёт').click();
  await price(page).first().fill('400');
  // A draft is left without a question and keeps its price: 10 × 400 = 4 000.
  await page.goBack();
  await expect(button(page, /^Отчёт 10.03.2026/)).toContainText('4 000');

  await page.clock.setSystemTime(evening('2026-04-07'));
  await work(page, 2, 0, '2026-04-06');
  await page.goto(`/report/${id}`);
  await button(page, 'Новый отчёт').click();
  // Going on with the draft stretches its period to today and takes in the two new sockets at its
  // own price: 12 × 400 = 4 800.
  await answer(page, 'Учёт с тех пор войдёт в него', 'Продолжить черновик');
  await expect(shown(page, '10.03.2026 - 07.04.2026')).toBeVisible();
  await expect(shown(page, '4 800 ₽').first()).toBeVisible();
  await page.goBack();

  await page.clock.setSystemTime(evening('2026-04-14'));
  await work(page, 1, 0, '2026-04-13');
  await page.goto(`/report/${id}`);
  await button(page, 'Новый отчёт').click();
  // The other choice leaves the draft as it is and begins on the day after it. One socket is
  // counted there at the book price of 350.
  await answer(page, '10.03.2026 - 07.04.2026, 4 800 ₽', 'Новый с 08.04.2026');
  await expect(shown(page, '08.04.2026 - 14.04.2026')).toBeVisible();
  await expect(shown(page, '350 ₽').first()).toBeVisible();
});

test('a new report with nothing new leads to the bill of the late work, and the next one to its price', async ({
  page,
}) => {
  const id = await openBooks(page);
  await work(page, 10, 0, '2026-03-10');
  await page.goto(`/report/${id}`);
  await button(page, 'Новый отчёт').click();
  await price(page).first().fill('400');
  await button(page, 'Принят на словах').click();
  await button(page, 'Принят').click();
  await expect(button(page, 'Снять приёмку')).toBeVisible();

  await page.clock.setSystemTime(evening('2026-04-02'));
  await page.goto(`/report/${id}`);
  await button(page, 'Новый отчёт').click();
  await answer(page, 'С последнего отчёта ничего не записано', 'Отмена');
  // Cancelling must not leave an empty report behind.
  await expect(button(page, /^Отчёт /)).toHaveCount(1);

  // This work is dated inside the accepted period, so it belongs to the earlier bill; at that
  // bill's price it adds 2 × 400 = 800.
  await work(page, 2, 0, '2026-03-20');
  await page.evaluate(object_id => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const card = {name: 'Плинтус', unit: 'м', is_consumable: false};
    // Bought for the object and not written off, so it is reported as lying there: 30 × 120 = 3
    // 600.
    const items = [{material_id: ledger.createMaterial(db, card, deps), qty: 30, price: 120_00}];
    ledger.createManualPurchase(db, {doc_date: '2026-03-20', object_id, items}, deps);
  }, id);
  await page.goto(`/report/${id}`);
  await button(page, 'Новый отчёт').click();
  await answer(page, 'ещё на 800 ₽', 'Открыть за 10.03.2026 - 31.03.2026');
  await expect(shown(page, /в отчёте 4\s000\s₽, по учёту сейчас 4\s800\s₽/)).toBeVisible();
  await expectShown(page, 'На объекте лежит материал на 3 600 ₽');

  await work(page, 3, 0, '2026-04-01');
  await page.goto(`/report/${id}`);
  await button(page, 'Новый отчёт').click();
  // The price of 400 was typed into the earlier bill and the books still say 350. Taking it over
  // gives 3 × 400 = 1 200, after which the offer has nothing more to change.
  await button(page, 'Взять цену прошлого отчёта').click();
  await expect(shown(page, '1 200 ₽').first()).toBeVisible();
  await expect(button(page, 'Взять цену прошлого отчёта')).toBeHidden();
});

test('no change of a bill is lost, whichever way its screen is left', async ({page, context}) => {
  const id = await openBooks(page);
  await work(page, 10, 0, '2026-03-10');
  await page.goto(`/report/${id}`);
  await button(page, 'Новый отчёт').click();
  await price(page).first().fill('400');
  // As a draft the bill saves itself on the way out; once it is accepted, further down, leaving it
  // asks.
  await page.goBack();
  const report = button(page, /^Отчёт 10.03.2026/);
  await expect(report).toContainText('4 000');

  await report.click();
  await button(page, 'Принят на словах').click();
  await button(page, 'Принят').click();
  await expect(button(page, 'Снять приёмку')).toBeVisible();
  // The button names are looked up inside this dialog, because the bill behind it can have saving
  // buttons of its own.
  const question = page.getByRole('dialog', {name: 'Сохранить изменения?'});
  await price(page).first().fill('500');
  await button(page, 'Назад').click();
  await question.getByRole('button', {name: 'Не сохранять'}).click();
  await expect(report).toContainText('4 000');

  await report.click();
  await price(page).first().fill('600');
  // dispatchEvent returns false when a listener has prevented the event, which is how a page holds
  // back its closing. Without cancelable the result would be true in either case.
  const closesTab = () =>
    page.evaluate(() => dispatchEvent(new Event('beforeunload', {cancelable: true})));
  expect(await closesTab()).toBe(false);
  await page.evaluate(() => history.back());
  // Saving from the question also completes the step back that raised it, so the address is that
  // of the list again.
  await question.getByRole('button', {name: 'Сохранить'}).click();
  await expect(question).toBeHidden();
  await expect(report).toContainText('6 000');
  await expect(page).toHaveURL(new RegExp(`/report/${id}$`));
  expect(await closesTab()).toBe(true);

  await report.click();
  await price(page).first().fill('700');
  // The typed 700 ₽ is kept as 70000 kopecks. The page may be closed only after that has been
  // written, hence the poll.
  await expect.poll(() => page.evaluate(() => app.readUnsavedInput())).toContain('70000');
  await page.close();
  // A new page in the same context shares its storage, so it finds the unfinished entry.
  const next = await context.newPage();
  await next.goto('/');
  await answer(next, 'Вы не закончили запись', 'Продолжить');
  await expect(price(next).first()).toHaveValue('700');
  await next.evaluate(() => history.back());
  await answer(next, 'Сохранить изменения?', 'Не сохранять');
  await next.goto(`/report/${id}`);
  // Declining the restored change leaves the last saved sum of 10 × 600.
  await expect(button(next, /^Отчёт 10.03.2026/)).toContainText('6 000');
});

test('a bill of one’s own lines goes unless it is used, and a mistyped quantity comes back to the stock', async ({
  page,
}) => {
  const id = await openBooks(page);
  // Used twice: the second run meets the same question because the first bill, left without lines,
  // is gone.
  const begin = async () => {
    await button(page, 'Новый отчёт').click();
    await answer(page, 'Новых работ и материала нет', 'Отчёт из своих строк');
    await expect(button(page, 'Материал со склада')).toBeVisible();
  };
  await page.goto(`/report/${id}`);
  await begin();
  await button(page, 'Назад').click();
  await expect(shown(page, /^Отчётов пока нет/)).toBeVisible();

  await begin();
  await button(page, 'Материал со склада').click();
  await button(page, /^Кабель/).click();
  await page.getByLabel('Количество, м').fill('20');
  await button(page, 'Добавить в отчёт').click();
  const qty = page.getByLabel('В отчёте, м');
  // Reads the amount taken from stock, which may differ from the amount on the bill; the closing $
  // lets nothing follow the unit.
  const writtenOff = (metres: number) =>
    expect(shown(page, new RegExp(`списано на объект: ${metres}\\sм$`))).toBeVisible();
  await writtenOff(20);
  await qty.fill('15');
  // The question comes when the field loses focus, not while the number is being typed.
  await qty.blur();
  // Button names join the figure and the unit with a no-break space. This answer leaves the
  // write-off at 20.
  await answer(page, 'Исправить и списание?', 'Оставить 20\u00a0м');
  await writtenOff(20);
  await qty.fill('12');
  await qty.blur();
  // This answer corrects the stock too, so 8 m return to the warehouse.
  await answer(page, 'Исправить и списание?', 'Списать 12\u00a0м');
  await writtenOff(12);
  await expect(qty).toHaveValue('12');
  await button(page, 'Назад').click();
  await expect(button(page, /^Отчёт /)).toContainText('600');
  // 100 m bought less 12 written off; the bill has 12 × 50 = 600.
  await expectTexts(page, '/warehouse', 'Кабель', '88 м');
});

test('material that lies on the object is written off where it is billed and where it is finished', async ({
  page,
}) => {
  const id = await openBooks(page);
  await work(page, 10, 0, '2026-03-10');
  const buy = (qty: number) =>
    page.evaluate(
      ([object_id, qty]) => {
        const {appDb: db, expoDb, seedDeps: deps, ledger} = app;
        const [cable] = expoDb.getAllSync<{id: string}>('SELECT id FROM materials');
        const items = [{material_id: cable!.id, qty, price: 50_00}];
        // The purchase names the object, so the cable lies there and not in the warehouse: 30 × 50
        // = 1 500.
        ledger.createManualPurchase(db, {doc_date: '2026-03-09', object_id, items}, deps);
      },
      [id, qty] as const,
    );
  await buy(30);
  await page.goto(`/report/${id}`);
  await button(page, 'Новый отчёт').click();
  await expect(shown(page, /^На объекте лежит материал на 1\s500\s₽/)).toBeVisible();
  await button(page, 'Списать израсходованное').click();
  await page.getByLabel('Количество, м').fill('20');
  await button(page, 'Списать').click();
  await expect(shown(page, /^На объекте лежит материал на 500\s₽/)).toBeVisible();
  // Writing off 20 m leaves 10 m, worth 500, on the object and puts 1 000 on the bill beside 3 500
  // for the sockets.
  await expect(shown(page, '4 500 ₽').first()).toBeVisible();

  await button(page, 'Указать своё имя').click();
  await page.getByLabel('Имя (в шапку отчёта)').fill('Лариса');
  await button(page, 'Назад').click();
  // The prompt for a name has to go once one is given, before the report is sent.
  await expect(button(page, 'Указать своё имя')).toHaveCount(0);
  await button(page, 'Отправить PDF').click();
  await button(page, 'Да').click();

  await page.goto(`/object/${id}`);
  await button(page, 'Завершить объект').click();
  // The first attempt to finish stops at the 10 m that remain.
  await answer(page, 'На объекте осталось: Кабель 10 м.', 'Списать израсходованное');
  await button(page, 'Израсходовано всё').click();
  await button(page, 'Списать').click();
  await button(page, 'Завершить объект').click();
  // The cable written off after sending is on no bill, so finishing asks once more, about 10 × 50
  // = 500.
  await answer(page, /Заказчику не выставлено: материал на 500\s₽/, 'Да');
  await expect(shown(page, 'Завершён')).toBeVisible();
});

test('a room leaves the sent bill with its material, and both come back', async ({page}) => {
  const id = await openBooks(page);
  await work(page, 10, 0, '2026-03-10', 'Кухня');
  await work(page, 4, 20, '2026-03-10', 'Лоджия');
  await page.goto(`/report/${id}`);
  await button(page, 'Новый отчёт').click();
  await button(page, 'Принят на словах').click();
  await button(page, 'Принят').click();
  await expect(button(page, 'Снять приёмку')).toBeVisible();
  // The second switch is that of the loggia: its work is 4 × 350 = 1 400 and its cable 20 × 50 = 1
  // 000. Without both, 3 500 of 5 900 remain.
  await page.getByRole('switch', {name: 'В отчёте'}).nth(1).click();
  await button(page, 'Убрать и материал').click();
  await button(page, 'Сохранить изменения').click();
  await page.goto(`/report/${id}`);
  const bill = button(page, /^Отчёт 10.03.2026/);
  await expect(bill).toContainText('3 500');

  await bill.click();
  const out = page.getByRole('switch', {name: 'Строка убрана из отчёта'});
  // The work and the cable are separate lines, so each is brought back on its own.
  await expect(out).toHaveCount(2);
  await out.first().click();
  // A line that returns changes the name of its switch, so the same locator now finds one fewer.
  // Waiting for that keeps the next click from matching two.
  await expect(out).toHaveCount(1);
  await out.click();
  await button(page, 'Сохранить изменения').click();
  await page.goto(`/report/${id}`);
  await expect(bill).toContainText('5 900');
});

test('a draft in which all is switched off ends at nothing', async ({page}) => {
  const id = await openBooks(page);
  await work(page, 10, 0, '2026-03-10');
  await page.goto(`/report/${id}`);
  await button(page, 'Новый отчёт').click();
  await page.getByRole('switch', {name: 'В отчёте'}).click();
  // With its single work switched off the draft comes to 0, and it can still be closed as accepted
  // instead of staying open.
  await button(page, /^Закрыть на 0/).click();
  await expect(button(page, 'Снять приёмку')).toBeVisible();
  await page.goto(`/report/${id}`);
  await expect(button(page, /^Отчёт 10.03.2026.*, принят/)).toBeVisible();
});

test('an advance that is booked is put on the bill only by who means to', async ({page}) => {
  const id = await openBooks(page);
  await work(page, 10, 0, '2026-03-10');
  await page.evaluate(object_id => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    // Amounts are in kopecks: 2_000_00 is 2 000 ₽.
    const payment = {kind: 'in', category: 'customer_payment', amount: 2_000_00} as const;
    ledger.createCashOp(db, {...payment, op_date: '2026-03-05', object_id}, deps);
  }, id);
  await page.goto(`/report/${id}`);
  await button(page, 'Новый отчёт').click();
  await button(page, 'Добавить строку сверх учёта').click();
  await button(page, 'Своя строка').click();
  await page.getByLabel('Наименование').fill('Аванс');
  await price(page).last().fill('-2000');
  await button(page, 'Добавить в отчёт').click();
  // The payment is already booked, and a line of the same sum would deduct it from the bill as
  // well, so the app asks. Going back must keep what was typed.
  await answer(page, /Заказчик заплатил 2\s000\s₽/, 'Вернуться');
  await expect(page.getByLabel('Наименование')).toHaveValue('Аванс');
  await button(page, 'Добавить в отчёт').click();
  await answer(page, 'строка вычтет', 'Добавить всё равно');
  // 10 × 350 = 3 500 less the 2 000 of the line.
  await expect(shown(page, /^1\s500\s₽$/).first()).toBeVisible();
});

test('a price for a room that isn’t begun leaves the others to the next bill, and meets its work', async ({
  page,
}) => {
  const id = await openBooks(page);
  await work(page, 10, 0, '2026-03-10', 'Кухня');
  await page.goto(`/report/${id}`);
  await button(page, 'Новый отчёт').click();
  // The kitchen is taken off this bill, so that a later one has something to offer.
  await page.getByRole('switch', {name: 'В отчёте'}).first().click();
  await button(page, 'Добавить строку сверх учёта').click();
  await button(page, 'Своя строка').click();
  await page.getByLabel('Наименование').fill('Предоплата 50%');
  await price(page).last().fill('20000');
  await page.getByRole('radio', {name: 'другая'}).click();
  // Typed key by key, the name comes out with a capital letter in the line.
  await page.getByLabel('Комната', {exact: true}).pressSequentially('детская 2');
  await button(page, 'Добавить в отчёт').click();
  await expect(page.getByLabel('Комната', {exact: true})).toHaveValue('Детская 2');
  await expect(shown(page, /^В отчёт не вошло.* Новый отчёт предложит/)).toBeVisible();
  await button(page, 'Принят на словах').click();
  await button(page, 'Принят').click();
  await expect(button(page, 'Снять приёмку')).toBeVisible();

  await page.clock.setSystemTime(evening('2026-04-30'));
  // The same room with its words the other way round: it has to be recognised as the one that was
  // paid in advance.
  await work(page, 4, 0, '2026-04-20', '2 детская');
  await page.goto(`/report/${id}`);
  await button(page, 'Новый отчёт').click();
  // The kitchen left out in March is offered again at 10 × 350 = 3 500, while the prepaid room
  // gets a hint that its price covers the whole of it.
  await expect(shown(page, /^Из прошлых отчётов убрано на 3\s500\s₽: Кухня/)).toBeVisible();
  await expect(shown(page, /«Предоплата 50%» в отчёте за .* стоит за всю комнату/)).toBeVisible();
});

test('work that is in a price beside it waits for no later bill, whatever else is billed', async ({
  page,
}) => {
  const id = await openBooks(page);
  await work(page, 10, 0, '2026-03-10', 'Кухня');
  await work(page, 4, 0, '2026-03-10', 'Зал');
  await page.goto(`/report/${id}`);
  await button(page, 'Новый отчёт').click();
  await button(page, 'Добавить строку сверх учёта').click();
  await button(page, 'Своя строка').click();
  await page.getByLabel('Наименование').fill('Вся электрика');
  // No room is given, so the price stands for the whole object and the recorded works may already
  // be part of it.
  await price(page).last().fill('90000');
  await button(page, 'Добавить в отчёт').click();
  // Takes the recorded works off the bill as included in that price, not as put off.
  await button(page, 'Убрать эти работы').click();
  // Bringing one room back must not turn the other into work that is promised to a later bill.
  await page.getByRole('switch', {name: 'Строка убрана из отчёта'}).first().click();
  await expect(shown(page, /^Из отчёта убрано на .* Если ваша строка/)).toBeVisible();
  await expect(shown(page, /Новый отчёт предложит/)).toHaveCount(0);
});
