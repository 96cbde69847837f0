import type {Page} from '@playwright/test';
import type {VoiceOutputResult} from '#/ledger/jobs/voice-output-result';
import type {ControlledStandIn} from '../server/controls';
import {RECEIPT, receiptItem} from '../server/receipts';
import {enableCloud, openCopies, openRestoreOnNewPhone} from './copy-steps';
import {
  acceptReport,
  giveShare,
  inviteCrew,
  joinByLink,
  openCrew,
  openHouse,
  openHub,
  openWorker,
  sendReport,
  volume,
  waitingOf,
} from './crews';
import {fakeDevices, speak} from './devices';
import {expect, test} from './fixtures';
import {expectShown, openApp, shown} from './opening';
import {book, photograph} from './receipt-steps';
import {copiedLink} from './report-steps';
import {provePhone} from './signing-in';
import {answer, button, field} from './steps';

test.use(fakeDevices());

const CABLE = 'Кабель ВВГнг-LS 3×1,5';
const LAYING = 'Прокладка кабеля';
const SOCKET = 'Электроточка (розетка/выключатель)';

const radio = (page: Page, name: string | RegExp) =>
  page.getByRole('radio', {name, exact: true}).filter({visible: true});

async function openTab(page: Page, name: string): Promise<void> {
  // Going to the root first closes whatever screens are open, so a tab can be reached from
  // anywhere in the app.
  await page.evaluate(() => app.router.dismissTo('/'));
  await page.getByRole('tab', {name, exact: true}).click();
}

/** Ten minutes before a midnight that lies within this month, so that its figures hold all that follows. */
function lateEvening(): number {
  // The en-CA locale writes the date as YYYY-MM-DD, which Date.parse needs here. On the 14th this
  // gives 23:50 on the 13th, and half an hour later it is 00:20 on the 14th. On the 1st, stepping
  // back a day would put the midnight between two months, so that day's own evening is taken.
  const today = new Date().toLocaleDateString('en-CA', {timeZone: 'Europe/Moscow'});
  const evening = Date.parse(`${today}T23:50:00+03:00`);
  return today.endsWith('-01') ? evening : evening - 24 * 3_600_000;
}

/**
 * The first phone, the desk and the replacement phone all sign in with the same number, which is
 * what leads them to the same books.
 */
async function signInAsOwner(page: Page, standIn: ControlledStandIn): Promise<void> {
  await openTab(page, 'Ещё');
  await shown(page, 'вход в аккаунт').click();
  await button(page, 'Войти по SMS').click();
  await provePhone(page, standIn, '+79001234567', 'Подтвердить');
  await expect(shown(page, 'Способы входа')).toBeVisible();
}

/** What the model will read on the receipt, and hear in the dictation. */
async function scriptModel(owner: Page, standIn: ControlledStandIn): Promise<void> {
  // The ids are read from the phone's own database, so the object Дом and its price must exist
  // before this is called. The function runs in the browser and can't see this module's constants,
  // hence the cable's name is passed in.
  const {cable, clips, lines} = await owner.evaluate(name => {
    const idOf = (table: string, named: string) =>
      app.expoDb.getAllSync<{id: string}>(`SELECT id FROM ${table} WHERE name = ?`, [named])[0]!.id;
    const lines = app.ledger.listObjectPrice(app.appDb, idOf('objects', 'Дом'));
    const [cable, clips] = [name, 'Дюбель-хомут'].map(one => idOf('materials', one));
    return {cable: cable!, clips: clips!, lines};
  }, CABLE);
  // Prices are in hundredths of a rouble: 50_00 is 50 ₽, and 200 m come to the 10 000 ₽ expected
  // in stock.
  const bought = {name: 'ВВГ 3х1,5', material_match: cable, qty: 200, unit: 'м', price: 50_00};
  standIn.model.script('receipt', {...RECEIPT, items: [receiptItem(bought)]});
  // No price is spoken, so the sums must come from the object's own price list: 90 a metre and 500
  // a point. A work missing from that list stops the script here.
  const said = (work_name: string, qty: number, unit: string) => ({
    ...{work_name, qty, unit, price: 0, amount: 0, confidence: 0.9, spoken_price: null},
    work_match: lines.find(line => line.name === work_name)!.object_work_id,
  });
  // The dictated 104 m must win over the norm, and clamps given by the customer must cost nothing:
  // material is then exactly 104 × 50 = 5 200.
  standIn.model.script('voice_output', {
    transcript: 'проложил сто метров кабеля, поставил десять розеток',
    items: [said(LAYING, 100, 'м'), said(SOCKET, 10, 'шт')],
    writeoffs: [
      {material_name: 'кабель', material_match: cable, qty: 104, unit: 'м', reason: 'названо'},
      {material_name: 'хомуты', material_match: clips, qty: 0, unit: 'шт', reason: 'дал заказчик'},
    ],
    buys: [],
    warnings: [],
  } satisfies VoiceOutputResult);
}

async function openCrewDebts(owner: Page): Promise<void> {
  await openHub(owner);
  await button(owner, 'Отчёты бригад и долг').click();
}

async function payCrew(owner: Page, rubles: string): Promise<void> {
  // The first press opens the payout form and the second confirms it. Nothing is awaited
  // afterwards, so callers check the result themselves.
  await button(owner, 'Выплатить').click();
  await field(owner, 'Сумма, ₽').fill(rubles);
  await button(owner, 'Выплатить').click();
}

async function expectCash(page: Page, ...texts: string[]): Promise<void> {
  await openTab(page, 'Главная');
  await button(page, /^Деньги ДДС/).click();
  await expectShown(page, ...texts);
}

async function expectCleanAudit(page: Page): Promise<void> {
  await openTab(page, 'Ещё');
  await shown(page, 'Данные и копии').click();
  await shown(page, 'Проверить данные').click();
  await expectShown(page, 'Всё сходится');
}

test('a job goes from two empty phones to the paid bill, and outlives the owner’s phone', async ({
  page: lost,
  standIn,
  anotherPhone,
}) => {
  test.slow();
  const worker = await anotherPhone();
  // Points to whichever phone the owner holds now. It is replaced after the loss, and later steps
  // go on with the new page through the same name.
  let owner = lost;
  const evening = lateEvening();
  const morning = evening + 30 * 60_000;
  await owner.clock.setSystemTime(evening);

  await test.step('the owner signs in, photographs a receipt and dictates a day', async () => {
    await Promise.all([openApp(owner), openWorker(worker, standIn)]);
    await owner.getByRole('checkbox', {name: /^Электромонтаж/}).click();
    await button(owner, 'Дальше').click();
    await button(owner, 'Пропустить').click();
    await owner.getByLabel('Название').fill('Дом');
    await button(owner, 'Готово').click();
    await expect(button(owner, 'Прайс объекта')).toBeVisible();
    await signInAsOwner(owner, standIn);
    await button(owner, 'Назад').click();
    await button(owner, 'Согласие на распознавание').click();
    await owner.getByRole('checkbox').click();
    await button(owner, 'Продолжить').click();
    await expect(shown(owner, 'согласие дано')).toBeVisible();
    await scriptModel(owner, standIn);

    await openTab(owner, 'Главная');
    await photograph(owner);
    await radio(owner, /склад/i).click();
    await button(owner, /^Разобрать/).click();
    await book(owner);
    await expectShown(owner, 'На складе 10 000 ₽');

    await openTab(owner, 'Главная');
    await button(owner, 'Надиктовать выработку').click();
    await speak(owner, 'Начать запись', 'Закончить запись');
    await expect(button(owner, /^Провести/)).toBeVisible();
    // Midnight passes between the recognition and the booking. The form is awaited first, so that
    // it is already open when the date changes under it.
    await owner.clock.setSystemTime(morning);
    await button(owner, /^Провести/).click();
    // 100 × 90 + 10 × 500, less 104 m at 50
    await expectShown(owner, 'Выручка 14 000 ₽', 'Материал › −5 200 ₽', 'Маржа 8 800 ₽');
  });

  await test.step('a worker joins, gets cable, lays it and bills his work', async () => {
    await joinByLink(worker, await inviteCrew(owner));
    await giveShare(owner, 60);
    await openCrew(owner);
    await button(owner, 'Материал у бригады').click();
    await radio(owner, CABLE).click();
    await owner.getByLabel('Количество').fill('60');
    await button(owner, 'Передать').click();
    // The cable stays on its way until the worker confirms it; only then does his side show 60 m
    // received.
    await expectShown(owner, '60 м · в пути');

    await openHouse(worker);
    await button(worker, 'Материал от заказчика').click();
    await button(worker, 'Получил всё').click();
    await expectShown(worker, 'получено 60 м · лежит 60 м');
    await button(worker, 'Назад').click();
    await button(worker, 'Выработка вручную').first().click();
    await worker.getByLabel('Найти работу - от 3 букв').fill(LAYING);
    await radio(worker, LAYING).click();
    await volume(worker).fill('50');
    await button(worker, 'Списать материал').click();
    await radio(worker, CABLE).click();
    // A tapped notification takes the worker away from a half-filled form. After going back only
    // the quantity is typed, so the work, its volume and the chosen cable must have survived.
    await worker.evaluate(() =>
      app.tapNotification({identifier: 'evening-receipts', date: 1, data: null}),
    );
    await expect(button(worker, 'Провести выработку')).toBeHidden();
    await button(worker, 'Назад').click();
    await field(worker, 'Количество, м').fill('52');
    // The work is booked with no network, and the form has to close all the same: booking can't
    // wait for an answer from the server.
    await worker.context().setOffline(true);
    await button(worker, 'Провести выработку').click();
    await expect(button(worker, 'Провести выработку')).toBeHidden();
    await worker.context().setOffline(false);
    await expect.poll(() => waitingOf(worker)).toHaveLength(1);
    await button(worker, 'Отчёты').click();
    await button(worker, 'Новый отчёт').click();
    // 50 m at 60 % of 90
    await sendReport(worker, /2\s700\s₽/);
  });

  await test.step('the owner accepts it and pays a part', async () => {
    await openCrewDebts(owner);
    await acceptReport(owner, /2\s700\s₽/);
    await payCrew(owner, '2000');
    await expectShown(owner, 'Долг бригадам Электрики 700 ₽', '· выплачено');
    await openHouse(owner);
    // 14 000 + 50 × 90, less 156 m at 50 and the crew's 2 700
    await expectShown(owner, 'Выручка 18 500 ₽', 'Материал › −7 800 ₽', 'Маржа 8 000 ₽');
  });

  const desk = await anotherPhone();
  await test.step('a browser at the desk gets the same books, and buys fuel', async () => {
    await desk.clock.setSystemTime(morning);
    await openApp(desk);
    await desk.getByRole('checkbox', {name: /^Электромонтаж/}).click();
    await button(desk, 'Дальше').click();
    await button(desk, 'Пропустить').click();
    await button(desk, 'Объект добавлю позже').click();
    await signInAsOwner(desk, standIn);
    await openTab(desk, 'Объекты');
    await button(desk, /^Дом.*маржа/).click();
    await expectShown(desk, 'Выручка 18 500 ₽', 'Материал › −7 800 ₽', 'Маржа 8 000 ₽');
    // The desk chose the same trade in its own first-run questions before signing in. Equal lists
    // of ids show that joining the account left neither a second set of works nor a missing one.
    // Sorting by id makes the comparison independent of storage order.
    const works = (page: Page) =>
      page.evaluate(() =>
        app.expoDb.getAllSync('SELECT id FROM work_types WHERE deleted_at IS NULL ORDER BY id'),
      );
    expect(await works(desk)).toEqual(await works(owner));
    await button(desk, 'Платёж / расход').click();
    await radio(desk, 'Расход').click();
    await desk.getByLabel('Сумма, ₽').fill('900');
    await button(desk, 'Сохранить').click();
    await expectShown(desk, '−900 ₽');
    const sent = () => standIn.spaces().flatMap(({id}) => standIn.spaceRecords(id));
    await expect.poll(() => sent().map(({data}) => data.amount)).toContain(900_00);
    await openHouse(owner);
    await expectShown(owner, '−900 ₽');
  });

  await test.step('the customer accepts the link and pays', async () => {
    await button(owner, 'Отчёты').click();
    await button(owner, 'Новый отчёт').click();
    await button(owner, 'Ссылкой').click();
    const customer = await anotherPhone();
    await customer.goto(await copiedLink(owner, ''));
    // The work, and the cable at cost
    await expect(customer.locator('.rows tbody tr').last()).toHaveText(/Итого26\s300\s₽/);
    await customer.getByLabel('Ваше имя').first().fill('Анна');
    await button(customer, 'Принять работы').click();
    await expect(customer.getByRole('status')).toContainText('Работы приняты: Анна');
    await openHouse(owner);
    await expectShown(owner, 'Принят: Анна', 'Заказчик должен 26 300 ₽');
    await button(owner, 'Отчёты').click();
    await button(owner, /^Отчёт .*принят$/).click();
    await button(owner, 'Провести оплату 26 300 ₽').click();
    await button(owner, 'Сохранить').click();
    await expect(shown(owner, 'оплачен', {exact: true}).first()).toBeVisible();
  });

  await test.step('the phone is lost, with a payout that the cloud copy lacks', async () => {
    await openTab(owner, 'Главная');
    await openCopies(owner);
    // The order matters: the copy is made while the debt is 700, and the 200 is paid after it. The
    // key must be kept, as the new phone can't open the copy without it.
    const key = await enableCloud(owner);
    await openCrewDebts(owner);
    await payCrew(owner, '200');
    await expect(shown(owner, /· выплачено$/)).toHaveCount(2);
    await lost.close();

    owner = await anotherPhone();
    await owner.clock.setSystemTime(morning);
    await openRestoreOnNewPhone(owner);
    await owner.getByLabel('Ключ восстановления').fill(key);
    await button(owner, 'Найти и восстановить').click();
    await answer(owner, 'Заменить данные копией?', 'Заменить');
    await answer(owner, 'Данные восстановлены из копии');
    // The copy alone would leave a debt of 700. Signing in after the restore has to bring the
    // later payout, so that the next step finds 500.
    await signInAsOwner(owner, standIn);
  });

  await test.step('on a new one he pays the rest and takes the cable back', async () => {
    await openCrewDebts(owner);
    await expectShown(owner, 'Долг бригадам Электрики 500 ₽');
    await payCrew(owner, '500');
    // Payouts of 2 000, 200 and 500 make up the 2 700 accepted; a lost or repeated one would
    // change this count.
    await expect(shown(owner, /· выплачено$/)).toHaveCount(3);
    await expectShown(owner, 'Долг бригадам Электрики 0 ₽', 'принято 2 700 ₽ · выплачено 2 700 ₽');
    await openCrew(owner);
    await button(owner, 'Материал у бригады').click();
    await button(owner, 'Забрать остаток').click();
    await button(owner, 'Забрать').click();
    await expectShown(owner, 'передано 60 · списано 52 · возвращено 8 · у бригады 0 м');
  });

  await test.step('the owner’s figures', async () => {
    await openHouse(owner);
    await expectShown(owner, 'Выручка 26 300 ₽', 'Материал › −7 800 ₽', 'Маржа 15 800 ₽');
    await expectShown(owner, 'Заказчик должен 0 ₽', 'получено 26 300 ₽');
    await openTab(owner, 'Склад');
    // Of 200 m, 104 were used by the owner and 60 handed over, and 8 came back: 44 m at 50 make 2
    // 200.
    await expectShown(owner, 'На складе 2 200 ₽', 'ср. цена 50 ₽ за м · мало 44 м');
    // Paid out are 10 000 for cable, 900 at the desk and 2 700 to the crew. The margin above is 26
    // 300 − 7 800 − 2 700, so the 900 counts in cash but not there.
    await expectCash(owner, 'Пришло 26 300 ₽', 'Ушло 13 600 ₽', 'Сальдо 12 700 ₽');
    await expectCleanAudit(owner);
  });

  await test.step('the worker’s figures', async () => {
    await openHouse(worker);
    // The cable was the customer's, so it costs the worker nothing and his margin equals his
    // revenue.
    await expectShown(worker, 'Выручка 2 700 ₽', 'Маржа 2 700 ₽');
    await expectShown(worker, 'Заказчик должен 0 ₽', 'выплачено заказчиком 2 700 ₽');
    await button(worker, 'Материал от заказчика').click();
    await expectShown(worker, 'получено 60 м · лежит 0 м');
    // Nobody typed a payment on this phone: the owner's three payouts must have arrived as the
    // worker's income.
    await expectCash(worker, 'Пришло 2 700 ₽', 'Ушло 0 ₽', 'Сальдо 2 700 ₽');
    await expectCleanAudit(worker);
  });
});
