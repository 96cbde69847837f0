/*
 * Walks through dictation from the recording to the booked record, with fake devices and scripted
 * replies of the model. `openSite` fills the ledger and returns a reply that carries the ids of
 * the rows it has just made; a test reshapes that reply, queues it, dictates, and then confirms,
 * corrects or discards what was heard. Results are checked in the totals on the screen, in the
 * database of the page and in the files left behind. Sums in the ledger and in replies are in
 * hundredths of a ruble, so 100_00 is shown as 100 ₽. Replies are used in the order in which they
 * are queued.
 */
import type {Page} from '@playwright/test';
import {expectOnlyNamedFiles} from './captured-files';
import type {VoiceOutputResult} from '#/ledger/jobs/voice-output-result';
import type {ControlledStandIn} from '../server/controls';
import {JPEG} from '../server/pictures';
import {limitUntil, RECEIPT, receiptItem} from '../server/receipts';
import {openCrewAtWork} from './crews';
import {fakeDevices, filesIn, speak, watchDevices} from './devices';
import {expect, test} from './fixtures';
import {expectShown, openBesideApp, openTabs, shown} from './opening';
import {choose, photograph} from './receipt-steps';
import {answer, button, giveConsent} from './steps';

test.use(fakeDevices());
test.afterEach(expectOnlyNamedFiles);

const ROUTE = '/llm/voice-output';

/**
 * The exact name matters because some labels begin alike: «Название» in a new work and «Название
 * *» in a new object are different fields here.
 */
const field = (page: Page, name: string) => page.getByRole('textbox', {name, exact: true});
const dictate = (page: Page) => speak(page, 'Начать запись', 'Закончить запись');

/** A house with prices for six works, and 100 m of cable at 60 ₽; gives what the model hears there. */
async function openSite(page: Page): Promise<VoiceOutputResult> {
  await openTabs(page);
  const {cable, lines} = await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const work = (name: string, unit: 'м' | 'шт', default_price: number) =>
      ledger.createWorkType(db, {name, unit, default_price}, deps);
    // The works are created before the house, whose price list is read afterwards. Its lines give
    // the ids by which the reply points at a work, so the reply fits only the page that it was
    // made for.
    work('Прокладка кабеля', 'м', 100_00);
    work('Установка розетки', 'шт', 350_00);
    for (const name of ['Автомат', 'Люстра', 'Звонок', 'Щиток']) work(name, 'шт', 900_00);
    const cable = ledger.createMaterial(
      db,
      {name: 'Кабель', unit: 'м', is_consumable: false},
      deps,
    );
    // 100 m at 60 ₽ make a purchase of 6 000 ₽. Later margins count the cable at this price, and a
    // write-off above 100 m exceeds the stock.
    const items = [{material_id: cable, qty: 100, price: 60_00}];
    ledger.createManualPurchase(db, {doc_date: '2026-03-02', items}, deps);
    const site = ledger.createObject(db, {name: 'Дом', start_date: '2026-03-02'}, deps);
    return {cable, lines: ledger.listObjectPrice(db, site)};
  });
  // `listed` picks the line of the price list, while `work_name` is only what was heard; an empty
  // `listed` finds no line and gives null. Rubles become hundredths, 110 giving 11000, and zero
  // turns into null, which means that no price was said. Work done for nothing therefore has to
  // set `spoken_price` to 0 itself.
  const said = (work_name: string, listed: string, qty: number, unit: string, rubles = 0) => ({
    work_name,
    work_match: lines.find(line => line.name === listed)?.object_work_id ?? null,
    qty,
    unit,
    price: 0,
    amount: 0,
    confidence: 0.9,
    spoken_price: rubles * 100 || null,
  });
  // The due date is no day of the calendar, so the reply also shows that an impossible date
  // doesn't stop the rest from being read.
  const wanted = {material_match: null, unit: 'м', due_date: '2026-13-45', note: 'серая'};
  // The three works differ on purpose: one has a spoken price that isn't the listed one, one has a
  // low confidence, and one matches nothing in the price list. The write-off asks for 130 m where
  // 100 were bought. Tests that aren't about this replace or empty the parts that would raise
  // further questions.
  return {
    transcript: 'проложил кабель, поставил розетки, штробил',
    items: [
      said('проложил кабель', 'Прокладка кабеля', 120, 'м', 110),
      {...said('поставил розетки', 'Установка розетки', 10, 'шт'), confidence: 0.5},
      said('Штроба', '', 8, 'метров', 250),
    ],
    writeoffs: [
      {material_name: 'кабель', material_match: cable, qty: 130, unit: 'м', reason: 'названо'},
    ],
    buys: [{...wanted, name: 'Гофра', qty: 50, who: 'self'}],
    warnings: ['Не расслышал конец фразы'],
  };
}

/**
 * With a second object in the ledger the day may belong to either, so the tests that use this
 * choose one by its radio button or have the model name a place.
 */
async function openSiteAndGarage(page: Page): Promise<VoiceOutputResult> {
  const heard = await openSite(page);
  await giveConsent(page);
  await page.evaluate(() => app.ledger.createObject(app.appDb, {name: 'Гараж'}, app.seedDeps));
  return heard;
}

/**
 * The wait for the file chooser starts before the click, since an event that fires earlier than
 * the wait would be missed. Waiting for the photo to show keeps a following reload or click from
 * overtaking it.
 */
async function addPhoto(page: Page): Promise<void> {
  const choosing = page.waitForEvent('filechooser');
  await button(page, 'Из галереи').click();
  await (
    await choosing
  ).setFiles({name: '1.jpg', mimeType: 'image/jpeg', buffer: Buffer.from(JPEG)});
  await expect(button(page, 'Открыть фото')).toBeVisible();
}

test('a dictated day is corrected, left half done, and booked once', async ({page, standIn}) => {
  const devicesOn = await watchDevices(page);
  // `openSite` is awaited inside the argument, so the reply is queued only once the ids in it
  // exist.
  standIn.model.script('voice_output', await openSite(page));
  await giveConsent(page);
  await button(page, 'Надиктовать выработку').click();
  await dictate(page);
  // 120 × 100 + 10 × 350 + 8 × 250
  await expectShown(page, 'Итого выработка 17 500 ₽', 'Не расслышал', 'не уверен - проверьте');
  expect(await devicesOn()).toBe(0);
  await expect(shown(page, '(сохранён)')).toBeHidden();
  const confirmation = page.url();
  // The label of this button depends on the draft: it names the shopping list while there is
  // something to buy, and is «Провести выработку» otherwise.
  const post = button(page, 'Провести и добавить в «Купить»');

  await expectShown(page, 'на объекте и складе 100 м, списываете 130');
  // What is refused all the same isn't asked about.
  await post.click();
  await answer(page, 'Выберите работу из прайса для «Штроба» или снимите галку');
  // The name is typed but not yet added, and the reload proves that even such a half-done entry is
  // kept.
  await field(page, 'Название').fill('Штроба 20×20');
  await page.reload();
  await expect(field(page, 'Название')).toHaveValue('Штроба 20×20');
  await button(page, 'Добавить').click();
  await expect(page.getByRole('radio', {name: /^Штроба 20×20 · 250\s₽\/м$/})).toBeChecked();
  await page.getByRole('switch', {name: /вы сказали 110/}).click();
  // A full date is followed by a broken one. The broken one blocks booking, and after the reload
  // the field shows the last full date again, so an unfinished entry doesn't replace the one that
  // was kept.
  await field(page, 'Дата работ').fill('05.03.2026');
  await field(page, 'Дата работ').fill('05.0');
  await expect(post).toBeDisabled();
  await field(page, 'Объём, шт').fill('99999999999999');
  await field(page, 'Количество, м').first().fill('90');
  await page.getByRole('radio', {name: 'Завтра'}).click();
  await addPhoto(page);

  // The total after the reload is 120 × 110 + 8 × 250 = 15 200. The sockets add nothing, because
  // their volume is far too large to be counted, and booking is then refused with their name.
  await page.reload();
  await expect(field(page, 'Дата работ')).toHaveValue('05.03.2026');
  await expectShown(page, 'Итого выработка 15 200 ₽', 'со склада 90 м', '(сохранён)');
  await post.click();
  await answer(page, 'Проверьте объём и цену: «Поставил розетки»');
  // The field takes a sum, and 10+2 counts as 12. With the line switched to the bell at 900 the
  // total is 13 200 + 12 × 900 + 2 000 = 26 000; after that the line goes back to the sockets.
  await field(page, 'Объём, шт').fill('10+2');
  await field(page, 'Не та работа? Найти - от 3 букв').nth(1).fill('звон');
  await page.getByRole('radio', {name: /^Звонок/}).click();
  await expectShown(page, 'Итого выработка 26 000 ₽');
  await page.getByRole('radio', {name: /^Установка розетки/}).click();
  // The double click stands for an impatient user. A second booking would double the revenue that
  // is checked next.
  await post.dblclick();
  // 120 × 110 + 12 × 350 + 8 × 250, less 90 × 60
  await expectShown(page, 'Выручка 19 400 ₽', 'Материал › −5 400 ₽', 'Маржа 14 000 ₽');
  expect(await filesIn(page, 'voice')).toEqual([]);

  // Going back to the address of a booked dictation shows it as it was booked, but booking it
  // again is refused. Discarding it then leaves the record alone, as the unchanged margin and the
  // one photo show.
  await page.goto(confirmation);
  await expect(page.getByRole('radio', {name: /^Прокладка кабеля · 110/}).first()).toBeChecked();
  // What was to be bought stands on the list.
  await button(page, 'Провести выработку').click();
  await answer(page, 'Эта запись уже проведена или отброшена');
  await button(page, 'Отбросить запись').click();
  await answer(page, 'Выработка не будет проведена.', 'Отбросить');
  await expectShown(page, 'Маржа 14 000 ₽');
  expect(await filesIn(page, 'photos')).toHaveLength(1);

  await page.goto('/warehouse');
  await page.getByRole('tab', {name: 'Купить 1'}).click();
  await expectShown(page, 'Гофра 50 м · Дом · к ');
});

test('a day that was entered by hand is booked a second time only if the user says so', async ({
  page,
  standIn,
}) => {
  const heard = await openSite(page);
  // Only the sockets stay, 10 × 350 = 3 500, so the dictated day equals the one entered by hand.
  // The write-off of 130 m is kept for the question about stock at the end.
  const day = {...heard, items: [heard.items[1]], buys: []};
  standIn.model.script('voice_output', day);
  await giveConsent(page);
  await page.goto('/output/new');
  await page.getByRole('radio', {name: 'Дом'}).click();
  await page.getByLabel('Зона / место').fill('кухня');
  await field(page, 'Найти работу - от 3 букв').fill('розет');
  await page.getByRole('radio', {name: /^Установка розетки/}).click();
  await page.getByRole('textbox', {name: /^Объём, шт/}).fill('10');
  const post = button(page, 'Провести выработку');
  // Two quick clicks must neither book twice nor make the form take its own record for an earlier
  // one, so no dialog may be open afterwards.
  await post.dblclick();
  await expect(page.getByRole('tab', {name: 'Главная'})).toBeVisible();
  await expect(page.getByRole('dialog')).toBeHidden();

  await page.getByRole('tab', {name: 'Работы'}).click();
  const records = shown(page, 'Установка розетки: 10 шт');
  await records.click();
  // The repeated record has the same work, volume and place, which is why it is questioned.
  // Another place, «спальня» instead of «кухня», is enough for it to count as different work.
  await button(page, 'Повторить сегодня').click();
  await post.click();
  await answer(page, 'Эта работа уже записана', 'Вернуться');
  await page.getByLabel('Зона / место').fill('спальня');
  await post.click();
  await expect(records).toHaveCount(2);

  await page.getByRole('tab', {name: 'Главная'}).click();
  await button(page, 'Надиктовать выработку').click();
  await dictate(page);
  await post.click();
  const recorded = /уже записана\d+ [а-я]+ · кухня · 3\s500\s₽\s*Установка розетки: 10\sшт/;
  await answer(page, recorded, 'Открыть запись');
  // Opening the record is no answer to the question. After it is saved unchanged, the dictation is
  // still waiting, and the same question comes with the next press.
  await button(page, 'Сохранить изменения').click();
  await post.click();
  await answer(page, recorded, 'Провести ещё раз');
  // Three records of 3 500 make the 10 500 that follows: two by hand and this one, booked in spite
  // of both warnings.
  await answer(page, 'склад уйдёт в минус', 'Провести всё равно');
  await expectShown(page, 'Выручка 10 500 ₽');
});

test('what the work really took is corrected in its record, and not written off besides', async ({
  page,
  standIn,
}) => {
  const heard = await openSite(page);
  // The reply is cut down to the material, 80 m, with no work beside it. That is what makes the
  // record of the same day the place to correct.
  const used = {...heard.writeoffs[0]!, qty: 80};
  standIn.model.script('voice_output', {...heard, items: [], writeoffs: [used], buys: []});
  // The record has to carry today's date to be found for a dictation of today; the Swedish locale
  // writes it as year, month and day. It brings 60 × 100 = 6 000 and uses 60 m of cable.
  await page.evaluate(
    ([object_work_id, material_id]) => {
      const {appDb: db, seedDeps: deps, ledger} = app;
      const [{id: object_id}] = app.expoDb.getAllSync('SELECT id FROM objects') as [{id: string}];
      const items = [{object_work_id: object_work_id!, qty: 60, price: 100_00}];
      const writeoffs = [{material_id: material_id!, qty: 60}];
      const work_date = new Date().toLocaleDateString('sv');
      ledger.createOutput(db, {object_id, work_date, items, writeoffs}, deps);
    },
    [heard.items[0]!.work_match, used.material_match],
  );
  await giveConsent(page);
  await button(page, 'Надиктовать выработку').click();
  await dictate(page);
  await button(page, 'Списать материал').click();
  await answer(page, /60\sм за этот день уже списано с работой.*исправьте его/s, 'Открыть запись');
  // The spoken 80 m replace the 60 in the record instead of being added to them. The margin
  // becomes 6 000 − 80 × 60 = 1 200, and discarding the dictation afterwards must leave that
  // figure as it is.
  await field(page, 'Количество: Кабель').fill('80');
  await button(page, 'Сохранить изменения').click();
  await button(page, 'Отбросить запись').click();
  await answer(page, 'Выработка не будет проведена.', 'Отбросить');
  await expectShown(page, 'Маржа 1 200 ₽');
});

test('a spoken price that becomes the object’s is asked about where the old one stands', async ({
  page,
  standIn,
}) => {
  const heard = await openSite(page);
  const [cable] = heard.items;
  await page.evaluate(object_work_id => {
    const {appDb: db, seedDeps: deps, expoDb, ledger} = app;
    const [house] = expoDb.getAllSync<{id: string}>('SELECT id FROM objects');
    // No price is given, so the record takes that of the object: 10 × 100 = 1 000.
    const items = [{object_work_id, qty: 10}];
    const work = {object_id: house!.id, work_date: '2026-03-10', items, writeoffs: []};
    ledger.createOutput(db, work, deps);
  }, cable!.work_match!);
  standIn.model.script('voice_output', {...heard, items: [cable], writeoffs: [], buys: []});
  await giveConsent(page);
  await button(page, 'Надиктовать выработку').click();
  await dictate(page);
  // The switch makes the spoken 110 the price of the object. That also concerns the 10 m already
  // recorded, 1 000 becoming 1 100, and so the user is asked before they are changed. Together
  // with the 120 m of this day 130 m are then counted at 110.
  await page.getByRole('switch', {name: /вы сказали 110/}).click();
  await button(page, 'Провести выработку').click();
  await answer(
    page,
    /записанная работа, 10.м: 1.000.₽, станет 1.100.₽/,
    'Исправить записанную работу',
  );
  // 130 × 110
  await expectShown(page, 'Выручка 14 300 ₽');
});

test('a day that was told twice without a network is booked once, with what the second telling adds', async ({
  page,
  context,
  standIn,
}) => {
  // The works are taken out of the reply so that the two tellings can differ in them and share
  // everything else.
  const {items, ...heard} = await openSite(page);
  const [cable, sockets] = items;
  const day = {...heard, buys: [], warnings: []};
  await giveConsent(page);
  await context.setOffline(true);
  // Both recordings are made without a network, and after each the user is told that it is kept.
  // The two then have to stand apart among the jobs.
  for (let telling = 0; telling < 2; telling += 1) {
    await button(page, 'Надиктовать выработку').click();
    await dictate(page);
    await answer(page, 'Запись сохранена');
  }
  await button(page, /^Требует внимания/).click();
  const waiting = page.getByRole('button', {name: /^Голос · Дом · \d\d\.\d\d \d\d:\d\d/});
  await expect(waiting).toHaveCount(2);

  // The replies are queued before the network returns, because the waiting recordings are sent
  // then. The second telling repeats the sockets and adds 20 m of cable without a spoken price, so
  // the cable is counted at the listed 100.
  standIn.model.script(
    'voice_output',
    {...day, items: [sockets], writeoffs: []},
    {...day, items: [sockets, {...cable, qty: 20, spoken_price: null}], writeoffs: []},
  );
  await context.setOffline(false);
  const post = button(page, 'Провести выработку');
  await shown(page, /^1 работа · 3\s500\s₽$/).click();
  await post.click();
  await expectShown(page, 'Выручка 3 500 ₽');
  await shown(page, /^Черновик выработки · голос/).click();
  await post.click();
  // Removing the repeat takes the sockets out of the second draft and leaves 20 × 100 = 2 000.
  // With the first booking of 3 500 this makes 5 500, where booking both in full would give 9 000.
  await answer(
    page,
    /Эта работа уже записана.*Установка розетки: 10\sшт.*«Убрать повтор»/s,
    'Убрать повтор',
  );
  await expectShown(page, 'Итого выработка 2 000 ₽');
  await post.click();
  await expectShown(page, 'Выручка 5 500 ₽');
});

test('what is corrected in passing changes the record, and the price said aloud is asked about', async ({
  page,
  standIn,
}) => {
  const {items, writeoffs, ...heard} = await openSite(page);
  const [cable, sockets] = items;
  const used = {...writeoffs[0]!, qty: 40};
  const day = {...heard, buys: [], warnings: []};
  // The fields of a correction say what the volume was and what it should be, here 10 and 12,
  // together with a new price of 400.
  const wrong = {is_correction: true, was_qty: 10, spoken_price: 400_00};
  const correction = {...sockets!, qty: 12, ...wrong};
  // The first telling books 10 sockets and 40 m of cable used. The second mixes new work with
  // corrections of both, so one draft has to be booked in part and to change an older record in
  // part.
  standIn.model.script(
    'voice_output',
    {...day, items: [sockets], writeoffs: [used]},
    {
      ...day,
      items: [{...cable, qty: 20}, correction],
      writeoffs: [{...used, qty: 30, is_correction: true, was_qty: 40}],
    },
  );
  await giveConsent(page);
  const tell = async () => {
    await button(page, 'Надиктовать выработку').click();
    await dictate(page);
    await button(page, 'Провести выработку').click();
  };
  await tell();
  await tell();
  // The cable is booked at the spoken price for this record only: 20 × 110 = 2 200, and with the 3
  // 500 of the first telling 5 700. The correction isn't in that sum yet.
  await answer(page, /Какая цена верна\?.*вы сказали 110\s₽/s, 'Сказанная, только здесь');
  await expectShown(page, 'Выручка 5 700 ₽');
  await shown(page, /^Черновик выработки · голос/).click();
  // The draft can't be closed while its correction is open. The button below it opens the old
  // record with the new volumes filled in, and saving gives 12 × 400 + 2 200 = 7 000 and removes
  // the draft.
  await expect(button(page, 'Готово')).toBeDisabled();
  await button(page, /^Исправить: 10.шт → 12.шт, 350.₽ → 400.₽$/).click();
  await expect(page.getByLabel(/^Объём, шт/)).toHaveValue('12');
  await expect(page.getByRole('textbox', {name: /Кабель/})).toHaveValue('30');
  await button(page, 'Сохранить изменения').click();
  await expectShown(page, 'Выручка 7 000 ₽');
  await expect(shown(page, /^Черновик выработки/)).toHaveCount(0);
});

test('of a day told again with its material, the material is written off in the unit of its card', async ({
  page,
  standIn,
}) => {
  const {items, writeoffs, ...heard} = await openSite(page);
  const day = {...heard, items: [items[1]], buys: [], warnings: []};
  // The cable is kept in metres but told in coils, so the 2 of the reply can't be taken as 2 m.
  const coils = {...writeoffs[0], qty: 2, unit: 'бухта'};
  standIn.model.script('voice_output', {...day, writeoffs: []}, {...day, writeoffs: [coils]});
  await giveConsent(page);
  await button(page, 'Надиктовать выработку').click();
  await dictate(page);
  await button(page, 'Провести выработку').click();
  await button(page, 'Надиктовать выработку').click();
  await dictate(page);
  await button(page, 'Провести выработку').click();
  // Once the repeated work is removed only the material is left, and the button changes to
  // «Списать материал». Its first press asks about the unit instead of writing off 2 m.
  await answer(page, 'Эта работа уже записана', 'Убрать повтор');
  const writeOff = button(page, 'Списать материал');
  await writeOff.click();
  await answer(page, /«Кабель», 2 м: вы сказали «бухта», на складе «м»/, 'Пересчитать');
  await field(page, 'Количество, м').fill('50');
  await writeOff.click();
  await expect(page).toHaveURL(/\/object\//);
  // The database is read because the quantity matters, not only the screen: there must be a single
  // write-off, with the 50 m entered by hand.
  const used = await page.evaluate(() => app.expoDb.getAllSync('SELECT qty FROM writeoffs'));
  expect(used).toEqual([{qty: 50}]);
});

test('a day that is open twice goes on from what was entered last', async ({page, standIn}) => {
  const heard = await openSite(page);
  standIn.model.script('voice_output', {
    ...heard,
    items: [heard.items[1]],
    writeoffs: [],
    buys: [],
  });
  await giveConsent(page);
  await button(page, 'Надиктовать выработку').click();
  await dictate(page);
  await field(page, 'Объём, шт').fill('11');
  // Pushing the same address puts a second copy of the draft on top, while the first stays in the
  // page below it. `getByLabel` also finds hidden fields and counts two, whereas `field` searches
  // by role, skips hidden ones and reaches only the copy on top.
  await page.evaluate(() => app.router.push(location.pathname));
  await expect(page.getByLabel('Объём, шт')).toHaveCount(2);
  await field(page, 'Объём, шт').fill('12');
  await field(page, 'Дата работ').fill('05.03.2026');
  await addPhoto(page);

  // The lower copy was left at 11 and must not bring that back. It shows the later date, and
  // booking from it gives 12 × 350 = 4 200 rather than 3 850.
  await page.evaluate(() => app.router.back());
  await expect(field(page, 'Дата работ')).toHaveValue('05.03.2026');
  await button(page, 'Провести выработку').click();
  await expectShown(page, 'Выручка 4 200 ₽');
  const attached = await page.evaluate(() =>
    app.expoDb.getAllSync('SELECT uri FROM output_photos'),
  );
  // The comparison works both ways: the photo added in the upper copy is attached to the record,
  // and no picture file is left that the record doesn't use.
  expect(attached).toEqual((await filesIn(page, 'photos')).map(uri => ({uri})));
});

test('who tells of a payment only is led to its form, and done once it is saved', async ({
  page,
  standIn,
}) => {
  await openSite(page);
  // With these four lists empty the payment is all that was told, so nothing remains to be booked
  // once its form is saved.
  const nothing = {items: [], writeoffs: [], buys: [], warnings: []};
  const paid = [{words: 'получил от Ольги 50 тысяч', sum: 50_000_00, was_sum: null}];
  standIn.model.script('voice_output', {transcript: 'получил от Ольги 50 тысяч', ...nothing, paid});
  await giveConsent(page);
  await button(page, 'Надиктовать выработку').click();
  await dictate(page);
  await expectShown(page, 'Оплату, аванс или расход внесите в форме');
  await button(page, 'Платёж / расход').click();
  await button(page, 'Сохранить').click();
  await expectShown(page, 'получено 50 000 ₽');
});

test('a payment is no work that the bill of its day may include', async ({page, standIn}) => {
  await openSite(page);
  await page.evaluate(() => {
    const {expoDb, seedDeps: deps} = app;
    const day = new Date().toLocaleDateString('sv');
    const [report, now] = [deps.newId(), deps.now()];
    // The report is written straight into the tables: it was sent today, covers only today, and
    // bills 1500000 hundredths, or 15 000 ₽.
    expoDb.getAllSync(
      `INSERT INTO reports (id, created_at, updated_at, sent_at, object_id, period_from, period_to, total_fact, total_billed)
       SELECT ?, ?, ?, ?, id, ?, ?, 0, 1500000 FROM objects`,
      [report, now, now, now, day, day],
    );
    const addLine = (kind: string, done: number, billed: number) =>
      expoDb.getAllSync(
        `INSERT INTO report_lines (id, created_at, updated_at, report_id, kind, name, unit, qty_fact, qty_billed, price_fact, price_billed)
         VALUES (?, ?, ?, ?, ?, 'Потолок', 'шт', ?, ?, 0, 1500000)`,
        [deps.newId(), now, now, report, kind, done, billed],
      );
    // The work was done once but billed as zero, and the extra line carries the sum instead. This
    // is the state in which a bill has a lump sum in place of its works.
    addLine('work', 1, 0);
    addLine('extra', 0, 1);
    app.router.push('/output/new');
  });
  // The note is first seen in the form for work. Without that step its absence after the dictated
  // payment would prove nothing, as the report might simply not have matched.
  const note = 'вместо работ стоит ваша сумма, и эта работа в неё войдёт';
  await page.getByRole('radio', {name: 'Дом'}).click();
  await expectShown(page, note);
  await page.goBack();
  const nothing = {items: [], writeoffs: [], buys: [], warnings: []};
  const paid = [{words: 'Ольга дала 10 тысяч', sum: 10_000_00}];
  standIn.model.script('voice_output', {transcript: 'Ольга дала 10 тысяч', ...nothing, paid});
  await giveConsent(page);
  await button(page, 'Надиктовать выработку').click();
  await dictate(page);
  await expectShown(page, 'Работ не названо');
  await expect(shown(page, note)).toBeHidden();
});

test('goods that are said to have gone back are taken off the purchase that had them', async ({
  page,
  standIn,
}) => {
  const {writeoffs} = await openSite(page);
  const {material_match: cable} = writeoffs[0]!;
  // The later purchase has cable too, but only 10 m, so it can't be the one from which 95 m went
  // back. The glue in it makes its total 600 + 100 = 700, which must come out unchanged.
  await page.evaluate(material_id => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const items = [
      {material_id, qty: 10, price: 60_00},
      {new_material: {name: 'Клей', unit: 'кг', is_consumable: true}, qty: 5, price: 20_00},
    ];
    ledger.createManualPurchase(db, {doc_date: '2026-03-03', items}, deps);
  }, cable!);
  const transcript = 'вернул девяносто пять метров кабеля';
  const goods = {name: 'Кабель', material_match: cable, qty: 95, unit: 'м', amount: 5700_00};
  const bought = [{words: transcript, sum: 5700_00, is_return: true, items: [goods]}];
  const nothing = {items: [], writeoffs: [], buys: [], warnings: []};
  standIn.model.script('voice_output', {transcript, ...nothing, bought});
  await giveConsent(page);
  await button(page, 'Надиктовать выработку').click();
  await dictate(page);
  await button(page, 'Открыть закупку').click();
  // The purchase of 100 m is cut to 5 m instead of a negative one being booked. 5 × 60 gives the
  // 300 that stands beside the 700.
  await button(page, 'Исправить: 100\u00a0м → 5\u00a0м').click();
  await button(page, 'Сохранить изменения').click();
  await button(page, 'Готово').click();
  await expect(shown(page, transcript)).toBeHidden();
  const bookedTotals = () =>
    app.expoDb.getAllSync<{total: number}>(
      'SELECT total FROM purchases WHERE deleted_at IS NULL ORDER BY total',
    );
  expect(await page.evaluate(bookedTotals)).toEqual([{total: 300_00}, {total: 700_00}]);
});

test('a payment and a purchase that were told with the work are not lost', async ({
  page,
  standIn,
}) => {
  const {items, ...heard} = await openSite(page);
  // Its receipt was photographed at the till.
  await page.evaluate(() => {
    // 2 × 900 equals the 1 800 told for the paint, though the name differs. That likeness is what
    // the question at the end of the test rests on.
    const enamel = {name: 'Эмаль', unit: 'шт', is_consumable: false};
    const material_id = app.ledger.createMaterial(app.appDb, enamel, app.seedDeps);
    const doc_date = new Date().toLocaleDateString('sv');
    const bought = {doc_date, items: [{material_id, qty: 2, price: 900_00}]};
    app.ledger.createManualPurchase(app.appDb, bought, app.seedDeps);
  });
  const paid = [{words: 'Ольга дала 50 тысяч', sum: 50_000_00, was_sum: null}];
  const paint = {name: 'Краска', material_match: null, qty: 2, unit: 'шт', amount: 1800_00};
  const read = {words: 'взял два ведра краски', sum: 1800_00, items: [paint]};
  // A purchase can come as bare words or with its sum and goods. The first kind leads to the form
  // for a new purchase, the second can be compared with what is already recorded.
  const told = {paid, bought: ['купил три листа', read]};
  standIn.model.script('voice_output', {...heard, items: [items[1]], writeoffs: [], ...told});
  await giveConsent(page);
  await button(page, 'Надиктовать выработку').click();
  await dictate(page);
  await expectShown(
    page,
    'Проверьте, есть ли в учёте: «Ольга дала 50 тысяч». Оплату, аванс или расход внесите',
  );
  await expectShown(
    page,
    'Проверьте, есть ли в учёте: «купил три листа». Купленное внесите приходом',
  );
  await button(page, 'Платёж / расход').click();
  await expect(field(page, 'Сумма, ₽')).toHaveValue('50000');
  await button(page, 'Сохранить').click();
  await expect(shown(page, 'Ольга дала 50 тысяч')).toBeHidden();
  await button(page, 'Приход вручную').click();
  await expectShown(page, 'Вы сказали «купил три листа»');
  // The receipt is read from within the form that the dictation opened. Booking it brings the user
  // back to the draft, where the paint is still open.
  standIn.model.script('receipt', {...RECEIPT, items: [receiptItem({name: 'Лист', qty: 3})]});
  await button(page, 'Распознать чек ассистентом').click();
  await choose(page, 'Снять', 'assets/icon.png');
  await button(page, 'Разобрать сейчас').click();
  await button(page, 'Провести приход').click();
  // The similar purchase can be opened and left again without settling anything; its price of 900
  // shows that the enamel was found.
  const openRead = button(page, 'Открыть закупку');
  await openRead.click();
  await expect(field(page, 'Цена за ед., ₽')).toHaveValue('900');
  await page.goBack();
  await button(page, 'Провести и добавить в «Купить»').click();
  await answer(page, /«взял два ведра краски».*Похожее есть/s, 'Уже внесено');
  await expectShown(page, 'получено 50 000 ₽');
  // Neither the dictation nor the receipt may be left among the jobs once the day is booked.
  const waiting = () =>
    app.expoDb.getAllSync('SELECT id FROM llm_jobs WHERE deleted_at IS NULL').length;
  expect(await page.evaluate(waiting)).toBe(0);
});

test('a receipt for another place than he says is asked about until that one is chosen', async ({
  page,
  standIn,
}) => {
  await openSite(page);
  await giveConsent(page);
  // The receipt and the spoken words have the same sum, 1 500, by which they can be brought
  // together. The receipt is read but not booked, so its place can still be chosen.
  const total = 3 * 500_00;
  const item = receiptItem({name: 'Пескобетон', qty: 3, price: 500_00});
  standIn.model.script('receipt', {...RECEIPT, total, items: [item]});
  await photograph(page);
  await button(page, 'Разобрать сейчас').click();
  await expect(button(page, 'Провести приход')).toBeVisible();
  await page.goto('/');
  // Only the dictation names a place. Opening the purchase from it carries the words along, and
  // the hint goes away once the matching object is selected.
  const bought = [{words: 'взял пескобетон в дом', sum: total, site: 'в дом'}];
  const nothing = {items: [], writeoffs: [], buys: [], warnings: []};
  standIn.model.script('voice_output', {transcript: bought[0]!.words, ...nothing, bought});
  await button(page, 'Надиктовать выработку').click();
  await dictate(page);
  await button(page, 'Открыть закупку').click();
  await expectShown(page, 'Вы сказали «в дом». Проверьте, куда приход.');
  await page.getByRole('radio', {name: 'Дом', exact: true}).click();
  await expect(shown(page, 'Проверьте, куда приход')).toBeHidden();
});

/** A day's work, and that the customer has paid. */
async function tellOfPayment(page: Page, standIn: ControlledStandIn): Promise<void> {
  // Leaves the page on the draft with one work, 10 × 350 = 3 500, and a payment that isn't entered
  // yet. The draft isn't booked here, since the callers differ in what they do from that point.
  const {items, ...heard} = await openSite(page);
  const paid = [{words: 'Ольга дала 50 тысяч', sum: 50_000_00, was_sum: null}];
  const day = {...heard, items: [items[1]], writeoffs: [], buys: [], warnings: [], paid};
  standIn.model.script('voice_output', day);
  await giveConsent(page);
  await button(page, 'Надиктовать выработку').click();
  await dictate(page);
}

for (const isLeft of [false, true]) {
  test(`who is asked about a payment as he books a day ${isLeft ? 'and goes back without it presses again' : 'has booked it once that is saved'}`, async ({
    page,
    standIn,
  }) => {
    await tellOfPayment(page, standIn);
    await button(page, 'Провести выработку').click();
    await answer(page, 'Внесите и это', 'Платёж / расход');
    // Going straight to the payment lets its saving finish the booking too. Going back in between
    // breaks that link: the payment is then saved by itself, and the day needs another press.
    if (isLeft) {
      // He may have seen something to mend first.
      await page.goBack();
      await button(page, 'Платёж / расход').click();
    }
    await button(page, 'Сохранить').click();
    if (isLeft) await button(page, 'Провести выработку').click();
    await expectShown(page, 'Выручка 3 500 ₽');
    await expectShown(page, 'получено 50 000 ₽');
  });
}

for (const isAlone of [false, true]) {
  test(`a payment goes to the object ${isAlone ? 'that the user has named, if it is all he told of' : 'on which the user leaves the day, though he has named another'}`, async ({
    page,
    standIn,
  }) => {
    const heard = await openSiteAndGarage(page);
    const paid = [{words: 'дали 50 тысяч', sum: 50_000_00, was_sum: null}];
    // The slice keeps just the sockets. With work in the draft the choice of the user counts and
    // is asked about; without it there is nothing to leave on the chosen object, and the named one
    // gets the payment without that question.
    const items = isAlone ? [] : heard.items.slice(1, 2);
    const told = {...heard, site: 'в гараже', items, writeoffs: [], buys: [], paid};
    standIn.model.script('voice_output', told);
    await button(page, 'Надиктовать выработку').click();
    await page.getByRole('radio', {name: 'Дом'}).click();
    await dictate(page);
    await button(page, isAlone ? 'Готово' : 'Провести выработку').click();
    if (!isAlone) await answer(page, 'На том ли объекте?', 'Оставить здесь');
    await answer(page, 'Внесите и это', 'Платёж / расход');
    await button(page, 'Сохранить').click();
    // The saving may end after the click returns, so the table is polled. The join gives one row
    // for each entry with an object, and a payment booked twice would show as two.
    await expect
      .poll(() =>
        page.evaluate(() =>
          app.expoDb
            .getAllSync('SELECT name FROM cash_ops c JOIN objects o ON o.id = c.object_id')
            .map(row => Object.values(row)),
        ),
      )
      .toEqual([[isAlone ? 'Гараж' : 'Дом']]);
  });
}

test('work that is told instead of a wrong one can go where that stands, though another object is chosen', async ({
  page,
  standIn,
}) => {
  const heard = await openSiteAndGarage(page);
  const [wrong, right] = heard.items;
  // A volume of zero marked as a correction takes the wrong work back, and the sockets are what
  // was done instead. The garage is named, while the house is chosen.
  const items = [{...wrong, qty: 0, is_correction: true}, right];
  const told = {...heard, site: 'в гараже', items, writeoffs: [], buys: []};
  standIn.model.script('voice_output', told);
  await button(page, 'Надиктовать выработку').click();
  await page.getByRole('radio', {name: 'Дом'}).click();
  await dictate(page);
  await button(page, 'Провести выработку').click();
  await answer(page, 'На том ли объекте?', 'Перенести на «Гараж»');
  await expect(page.getByRole('radio', {name: 'Гараж'})).toBeChecked();
});

test('who enters a payment later has booked the day, and finds the payment waiting', async ({
  page,
  standIn,
}) => {
  await tellOfPayment(page, standIn);
  await expect(page).toHaveURL(/\/confirm\/voice\//);
  const confirmation = page.url();
  await button(page, 'Провести выработку').click();
  await answer(page, 'Внесите и это', 'Внесу позже');
  await expectShown(page, 'Выручка 3 500 ₽');
  // The booked dictation is opened again by its address, because it is kept as long as the payment
  // is open. The revenue of 3 500 at the end shows that finishing it doesn't book the day a second
  // time.
  await page.goto(confirmation);
  await expect(button(page, 'Готово')).toBeEnabled();
  await button(page, 'Платёж / расход').click();
  await button(page, 'Сохранить').click();
  await expectShown(page, 'получено 50 000 ₽');
  await expectShown(page, 'Выручка 3 500 ₽');
});

test('a recording waits for consent, network, a limit and the server, and is never made again', async ({
  page,
  context,
  standIn,
}) => {
  const heard = await openSite(page);
  // Checks one reason for waiting. After the answer the app has to be back on its main tab, from
  // where the next call starts.
  const dictateAndHear = async (reason: RegExp, reply?: string) => {
    await button(page, 'Надиктовать выработку').click();
    await dictate(page);
    await answer(page, reason, reply);
    await expect(page.getByRole('tab', {name: 'Главная'})).toBeVisible();
  };
  await dictateAndHear(/Запись сохранена - разберу сразу после согласия\./, 'Не сейчас');

  await context.setOffline(true);
  // Consent is given while the network is off, so the recording that follows has the missing
  // connection as its only reason to wait.
  await giveConsent(page);
  await dictateAndHear(/^Запись сохраненаРазберу, когда появится связь\./);

  // The limit is answered with a date far ahead, which the clock of the page passes later. The
  // fault is set before the network returns, since the recordings that already wait may be sent at
  // once.
  standIn.faults.answer(ROUTE, 402, limitUntil('2099-01-01'), 3);
  await context.setOffline(false);
  await dictateAndHear(/^Запись сохраненаРазберу, когда лимит обновится\..*Лимит/s);

  standIn.faults.answer(ROUTE, 502);
  await dictateAndHear(/^Запись сохраненаСервер сейчас занят - повторю автоматически/);

  await openBesideApp(page);
  // Four replies stand ready for the four recordings, and the clock is moved a day past the limit.
  // Exactly four calls to the model show that none was read twice, and the four files that the
  // recordings are still kept.
  standIn.model.script('voice_output', heard, heard, heard, heard);
  await page.clock.setSystemTime('2099-01-02');
  await page.goto('/jobs');
  const ready = shown(page, /^3 работы · 17\s500/);
  await expect.poll(() => standIn.model.calls).toHaveLength(4);
  await expect(ready).toHaveCount(4);
  expect(await filesIn(page, 'voice')).toHaveLength(4);

  // One of the equal drafts gets a photo and is thrown away. After it is restored from the bin,
  // four voice files and the one photo must be there, so discarding may not delete them at once.
  await ready.first().click();
  await addPhoto(page);
  await button(page, 'Отбросить запись').click();
  await answer(page, 'Отбросить запись?', 'Отбросить');
  await expect(ready).toHaveCount(3);

  await page.goto('/trash');
  await button(page, /^Вернуть «Голос/).click();
  await expect(shown(page, 'Корзина пуста.')).toBeVisible();
  await page.goto('/jobs');
  await expect(ready).toHaveCount(4);
  expect(await filesIn(page, 'voice')).toHaveLength(4);
  expect(await filesIn(page, 'photos')).toHaveLength(1);
});

test('a dictation that waits after an error can be heard, and is read as soon as the user asks', async ({
  page,
  standIn,
}) => {
  const heard = await openSite(page);
  await giveConsent(page);
  standIn.faults.answer(ROUTE, 503);
  await button(page, 'Надиктовать выработку').click();
  await dictate(page);
  await answer(page, 'Сервер сейчас занят');
  await page.goto('/jobs');
  // The locators are looked up anew at each use, so they stay valid as the button changes between
  // play and stop and as the page changes.
  const [listen, stop] = ['Прослушать запись', 'Остановить'].map(name => button(page, name));
  await listen!.click();
  await expect(stop!).toBeVisible();
  // It has come to its end.
  await expect(listen!).toBeVisible();
  await page.getByRole('button', {name: /^Голос · /}).click();
  await answer(page, 'сервер не справился', 'Ввести вручную');
  // The second playback is ended by hand, the first ran to its end; both have to bring the play
  // button back.
  await listen!.click();
  await stop!.click();
  await expect(listen!).toBeVisible();
  await button(page, 'Назад').click();

  // The reply is queued only now, since the earlier attempt was answered with an error and never
  // reached the model. Once the recording is read, the offer to listen to it goes away.
  standIn.model.script('voice_output', heard);
  await button(page, 'Разобрать сейчас').click();
  await expect(shown(page, /^3 работы · 17\s500/)).toBeVisible();
  await expect(listen!).toBeHidden();
});

test('a material that is new goes into the dictated write-off that lacks it', async ({
  page,
  standIn,
}) => {
  const {writeoffs, items, ...heard} = await openSite(page);
  // The second write-off names a material without a match, while the first keeps the cable that
  // was found.
  const pipe = {...writeoffs[0]!, material_name: 'гофра', material_match: null, qty: 30};
  standIn.model.script('voice_output', {
    ...{...heard, items: items.slice(0, 1)},
    writeoffs: [...writeoffs, pipe],
  });
  await giveConsent(page);
  await button(page, 'Надиктовать выработку').click();
  await dictate(page);
  await button(page, 'Новый материал').click();
  await page.getByRole('textbox', {name: /^Название/}).fill('Гофра 20');
  await button(page, 'Добавить').click();
  // Each write-off has its own set of radio buttons, so the new material shows up in both. It must
  // be chosen in the last one only, and the first must still have the cable.
  await expect(page.getByRole('radio', {name: 'Гофра 20', exact: true}).last()).toBeChecked();
  await expect(page.getByRole('radio', {name: 'Кабель', exact: true}).first()).toBeChecked();
});

test('a closed sheet frees the microphone, and its late answer closes no other form', async ({
  page,
  standIn,
}) => {
  const devicesOn = await watchDevices(page);
  await openSite(page);
  await giveConsent(page);
  await page.getByRole('tab', {name: 'Склад'}).click();
  await button(page, 'Приход голосом').click();
  await button(page, 'Начать запись').click();
  await expect(shown(page, 'Говорите. Нажмите, чтобы закончить')).toBeVisible();
  expect(await devicesOn()).toBe(1);
  // Waits until the recording is at least four seconds long. Closing it then asks first, but the
  // microphone is free before the question is answered.
  await expect(shown(page, /^0:0[4-9]$/)).toBeVisible();
  await button(page, 'Назад').click();
  await expect.poll(devicesOn).toBe(0);
  await answer(page, /Не разбирать\?\s*Запись будет удалена\./, 'Удалить');
  expect(await filesIn(page, 'voice')).toEqual([]);

  standIn.model.script('voice_receipt', {...RECEIPT, transcript: 'купил кабель'});
  // The reply is held back so that the order is certain: the request has arrived, the sheet is
  // closed and another form is filled in before the answer comes. The answer opens its
  // confirmation on top, and going back must find the 77 still in the form.
  const reading = standIn.faults.hold('/llm/voice-receipt');
  await button(page, 'Приход голосом').click();
  await expect(page.getByRole('radio', {name: 'На склад'})).toBeChecked();
  await dictate(page);
  await reading.arrived;
  await button(page, 'Назад').click();
  await button(page, 'Приход вручную').first().click();
  await page.getByLabel('Цена за единицу').fill('77');
  reading.release();
  await expect(page).toHaveURL(/\/confirm\/receipt\//);
  await page.goBack();
  await expect(page.getByLabel('Цена за единицу')).toHaveValue('77');
  expect(await filesIn(page, 'voice')).toHaveLength(1);
  // The finished recording is kept once, under the voice files, and the folder that the recorder
  // works in has to be empty.
  expect(await page.evaluate(() => app.files.listFiles(`${app.files.cache}recorder/`))).toEqual([]);
});

test('a purchase that the user says he corrects is never booked on top unasked', async ({
  page,
  standIn,
}) => {
  const {writeoffs} = await openSite(page);
  await giveConsent(page);
  await page.getByRole('tab', {name: 'Склад'}).click();
  const {material_match} = writeoffs[0]!;
  // The helper fills in what isn't given here, among it the volume, which the later step shows to
  // be 10 m. The price of 60 makes the purchase 600 before it is corrected.
  const cable = receiptItem({name: 'кабель', material_match, unit: 'м', price: 60_00});
  const correction = {...cable, qty: 7, price: 0, is_correction: true, was_qty: 10};
  const tape = receiptItem({name: 'Изолента', qty: 2});
  standIn.model.script(
    'voice_receipt',
    {...RECEIPT, transcript: 'не 100, а 10', items: [{...cable, is_correction: true}]},
    {...RECEIPT, transcript: 'две изоленты, а кабеля не 10, а 7', items: [tape, correction]},
  );
  const tell = async () => {
    await button(page, 'Приход голосом').click();
    await dictate(page);
  };
  await tell();
  // The first reply only corrects, so it can't be closed while the correction is open. Declaring
  // it a new purchase is the user's own decision, and only then can it be booked.
  await button(page, 'Готово').click();
  await answer(page, 'Сначала исправьте закупку');
  await button(page, 'Это новая покупка').click();
  await button(page, 'Провести приход').click();
  await expect(page).toHaveURL(/\/warehouse$/);
  await tell();
  // Of the second telling the cable changes the earlier purchase and the tape is booked as new.
  // The totals show it: 7 × 60 = 420 replaces the 600, the first 6 000 stays, and the tape adds 4.
  await button(page, 'Исправить: 10\u00a0м → 7\u00a0м').click();
  await expect(page.getByRole('textbox', {name: /^Количество/})).toHaveValue('7');
  await button(page, 'Сохранить изменения').click();
  await button(page, 'Провести приход').click();
  await expect(page).toHaveURL(/\/warehouse$/);
  const bought = () =>
    app.expoDb.getAllSync<{total: number}>(
      'SELECT total FROM purchases WHERE deleted_at IS NULL ORDER BY total',
    );
  expect((await page.evaluate(bought)).map(({total}) => total)).toEqual([4_00, 420_00, 6000_00]);
});

test('a correction leads to the purchase that still waits, and then to its record', async ({
  page,
  standIn,
}) => {
  const {writeoffs} = await openSite(page);
  await giveConsent(page);
  await page.getByRole('tab', {name: 'Склад'}).click();
  const {material_match} = writeoffs[0]!;
  const coil = receiptItem({name: 'кабель', material_match, qty: 50, unit: 'м', price: 60_00});
  const wrong = {...coil, qty: 70, price: 0, amount: 0, is_correction: true, was_qty: 50};
  standIn.model.script(
    'voice_receipt',
    {...RECEIPT, transcript: 'взял пятьдесят метров', items: [coil]},
    {...RECEIPT, transcript: 'не пятьдесят, а семьдесят', items: [wrong]},
  );
  await button(page, 'Приход голосом').click();
  await dictate(page);
  await expect(button(page, 'Провести приход')).toBeVisible();
  // The first purchase is left unbooked, so there is no record yet that the correction could
  // change.
  await page.goBack();
  await button(page, 'Приход голосом').click();
  await dictate(page);
  await expect(button(page, /^Исправить/)).toBeHidden();
  // The correction leads to the waiting purchase first. Once that is booked, the user is back at
  // the correction, which now has a record to take from 50 m to 70 m.
  await button(page, 'Сначала разобрать то').click();
  await button(page, 'Провести приход').click();
  await expect(button(page, 'Исправить: 50\u00a0м → 70\u00a0м')).toBeVisible();
});

test('what was bought on two days is booked one after the other', async ({page, standIn}) => {
  await openSite(page);
  await giveConsent(page);
  await page.getByRole('tab', {name: 'Склад'}).click();
  // The later day comes first in the reply, but the earlier one has to be offered first. Each day
  // becomes a purchase with its own date, and the warehouse opens after the second.
  const items = [
    receiptItem({name: 'Валик', doc_date: '2026-03-03'}),
    receiptItem({name: 'Изолента', doc_date: '2026-03-02'}),
  ];
  standIn.model.script('voice_receipt', {...RECEIPT, transcript: 'вчера и сегодня', items});
  await button(page, 'Приход голосом').click();
  await dictate(page);
  await expect(shown(page, 'Дальше - купленное 3 марта.')).toBeVisible();
  await expect(shown(page, 'Изолента')).toBeVisible();
  await button(page, 'Провести приход').click();
  await expect(shown(page, 'Валик')).toBeVisible();
  await expect(page.getByLabel('Дата документа', {exact: true})).toHaveValue('03.03.2026');
  await button(page, 'Провести приход').click();
  await expect(page).toHaveURL(/\/warehouse$/);
});

test('a day that was dictated on the wrong object is booked on the right one', async ({
  page,
  standIn,
}) => {
  const heard = await openSiteAndGarage(page);
  // The first two works come to 120 × 100 + 10 × 350 = 15 500. The named place fits neither
  // object, so it is offered as the name of a new one.
  const items = heard.items.slice(0, 2);
  const told = {...heard, site: 'Кирова 5', items, writeoffs: [], buys: []};
  standIn.model.script('voice_output', told);
  await button(page, 'Надиктовать выработку').click();
  await page.getByRole('radio', {name: 'Дом'}).click();
  await dictate(page);
  await expect(page).toHaveURL(/\/confirm\/voice\//);
  await expect(page.getByRole('radio', {name: 'Дом'})).toBeChecked();
  await button(page, 'Новый объект').click();
  await expect(field(page, 'Название *')).toHaveValue('Кирова 5');
  await page.goBack();
  // The ids in the reply belong to the price list of the house, and still the works have to arrive
  // on the garage at its prices. With the listed price chosen over the spoken 110 the total is the
  // 15 500.
  await page.getByRole('radio', {name: 'Гараж'}).click();
  await expect(page.getByRole('radio', {name: 'Гараж'})).toBeChecked();
  await button(page, 'Провести выработку').click();
  await answer(page, 'Какая цена верна?', 'По прайсу');
  await expect(page).toHaveURL(/\/object\//);
  const booked = await page.evaluate(() =>
    app.expoDb
      .getAllSync('SELECT name, total FROM outputs JOIN objects o ON o.id = object_id')
      .map(row => Object.values(row)),
  );
  expect(booked).toEqual([['Гараж', 15500_00]]);
});

test('a day goes to a finished object at the prices that were checked first', async ({
  page,
  standIn,
}) => {
  const heard = await openSite(page);
  await giveConsent(page);
  // The order makes the difference: the garage takes its prices while the sockets cost 350, and
  // only then is the default raised to 50000 hundredths, or 500. So the finished object is left
  // with an older, lower price for one work.
  await page.evaluate(() => {
    app.ledger.createObject(app.appDb, {name: 'Гараж'}, app.seedDeps);
    app.expoDb.execSync("UPDATE objects SET status = 'done' WHERE name = 'Гараж'");
    app.expoDb.execSync("UPDATE work_types SET default_price = 50000 WHERE name LIKE '%розетки'");
  });
  const items = [{...heard.items[1]!, confidence: 0.9}];
  const paid = [{words: 'отдал пять тысяч', sum: 5000_00}];
  const told = {...heard, site: 'в гараже', items, writeoffs: [], buys: [], warnings: [], paid};
  standIn.model.script('voice_output', told);
  await button(page, 'Надиктовать выработку').click();
  await dictate(page);
  await button(page, 'Платёж / расход').click();
  await expect(page.getByRole('radio', {name: 'Гараж'})).toBeChecked();
  await page.goBack();
  // Or a namesake's.
  await expect(button(page, 'Новый объект')).toBeVisible();
  const take = button(page, /«Гараж»/);
  // The first answer goes back to the price list instead of taking the old price. With the default
  // restored, the second press selects the garage without asking, and the total is 10 × 500 = 5
  // 000.
  await take.click();
  await answer(page, 'выше цена у 1 работы', 'Вернуть и проверить цены');
  await button(page, 'Вернуть цену основного').click();
  await page.goBack();
  await take.click();
  await expect(page.getByRole('radio', {name: 'Гараж'})).toBeChecked();
  await expectShown(page, 'Итого выработка 5 000 ₽');
});

test('days and objects that are told in one breath stand there one after the other', async ({
  page,
  standIn,
}) => {
  const {items, ...heard} = await openSite(page);
  await giveConsent(page);
  await page.evaluate(() => {
    const garage = {name: 'Гараж', start_date: '2026-03-02'};
    return app.ledger.createObject(app.appDb, garage, app.seedDeps);
  });
  // Spoken prices are removed so that the listed ones apply and no question about them comes
  // between the parts.
  const [cable, sockets] = items.map(line => ({...line, spoken_price: null}));
  const day = '2026-03-05';
  // The reply makes three parts: 7 × 100 = 700 for the garage, 20 × 100 = 2 000 and 10 × 350 = 3
  // 500 for the house. The garage is told first, but the chosen house goes first with both of its
  // days.
  standIn.model.script('voice_output', {
    ...{...heard, writeoffs: [], buys: [], warnings: []},
    paid: [{words: 'Ольга перевела две тысячи', sum: 2000_00}],
    items: [
      {...cable!, qty: 7, site: 'в гараже', work_date: day},
      {...cable!, qty: 20, site: 'в доме', work_date: day},
      {...sockets!, site: 'в доме', work_date: '2026-03-09'},
    ],
  });
  await button(page, 'Надиктовать выработку').click();
  await page.getByRole('radio', {name: 'Дом'}).click();
  await dictate(page);
  await expectShown(page, 'Дальше: Дом, 9 марта - 1 работа · 3 500 ₽; Гараж, 5 марта - 1 работа');
  await expect(field(page, 'Дата работ')).toHaveValue('05.03.2026');
  // The question has to name what would be lost at this point, the part on the screen and the
  // payment, and not the parts still to come. It is cancelled, so all three are left.
  await button(page, 'Отбросить запись').click();
  await answer(page, 'Дом, 5 марта; «Ольга перевела две тысячи». Остальное', 'Отмена');
  // The second click of the double click must not book the next part, which takes the place of
  // this one on the same screen.
  await button(page, 'Провести выработку').dblclick();
  await answer(page, 'Ольга перевела две тысячи', 'Уже внесено');
  await expect(field(page, 'Дата работ')).toHaveValue('09.03.2026');
  await page.reload();
  await expectShown(page, 'Дальше: Гараж, 5 марта', 'Итого выработка 3 500 ₽');
  // Only the part for 9 March is thrown away here. That is why its 3 500 is missing from the rows
  // at the end, while the garage is still offered after it.
  await button(page, 'Отбросить запись').click();
  await answer(page, 'только это: Дом, 9 марта. Остальное', 'Отбросить');
  await expect(page.getByRole('radio', {name: 'Гараж'})).toBeChecked();
  await expect(shown(page, /^Дальше/)).toBeHidden();
  await button(page, 'Провести выработку').click();
  await expect(page).toHaveURL(/\/object\//);
  const booked = await page.evaluate(() =>
    app.expoDb
      .getAllSync(
        'SELECT name, work_date, total FROM outputs JOIN objects o ON o.id = object_id ORDER BY total',
      )
      .map(row => Object.values(row)),
  );
  expect(booked).toEqual([
    ['Гараж', day, 700_00],
    ['Дом', day, 2000_00],
  ]);
});

test('a recording that stood still out of sight says so, goes on and is sent', async ({
  page,
  standIn,
}) => {
  const heard = await openSite(page);
  await giveConsent(page);
  // Plays a page that is hidden for a minute: it reports itself hidden, the clock jumps by 60
  // seconds, and it is visible again. The properties are configurable so that the second call can
  // define them anew. Each call wraps the clock of the one before, so the jumps add up.
  const turnAway = () =>
    page.evaluate(() => {
      const turn = (hidden: boolean) => {
        const visibilityState = hidden ? 'hidden' : 'visible';
        for (const [name, value] of Object.entries({hidden, visibilityState})) {
          Object.defineProperty(document, name, {value, configurable: true});
        }
        document.dispatchEvent(new Event('visibilitychange'));
      };
      turn(true);
      const {now} = Date;
      Date.now = () => now() + 60_000;
      turn(false);
    });
  // The sheet is interrupted twice in one recording, because both answers have to work: going on
  // with it, and ending it and sending what there is.
  await button(page, 'Надиктовать выработку').click();
  await button(page, 'Начать запись').click();
  await expect(shown(page, /^0:0[1-9]$/)).toBeVisible();
  await turnAway();
  await answer(page, 'Запись прерывалась', 'Продолжить запись');
  await expect(shown(page, 'Говорите. Нажмите, чтобы закончить')).toBeVisible();
  await turnAway();
  standIn.model.script('voice_output', heard);
  await answer(page, 'Запись прерывалась', 'Закончить и отправить');
  await expect(page).toHaveURL(/\/confirm\/voice\//);
});

test('an answer that comes during the next dictation waits for its end', async ({
  page,
  standIn,
}) => {
  const heard = await openSite(page);
  await giveConsent(page);
  standIn.model.script('voice_output', heard, heard);
  // Holds the first reading until the second recording runs. Otherwise the answer could come
  // before there is anything for it to interrupt.
  const reading = standIn.faults.hold(ROUTE);
  await button(page, 'Надиктовать выработку').click();
  await dictate(page);
  await reading.arrived;
  await button(page, 'Назад').click();

  const jobs = (status: string) =>
    page.evaluate(
      of => app.expoDb.getAllSync('SELECT id FROM llm_jobs WHERE status = ?', [of]).length,
      status,
    );
  await button(page, 'Надиктовать выработку').click();
  await button(page, 'Начать запись').click();
  // Any time other than 0:00 will do; it proves that the second recording is under way before the
  // first answer is let go.
  await expect(shown(page, /^0:(?!00)\d\d$/)).toBeVisible();
  reading.release();
  // The first job is done while the second is still being recorded. The button that ends the
  // recording must still be there to click, so the answer may not have moved the user to its own
  // page.
  await expect.poll(() => jobs('done')).toBe(1);
  await button(page, 'Закончить запись').click();
  await expect(page).toHaveURL(/\/confirm\/voice\//);
  await expect.poll(() => jobs('done')).toBe(2);
});

test('an answer that cannot be read leaves the recording among the jobs', async ({
  page,
  standIn,
}) => {
  await openSite(page);
  await giveConsent(page);
  // Words stand where a list of works belongs, so the reply comes but can't be used. The recording
  // has to stay, as it is the only copy of what was said.
  standIn.model.script('voice_output', {items: 'много'});
  await button(page, 'Надиктовать выработку').click();
  await dictate(page);
  await expect(page.getByRole('heading', {name: 'Не разобрано', exact: true})).toBeVisible();
  expect(await filesIn(page, 'voice')).toHaveLength(1);
});

test('an output with one work at two prices keeps its sum through an edit', async ({page}) => {
  const {items} = await openSite(page);
  const editId = await page.evaluate(object_work_id => {
    // 10 × 350 and 3 × 500 make 5 000 for 13 pieces, shown as one line in the form. The average is
    // 384.62 when rounded.
    const [house] = app.expoDb.getAllSync<{id: string}>('SELECT id FROM objects');
    const items = [
      {object_work_id, qty: 10, price: 350_00},
      {object_work_id, qty: 3, price: 500_00},
    ];
    const day = {object_id: house!.id, work_date: '2026-03-05', items, writeoffs: []};
    return app.ledger.createOutput(app.appDb, day, app.seedDeps);
  }, items[1]!.work_match!);
  await page.goto(`/output/new?editId=${editId}`);
  const volume = page.getByRole('textbox', {name: /^Объём, шт/});
  // At 14 pieces the sum is 14 × 384.62 = 5 384,68. Back at 13 the rounded average would give 5
  // 000,06, so the exact 5 000 has to be kept for the volume that was recorded, even though
  // another field is changed.
  await volume.fill('14');
  await expectShown(page, 'Итого выработка 5 384,68 ₽');
  await volume.fill('13');
  await field(page, 'Зона / место - попадёт в отчёт').fill('кухня');
  await button(page, 'Сохранить изменения').click();
  await expectShown(page, 'Маржа 5 000 ₽');
});

test('a volume that was told as that of the day before is put right after it', async ({page}) => {
  const {items, ...heard} = await openSite(page);
  const socket = items[1]!;
  const transcript = 'розеток ещё столько же';
  // A volume of zero marked as further means as much again as before, so the second day depends on
  // the first for its number.
  const told = {...heard, transcript, items: [{...socket, qty: 0, is_further: true}]};
  const [editId] = await page.evaluate(
    ({object_work_id, told}) => {
      const [house] = app.expoDb.getAllSync<{id: string}>('SELECT id FROM objects');
      // Both days are stored with 15 pieces, but only the second carries the words that it came
      // from. The id taken from the result is that of the first day, which is the one to be
      // edited.
      return ['2026-03-05', '2026-03-06'].map((work_date, at) => {
        const items = [{object_work_id, qty: 15, price: 350_00}];
        const day = {object_id: house!.id, work_date, items, writeoffs: []};
        const llm_raw = at > 0 ? told : null;
        return app.ledger.createOutput(app.appDb, {...day, llm_raw}, app.seedDeps);
      });
    },
    {object_work_id: socket.work_match!, told: JSON.stringify(told)},
  );
  await page.goto(`/output/new?editId=${editId}`);
  const volume = page.getByRole('textbox', {name: /^Объём, шт/});
  await volume.fill('13');
  await button(page, 'Сохранить изменения').click();
  // Saving the first day leads on to the second with the new volume filled in, though it still has
  // to be saved. Both then count 13 × 350 = 4 550, together 9 100.
  await answer(page, /6 марта вы сказали «столько же»/, 'Исправить: 15\u00a0шт → 13\u00a0шт');
  await expect(field(page, 'Дата работ')).toHaveValue('06.03.2026');
  await expect(volume).toHaveValue('13');
  await button(page, 'Сохранить изменения').click();
  await expectShown(page, 'Маржа 9 100 ₽');
});

test('an advance that was told for a crew takes the place of the expense that it was entered as', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  await openCrewAtWork(owner, await anotherPhone(), standIn);
  await owner.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const op_date = new Date().toLocaleDateString('sv');
    // The same 5 000 is already recorded as another expense of today, so the advance told later
    // could be that very money.
    ledger.createCashOp(db, {kind: 'out', category: 'other', amount: 5000_00, op_date}, deps);
  });
  const nothing = {items: [], writeoffs: [], buys: [], warnings: []};
  const paid = [{words: 'дал электрикам пять тысяч аванс', sum: 5000_00, is_expense: true}];
  standIn.model.script('voice_output', {transcript: paid[0]!.words, ...nothing, paid});
  await giveConsent(owner);
  await owner.goto('/');
  await button(owner, 'Надиктовать выработку').click();
  await owner.getByRole('radio', {name: 'Дом'}).click();
  await dictate(owner);
  await button(owner, 'Выплата бригаде').click();
  await expectShown(owner, 'Выплата · Электрики');
  await expect(field(owner, 'Сумма, ₽')).toHaveValue('5000');
  await button(owner, 'Выплатить').last().click();
  await answer(owner, /Расход «Прочее».*Если это она и есть/s, 'Да, это она');
  await expectShown(owner, 'Долг бригадам Электрики аванс 5 000 ₽');
  // Among the entries of 500000 hundredths exactly one may be left, now as a payout to the crew. A
  // second row would mean that the money was counted twice.
  const spent = await owner.evaluate(() =>
    app.expoDb.getAllSync(
      `SELECT category FROM cash_ops
        WHERE amount = 500000 AND deleted_at IS NULL`,
    ),
  );
  expect(spent).toEqual([{category: 'brigade_payout'}]);
});

test('a lump sum is added as one piece, and work done for nothing is booked so', async ({
  page,
  standIn,
}) => {
  const heard = await openSite(page);
  const [cable] = heard.items;
  // Zero is a price that was said and differs from null, which would bring the listed 100 back in.
  const free = {...cable!, qty: 3, spoken_price: 0};
  // The lump sum comes as an amount without a unit or a price. For one piece it becomes a new work
  // at 3 000, which is all the revenue, since the free 3 m add nothing.
  const rubbish = {...cable!, work_name: 'Вынос мусора', work_match: null, qty: 1, unit: ''};
  standIn.model.script('voice_output', {
    ...heard,
    transcript: 'переложил три метра бесплатно, вынос мусора три тысячи',
    items: [free, {...rubbish, spoken_price: null, amount: 3000_00}],
    ...{writeoffs: [], buys: [], warnings: []},
  });
  await giveConsent(page);
  await button(page, 'Надиктовать выработку').click();
  await dictate(page);
  await expectShown(page, 'Новая работа · 3 000 ₽/шт');
  await button(page, 'Добавить').click();
  await button(page, 'Провести выработку').click();
  await answer(page, /вы сказали 0\s₽, в прайсе объекта 100\s₽/, 'Сказанная, только здесь');
  await expectShown(page, 'Выручка 3 000 ₽');
});

test('what was told with work on the wrong object goes along once the work is moved', async ({
  page,
  standIn,
}) => {
  const heard = await openSiteAndGarage(page);
  const items = heard.items.slice(1, 2);
  // The thing to buy stays in the reply and is put down for the house together with the work.
  standIn.model.script('voice_output', {...heard, items, writeoffs: []});
  await button(page, 'Надиктовать выработку').click();
  await page.getByRole('radio', {name: 'Дом'}).click();
  await dictate(page);
  await button(page, 'Провести и добавить в «Купить»').click();
  await shown(page, /^Установка розетки: 10\sшт/).click();
  await page.getByRole('radio', {name: 'Гараж'}).click();
  await answer(page, 'Перенести выработку?', 'Перенести');
  // Moving the work asks separately about what was told with it, because that stands on the
  // shopping list by itself. The query at the end must find it once, under the garage.
  await button(page, 'Сохранить изменения').click();
  await answer(page, /на «Дом» записано:\s*• Купить: Гофра/, 'Перенести');
  await expect(button(page, 'Сохранить изменения')).toBeHidden();
  const wanted = await page.evaluate(() =>
    app.expoDb.getAllSync(
      'SELECT o.name FROM buy_items JOIN objects o ON o.id = object_id WHERE done_at IS NULL',
    ),
  );
  expect(wanted).toEqual([{name: 'Гараж'}]);
});
