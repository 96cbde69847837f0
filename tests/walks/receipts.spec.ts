/*
 * Takes receipts from a photo, a PDF, a shared file or a proposal through reading, confirming and
 * booking, then compares stock, payments and kept files. The model's answers are scripted on
 * standIn before they are needed and are used up in order, so their order must follow the order of
 * the readings. Where timing matters, a test holds the route, waits for the request to arrive,
 * checks the screen meanwhile and then releases it. Money is in kopecks in scripts and in the
 * database but in roubles on the screen: 350000 is shown as 3 500 ₽.
 */
import type {Page} from '@playwright/test';
import {PDF} from '../server/pictures';
import {limitUntil, RECEIPT, RECEIPT_ROUTE, receiptItem} from '../server/receipts';
import {expectOnlyNamedFiles} from './captured-files';
import {expect, test} from './fixtures';
import {shown} from './opening';
import {fileOf} from './picked-files';
import {book, booked, choose, line, openWithCable, photograph} from './receipt-steps';
import {answer, button, giveConsent} from './steps';

test.afterEach(expectOnlyNamedFiles);

const radio = (page: Page, name: string) => page.getByRole('radio', {name, exact: true});
const kept = async (page: Page) => (await booked(page)).kept;
/**
 * The Swedish locale writes a date as year-month-day, the form that doc_date has, and takes the
 * day from the local time zone, where toISOString would take it from UTC.
 */
const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toLocaleDateString('sv');
const TODAY = daysAgo(0);
/**
 * Turns 2010-11-26 into 26.11.2010, as the date field shows and accepts it.
 */
const typed = (day: string) => day.split('-').reverse().join('.');
/**
 * One line of 10 pieces at 200 kopecks, so a booking of it pays 2000.
 */
const DOWELS = {...RECEIPT, items: [receiptItem()]};

test('a receipt of two photos gets a third, and is booked once with all of them', async ({
  page,
  standIn,
}) => {
  const cable = await openWithCable(page);
  const top = [
    receiptItem({name: 'ВВГ 3х1,5', material_match: cable, qty: 50, unit: 'м.', price: 6250}),
    receiptItem({name: 'Плёнка', qty: 2, unit: 'рулон', price: 30000, confidence: 0.4}),
  ];
  // Only the whole receipt meets the printed total: 50 × 6250 + 2 × 30000 + 500 = 373000. The
  // first reading lacks the bag and is 500 short, as if the paper went on below the second photo.
  const whole = [...top, receiptItem({name: 'Пакет', qty: 1, price: 500})];
  const head = {...RECEIPT, doc_date: daysAgo(3), total: 373000};
  standIn.model.script('receipt', {...head, items: top}, {...head, items: whole});
  await photograph(page, 2);
  await expect(button(page, 'Сканировать QR-код чека')).toBeDisabled();
  await radio(page, 'Дом').click();
  await button(page, 'Разобрать 2 фото как один чек').click();

  // The confidence of 0.4 brings the warning. «рулон» is shown as the paper's own word, while the
  // line itself is counted in «шт», as its quantity label further down says.
  await expect(line(page, 2)).toContainText('плохо читается - проверьте');
  await expect(line(page, 2)).toContainText('в документе «рулон»');
  await expect(page.getByLabel('Дата документа', {exact: true})).toHaveValue(typed(daysAgo(3)));
  const qty = line(page, 1).getByLabel('Кол-во, м');
  // A typed 7 has to outlive the reload, and starting anew has to bring back the 50 that was read.
  await qty.fill('7');
  await page.reload();
  await expect(qty).toHaveValue('7');
  await button(page, 'Начать заново').click();
  await answer(page, 'Начать заново?', 'Начать заново');
  await expect(qty).toHaveValue('50');
  // The 5 differs from the 50 of both readings, so the field tells whether the new answer has
  // come: it stays 5 while the route is held and turns to 50 afterwards.
  await qty.fill('5');
  const reading = standIn.faults.hold(RECEIPT_ROUTE);
  await choose(page, 'Добавить фото продолжения чека', 'assets/icon.png');
  await reading.arrived;
  for (const name of ['Разбираю…', 'Провести приход', 'Отбросить чек']) {
    await expect(button(page, name)).toBeDisabled();
  }
  await expect(qty).toHaveValue('5');
  reading.release();

  await expect(button(page, 'Открыть фото чека')).toHaveCount(3);
  await expect(qty).toHaveValue('50');
  await line(page, 3).getByRole('radio', {name: 'не брать'}).click();
  // A quantity this large is refused by name at booking, and the form stays open to be corrected.
  await line(page, 2).getByLabel('Кол-во, шт').fill('99999999999999');
  await button(page, 'Провести приход').click();
  await answer(page, 'Проверьте количество и цену: «Плёнка»');
  await line(page, 2).getByLabel('Кол-во, шт').fill('2');
  // The line left out no longer counts: 373000 − 500 = 372500, which is 3 725 ₽.
  await expect(shown(page, /^3\s725\s₽$/)).toBeVisible();
  // Booking leaves this screen, so its address is noted while it is still open.
  const confirmation = page.url();
  await book(page);

  // Reached again, the screen can neither book twice nor take the purchase's photos away.
  await page.goto(confirmation);
  await button(page, 'Провести приход').click();
  await answer(page, 'Эта запись уже проведена или отброшена');
  await choose(page, 'Добавить фото продолжения чека', 'assets/icon.png');
  await answer(page, 'Чек уже проведён или отброшен');
  await button(page, 'Отбросить чек').click();
  await answer(page, 'Приход не будет проведён.', 'Отбросить');
  await expect(button(page, 'Отбросить чек')).toBeHidden();
  // A photo was chosen again after booking. Three attached photos, and kept files equal to them,
  // show that the refused one left no file and that discarding took none of the purchase's own.
  const {stock, paid, attached, kept} = await booked(page);
  expect(stock).toEqual([
    ['Кабель', 50, 'м', 6250],
    ['Плёнка', 2, 'шт', 30000],
  ]);
  expect(paid).toEqual([[372500, 'Дом']]);
  expect(attached).toHaveLength(3);
  expect(kept).toEqual(attached);
});

test('lines that miss the printed total are asked about before they are booked', async ({
  page,
  standIn,
}) => {
  await openWithCable(page);
  // Ten at 3 500 ₽ make 35 000 ₽ against a printed 3 500 ₽, as when a line's sum is read as its
  // unit price. The old date is asked about first, and the sums only once it is corrected.
  const items = [receiptItem({qty: 10, price: 350000})];
  standIn.model.script('receipt', {...RECEIPT, doc_date: '2010-11-26', total: 350000, items});
  await photograph(page);
  await button(page, 'Разобрать сейчас').click();
  const price = page.getByLabel('Цена за ед., ₽');
  await button(page, 'Провести приход').click();
  await answer(page, /Дата чека верная\?.*26\.11\.2010/s, 'Исправить дату');
  const date = page.getByLabel('Дата документа', {exact: true});
  await expect(date).toBeFocused();
  await date.fill(typed(TODAY));
  await button(page, 'Провести приход').click();
  const asked = /Сумма позиций 35\s000\s₽, а итог по чеку 3\s500\s₽/;
  await answer(page, asked, 'Исправить');
  await price.fill('400');
  await button(page, 'Провести приход').click();
  // Ten at 400 ₽ make 4 000 ₽. Taking the gap as a discount spreads the printed 3 500 ₽ over the
  // ten pieces, which brings the price to 350 ₽.
  await answer(page, /Сумма позиций 4\s000\s₽/, 'Учесть скидку');
  await expect(price).toHaveValue('350');
  await book(page);
  expect((await booked(page)).stock).toEqual([['Дюбель', 10, 'шт', 35000]]);
});

test('a receipt makes the object on the way that it is the first to be for', async ({
  page,
  standIn,
}) => {
  await openWithCable(page);
  const items = [receiptItem({qty: 10, price: 350_00})];
  standIn.model.script('receipt', {...RECEIPT, doc_date: TODAY, total: 3500_00, items});
  await photograph(page);
  await button(page, 'Разобрать сейчас').click();
  await button(page, 'Новый объект').click();
  await page.getByRole('textbox', {name: /^Название/}).fill('Мира 8');
  await button(page, 'Создать объект').click();
  // The new object comes back already chosen on the receipt that was left to make it, and the
  // payment below goes to it.
  await expect(radio(page, 'Мира 8')).toBeChecked();
  await book(page);
  expect((await booked(page)).paid).toEqual([[3500_00, 'Мира 8']]);
});

test('a receipt that an output has lacked leads back to its form', async ({page, standIn}) => {
  await openWithCable(page);
  standIn.model.script('receipt', {...DOWELS, doc_date: TODAY});
  // The output form stays beneath the purchase and the receipt that are opened over it; its chosen
  // object makes it a form that was begun.
  await page.evaluate(() => app.router.push('/output/new'));
  await page.getByRole('radio', {name: 'Дом'}).click();
  await page.evaluate(() => app.router.push('/purchase/new'));
  await button(page, 'Распознать чек ассистентом').click();
  await choose(page, 'Снять', 'assets/icon.png');
  await button(page, 'Разобрать сейчас').click();
  // Pressed directly rather than through book, which expects the warehouse: this booking returns
  // to the waiting output.
  await button(page, 'Провести приход').click();
  await expect(page).toHaveURL(/\/output\/new/);
});

test('a purchase without a receipt is typed for the place that was chosen', async ({page}) => {
  await openWithCable(page, {consent: false});
  await button(page, 'Чек на склад').click();
  await radio(page, 'Дом').click();
  await button(page, 'Чека нет - ввести вручную').click();
  await expect(page).toHaveURL(/purchase\/new/);
  // The receipt sheet left behind may still hold a radio of the same name, so the hidden one is
  // filtered out.
  await expect(radio(page, 'Дом').filter({visible: true})).toBeChecked();
});

test('a drill whose receipt is photographed again is paid for once', async ({page, standIn}) => {
  await openWithCable(page);
  const items = [receiptItem({name: 'Дрель', qty: 1, price: 4900_00})];
  const paper = {...RECEIPT, doc_date: TODAY, total: 4900_00, items};
  // The same paper is read twice, so the second booking meets the payment of the first.
  standIn.model.script('receipt', paper, paper);
  await photograph(page);
  await button(page, 'Разобрать сейчас').click();
  await book(page);
  await page.evaluate(() => app.router.push('/'));
  await photograph(page);
  await button(page, 'Разобрать сейчас').click();
  await button(page, 'Провести приход').click();
  // Cancelling books nothing, so one payment remains. It has no object because none was chosen.
  await answer(page, /Такая операция уже записана.*Инструмент.*4\s900\s₽/s, 'Отмена');
  expect((await booked(page)).paid).toEqual([[4900_00, null]]);
});

test('a receipt that is photographed again without its date is called a repeat', async ({
  page,
  standIn,
}) => {
  await openWithCable(page);
  const paper = {...DOWELS, doc_date: daysAgo(1), total: 20_00};
  // The second reading lacks the date, so the repeat has to be known by the rest of the paper.
  standIn.model.script('receipt', paper, {...paper, doc_date: null});
  await photograph(page);
  await button(page, 'Разобрать сейчас').click();
  await book(page);
  // Taken before the second reading: removing the repeat must leave stock and payments exactly as
  // they are here.
  const {stock, paid} = await booked(page);
  await page.evaluate(() => app.router.push('/'));
  await photograph(page);
  await button(page, 'Разобрать сейчас').click();
  await button(page, 'Провести приход').click();
  await answer(
    page,
    /Похожая закупка уже проведена.*Тот же чек - «Убрать повтор»/s,
    'Убрать повтор',
  );
  await expect(button(page, 'Сохранить изменения')).toBeVisible();
  expect(await booked(page)).toMatchObject({stock, paid});
});

test('a can that is counted anew leaves what its receipt says was paid', async ({page}) => {
  const paint = await openWithCable(page);
  const id = await page.evaluate(material_id => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    // Nine at 1 800 ₽ make the 16 200 ₽ that llm_raw keeps as the paper's total. This is the sum
    // the form later compares with.
    const line = {name: 'Краска', qty: 9, price: 1800_00};
    const llm_raw = JSON.stringify({total: 16_200_00, items: [line]});
    const paper = {doc_date: '2026-03-02', source: 'receipt_llm' as const, llm_raw};
    return ledger.createManualPurchase(db, {...paper, items: [{...line, material_id}]}, deps);
  }, paint);
  await page.goto(`/purchase/new?editId=${id}`);
  await page.getByRole('textbox', {name: /^Количество/}).fill('27');
  await button(page, 'Сохранить изменения').click();
  // Counted as 27 at the old price it would come to 48 600 ₽. Keeping the paper's sum lowers the
  // price instead: 16 200 / 27 = 600 ₽.
  await answer(page, /По чеку 16\s200\s₽, а теперь 48\s600\s₽/, 'Оставить 16\u00a0200\u00a0₽');
  await expect(page.getByRole('tab', {name: 'Главная'})).toBeVisible();
  expect(await booked(page)).toMatchObject({
    stock: [['Кабель', 27, 'м', 600_00]],
    paid: [[16_200_00, null]],
  });
});

test('what went back to the shop by its receipt leaves the purchase, with its money', async ({
  page,
  standIn,
}) => {
  const id = await openWithCable(page);
  const laminate = receiptItem({
    name: 'ВВГ',
    material_match: id,
    qty: 16,
    unit: 'м',
    price: 1980_00,
  });
  const roller = receiptItem({name: 'Валик', qty: 1, price: 300_00});
  const paper = {...RECEIPT, doc_date: TODAY, total: 31_980_00, items: [laminate, roller]};
  // Makes the paper of a return: qty goes back, and kept is what the shop withholds from the
  // refund. Twelve with 500 ₽ withheld refund 12 × 1 980 − 500 = 23 260 ₽. The quantities are
  // positive, so it is the warning that tells it from a purchase.
  const back = (qty: number, kept = 0) => {
    const amount = qty * 1980_00 - kept;
    const items = [{...laminate, qty, amount}];
    return {...paper, total: amount, items, warnings: ['Чек возврата прихода']};
  };
  // Four readings follow in this order: the purchase, a return of 4, the same return once more,
  // and a return of the remaining 12.
  standIn.model.script('receipt', paper, back(4), back(4), back(12, 500_00));
  const read = async () => {
    await photograph(page);
    await button(page, 'Разобрать сейчас').click();
  };
  await read();
  await book(page);
  await read();
  // The return is taken off the purchase it belongs to, 16 − 4 = 12, and the purchase's form opens
  // with that quantity filled in.
  await button(page, 'Исправить: 16\u00a0м → 12\u00a0м').click();
  await expect(page.getByLabel('Количество, м')).toHaveValue('12');
  await button(page, 'Сохранить изменения').click();
  await expect(shown(page, 'Исправлено: в закупке 12\u00a0м.')).toBeVisible();
  // Nothing is left to do with it, «Готово» or not.
  await page.goBack();
  await expect(page).toHaveURL(/\/warehouse$/);
  // This function runs inside the page, where app exists, so it can use nothing from the test
  // around it. The count is polled because the job may be closed a moment after the screen
  // changes.
  const waiting = () =>
    app.expoDb.getAllSync('SELECT id FROM llm_jobs WHERE deleted_at IS NULL').length;
  await expect.poll(() => page.evaluate(waiting)).toBe(0);
  await read();
  // The second paper equals the first return. Answering that it is already accounted for keeps the
  // 12 m, from which the last return starts.
  await expect(shown(page, /Похоже, этот возврат уже учтён/)).toBeVisible();
  await button(page, 'Уже исправлено').click();
  await button(page, 'Готово').click();
  await expect(page).toHaveURL(/\/warehouse$/);
  await read();
  // All 12 m go back, so the line leaves the purchase instead of staying at zero, and the roller
  // remains in it.
  await button(page, 'Исправить: 12\u00a0м → 0\u00a0м').click();
  await expect(shown(page, 'Уйдёт из закупки: «Кабель».')).toBeVisible();
  await expect(shown(page, /^Магазин вернул на 500\s₽ меньше/)).toBeVisible();
  await button(page, 'Сохранить изменения').click();
  await button(page, 'Готово').click();
  await expect(page).toHaveURL(/\/warehouse$/);
  // The roller's 300 ₽ stay with the purchase, and the 500 ₽ that the shop withheld remain as a
  // payment of their own.
  expect(await booked(page)).toMatchObject({
    stock: [['Валик', 1, 'шт', 300_00]],
    paid: [
      [500_00, null],
      [300_00, null],
    ],
  });
});

test('a purchase that was told in two breaths becomes what its paper says', async ({
  page,
  standIn,
}) => {
  const cable = await openWithCable(page);
  await page.evaluate(
    ([cable, doc_date]) => {
      const {appDb: db, seedDeps: deps, ledger} = app;
      const card = {name: 'Подрозетник', unit: 'шт', is_consumable: false};
      // Two purchases of one day, 100 × 62 = 6 200 ₽ and 50 × 18 = 900 ₽, together make the 7 100
      // ₽ of the paper that comes later.
      const bought = [
        {material_id: cable, qty: 100, price: 62_00},
        {new_material: card, qty: 50, price: 18_00},
      ];
      for (const line of bought) {
        ledger.createManualPurchase(db, {doc_date, items: [line]}, deps);
      }
    },
    [cable, TODAY] as const,
  );
  const items = [
    receiptItem({name: 'ВВГ', material_match: cable, qty: 100, unit: 'м', price: 62_00}),
    receiptItem({name: 'Коробка установочная', qty: 50, price: 18_00}),
    receiptItem({name: 'Пакет', qty: 1, price: 0}),
  ];
  const paper = {...RECEIPT, doc_date: TODAY, total: 7100_00, items};
  // The warning calls this purchase a return, so the screen opens as one. It cannot be finished
  // with «Готово» until something is corrected, and «Это новая покупка» turns it into an ordinary
  // receipt.
  standIn.model.script('receipt', {...paper, warnings: ['Это чек возврата']});
  await photograph(page);
  await radio(page, 'Дом').click();
  await button(page, 'Разобрать сейчас').click();
  await button(page, 'Готово').click();
  await answer(page, 'Сначала исправьте закупку');
  await button(page, 'Это новая покупка').first().click();
  await button(page, 'Провести приход').click();
  // The free bag is asked about before the similar purchases, so the answers have to come in this
  // order.
  await answer(page, /Цена 0 ₽\?.*«Пакет»/s, 'Провести всё равно');
  await answer(
    page,
    /Похожие закупки уже проведены .*6\s200\s₽.*900\s₽.*В чеке названо иначе: Подрозетник - «Коробка установочная»/s,
    'Исправить их по чеку',
  );
  await expect(button(page, 'Сохранить изменения')).toBeVisible();
  // The paper takes the place of both purchases: the quantities are not doubled, the two payments
  // become one for the chosen object, and the material keeps the name of its card, not the
  // paper's. The bag, which neither purchase had, is added.
  expect(await booked(page)).toMatchObject({
    stock: [
      ['Кабель', 100, 'м', 62_00],
      ['Пакет', 1, 'шт', 0],
      ['Подрозетник', 50, 'шт', 18_00],
    ],
    paid: [[7100_00, 'Дом']],
  });
});

test('an expense of another object is asked about once, and goes by no hasty press', async ({
  page,
  standIn,
}) => {
  await openWithCable(page);
  const primer = await page.evaluate(op_date => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const [object_id] = app.expoDb.getAllSync('SELECT id FROM objects').map(({id}) => String(id));
    // The same sum on the same day as the delivery on the receipt, but for an object, while the
    // receipt is booked without one.
    const delivery = {kind: 'out', category: 'other', amount: 600_00, op_date} as const;
    ledger.createCashOp(db, {...delivery, object_id}, deps);
    return ledger.createMaterial(db, {name: 'Грунтовка', unit: 'л', is_consumable: false}, deps);
  }, TODAY);
  const items = [
    receiptItem({name: 'Грунт', material_match: primer, qty: 1, price: 480_00}),
    receiptItem({name: 'Доставка', qty: 1, price: 600_00}),
  ];
  standIn.model.script('receipt', {...RECEIPT, doc_date: TODAY, total: 1080_00, items});
  await photograph(page);
  await button(page, 'Разобрать сейчас').click();
  await button(page, 'Провести приход').click();
  const answers = page.getByRole('dialog').getByRole('button');
  // An array compares the number and the order of the buttons as well as their words.
  await expect(answers).toHaveText([
    'Провести ещё раз',
    'Открыть операцию',
    'Провести вместо неё',
    'Отмена',
  ]);
  await answer(page, /Такая операция уже записана.*«Дом»/s, 'Провести ещё раз');
  // The primer is kept in litres but the paper counts pieces, so the 1 is questioned. Counted as
  // 10 л, the line still costs its 480 ₽.
  await answer(page, /«Грунтовка», 1 л: в чеке «шт»/, 'Пересчитать');
  await line(page, 1).getByLabel('Кол-во, л').fill('10');
  // The helper answers no dialog, so reaching the warehouse shows that the expense is not asked
  // about a second time.
  await book(page);
  // A plain sort compares the rows as text, with null as nothing: «60000,» comes before
  // «60000,Дом».
  expect((await booked(page)).paid.sort()).toEqual([
    [480_00, null],
    [600_00, null],
    [600_00, 'Дом'],
  ]);
});

test('sacks are counted as kilos, and whoever goes back to count is asked once what the purchase is', async ({
  page,
  standIn,
}) => {
  const cable = await openWithCable(page);
  const [glue, primer] = await page.evaluate(
    ([cable, doc_date]) => {
      const {appDb: db, seedDeps: deps, ledger} = app;
      // 32 × 70 = 2 240 ₽ on the same day, equal to the total of the receipt below (4 × 440 +
      // 480), though the goods differ. That is what brings up the question about a similar
      // purchase.
      const items = [{material_id: cable, qty: 32, price: 70_00}];
      ledger.createManualPurchase(db, {doc_date, items, photo_uris: ['a']}, deps);
      return [
        {name: 'Клей', unit: 'кг'},
        {name: 'Грунтовка', unit: 'л'},
      ].map(card => ledger.createMaterial(db, {...card, is_consumable: false}, deps));
    },
    [cable, TODAY] as const,
  );
  // The weight of a sack stands in its name: 4 sacks of 25 кг become 100 кг, and 440 ₽ a sack
  // becomes 17,60 ₽ a kilo.
  const sacks = {name: 'Клей плиточный 25 кг', unit: 'меш', qty: 4, price: 440_00};
  const items = [
    receiptItem({...sacks, material_match: glue}),
    receiptItem({name: 'Грунт', material_match: primer, qty: 1, price: 480_00}),
  ];
  standIn.model.script('receipt', {...RECEIPT, doc_date: TODAY, total: 2240_00, items});
  await photograph(page);
  await button(page, 'Разобрать сейчас').click();
  await expect(line(page, 1)).toContainText('в одной упаковке 25 кг');
  await expect(line(page, 1).getByLabel('Кол-во, кг')).toHaveValue('100');
  await expect(line(page, 1).getByLabel('Цена упаковки, ₽')).toHaveValue('440');
  await button(page, 'Провести приход').click();
  await answer(page, 'Похожая закупка уже проведена', 'Провести ещё раз');
  await answer(page, /«Грунтовка», 1 л: в чеке «шт»/, 'Пересчитать');
  const litres = line(page, 2).getByLabel('Кол-во, л');
  await expect(litres).toBeFocused();
  await expect(litres).toBeInViewport();
  await litres.fill('10');
  // After the recount the receipt is booked without a further question, so the answer given about
  // the similar purchase still holds. The primer's 480 ₽ are now shared by 10 л, at 48 ₽ each.
  await book(page);
  expect((await booked(page)).stock).toEqual([
    ['Грунтовка', 10, 'л', 48_00],
    ['Кабель', 32, 'м', 70_00],
    ['Клей', 100, 'кг', 17_60],
  ]);

  await button(page, 'История').click();
  const purchase = button(page, /^Закупка · База/);
  // The position is counted from the upper left corner of the entry, and force presses there
  // without the usual checks that the button can take the click.
  await purchase.click({force: true, position: {x: 80, y: 16}});
  // Puts cable in the place of the primer on the last line. Its 10 were counted in litres while
  // cable is kept in metres, so saving asks about the unit.
  await page.getByRole('radio', {name: 'Кабель'}).last().click();
  await button(page, 'Сохранить изменения').click();
  await answer(page, '«Кабель», 10 м: в закупке «л»', 'Пересчитать');
});

test('a package is counted in packages and needs its price', async ({page, standIn}) => {
  await openWithCable(page);
  // The 50 is what one package holds, and the price of 0 means the label names none, so booking
  // has to ask for it.
  standIn.model.script('receipt', {...RECEIPT, items: [receiptItem({qty: 50, price: 0})]});
  await photograph(page);
  await radio(page, 'Упаковка или этикетка').click();
  await expect(button(page, 'Чека нет - надиктовать')).toBeHidden();
  await button(page, 'Распознать упаковку').click();

  await page.getByLabel('Упаковок').fill('3');
  await expect(page.getByLabel('Кол-во, шт')).toHaveValue('150');
  await button(page, 'Провести приход').click();
  await answer(page, 'Укажите цену: «Дюбель»');
  // Typed key by key, so the field also passes through «60,» on the way; rewriting the text after
  // each key could lose the comma.
  await page.getByLabel('Цена упаковки, ₽').pressSequentially('60,5');
  // The price of a package is divided by its 50 pieces: 60,5 / 50 = 1,21. Four packages are 200
  // pieces, hence 242 ₽. It works the other way below, where 1,2 × 50 = 60.
  await page.getByLabel('Упаковок').fill('4');
  await expect(page.getByLabel('Цена упаковки, ₽')).toHaveValue('60,5');
  await expect(page.getByLabel('Цена за ед., ₽')).toHaveValue('1,21');
  await expect(shown(page, /^242\s₽$/)).toBeVisible();
  await page.getByLabel('Цена за ед., ₽').fill('1,2');
  await expect(page.getByLabel('Цена упаковки, ₽')).toHaveValue('60');
  // 145 is no whole number of packages of 50, so the package count goes and the pieces alone are
  // booked: 145 × 120 = 17400.
  await page.getByLabel('Кол-во, шт').fill('145');
  await expect(page.getByLabel('Упаковок')).toBeHidden();
  await book(page);
  expect(await booked(page)).toMatchObject({
    stock: [['Дюбель', 145, 'шт', 120]],
    paid: [[17400, null]],
  });
});

test('a shared PDF becomes the document of its purchase', async ({page, standIn}) => {
  await openWithCable(page);
  standIn.model.script('receipt', DOWELS);
  // The bytes are passed as a plain list of numbers and made into a Uint8Array again inside the
  // page, where the file is written before it is shared.
  await page.evaluate(
    async bytes => {
      const uri = app.files.fileIn(app.files.cache, 'УПД 12.pdf');
      await app.files.writeBytes(uri, Uint8Array.from(bytes));
      app.shareIn({files: [{uri, name: 'УПД 12.pdf', type: null, size: 9}], type: null});
    },
    [...PDF],
  );
  await button(page, 'УПД, накладная или чек → в закупку').click();
  await button(page, 'Разобрать файл').click();
  await expect(button(page, 'Открыть документ PDF')).toBeVisible();
  await expect(button(page, 'Добавить фото продолжения чека')).toBeHidden();
  await book(page);
  const {paid, attached, kept} = await booked(page);
  expect(paid).toEqual([[2000, null]]);
  // One attached PDF, and no other file kept, shows that the purchase took the document over
  // without leaving a second copy.
  expect(attached).toEqual([expect.stringMatching(/\.pdf$/)]);
  expect(kept).toEqual(attached);
});

test('what is refused or left on the sheet leaves no file, and a discarded receipt can be brought back', async ({
  page,
  standIn,
}) => {
  await openWithCable(page);
  // The answers serve the PDF, the photo that fails because its items are no list, and the photo
  // left for later, in that order. The file that is too big is refused before any reading and uses
  // none.
  standIn.model.script('receipt', DOWELS, {items: 'нет'}, DOWELS);
  await button(page, 'Чек на склад').click();
  await choose(page, 'Файлом (PDF)', fileOf('Скан.pdf', Buffer.alloc(12 * 1024 * 1024)));
  await answer(page, /Файл больше 10 МБ\s*Скан\.pdf/);
  await choose(page, 'Файлом (PDF)', fileOf('Чек.pdf', PDF));
  await button(page, 'Отбросить чек').click();
  await answer(page, 'Отбросить чек?', 'Отбросить');
  await expect(button(page, 'Отбросить чек')).toBeHidden();
  // A discarded receipt keeps its file while it is in the trash, so that one is part of each count
  // below.
  const inTrash = await kept(page);
  expect(inTrash).toHaveLength(1);

  await photograph(page);
  await button(page, 'Отмена').click();
  await answer(page, 'Не разбирать?', 'Остаться');
  expect(await kept(page)).toHaveLength(2);
  await page.goBack();
  await answer(page, 'Не разбирать?', 'Удалить');
  // Deleting the photo takes its file away, which leaves just the one in the trash.
  await expect.poll(() => kept(page)).toEqual(inTrash);

  await photograph(page);
  await button(page, 'Разобрать сейчас').click();
  await expect(page.getByRole('heading', {name: 'Не разобрано', exact: true})).toBeVisible();
  expect(await kept(page)).toHaveLength(2);

  await page.goto('/');
  await photograph(page);
  await page.goBack();
  await answer(page, 'Не разбирать?', 'Разобрать позже');
  await button(page, /^Требует внимания/).click();
  await expect(page.getByRole('heading', {name: 'Готово - подтвердите'})).toBeVisible();
  // Three files now: the discarded PDF, the photo that could not be read and the one put off.
  expect(await kept(page)).toHaveLength(3);

  await page.goto('/trash');
  await button(page, 'Вернуть «Чек / накладная»').click();
  await page.goto('/jobs');
  // With the discarded receipt back, the list holds it beside the failed one and the one waiting
  // to be confirmed.
  await expect(shown(page, /^Чек \/ накладная/)).toHaveCount(3);
});

test('a first receipt that waited for the consent is found on its object', async ({
  page,
  standIn,
}) => {
  await openWithCable(page, {consent: false});
  standIn.model.script('receipt', DOWELS);
  await page.evaluate(() => app.router.push('/objects'));
  await button(page, /^Дом 0/).click();
  // Started from the object, the receipt already knows its place, so no radio is pressed here.
  await button(page, 'Чек на объект').click();
  await choose(page, 'Снять', 'assets/icon.png');
  await button(page, 'Разобрать сейчас').click();
  await answer(page, /разберу сразу после согласия/, 'Посмотреть');
  await page.getByRole('checkbox', {name: 'Даю согласие на распознавание'}).click();
  await button(page, 'Продолжить').click();
  // After the consent the receipt is read and the object's screen counts it as not booked. The
  // line goes once that single receipt is booked.
  await button(page, /^Не проведены чеки: 1 на/).click();
  await button(page, 'Провести приход').click();
  await expect(button(page, /^Не проведены чеки/)).toBeHidden();
});

test('receipts that have to wait say why, survive a reload, and share the material of the first', async ({
  page,
  context,
  standIn,
}) => {
  await openWithCable(page, {consent: false});
  // Photographs one receipt and checks the reason given for its wait. Each call adds one waiting
  // receipt, and the stages below differ in what holds it up.
  const send = async (message: RegExp, reply?: string) => {
    await photograph(page);
    await button(page, 'Разобрать сейчас').click();
    await expect(page.getByRole('dialog')).toContainText('Документ сохранён');
    await answer(page, message, reply);
  };
  await send(/разберу сразу после согласия/, 'Не сейчас');
  await context.setOffline(true);
  await giveConsent(page);
  await send(/Разберу чек, когда появится связь\./);
  await photograph(page);
  // Both halves of a double tap can come before the sheet is drawn anew.
  await button(page, 'Сохранить, разберу потом').evaluate((tile: HTMLElement) => {
    tile.click();
    tile.click();
  });
  await answer(page, /Чек сохранён\s*Разберу в фоне/);

  // Three receipts wait by now and a fourth is sent next. The limit ends on a day far ahead, which
  // the clock is moved past further down.
  standIn.faults.answer(RECEIPT_ROUTE, 402, limitUntil('2099-01-01'), 4);
  await context.setOffline(false);
  await send(/когда лимит обновится\..*Лимит чеков исчерпан\./s);
  standIn.faults.answer(RECEIPT_ROUTE, 503);
  await send(/Сервер сейчас занят - повторю автоматически через минуту\./);

  const suppliers = ['База', 'Рынок', 'Метизы', 'Склад', 'Лавка'];
  // map passes the index as the second argument, so each paper has its own supplier and its own
  // day and none is taken for a repeat of another.
  const ofDay = (supplier: string, at: number) => ({
    ...DOWELS,
    supplier,
    doc_date: daysAgo(at),
  });
  standIn.model.script('receipt', ...suppliers.map(ofDay));
  // Past the end of the limit, the waiting receipts can be read after the reload. Five are ready,
  // four after the first is booked.
  await page.clock.setSystemTime('2099-01-02T12:00:00Z');
  await page.reload();
  for (const left of [5, 4]) {
    await button(page, `Требует внимания: ${left} к подтверждению`).first().click();
    await page
      .getByRole('button', {name: /^Чек \/ накладная · /})
      .filter({visible: true})
      .first()
      .click();
    await book(page);
  }
  const {stock, kept} = await booked(page);
  // Neither paper names a material, yet the two booked receipts of 10 share one card with 20. All
  // five photos are kept, booked or not, and the double tap added no sixth.
  expect(stock).toEqual([['Дюбель', 20, 'шт', 200]]);
  expect(kept).toHaveLength(5);
});

test('a late answer opens over the form that was begun since, which stays', async ({
  page,
  standIn,
}) => {
  await openWithCable(page);
  standIn.model.script('receipt', DOWELS);
  const reading = standIn.faults.hold(RECEIPT_ROUTE);
  await photograph(page);
  await button(page, 'Разобрать сейчас').click();
  // The request has to be under way before the screen is left, so that its answer comes back to a
  // different one.
  await reading.arrived;
  await button(page, 'Назад').click();
  await page.getByRole('tab', {name: 'Склад'}).click();
  await button(page, 'Приход вручную').click();
  // Two forms with this label are open later on. Filtering by visibility makes the same locator
  // read whichever is on top.
  const supplier = page.getByLabel('Поставщик').filter({visible: true});
  await supplier.fill('Рынок');

  reading.release();
  // The receipt opens above the manual form. Booking it uncovers that form again, with the
  // supplier that was typed there.
  await expect(supplier).toHaveValue('База');
  await button(page, 'Провести приход').click();
  await expect(supplier).toHaveValue('Рынок');
});

test("the assistant's proposal is booked by one of its forms only", async ({page}) => {
  const materialId = await openWithCable(page);
  // Each call pushes another form for the same proposal, found by the id in the address, which
  // must match the one handed over below.
  const open = () =>
    page.evaluate(() => app.router.push('/confirm/receipt/proposal?from=assistant'));
  await page.evaluate(materialId => {
    const material = {materialId, materialName: 'Кабель', materialUnit: 'м', confidence: 1};
    const lines = [{...material, name: 'кабель', qty: 20, unit: 'м', price: 6000, priceSaid: true}];
    app.putHandoff({
      id: 'proposal',
      reason: '',
      kind: 'receipt',
      objectId: null,
      objectName: null,
      lines,
    });
  }, materialId);
  await open();
  await page.getByLabel('Поставщик').fill('Первая форма');
  await open();
  const supplier = page.getByLabel('Поставщик').filter({visible: true});
  // Empty, so this is a second form of its own and not the first one shown again.
  await expect(supplier).toHaveValue('');
  await button(page, 'Провести приход').click();
  // Booking closes the upper form and uncovers the first, which now finds the proposal used up.
  // The single payment is 20 × 6000 = 120000.
  await expect(shown(page, 'Предложение устарело')).toBeVisible();
  expect((await booked(page)).paid).toEqual([[120000, null]]);
});
