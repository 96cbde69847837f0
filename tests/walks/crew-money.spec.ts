/*
 * Follows money between an owner and a crew on two phones that share one server, standIn. Work
 * entered on the worker's phone is billed in reports, accepted reports become debt, and payouts
 * are compared on the owner's screen, the worker's screen and in the owner's cash_ops table. The
 * steps of a test share one state and run in order, so each expected sum rests on what earlier
 * steps left. Screens show rubles, while the ledger and the server count in hundredths, hence
 * literals such as 170_00.
 */
import type {Page} from '@playwright/test';
import {
  acceptReport,
  crewRow,
  inviteCrew,
  joinByLink,
  openCrewAtWork,
  openHouse,
  openHub,
  openOwner,
  openWorker,
  sendReport,
  waitingOf,
} from './crews';
import {expect, test} from './fixtures';
import {expectShown, shown, startAt} from './opening';
import {answer, button, field} from './steps';

/** Ten metres at 54 ₽ and a purchase of 33 ₽ early in March, five metres later; gives the house. */
function enterWork(worker: Page): Promise<string> {
  // The callback runs inside the page, where app is a global, so it cannot use the test's
  // variables. A crew must have been joined before: the ids come from the first rows of
  // brigade_links and of the price list, and an empty result would throw here.
  return worker.evaluate(() => {
    const {appDb: db, expoDb, seedDeps: deps, ledger} = app;
    const {object_id} = expoDb.getAllSync<{object_id: string}>('SELECT * FROM brigade_links')[0]!;
    const {object_work_id} = ledger.listObjectPrice(db, object_id)[0]!;
    // At 54 ₽ a metre these make 540 ₽ and 270 ₽. The dates matter: the first test bills 1-10
    // March and 11-20 March separately, so each output lands in a report of its own.
    for (const [work_date, qty] of [
      ['2025-03-05', 10],
      ['2025-03-15', 5],
    ] as const) {
      const items = [{object_work_id, qty}];
      ledger.createOutput(db, {object_id, work_date, items, writeoffs: []}, deps);
    }
    const conduit = {name: 'Гофра', unit: 'м', is_consumable: false};
    // 3 × 11 ₽ = 33 ₽. Dated 6 March, the purchase shares a report with the first output, 540 + 33
    // = 573 ₽; with the later 270 ₽ the work comes to 843 ₽.
    const items = [{material_id: ledger.createMaterial(db, conduit, deps), qty: 3, price: 11_00}];
    ledger.createManualPurchase(db, {doc_date: '2025-03-06', object_id, items}, deps);
    return object_id;
  });
}

/**
 * Stops once the period is filled in; sendReport has to follow on the same screen. The dates are
 * typed day first, unlike the year-first ones in the ledger.
 */
async function draftReport(worker: Page, house: string, from: string, to: string): Promise<void> {
  await startAt(worker, `/report/${house}`);
  await button(worker, 'Новый отчёт').click();
  await field(worker, 'С').fill(from);
  await field(worker, 'По').fill(to);
}

/** In rubles: what the owner has paid crews, by his cash operations. */
function paidOut(owner: Page): Promise<number> {
  // SQLite's total() gives 0.0 for no rows, where sum() would give NULL, so a check for 0 holds
  // before the first payout as well. Rows marked as deleted are left out of the sum.
  return owner.evaluate(
    () =>
      app.expoDb.getAllSync<{paid: number}>(
        `SELECT total(amount) / 100 AS paid FROM cash_ops
          WHERE kind = 'out' AND category = 'brigade_payout' AND deleted_at IS NULL`,
      )[0]!.paid,
  );
}

/** The one accepted last. */
function acceptedReport(owner: Page) {
  // Asks the server through the owner's client instead of reading his tables, so the ids are those
  // that crews.pay is given later. With nothing accepted the result is undefined, in spite of the
  // exclamation mark.
  return owner.evaluate(async () => {
    const [space] = await app.keloClient().razu.spaces();
    return (await app.keloClient().team.allMemberReports(space!.id, 'accepted'))[0]!;
  });
}

test('a crew bills its work and is paid, and both phones tell the same story', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  const worker = await anotherPhone();
  await openCrewAtWork(owner, worker, standIn);
  const house = await enterWork(worker);

  // The table is read once, without a retry, so the wait for the screen has to come first. It does
  // not navigate: the owner must already be on the screen with the debt.
  async function expectOwner(debt: string, paid: number, ...texts: string[]): Promise<void> {
    await expectShown(owner, `Долг бригадам Электрики ${debt}`, ...texts);
    expect(await paidOut(owner)).toBe(paid);
  }
  // Leaves the worker on the object's screen, so a step that goes on with reports has to open them
  // again.
  async function expectWorker(...texts: string[]): Promise<void> {
    await startAt(worker, `/object/${house}`);
    await expectShown(worker, ...texts);
  }

  // Dropped requests do not make the browser think it is offline. Going offline and back gives it
  // the change of state that it reports to the page, and the faults are cleared first so that
  // requests set off by this get through.
  async function reconnect(page: Page): Promise<void> {
    standIn.faults.clear();
    await page.context().setOffline(true);
    await page.context().setOffline(false);
  }

  await test.step('a report outlasts a restart without a network, is no debt yet, and comes back', async () => {
    await draftReport(worker, house, '01.03.2025', '10.03.2025');
    await expect(button(worker, 'Отправить заказчику')).toBeEnabled();
    // Infinity keeps the requests failing however often the app retries, until reconnect clears
    // the fault.
    standIn.faults.dropRequest(/\/razu\/shared\//, Infinity);
    await sendReport(worker, /573\s₽/, 'ждёт связи');
    await worker.reload();
    await expectShown(worker, 'Статус: ждёт связи');
    await reconnect(worker);
    await expectShown(worker, 'Статус: отправлен заказчику');
    await openHub(owner);
    await button(owner, 'Отчёты бригад и долг').click();
    // The 843 ₽ is the report's 573 ₽ plus the 270 ₽ of 15 March, which no report holds yet.
    // Nothing is accepted, so the debt stays at 0 ₽.
    await expectOwner('0 ₽', 0, 'ожидает приёмки 843 ₽ (ещё не долг)', 'Итого 573 ₽');
    await button(owner, 'Записи: 2').click();
    await expectShown(owner, 'Штроба: 10 м × 54 ₽', '06.03.2025 · закупка 33 ₽');
    await button(owner, 'Вернуть').click();
    await field(owner, 'Причина - её увидит бригада').fill('Где чек?');
    // The typed reason has to survive a change of tab: it is not entered again, yet the dialog
    // below must quote it.
    await button(owner, 'Приняты').click();
    await button(owner, 'Ждут').click();
    await button(owner, 'Вернуть').click();
    await answer(owner, '«Где чек?»', 'Вернуть');
    await expect(shown(owner, 'Отчётов, которые ждут приёмки, нет.')).toBeVisible();
    await worker.reload();
    await expectShown(worker, 'Заказчик вернул: Где чек?');
  });

  await test.step('sent again and accepted with a second one, it is', async () => {
    await sendReport(worker, /573\s₽/);
    await openHouse(owner);
    await shown(owner, /^От бригад: 3/).click();
    // Three records wait, but just one can be accepted by itself. The output and the purchase
    // inside the report lead to that report instead.
    await expect(button(owner, 'Принять')).toHaveCount(1);
    await button(owner, 'К отчёту бригады').first().click();
    await acceptReport(owner, /573\s₽/);
    await expectOwner('573 ₽', 0, 'ожидает приёмки 270 ₽');
    await expectWorker('Заказчик должен 573 ₽', 'ожидает приёмки заказчиком: 270 ₽');
    await startAt(worker, `/report/${house}`);
    await expectShown(worker, 'Долгом заказчика отчёт станет, когда он его примет.');
    await draftReport(worker, house, '11.03.2025', '20.03.2025');
    await sendReport(worker, /270\s₽/);
    await acceptReport(owner, /270\s₽/);
    await expectOwner('843 ₽', 0, 'принято 843 ₽ · выплачено 0 ₽');
    await expectWorker('Заказчик должен 843 ₽', 'выплачено заказчиком 0 ₽');
  });

  await test.step('a payout of both with an advance outlasts a restart without a network', async () => {
    standIn.faults.dropRequest(/\/payouts$/, Infinity);
    await button(owner, 'Выплатить').click();
    await field(owner, 'Сумма, ₽').fill('1000');
    // 1000 − 843 = 157 ₽ exceeds the accepted work, and the form puts it down as an advance on the
    // house without being told.
    await expect(field(owner, 'Дом · аванс')).toHaveValue('157');
    // Both clicks happen in one go inside the page, faster than two separate Playwright clicks
    // could. The payment must still be entered once: 1000 ₽ in cash, not 2000 ₽, and no second
    // dialog left open.
    await button(owner, 'Выплатить').evaluate((pay: HTMLElement) => [pay.click(), pay.click()]);
    await answer(owner, 'Разница станет авансом', 'Внести аванс');
    await expectOwner('аванс 157 ₽', 1000, 'ещё не дошло: 1 000 ₽');
    await expect(owner.getByRole('dialog')).toBeHidden();
    await owner.reload();
    // One payment makes three rows: 573 ₽ and 270 ₽ for the reports and 157 ₽ of advance. Seeing
    // them after the reload shows that the phone had stored them before the server heard of them.
    await expect(shown(owner, 'ждёт связи')).toHaveCount(3);
    await expectOwner('аванс 157 ₽', 1000);
    await reconnect(owner);
    // The $ keeps out the summary 'принято 843 ₽ · выплачено 1 000 ₽', where a sum follows the
    // word.
    await expect(shown(owner, /· выплачено$/)).toHaveCount(3);
    await expectOwner('аванс 157 ₽', 1000, 'принято 843 ₽ · выплачено 1 000 ₽');
    await expectWorker(
      'Мы должны (аванс) 157 ₽',
      'выплачено заказчиком 1 000 ₽',
      'Заказчик отметил выплату 1 000 ₽',
    );
  });

  await test.step('the payout is corrected as a whole: the advance was smaller', async () => {
    await button(owner, 'Изменить').click();
    await expect(field(owner, 'Сумма, ₽')).toBeInViewport();
    await expect(field(owner, 'Сумма, ₽')).toHaveValue('1000');
    // The field holds the whole payment, not one row's part of it. 943 − 843 leaves an advance of
    // 100 ₽.
    await field(owner, 'Сумма, ₽').fill('943');
    await field(owner, 'Заметка (её увидит бригада)').fill('наличными');
    await button(owner, 'Сохранить').click();
    await expectOwner('аванс 100 ₽', 943, 'заметка: наличными');
    await expect(shown(owner, 'правка ждёт связи')).toHaveCount(0);
    await expectWorker('Мы должны (аванс) 100 ₽', 'Заказчик изменил выплату: 943 ₽ - «наличными»');
  });

  await test.step('it is cancelled as a whole, and what was paid indeed is entered anew', async () => {
    await button(owner, 'Отменить').click();
    await answer(owner, /943\s₽/, 'Отменить выплату');
    await expectOwner('843 ₽', 0);
    await expect(shown(owner, /· отменена$/)).toHaveCount(3);
    await expectWorker(
      'Заказчик должен 843 ₽',
      'выплачено заказчиком 0 ₽',
      'Заказчик отменил выплату 943 ₽',
    );
    await button(owner, 'Выплатить').click();
    await field(owner, 'Сумма, ₽').fill('673');
    await button(owner, 'Выплатить').click();
    await expectOwner('170 ₽', 673);
    await button(owner, 'Приняты').click();
    await button(owner, 'Выплатить по отчёту').first().click();
    // 843 − 673 = 170 ₽. Whichever report the money went to first, it is covered in full and the
    // other lacks exactly this much.
    await expect(field(owner, 'Сумма, ₽')).toHaveValue('170');
    await expect(field(owner, 'Сумма, ₽')).toBeInViewport();
    // Entered twice, the payment would bring the cash to 1013 ₽ instead of 843 ₽.
    await button(owner, 'Выплатить').dblclick();
    await expectOwner('0 ₽', 843, 'принято 843 ₽ · выплачено 843 ₽');
  });

  await test.step('what the cabinet pays while the form is open is not paid again', async () => {
    await button(owner, 'Отменить').first().click();
    await answer(owner, /170\s₽/, 'Отменить выплату');
    await expectOwner('170 ₽', 673);
    await button(owner, 'Выплатить по отчёту').first().click();
    const {id, object_id, member_id} = await acceptedReport(owner);
    // Pays on the server behind the back of the open form, which still offers the 170 ₽ that were
    // owed when it opened.
    standIn.crews.pay(member_id, {object_id, report_id: id, amount: 170_00});
    await button(owner, 'Выплатить').click();
    // The dialog already knows the new debt of 0 ₽. After the refusal the cash still reaches 843
    // ₽, because the payment made on the server is counted beside the 673 ₽.
    await answer(owner, 'Долг бригаде 0 ₽, выплата 170 ₽', 'Отмена');
    await expectOwner('0 ₽', 843, 'Долг: 0 ₽');
  });
});

test('a crew is paid and given material without a network, also after a new start', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  const worker = await anotherPhone();
  await Promise.all([openOwner(owner, standIn), openWorker(worker, standIn)]);
  await joinByLink(worker, await inviteCrew(owner));
  // The hub and the debt are opened once while requests still pass, so that the phone has earlier
  // data to show, with its time of loading, after they begin to fail.
  await openHub(owner);
  await button(owner, 'Отчёты бригад и долг').click();
  await expectShown(owner, 'Долг бригадам Электрики 0 ₽');
  standIn.faults.dropRequest(/\/razu\//, Infinity);
  await startAt(owner, '/');
  await openHub(owner);
  await expect(shown(owner, 'Не удалось обновить список. Проверьте связь.')).toBeVisible();
  await expect(shown(owner, /^Загружен \d\d\.\d\d\./)).toBeVisible();

  await test.step('material', async () => {
    await crewRow(owner).click();
    await button(owner, 'Материал у бригады').click();
    await owner.getByRole('radio', {name: 'Кабель'}).click();
    await owner.getByLabel('Количество').fill('20');
    await button(owner, 'Передать').click();
    await expectShown(owner, 'Кабель 20 м · ждёт связи');
  });

  await test.step('wages', async () => {
    await openHub(owner);
    await button(owner, 'Отчёты бригад и долг').click();
    await expect(shown(owner, 'нет связи с сервером')).toBeVisible();
    await expect(shown(owner, /^Загружено \d\d\.\d\d\./)).toBeVisible();
    // Nothing is owed here, so the whole 500 ₽ becomes an advance.
    await button(owner, 'Выплатить').click();
    await field(owner, 'Сумма, ₽').fill('500');
    await button(owner, 'Выплатить').click();
    await answer(owner, 'Разница станет авансом', 'Внести аванс');
    await expectShown(owner, 'Долг бригадам Электрики аванс 500 ₽', 'ещё не дошло: 500 ₽');
    await owner.reload();
    await expectShown(owner, 'Долг бригадам Электрики аванс 500 ₽', 'ещё не дошло: 500 ₽');
  });

  standIn.faults.clear();
  await owner.context().setOffline(true);
  await owner.context().setOffline(false);
  await expect(shown(owner, /· выплачено$/)).toHaveCount(1);
  await button(owner, 'Приняты').click();
  await expect(shown(owner, 'нет связи с сервером')).toHaveCount(0);
  await expectShown(owner, 'Долг бригадам Электрики аванс 500 ₽', 'выплачено 500 ₽');
  expect(await paidOut(owner)).toBe(500);
  // The phone's own cash shows 500 ₽ whether or not the payout was delivered, so the server is
  // asked too. A list of exactly one amount also rules out a payment booked twice by repeated
  // sending.
  const arrived = await owner.evaluate(async () => {
    const {razu, team} = app.keloClient();
    const [space] = await razu.spaces();
    return (await team.payouts(space!.id)).payouts.map(({amount}) => amount);
  });
  expect(arrived).toEqual([500_00]);

  await test.step('what it gives back of them is no income', async () => {
    await startAt(owner, '/cash/new?kind=in');
    await owner.getByRole('radio', {name: 'Прочее'}).click();
    await field(owner, 'Сумма, ₽').fill('200');
    // The comment mentions the crew, and the app asks whether this is a returned payout. paidOut
    // counts 'out' rows alone, so 500 − 200 = 300 ₽ there means that the payout itself shrank.
    await field(owner, 'Комментарий').fill('электрики вернули лишнее');
    await button(owner, 'Сохранить').click();
    await answer(owner, /Это бригада «Электрики» вернула выплату/, 'Да, уменьшить выплату');
    await openHub(owner);
    await button(owner, 'Отчёты бригад и долг').click();
    await expectShown(owner, 'Долг бригадам Электрики аванс 300 ₽', 'выплачено 300 ₽');
    expect(await paidOut(owner)).toBe(300);
  });
});

test('an advance goes to the object that the form opened with, though work comes in from another', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  const worker = await anotherPhone();
  await openCrewAtWork(owner, worker, standIn, ['Дом', 'Гараж']);
  await openHub(owner);
  await button(owner, 'Отчёты бригад и долг').click();
  await button(owner, 'Выплатить').click();
  // The object the form opened with is read from the screen, not assumed; its text is needed again
  // for the label of the advance field.
  const chosen = owner.getByRole('radio', {checked: true}).filter({visible: true});
  const object = await chosen.last().innerText();
  // In the page, other is the text of the chosen object, and the search takes the object whose
  // name is not found in it. Ten metres there make 540 ₽.
  await worker.evaluate(other => {
    const {appDb: db, expoDb, seedDeps: deps, ledger} = app;
    const objects = expoDb.getAllSync<{id: string; name: string}>('SELECT id, name FROM objects');
    const {id: object_id} = objects.find(({name}) => !name.includes(other))!;
    const {object_work_id} = ledger.listObjectPrice(db, object_id)[0]!;
    const items = [{object_work_id, qty: 10}];
    ledger.createOutput(db, {object_id, work_date: '2025-03-05', items, writeoffs: []}, deps);
  }, object);
  await expect.poll(() => waitingOf(worker)).toHaveLength(1);
  await button(owner, 'Приняты').click();
  await expectShown(owner, 'ожидает приёмки 540 ₽');
  await field(owner, 'Сумма, ₽').fill('500');
  // The 540 ₽ merely waits for acceptance and is no debt, so all of the 500 ₽ stays an advance,
  // still on the first object.
  await expect(field(owner, `${object} · аванс`)).toHaveValue('500');
});
