/*
 * Walks through the owner's decisions on what a crew sends: correcting, accepting, rejecting,
 * undoing, repaying a purchase and matching materials. The worker's phone creates records,
 * waitingOf tells when they wait for the owner, and the owner's phone decides on them. After that,
 * books reads the owner's database, so that a decision is checked in the accounts and not just on
 * the screen. The expected sums come from a price of 90 ₽ a metre, a crew share of 60 % (54 ₽) or
 * later 70 % (63 ₽), and the owner's 100 m of cable at 47 ₽.
 */
import type {Page} from '@playwright/test';
import type {ControlledStandIn} from '../server/controls';
import {
  addPhoto,
  giveShare,
  inviteCrew,
  joinByLink,
  openCrew,
  openCrewAtWork,
  openHouse,
  openOwner,
  openWorker,
  output,
  sendReport,
  typeWork,
  volume,
  waitingOf,
} from './crews';
import {expect, test} from './fixtures';
import {expectShown, shown, startAt} from './opening';
import {answer, button} from './steps';

/**
 * Matches in hidden screens are passed over, so the helper means the field in sight.
 */
const field = (page: Page, name: string | RegExp) =>
  page.getByRole('textbox', {name}).filter({visible: true});
const chip = (page: Page, name: string) =>
  page.getByRole('img', {name, exact: true}).filter({visible: true});

/** The crew works for 60 % of the owner's prices; the worker stands on the house. */
async function hire(owner: Page, worker: Page, standIn: ControlledStandIn, material: string) {
  await openOwner(owner, standIn);
  // The invitation has to exist before the worker can join by it, and the crew has to have joined
  // before it can be given a share.
  const code = await inviteCrew(owner);
  await openWorker(worker, standIn);
  // The material is created on the worker's phone alone. Whether the owner has one of the same
  // name decides later if a purchase or write-off finds its match.
  await worker.evaluate(name => {
    app.ledger.createMaterial(app.appDb, {name, unit: 'м', is_consumable: false}, app.seedDeps);
  }, material);
  await joinByLink(worker, code);
  await giveShare(owner, 60);
  await openHouse(worker);
}

/** Without a new start: the card asks after the crews' requests when it comes into sight. */
async function returnToHouse(owner: Page) {
  await owner.evaluate(() => app.router.dismissTo('/'));
  await owner.getByRole('tab', {name: 'Объекты'}).click();
  await shown(owner, 'Дом', {exact: true}).last().click();
}

async function buy(worker: Page, material: string, metres: number, price: number) {
  await button(worker, 'Закупка вручную').first().click();
  await worker.getByRole('radio', {name: material}).click();
  await field(worker, /^Количество/).fill(String(metres));
  await field(worker, 'Цена за единицу').fill(String(price));
  await button(worker, 'Провести приход').click();
  await expect(shown(worker, 'Закупка', {exact: true})).toBeVisible();
}

async function correctOutput(worker: Page, from: number, to: number) {
  await output(worker, from).click();
  await volume(worker).first().fill(String(to));
  await button(worker, 'Сохранить изменения').click();
  // Waits until the record stands before the owner with the new quantity. The comparison asks for
  // exactly one waiting record with exactly one line, so use this when nothing else is waiting.
  await expect.poll(() => waitingOf(worker)).toMatchObject([{lines: [{qty: to}]}]);
}

async function accept(owner: Page, rate?: string) {
  await button(owner, 'Принять').click();
  // Pass a rate when the app is expected to ask for one, which it does if the rate has changed
  // since the record was made. Without it no question is answered, and the wait for the mark below
  // would fail.
  if (rate) await answer(owner, 'По какой расценке принять?', rate);
  await expect(chip(owner, 'принято')).toBeVisible();
  await button(owner, 'К объекту').click();
}

/** In rubles and metres. */
function books(owner: Page) {
  // Money is stored in hundredths, hence the division by 100. SQLite's total() gives 0 for no rows
  // where sum() would give NULL, so the expected values can be plain zeros. Deleted outputs,
  // write-offs and cash entries don't count, nor do photos of deleted outputs.
  return owner.evaluate(
    () =>
      app.expoDb.getAllSync<object>(
        `SELECT
           (SELECT total(total) / 100 FROM outputs WHERE deleted_at IS NULL) AS work,
           (SELECT total(cost) / 100 FROM writeoffs WHERE deleted_at IS NULL) AS material,
           (SELECT total(labor) / 100 FROM brigade_labor) AS labor,
           (SELECT total(amount) / 100 FROM cash_ops WHERE deleted_at IS NULL) AS spent,
           (SELECT total(stock_qty) FROM materials) AS stock,
           (SELECT count(*) FROM output_photos JOIN outputs ON outputs.id = output_id
            WHERE outputs.deleted_at IS NULL) AS photos`,
      )[0],
  );
}

test('the owner corrects, accepts and undoes a record, and the work counts once', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  const worker = await anotherPhone();
  await hire(owner, worker, standIn, 'Кабель');
  // The owner's 100 m at 47 ₽ and the crew's 50 m at 56 ₽ make 50 ₽ a metre; only his own cost him cash.
  const bought = {work: 0, material: 0, labor: 0, spent: 4700, stock: 150, photos: 0};
  // The work takes 4 m of cable at the mean price: 4 × 50 = 200 ₽, and 150 − 4 = 146 m remain. The
  // cash spent stays at the owner's 4 700 ₽. Work and labor are added where they are compared,
  // since they change with the quantity and the rate.
  const worked = {...bought, material: 200, stock: 146, photos: 1};

  await test.step('the worker buys cable and uses it', async () => {
    await buy(worker, 'Кабель', 50, 56);
    await button(worker, 'Выработка вручную').first().click();
    await volume(worker).fill('10');
    await button(worker, 'Списать материал').click();
    await worker.getByRole('radio', {name: 'Кабель'}).click();
    await field(worker, 'Количество, м').fill('4');
    await addPhoto(worker);
    await button(worker, 'Провести выработку').click();
    await expect.poll(() => waitingOf(worker)).toHaveLength(2);
  });

  await test.step('the owner’s home names both, and leads to them', async () => {
    await returnToHouse(owner);
    await expectShown(owner, 'От бригад: 2');
    await owner.evaluate(() => app.router.dismissTo('/'));
    await owner.getByRole('tab', {name: 'Главная'}).click();
    await expect(shown(owner, '«Дом»: записи бригад ждут вас - 2')).toBeVisible();
    await button(owner, 'Открыть записи').click();
    await expect(button(owner, 'Принять')).toHaveCount(2);
  });

  await test.step('the owner corrects a quantity, which waits for the network', async () => {
    await returnToHouse(owner);
    // Both records at the owner's side of the price: 50 × 56 = 2 800 ₽ for the purchase and 10 ×
    // 90 = 900 ₽ for the work.
    await expectShown(owner, 'От бригад: 2', 'ожидает приёмки от бригад: 3 700 ₽ · записей 2');
    await shown(owner, /^От бригад: 2/).click();
    await button(owner, 'Изменить').last().click();
    await owner.context().setOffline(true);
    await field(owner, 'Количество').fill('12');
    // While a correction is being typed the record can't be accepted, so an unsaved quantity never
    // gets mixed up with an acceptance.
    await expect(button(owner, 'Принять')).toBeHidden();
    await button(owner, 'Сохранить правку').click();
    await answer(owner, 'Нет связи с сервером');
    // The failed attempt must not lose what was typed, because the same button sends it again once
    // the network is back.
    await expect(field(owner, 'Количество')).toHaveValue('12');

    await owner.context().setOffline(false);
    await button(owner, 'Сохранить правку').click();
    await expect(chip(owner, 'вы изменили')).toBeVisible();
    await openHouse(worker);
    await expect(output(worker, 12)).toBeVisible();
    await expect(chip(worker, 'Заказчику: изменил заказчик')).toBeVisible();
  });

  await test.step('he accepts both', async () => {
    await button(owner, 'К объекту').click();
    await shown(owner, /^От бригад: 2/).click();
    await button(owner, 'Посмотреть файлы (1)').click();
    await expect(button(owner, 'Открыть фото').locator('img')).toHaveCount(1);
    // The purchase stands above the work that uses its cable.
    await button(owner, 'Принять').first().click();
    await expect(button(owner, 'Принять')).toHaveCount(1);
    // With the purchase accepted, the stock and the mean price are as in bought, and the work
    // hasn't been counted yet. The order matters for the sums: the 4 m are to cost 50 ₽ each, not
    // the owner's own 47 ₽.
    expect(await books(owner)).toEqual(bought);
    await button(owner, 'Принять').click();
    await expect(shown(owner, 'Записей, которые ждут решения, нет.')).toBeVisible();

    await owner.goBack();
    await expect(shown(owner, /^От бригад:/)).toBeHidden();
    // 12 × 90 = 1 080 ₽ of work and 12 × 54 = 648 ₽ of labor. The margin is what remains after the
    // material: 1 080 − 200 − 648 = 232 ₽.
    expect(await books(owner)).toEqual({...worked, work: 1080, labor: 648});
    await expectShown(owner, 'Выручка 1 080 ₽', 'Маржа 232 ₽', 'Бригадам (труд): −648 ₽');
  });

  await test.step("the worker's price no longer follows a new rate", async () => {
    await giveShare(owner, 70);
    await openHouse(worker);
    await expect(chip(worker, 'Заказчику: принято заказчиком')).toHaveCount(2);
    await expectShown(worker, 'Заказчику: принято заказчиком: изменил заказчик');
    await button(worker, 'Выработка вручную').first().click();
    // The new share of 70 % holds for new work, 63 ₽ a metre. The accepted record keeps its 648 ₽,
    // which is checked after going back.
    await expectShown(worker, '63 ₽ за м');
    await worker.goBack();
    await expect(button(worker, 'Выработка, 648 ₽')).toBeVisible();
  });

  await test.step('he asks to undo, and the books are as before', async () => {
    await output(worker, 12).click();
    await button(worker, 'Попросить отменить приёмку').click();
    await field(worker, 'Что нужно изменить').fill('было 15 метров');
    await button(worker, 'Попросить').click();
    await expect(chip(worker, 'Заказчику: просите отменить приёмку')).toBeVisible();

    await returnToHouse(owner);
    await expect(chip(owner, 'просит отменить приёмку').first()).toBeVisible();
    await expectShown(owner, 'Отмена приёмки: 1.');
    await shown(owner, /^От бригад: 1/).click();
    await expectShown(owner, 'Бригада просит отменить приёмку: «было 15 метров»');
    await button(owner, 'Открыть запись').click();
    await expectShown(owner, 'Бригада просит отменить приёмку', '«было 15 метров»');
    await button(owner, 'Отменить приёмку').click();
    await answer(owner, 'Отменить приёмку?', 'Отменить приёмку');
    await expect(button(owner, 'Принять')).toBeVisible();
    // The undo takes back the work, its material, its labor and its photo together. The purchase,
    // accepted separately, stays in the stock.
    expect(await books(owner)).toEqual(bought);
  });

  await test.step('corrected and accepted again, the work counts once', async () => {
    await openHouse(worker);
    // The purchase alone is still accepted. This is checked before the correction, as the worker
    // can change the record only after the undo has reached his phone.
    await expect(chip(worker, 'Заказчику: принято заказчиком')).toHaveCount(1);
    await correctOutput(worker, 12, 15);
    await button(owner, 'К объекту').click();
    await output(owner, 15).click();
    // By the new rate 15 × 63 = 945 ₽, with 15 × 90 = 1 350 ₽ of work, so the margin is 1 350 −
    // 200 − 945 = 205 ₽. Had the first acceptance left anything behind, the books would show more
    // than this.
    await accept(owner, 'По новой: 945 ₽');
    await expectShown(owner, 'Выручка 1 350 ₽', 'Маржа 205 ₽');
    expect(await books(owner)).toEqual({...worked, work: 1350, labor: 945});
  });
});

test('a record of a crew without rates leads to them, and then tells what it earns', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  const worker = await anotherPhone();
  await Promise.all([openOwner(owner, standIn), openWorker(worker, standIn)]);
  await joinByLink(worker, await inviteCrew(owner));
  await typeWork(worker, 10);
  await openHouse(owner);
  await output(owner, 10).click();
  await expectShown(owner, 'Ставка бригады не задана: Штроба');
  await button(owner, 'Расценки бригады').click();
  await button(owner, 'Всем 60 %').click();
  // The count in the label tells that one price was changed by the share for all. Back at the
  // record, 10 m now earn 10 × 54 = 540 ₽.
  await button(owner, 'Сохранить (изменено: 1)').click();
  await expect(shown(owner, 'Сохранено: 1')).toBeVisible();
  await button(owner, 'Назад').last().click();
  await expectShown(owner, 'бригаде по её ставке: 540 ₽');
});

test('the owner agrees to repay a purchase where he accepts it', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  const worker = await anotherPhone();
  // The clock is taken over before the app opens, so that the app's timers run on it and can be
  // moved forward later.
  await owner.clock.install();
  await hire(owner, worker, standIn, 'Гофра');
  await owner.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const card = {name: 'Гофра', unit: 'м', is_consumable: false};
    // The price is in hundredths: 200 is 2 ₽. The worker buys the same material at 20 ₽, and that
    // gap is what brings up the question about the price later on.
    const items = [{material_id: ledger.createMaterial(db, card, deps), qty: 10, price: 200}];
    ledger.createManualPurchase(db, {doc_date: '2026-03-09', items}, deps);
  });
  await openCrew(owner);
  await button(owner, 'Условия по материалам').click();
  // Under this term a purchase by the crew isn't repaid unless the owner agrees to that very
  // purchase, which is what the following steps turn on.
  await owner.getByRole('radio', {name: 'Только мой материал'}).first().click();
  await expect(shown(owner, /^Изменено/)).toBeVisible();
  await openHouse(owner);
  await buy(worker, 'Гофра', 50, 20);
  await expect.poll(() => waitingOf(worker)).toHaveLength(1);

  // The object was open as the purchase came.
  await owner.clock.fastForward('00:31');
  await shown(owner, /^От бригад: 1/).click();
  await expectShown(owner, 'компенсируется, только если вы согласитесь');
  await expect(shown(owner, /возьмём из справочника/)).toBeHidden();
  await button(owner, 'Согласен компенсировать эту закупку').click();
  await expectShown(owner, 'вы согласились компенсировать', 'возьмём из справочника');
  // The consent can be withdrawn before the acceptance, and the record is then accepted in that
  // state. So the dialog asks about the repayment again, for 50 × 20 = 1 000 ₽.
  await button(owner, 'Не компенсировать эту закупку').click();
  await expectShown(owner, 'компенсируется, только если вы согласитесь');
  await button(owner, 'Принять').click();
  await answer(owner, 'Компенсировать закупку?', 'Компенсировать 1 000 ₽');
  await answer(owner, 'а раньше было 2 ₽', 'Принять как есть');
  await expect(shown(owner, 'Записей, которые ждут решения, нет.')).toBeVisible();
  await owner.goBack();
  await shown(owner, 'Гофра - 50 м').click();
  // The crew paid, so the purchase adds to the stock without any cash of the owner's going out.
  // The 1 000 ₽ appear on the worker's side as something to bill in a report.
  await expectShown(owner, 'Оплатила бригада: в ДДС ничего не уйдёт.');
  await openHouse(worker);
  await expectShown(worker, 'принято, ждёт вашего отчёта: 1 000 ₽');

  // From the owner's object nothing moves, so that a tap there must not lead to a move.
  await worker.evaluate(() => app.router.dismissTo('/'));
  await worker.getByRole('tab', {name: 'Склад'}).click();
  await worker.getByRole('tab', {name: 'По местам'}).click();
  await worker.getByRole('button', {name: /^Гофра/}).click();
  await expectShown(worker, 'Остаток 50 м');
});

test('the owner decides on proposed works, rejects a record and chooses a material', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  const worker = await anotherPhone();
  await hire(owner, worker, standIn, 'Кабель ВВГ');

  await test.step('the worker proposes two works', async () => {
    await button(worker, 'Выработка вручную').first().click();
    await volume(worker).fill('10');
    // One work comes with a price and one without, as the list has to show both cases. Two pieces
    // of each are entered, and the main work of 10 m goes into the same record.
    for (const [name, price] of [
      ['Ниша под щит', '300'],
      ['Вынос мусора', ''],
    ] as const) {
      await button(worker, 'Предложить работу').click();
      await field(worker, 'Название').fill(name);
      await worker.getByRole('radio', {name: 'шт', exact: true}).click();
      await field(worker, 'Ваша цена').fill(price);
      await field(worker, /если уже знаете/).fill('2');
      await button(worker, 'Предложить').click();
    }
    await expectShown(worker, '300 ₽ за шт · предложено', 'без цены, шт · предложено');
    await button(worker, 'Провести выработку').click();
    await expect.poll(() => waitingOf(worker)).toHaveLength(1);
  });

  await test.step('one is taken with a rate, and one rejected', async () => {
    await returnToHouse(owner);
    await shown(owner, /^От бригад: 1/).click();
    await button(owner, 'Открыть запись').click();
    // The record can't be accepted as a whole while a proposed line is undecided. The button
    // becomes enabled after one line is taken and the other rejected.
    await expect(button(owner, 'Принять')).toBeDisabled();
    const typePrice = async () => {
      await button(owner, 'Добавить в прайс объекта и принять').first().click();
      await field(owner, 'Ваша цена на объекте').fill('500');
    };
    // Two ways out, the button on the screen and the browser's history, must both ask before typed
    // values are dropped. As the answer is to leave, the record is reopened and filled in anew
    // each time round.
    for (const goBack of [
      () => button(owner, 'Назад').click(),
      () => owner.evaluate(() => history.back()),
    ]) {
      await typePrice();
      await field(owner, 'Количество').fill('9');
      await goBack();
      await answer(owner, 'То, что вы ввели или изменили, пропадёт.', 'Уйти');
      await button(owner, 'Открыть запись').click();
    }
    await typePrice();
    await field(owner, 'Ставка бригады').fill('250');
    await field(owner, 'Примечание').fill('по замеру');
    await button(owner, 'Добавить и принять строку').click();
    await expectShown(owner, 'добавлена в прайс', 'по вашей цене 1 000 ₽ · бригаде 500 ₽');
    // Deciding on a line must not wipe the note typed for the record. It is emptied afterwards, so
    // that nothing but the decisions on the lines is left to save.
    await expect(field(owner, 'Примечание')).toHaveValue('по замеру');
    await field(owner, 'Примечание').fill('');
    await button(owner, 'Отклонить строку').click();
    await answer(owner, '«Вынос мусора» не добавлена', 'Отклонить строку');
    await expect(button(owner, 'Принять')).toBeEnabled();

    await openHouse(worker);
    // The worker is shown his own rate of 250 ₽ for the taken work, not the owner's price of 500
    // ₽.
    await expectShown(worker, 'Ниша под щит: 2 шт × 250 ₽');
    await expectShown(worker, '«Вынос мусора» не добавлена: 2 шт');
    await button(worker, 'Выработка вручную').first().click();
    await expect(shown(worker, /предложено/)).toBeHidden();
    await worker.goBack();
  });

  await test.step('a rejected record is corrected and sent again', async () => {
    // The first tap asks for the reason, the second one rejects.
    await button(owner, 'Отклонить').click();
    await field(owner, 'Причина').fill('штробы 8 метров');
    await button(owner, 'Отклонить').click();
    await expect(chip(owner, 'отклонено')).toBeVisible();

    await openHouse(worker);
    await expectShown(worker, 'отклонено заказчиком: штробы 8 метров');
    await output(worker, 10).click();
    await volume(worker).fill('8');
    await button(worker, 'Сохранить изменения').click();
    await expect.poll(() => waitingOf(worker)).toHaveLength(1);

    await button(owner, 'К объекту').click();
    await output(owner, 8).click();
    await accept(owner);
    // The line taken into the price list outlives the rejection and the correction: 8 m and 2
    // pieces make 720 + 1 000 = 1 720 ₽ of work and 432 + 500 = 932 ₽ of labor.
    expect(await books(owner)).toMatchObject({work: 8 * 90 + 2 * 500, labor: 8 * 54 + 2 * 250});
  });

  await test.step('a write-off waits for the owner to choose its material', async () => {
    await buy(worker, 'Кабель ВВГ', 20, 50);
    await worker.evaluate(() => app.router.push('/writeoff/new'));
    await worker.getByRole('radio', {name: 'Дом'}).click();
    await worker.getByRole('radio', {name: 'Кабель ВВГ'}).click();
    await field(worker, 'Количество, м').fill('5');
    await button(worker, 'Списать').click();
    await expect.poll(() => waitingOf(worker)).toHaveLength(2);

    await returnToHouse(owner);
    await shown(owner, 'Списание · в учёт войдёт после приёмки').click();
    await button(owner, 'Принять').click();
    // The owner has "Кабель" but no "Кабель ВВГ", and the purchase that would bring it is still
    // waiting. The write-off is therefore accepted without being booked, and the object lists it
    // as such.
    await answer(owner, 'В справочнике нет «Кабель ВВГ» (м). Он в закупке бригады от');
    await button(owner, 'К объекту').click();
    await shown(owner, 'Принято, не проведено: 1').click();
    await expectShown(
      owner,
      'Не проведено: В справочнике нет',
      'Открыть закупку',
      'Повторить проводку',
      'Открыть запись',
    );
    await button(owner, 'Это «Кабель» · есть 100 м').click();
    await expectShown(owner, '«Кабель ВВГ» (м): списать «Кабель»');
    // A choice can be taken back before booking, and the line asks for a material again. The same
    // choice is then made a second time from an earlier screen, and this time booked.
    await button(owner, 'Отменить выбор').click();
    await expectShown(owner, '«Кабель ВВГ» (м): выберите свой материал');
    await owner.goBack();
    await owner.goBack();

    await button(owner, 'Это «Кабель» · есть 100 м').click();
    await expectShown(owner, '«Кабель ВВГ» (м): списать «Кабель»');
    await button(owner, 'Провести').click();
    await expect(chip(owner, 'принято')).toBeVisible();
    // The cable written off is the owner's own, so it costs 47 ₽ a metre: 5 × 47 = 235 ₽, and 95
    // of 100 m remain. The crew's purchase stays undecided and affects neither number.
    expect(await books(owner)).toMatchObject({material: 5 * 47, stock: 95});
  });

  await test.step('the next one of that name is taken for the same, and he sees it', async () => {
    await worker.evaluate(() => app.router.push('/writeoff/new'));
    await worker.getByRole('radio', {name: 'Дом'}).click();
    await worker.getByRole('radio', {name: 'Кабель ВВГ'}).click();
    await field(worker, 'Количество, м').fill('3');
    await button(worker, 'Списать').click();
    // Two again: the undecided purchase and the new write-off.
    await expect.poll(() => waitingOf(worker)).toHaveLength(2);
    await returnToHouse(owner);
    await shown(owner, 'Списание · в учёт войдёт после приёмки').click();
    await expectShown(owner, 'как вы выбрали раньше', '«Кабель ВВГ» (м): списать «Кабель»');
    await button(owner, 'Принять').click();
    await expect(chip(owner, 'принято')).toBeVisible();
    // The remembered choice needs no second question. Both write-offs add up to 5 + 3 = 8 m, or
    // 376 ₽, and leave 92 m.
    expect(await books(owner)).toMatchObject({material: 8 * 47, stock: 92});
  });
});

test('sacks that a crew has sent as kilos are corrected where they are accepted', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  const worker = await anotherPhone();
  await openCrewAtWork(owner, worker, standIn);
  // One card is used for both phones, so the name and the unit agree. The 25 кг in the name is
  // what the question about packs is drawn from.
  const glue = {name: 'Клей 25 кг', unit: 'кг', is_consumable: false};
  await owner.evaluate(card => {
    const {appDb: db, expoDb, seedDeps: deps, ledger} = app;
    const [house] = expoDb.getAllSync<{id: string}>("SELECT id FROM objects WHERE name = 'Дом'");
    const items = [{material_id: ledger.createMaterial(db, card, deps), qty: 200, price: 20_00}];
    const bought = {doc_date: '2026-03-09', object_id: house!.id, items};
    ledger.createManualPurchase(db, bought, deps);
  }, glue);
  await worker.evaluate(card => {
    const {appDb: db, expoDb, seedDeps: deps, ledger} = app;
    const {object_id} = expoDb.getAllSync<{object_id: string}>('SELECT * FROM brigade_links')[0]!;
    const material_id = ledger.createMaterial(db, card, deps);
    const items = [{material_id, qty: 100, price: 20_00}];
    const got = {doc_date: '2026-03-09', object_id, items};
    ledger.createManualPurchase(db, got, deps);
    // The quantity is in kilos by the card, but 3 is meant as the number of sacks. The purchase of
    // 100 kg beside it gives the crew enough to write off.
    ledger.createManualWriteoff(db, {material_id, qty: 3, object_id}, deps);
  }, glue);
  await expect.poll(() => waitingOf(worker)).toHaveLength(2);

  await openHouse(owner);
  await shown(owner, /^От бригад: 2/).click();
  await button(owner, 'Принять').last().click();
  // Reads the quantity as packs: 3 × 25 = 75 kg. Choosing to correct doesn't accept the record
  // yet, so the button is pressed again after the new quantity is shown.
  await answer(owner, /3\sкг\. Если это 3 уп\. по 25\sкг, нужно 75\sкг/, 'Исправить: это упаковки');
  await expectShown(owner, '75 кг');
  await button(owner, 'Принять').last().click();
  const used = () => owner.evaluate(() => app.expoDb.getAllSync('SELECT qty FROM writeoffs'));
  // Exactly one row may exist, with the corrected quantity. A leftover row with 3 would fail the
  // comparison.
  await expect.poll(used).toEqual([{qty: 75}]);
});

test('a crew’s work takes what lies on the object, once the owner says so', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  const worker = await anotherPhone();
  await openCrewAtWork(owner, worker, standIn);
  await owner.evaluate(() => {
    const {appDb: db, seedDeps: deps, expoDb, ledger} = app;
    // Takes the first work and the first material on the owner's phone; the results below require
    // these to be the work entered by the crew and "Кабель". A norm of 1.05 then means 10 m of
    // work call for 10.5 m of cable.
    const [work, cable] = ['work_types', 'materials'].map(
      table => expoDb.getAllSync<{id: string}>(`SELECT id FROM ${table}`)[0]!.id,
    );
    const norm = {work_type_id: work!, material_id: cable!, qty_per_unit: 1.05};
    ledger.upsertNorm(db, norm, deps);
  });
  await typeWork(worker, 10);

  await openHouse(owner);
  await shown(owner, /^От бригад: 1/).click();
  await button(owner, 'Принять').click();
  await answer(owner, '«Кабель», 10,5 м. Он лежит на объекте', 'Принять и списать');
  await expect(shown(owner, 'Записей, которые ждут решения, нет.')).toBeVisible();
  // The worker sent no write-off, so the cable comes from the norm: 10.5 × 47 = 493.5 ₽, with 89.5
  // m left.
  expect(await books(owner)).toMatchObject({work: 900, material: 493.5, labor: 540, stock: 89.5});

  await test.step('and so does work that is accepted with its report', async () => {
    await typeWork(worker, 4);
    await openHouse(worker);
    // The id is the last part of the path while the worker has the house open.
    const house = new URL(worker.url()).pathname.split('/').at(-1);
    await startAt(worker, `/report/${house}`);
    await button(worker, 'Новый отчёт').click();
    // The report bills both works, the 10 m accepted before and the 4 m still waiting: 14 × 54 =
    // 756 ₽.
    await sendReport(worker, /756\s₽/);
    await openHouse(owner);
    await shown(owner, /^От бригад: 1/).click();
    await button(owner, 'К отчёту бригады').click();
    await button(owner, 'Принять').click();
    await answer(owner, /«Кабель», 4,2\sм/, 'Принять и списать');
    await expect(shown(owner, 'Отчётов, которые ждут приёмки, нет.')).toBeVisible();
    // Accepting the report adds the cable for 4 m, 4.2 × 47 = 197.4 ₽, to the earlier 493.5 ₽. The
    // first work must not take its cable a second time, which would show in the stock of 85.3 m.
    const both = {work: 1260, material: 690.9, labor: 756, stock: 85.3};
    expect(await books(owner)).toMatchObject(both);
  });
});

test('what a crew has used of its own purchase is booked as that is accepted', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  const worker = await anotherPhone();
  await openCrewAtWork(owner, worker, standIn);
  await worker.evaluate(() => {
    const {appDb: db, expoDb, seedDeps: deps, ledger} = app;
    const {object_id} = expoDb.getAllSync<{object_id: string}>('SELECT * FROM brigade_links')[0]!;
    const card = {name: 'Маяк', unit: 'шт', is_consumable: false};
    const material_id = ledger.createMaterial(db, card, deps);
    const items = [{material_id, qty: 10, price: 60_00}];
    ledger.createManualPurchase(db, {doc_date: '2026-03-09', object_id, items}, deps);
    // Purchase and write-off are made in one go, in this order, since the 8 pieces used come out
    // of the 10 bought.
    ledger.createManualWriteoff(db, {material_id, qty: 8, object_id}, deps);
  });
  await expect.poll(() => waitingOf(worker)).toHaveLength(2);

  await openHouse(owner);
  await shown(owner, /^От бригад: 2/).click();
  // The write-off is accepted first, on purpose: its material isn't known to the owner before the
  // purchase is taken in.
  await button(owner, 'Принять').last().click();
  await answer(owner, 'В справочнике нет «Маяк» (шт). Он в закупке бригады от');
  await button(owner, 'Принять').click();
  await expect(shown(owner, 'Записей, которые ждут решения, нет.')).toBeVisible();
  // Accepting the purchase books the waiting write-off too, without another tap: 8 × 60 = 480 ₽.
  // The stock adds up over both materials, 100 m of cable and the 2 pieces left.
  expect(await books(owner)).toMatchObject({material: 480, stock: 102});
});
