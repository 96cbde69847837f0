/*
 * Follows one stock of cable between the owner and a crew through giving, refusal, use, return and
 * taking back, with both phones open at once. After most moves `expectMetres` compares four
 * figures read from the two databases, and each step starts from the figures the previous one
 * left. Lost and held requests are set through `standIn.faults`, and the page clocks are moved by
 * hand so that the periodic sync needn't be waited for. The steps can't be reordered or run alone.
 */
import type {Page} from '@playwright/test';
import {inviteCrew, joinByLink, openCrew, openHouse, openOwner, openWorker} from './crews';
import {expect, test} from './fixtures';
import {expectShown, shown} from './opening';
import {answer, button} from './steps';

/**
 * Gives the values of the first row in the order of the columns, so that a query can be compared
 * with a plain list. The query must yield a row; the totals do so even on an empty table.
 */
const rowOf = (page: Page, query: string) =>
  page.evaluate(text => Object.values(app.expoDb.getAllSync<object>(text)[0]!) as unknown[], query);

/**
 * `total` gives 0 where `sum` would give null, so an empty stock compares as a number. The house
 * figure includes the crew's reserve: giving 50.5 m of 100 turns 100, 100, 0 into 49.5, 150.5,
 * 50.5.
 */
const OWNERS_METRES = `SELECT total(own_qty) FILTER (WHERE object_id IS NULL) AS warehouse,
  total(own_qty) FILTER (WHERE object_id IS NOT NULL) AS house,
  (SELECT total(qty) FROM brigade_given) AS reserve FROM material_stock`;

/** The open screen follows the sync, which comes every half a minute. */
async function comesToShow(page: Page, text: string | RegExp): Promise<void> {
  // Each attempt jumps the page's clock past one sync and then looks for up to three real seconds,
  // since the answer still takes real time. A failed look leads to another jump. The page must
  // have had its clock installed beforehand.
  await expect(async () => {
    await page.clock.fastForward('00:31');
    await expect(shown(page, text).first()).toBeVisible({timeout: 3000});
  }).toPass();
}

test('the owner’s cable goes to a crew, is used, returned and taken back', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  test.slow();
  const worker = await anotherPhone();
  // Installed before the app is opened on either phone, so that its timers run on the clock that
  // `comesToShow` moves.
  await Promise.all([owner.clock.install(), worker.clock.install()]);
  await openOwner(owner, standIn);
  // With the 100 m at 47 ₽ in the house, a metre costs him 50 ₽.
  await owner.evaluate(() => {
    const [cable] = app.expoDb.getAllSync<{id: string}>('SELECT id FROM materials');
    // The price is in hundredths: 53 ₽. With the house's cable that makes (100 × 47 + 100 × 53) /
    // 200 = 50 ₽ a metre. No object is named, so these metres lie in the warehouse.
    const items = [{material_id: cable!.id, qty: 100, price: 5300}];
    app.ledger.createManualPurchase(app.appDb, {doc_date: '2026-03-09', items}, app.seedDeps);
  });
  const code = await inviteCrew(owner);
  await openWorker(worker, standIn);
  await joinByLink(worker, code);
  await openHouse(worker);
  await button(worker, 'Материал от заказчика').click();
  await expectShown(worker, 'Полученного от заказчика материала нет.');
  await openCrew(owner);
  await button(owner, 'Материал у бригады').click();

  /** The owner's warehouse, his house and the crew's reserve there; then the worker's stock. */
  async function expectMetres(...metres: number[]): Promise<void> {
    // Both databases are read afresh on each poll, so the check waits until all four figures agree
    // in the same reading.
    const read = async () => [
      ...(await rowOf(owner, OWNERS_METRES)),
      ...(await rowOf(worker, 'SELECT total(customer_qty) FROM material_stock')),
    ];
    await expect.poll(read).toEqual(metres);
  }

  // Doesn't wait for any outcome, which leaves the caller free to expect a refusal, a busy button
  // or a finished handover.
  async function give(metres: string): Promise<void> {
    await owner.getByRole('radio', {name: 'Кабель'}).click();
    await owner.getByLabel('Количество').fill(metres);
    await button(owner, 'Передать').click();
  }

  async function giveBack(metres: string): Promise<void> {
    await worker.getByLabel(/^Вернуть заказчику, м/).fill(metres);
    await button(worker, 'Вернуть').click();
  }

  await test.step('a give without a network outlasts a restart and goes out by itself', async () => {
    await give('101');
    await answer(owner, 'Передать «Кабель» можно не больше 100 м - столько на складе');
    // `Infinity` keeps the requests failing until `clear`, however often the app tries again.
    standIn.faults.dropRequest(/\/razu\//, Infinity);
    await owner.getByLabel('Количество').fill('50,5');
    await button(owner, 'Передать').click();
    // The owner's books change at once, without the server; the worker has nothing yet.
    await expectMetres(49.5, 150.5, 50.5, 0);
    // The reload shows that the handover is kept on the phone and not just in the open page.
    await owner.reload();
    await expectShown(owner, 'Кабель 50,5 м · ждёт связи', 'без связи - по журналу телефона');
    standIn.faults.clear();
    await comesToShow(owner, 'Передано: Кабель 50,5 м · в пути');
  });

  await test.step('it doesn’t arrive and is cancelled', async () => {
    await comesToShow(worker, 'Кабель - 50,5 м');
    await button(worker, 'Не получил / не всё').click();
    await worker.getByLabel('Что не так (заказчик увидит)').fill('Только 40');
    await button(worker, 'Отправить «Не получил»').click();
    await expectShown(worker, 'вы отметили: не получил - Только 40');
    await comesToShow(owner, 'бригада: не получил - Только 40');
    await button(owner, 'Отменить передачу').click();
    // Cancelling undoes both halves: the 50.5 m are back in the warehouse and no longer reserved.
    await expectMetres(100, 100, 0, 0);
  });

  await test.step('given again during a slow load, it is received', async () => {
    // Every one: the page that is left may still be loading after the cancel.
    const loading = standIn.faults.hold(/^GET \/razu\/spaces\/.*\/handovers$/, Infinity);
    await owner.reload();
    // Makes sure the list is really being loaded before the cable is given; otherwise the two
    // might not overlap.
    await loading.arrived;
    await give('40');
    await expect(button(owner, 'Передаём...')).toBeDisabled();
    loading.release();
    await expectShown(owner, 'Передано: Кабель 40 м · в пути', 'по серверу: в пути 40');
    await button(owner, 'Забрать остаток').click();
    await answer(owner, 'Забирать нечего: бригада ещё не приняла материал');
    await comesToShow(worker, 'Кабель - 40 м');
    await expectShown(worker, 'Кабель 50,5 м - отменено заказчиком');
    // The 40 m have left the warehouse and are reserved, but the worker's stock stays at 0 until
    // he confirms them.
    await expectMetres(60, 140, 40, 0);
  });

  await test.step('who uses it before he has tapped «Получил» is led there', async () => {
    await worker.evaluate(() => app.router.push('/writeoff/new'));
    await worker.getByRole('radio', {name: /^Дом/}).click();
    await worker.getByRole('radio', {name: 'Кабель'}).click();
    await worker.getByRole('textbox', {name: /^Количество/}).fill('12');
    await expectShown(worker, 'Заказчик передал 40 м: отметьте «Получил», закупку не вносите');
    await button(worker, 'Списать').last().click();
    // It would be refused all the same, so nothing offers to go on.
    await answer(worker, 'Не хватает на объекте бригады: 12 м');
    await button(worker, 'Отметить «Получил»').click();
    await button(worker, 'Получил всё').click();
    // Confirming changes the worker's figure alone; the owner had already moved the metres when he
    // gave them.
    await expectMetres(60, 140, 40, 40);
    // Back to the write-off form, where the next step sends the 12 m typed before.
    await worker.goBack();
  });

  await test.step('a write-off costs the owner his average price', async () => {
    await expect(shown(worker, /Заказчик передал/)).toHaveCount(0);
    await button(worker, 'Списать').click();
    await expectShown(worker, 'получено 40 м · лежит 28 м');
    await comesToShow(owner, 'списано принято 0, ждёт 12');
    const [house] = await rowOf(owner, `SELECT id FROM objects WHERE name = 'Дом'`);
    await owner.evaluate(id => app.router.push(`/object/${id}/requests`), String(house));
    await button(owner, 'Принять').click();
    // The accepted 12 m leave the house and the reserve alike: 140 − 12 = 128 and 40 − 12 = 28.
    // The worker took them off when he wrote them off.
    await expectMetres(60, 128, 28, 28);
    await owner.goBack();
  });

  await test.step('a return outlasts a restart without a network and is refused, the next accepted', async () => {
    standIn.faults.dropRequest(/\/razu\/shared\//, Infinity);
    await giveBack('10');
    // A return leaves the worker's stock as soon as he enters it, 28 − 10 = 18, while the owner's
    // figures wait for his decision. His refusal below gives the 10 m back.
    await expectMetres(60, 128, 28, 18);
    await worker.reload();
    await expectShown(worker, 'Кабель 10 м ждёт связи');
    standIn.faults.clear();
    await comesToShow(worker, 'в пути');
    await comesToShow(owner, 'Возврат: Кабель 10 м · в пути');
    await button(owner, 'Не получил').click();
    await owner.getByLabel('Причина').fill('Не привезли');
    await button(owner, 'Отправить «Не получил»').click();
    await comesToShow(worker, 'заказчик не получил - Не привезли');
    await expectMetres(60, 128, 28, 28);

    await giveBack('8');
    await comesToShow(owner, 'Возврат: Кабель 8 м · в пути');
    await button(owner, 'Принять возврат').click();
    // Once accepted, the 8 m go from house to warehouse and off the reserve, and both sides agree
    // on 20.
    await expectMetres(68, 120, 20, 20);
  });

  await test.step('a write-off offers it before its object is chosen', async () => {
    await worker.evaluate(() => app.router.push('/writeoff/new'));
    await worker.getByRole('radio', {name: 'Кабель'}).click();
    // Choosing the cable has picked the house by itself. The form is then left unsaved, so the
    // figures for the next step are untouched.
    await expect(worker.getByRole('radio', {name: /^Дом/})).toBeChecked();
    await button(worker, 'Назад').click();
    await answer(worker, 'То, что вы ввели или изменили, пропадёт.', 'Уйти');
  });

  await test.step('the rest is taken back', async () => {
    await button(owner, 'Забрать остаток').click();
    await button(owner, 'Забрать').click();
    // The 28 returned are the 8 m accepted and the 20 m now taken; 40 − 12 − 28 = 0. The cancelled
    // 50.5 m and the refused 10 m don't count.
    await expectShown(owner, 'передано 40 · списано 12 · возвращено 28 · у бригады 0 м');
    await comesToShow(worker, 'получено 40 м · лежит 0 м');
    await expectMetres(88, 100, 0, 0);
    // One write-off of 12 m at the average of 50 ₽ is 600 ₽, in hundredths.
    expect(await rowOf(owner, 'SELECT count(*), sum(cost) FROM writeoffs')).toEqual([1, 600_00]);
    await worker.goBack();
    await expectShown(worker, 'Заказчик забрал материал: Кабель 20 м');
  });

  await test.step('what lies on another object is fetched from the form, which keeps what was typed', async () => {
    await owner.evaluate(() => {
      const {appDb: db, seedDeps: deps, ledger} = app;
      const card = {name: 'Штукатурка', unit: 'кг', is_consumable: false};
      const material_id = ledger.createMaterial(db, card, deps);
      const [garage] = app.expoDb.getAllSync<{id: string}>(
        `SELECT id FROM objects WHERE name = 'Гараж'`,
      );
      const bought = {doc_date: '2026-03-09', object_id: garage!.id};
      const items = [{material_id, qty: 600, price: 100}];
      ledger.createManualPurchase(db, {...bought, items}, deps);
    });
    await owner.reload();
    await owner.getByRole('radio', {name: 'Штукатурка'}).click();
    await owner.getByLabel('Количество').fill('300');
    await expectShown(owner, 'На объекте «Гараж» лежит 600 кг: переместите сюда, сколько взяли');
    await button(owner, 'Переместить сюда').click();
    await button(owner, 'Переместить').last().click();
    await expectShown(owner, 'Можно передать: 300');
    await button(owner, 'Передать').click();
    // The button below moves down once the server has answered.
    await expectShown(
      owner,
      'Передано: Штукатурка 300 кг · в пути',
      'по серверу: в пути 300 · получено 0',
    );
    await button(owner, 'Отменить передачу').click();
    // The second figure adds up everything on objects, whatever the unit: 100 m of cable and 600
    // kg of plaster, 300 kg of it moved from «Гараж». The move between objects leaves the sum
    // alone, and so does the cancelled handover.
    await expectMetres(88, 700, 0, 0);
  });

  await test.step('what a removed worker still holds is found from the crew that he is next', async () => {
    await give('5');
    await expectMetres(83, 705, 5, 0);
    await openCrew(owner);
    await button(owner, 'Отозвать доступ').click();
    await answer(owner, 'У бригады остался выданный вами материал.', 'Отозвать');
    await joinByLink(worker, await inviteCrew(owner, 'Новички'));
    await openCrew(owner, 'Новички');
    await button(owner, 'Материал у бригады').click();
    // The count follows the worker into his new crew: 40 + 5 = 45 given, of which 45 − 12 − 28 = 5
    // are still with him.
    await expectShown(owner, 'передано 45 · списано 12 · возвращено 28 · у бригады 5 м');
  });

  await test.step('what he has used without a word is taken back and written off', async () => {
    await openHouse(worker);
    await button(worker, 'Материал от заказчика').click();
    // The 5 m have to be confirmed first, as an unconfirmed handover leaves nothing to take back.
    await button(worker, 'Получил всё').click();
    await expectMetres(83, 705, 5, 5);
    await button(owner, 'Забрать остаток').click();
    await answer(owner, 'что-то израсходовала и не списала', 'Забрать и списать');
    // The house's own 100 m and the 5 m just released from the reserve.
    await expectShown(owner, 'Кабель: 105 м');
    await owner.getByLabel('Количество, м').fill('3');
    await button(owner, 'Списать').click();
    await comesToShow(worker, /лежит 0\sм$/);
    // Only the 3 m written off are gone, 705 − 3 = 702. The other 2 m stay in the house, so the
    // warehouse keeps its 83, unlike the plain taking back earlier.
    await expectMetres(83, 702, 0, 0);
  });
});
