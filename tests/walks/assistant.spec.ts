/*
 * Walks through the chat with the assistant while the model's part is scripted: a test queues tool
 * calls and an answer, asks in the page, and reads back what the model was told. A propose call
 * becomes a card that is applied on the spot or saved in a form, and the decision is put in front
 * of the next question. Results are checked on the screens and by SQL run inside the page. Scripts
 * and faults are queued before the tap that uses them, and cards are found by their place among
 * those still waiting, so the order of steps matters.
 */
import type {Page} from '@playwright/test';
import type {Wish} from '../server/assistant';
import {lastTold, scriptTools} from '../server/assistant';
import type {ScriptedModel} from '../server/scripted-model';
import {fakeDevices, filesIn, speak} from './devices';
import {expect, test} from './fixtures';
import {shown} from './opening';
import {openWithPrices, savedPrices} from './price-steps';
import {answer, button, giveConsent} from './steps';

test.use(fakeDevices());

const CABLE = 'Кабель ВВГнг-LS 3×1,5';

const field = (page: Page) => page.getByPlaceholder('Вопрос - текстом или голосом');

async function openChat(page: Page) {
  const books = await openWithPrices(page);
  await giveConsent(page);
  await button(page, 'Ассистент').click();
  return books;
}

/** Asks, and waits for the answer that the model gives after these tools. */
async function ask(page: Page, model: ScriptedModel, question: string, ...wishes: Wish[]) {
  // The tool calls go into the queue ahead of the closing text, since the model is to call them
  // first and answer afterwards.
  if (wishes.length > 0) scriptTools(model, ...wishes);
  model.script('assistant', `Ответ на «${question}»`);
  await field(page).fill(question);
  await button(page, 'Отправить').click();
  // The answer quotes the question, so an earlier answer still on the screen can't end the wait as
  // long as the questions of a test differ.
  await expect(shown(page, `Ответ на «${question}»`)).toBeVisible();
  return lastTold(model);
}

/**
 * Gives a row as the array of its values in the order of the SELECT, which is why expected results
 * are written as nested arrays: a lone count of 2 is [[2]].
 */
const rows = (page: Page, query: string) =>
  page.evaluate(text => app.expoDb.getAllSync<object>(text).map(Object.values), query);

test('a question is answered from the books while the chat is left, and the next one is spoken', async ({
  page,
  standIn: {model, faults},
}) => {
  await openChat(page);
  // The asterisks and the tag are expected on the screen exactly as written here, so an answer has
  // to be shown as plain text and not rendered.
  const marked = '**Никто** <a href="https://a.example">не должен</a>';
  scriptTools(model, ['get_overview'], ['list_objects']);
  model.script('assistant', marked);
  // Two holds are taken before the question, for the two requests that follow one another. The
  // first is released after the chat is left, and the arrival of the second proves that the
  // exchange goes on without its screen.
  const first = faults.hold('/assistant');
  const second = faults.hold('/assistant');
  await button(page, 'Кто из заказчиков мне должен?').click();
  await expect(shown(page, 'Думаю…')).toBeVisible();
  await page.goBack();
  first.release();
  await second.arrived;
  await button(page, 'Ассистент').click();
  await expect(shown(page, 'Смотрю объекты…')).toBeVisible();
  await expect(button(page, 'Спросить голосом')).toBeDisabled();
  // The next question can be typed while the answer is awaited, but neither sending nor speaking
  // is possible until it has come. The typed text is then sent below without being entered again.
  await field(page).fill('А кому должен я?');
  await expect(button(page, 'Отправить')).toBeDisabled();
  second.release();
  await expect(shown(page, marked)).toBeVisible();
  expect(JSON.stringify(lastTold(model).results)).toMatch(/customers_owe_total.*"Дом"/);

  // A question that didn't get through stays in the field and doesn't join the conversation: the
  // list of questions at the end of the test lacks it.
  faults.dropRequest('/assistant');
  await button(page, 'Отправить').click();
  await expect(shown(page, 'Ассистенту нужен интернет')).toBeVisible();
  await expect(field(page)).toHaveValue('А кому должен я?');
  await field(page).clear();

  // The spoken question fails on its way, and the recording is kept to be sent again. The
  // recognised text then counts as the question, and the last line checks that no voice file is
  // left behind once it has been answered.
  faults.dropRequest('/llm/assistant-voice');
  await speak(page, 'Спросить голосом', 'Остановить запись и спросить');
  model.script('assistant_voice', {text: 'Какая маржа?'});
  model.script('assistant', 'Пока нулевая.');
  await button(page, 'Отправить запись ещё раз').click();
  await expect(shown(page, 'Пока нулевая.')).toBeVisible();
  await expect(field(page)).toHaveValue('');
  expect(lastTold(model).questions).toEqual(['Кто из заказчиков мне должен?', 'Какая маржа?']);
  expect(await filesIn(page, 'voice')).toEqual([]);
});

test('merges, a fix and new prices are applied in the chat, and the model hears of it', async ({
  page,
  standIn: {model},
}) => {
  const {socket, cable} = await openChat(page);
  const twins = await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const material = (name: string) =>
      ledger.createMaterial(db, {name, unit: 'м', is_consumable: false}, deps);
    return {
      work: ledger.createWorkType(db, {name: 'Точка', unit: 'шт', default_price: 100}, deps),
      materials: ['Провод', 'Гофра 20', 'гофра-20'].map(material),
    };
  });
  const {results} = await ask(page, model, 'Проверь', ['run_audit']);
  // The id is cut from the tool results as the model received them, because the model has to name
  // a finding by that id when it proposes the fix.
  const finding_id = /"finding_id":"([^"]+)"/.exec(JSON.stringify(results))?.[1];
  const reason = 'одно и то же';
  await ask(
    page,
    model,
    'Наведи порядок',
    ['propose_merge_materials', {keep_id: cable, drop_id: twins.materials[0], reason}],
    ['propose_merge_works', {keep_id: socket, drop_id: twins.work, reason}],
    ['propose_audit_fix', {finding_id}],
    ['propose_buy_add', {lines: [{name: 'Гипс'}]}],
  );
  await expect(button(page, 'Не надо').last()).toBeInViewport();
  await expect(shown(page, `Почему: ${reason}`)).toHaveCount(2);
  // An applied card loses its button, so first() moves on to the next card. Waiting for the count
  // after each click keeps the next click from landing on a card that is still being applied.
  for (const count of [1, 2, 3]) {
    await button(page, 'Применить').first().click();
    await expect(shown(page, 'Применено')).toHaveCount(count);
  }
  await button(page, 'Не надо').click();
  await expect(shown(page, 'Отклонено')).toBeVisible();
  // The cable and the three materials added here make four; one merge and one fix of a duplicate
  // leave two.
  expect(await rows(page, 'SELECT count(*) FROM materials WHERE deleted_at IS NULL')).toEqual([
    [2],
  ]);

  // The next question carries the decisions in square brackets ahead of its own text. That is how
  // the model learns what became of its proposals, the declined one included.
  const raise: Wish = ['propose_raise_prices', {object_id: null, percent: 10, reason: ''}];
  expect((await ask(page, model, 'Подними цены', raise)).questions.at(-1)).toMatch(
    /«Провод» в «Кабель.* - применено; объединить «Точка» в «Розетка» - применено; .+ - применено; в «Купить» \(1\) - отклонено\]\nПодними цены$/,
  );
  await button(page, 'Проверить').click();
  // Cancelling the form decides nothing: the proposal can be opened again from the same button.
  await button(page, 'Отмена').click();
  await button(page, 'Проверить').click();
  // Taking the tick off one of the two works leaves one price to save. The socket goes from 500 to
  // 550 ₽, by 10 percent, both by default and on the object, while the chase stays at 300 ₽.
  await page.getByRole('checkbox', {name: /^Штроба/}).click();
  await button(page, 'Сохранить (1)').click();
  await button(page, 'Обновить (1)').click();
  await expect(shown(page, 'Применено')).toHaveCount(4);
  expect(await savedPrices(page)).toEqual({
    list: {Розетка: 550, Штроба: 300},
    object: {Розетка: 550},
  });
  // The whole message is compared, so it also shows that the decisions already told with the
  // previous question aren't repeated. Saving part of a proposal is told as 1 of 2.
  expect((await ask(page, model, 'Спасибо')).questions.at(-1)).toBe(
    '[Решения по предложениям: цены по умолчанию (2) - применено (1 из 2)]\nСпасибо',
  );
});

test('four proposals are saved in their forms, each once', async ({page, standIn: {model}}) => {
  const {house: object_id} = await openChat(page);
  const cable = {name: CABLE, unit: 'м'};
  await ask(
    page,
    model,
    'Запиши',
    ['propose_price_pull', {object_id}],
    ['propose_receipt', {object_id, lines: [{...cable, qty: 100, price_rub: 60}]}],
    ['propose_writeoff', {object_id, lines: [{...cable, qty: 30}]}],
    ['propose_buy_add', {object_id, lines: [{name: 'Гипс', qty: 5, unit: 'кг', who: 'customer'}]}],
  );
  // Saved proposals lose this button, so the same locator points at the next one waiting, and the
  // forms below come up in the order of the proposals.
  const check = button(page, 'Проверить').first();
  const applied = shown(page, 'Применено');

  await check.click();
  await button(page, 'Добавить (1)').click();
  await answer(page, 'Добавлено работ: 1');
  await page.goBack();
  await expect(applied).toHaveCount(1);

  // Both taps come before the form covers the button.
  await check.evaluate((element: HTMLElement) => [element.click(), element.click()]);
  await button(page, 'Провести приход').click();
  await expect(applied).toHaveCount(2);

  for (const save of ['Списать', 'Добавить в список (1)']) {
    await check.click();
    const lower = await button(page, save).elementHandle();
    // Opens the same form a second time on top of the first. The handle holds the button of the
    // lower form itself, and waiting until it is hidden makes sure that the click after it goes to
    // the upper form.
    await page.evaluate(() => app.router.push(location.pathname + location.search));
    await lower?.waitForElementState('hidden');
    await button(page, save).click();
    // Saving in the upper form uncovers the lower one, which now has to say that its proposal is
    // out of date instead of offering to save it again.
    await expect(shown(page, 'Предложение устарело')).toBeVisible();
    await page.goBack();
  }
  await expect(applied).toHaveCount(4);

  // 100 m received and 30 m written off leave 70 m at 60 ₽. A receipt booked twice by the double
  // tap, or a write-off booked from both forms, would change the figure.
  expect(await rows(page, 'SELECT stock_qty, avg_price FROM materials')).toEqual([[70, 6000]]);
  expect(await rows(page, 'SELECT name, qty, who FROM buy_items')).toEqual([
    ['Гипс', 5, 'customer'],
  ]);
  expect((await ask(page, model, 'Всё?')).questions.at(-1)).toBe(
    `[Решения по предложениям: ${[
      'подтянуть работы в «Дом» (1) - сохранено (добавлено 1)',
      'приход на «Дом» (1) - сохранено (позиций 1)',
      'списание на «Дом» (1) - сохранено (позиций 1)',
      'в «Купить» (1) - сохранено (добавлено 1)',
    ].join('; ')}]\nВсё?`,
  );
});

// The proposals are made while the object and both cards exist; then the merge is applied and the
// object is deleted before the forms are opened. They are worked through mostly from the bottom,
// starting with the receipt, since the write-off needs its 30 m in stock.
test('a proposal that has waited books nothing on an object that is gone, and merged material under its new card', async ({
  page,
  standIn: {model},
}) => {
  const {house: object_id, cable} = await openChat(page);
  const wire = await page.evaluate(() => {
    const card = {name: 'Провод', unit: 'м', is_consumable: false};
    return app.ledger.createMaterial(app.appDb, card, app.seedDeps);
  });
  const lines = [{name: CABLE, unit: 'м', qty: 30}];
  await ask(
    page,
    model,
    'Запиши',
    ['propose_merge_materials', {keep_id: wire, drop_id: cable, reason: ''}],
    ['propose_buy_add', {object_id, lines}],
    ['propose_writeoff', {object_id, lines}],
    ['propose_writeoff', {object_id, lines: [{...lines[0], name: 'Провод'}]}],
    ['propose_receipt', {object_id, lines: [{...lines[0], price_rub: 60}]}],
  );
  await button(page, 'Применить').click();
  // The objects are marked as deleted straight in the table, so the waiting cards aren't told of
  // it and the forms have to find out for themselves when they open.
  await page.evaluate(() => app.expoDb.execSync('UPDATE objects SET deleted_at = updated_at'));
  const check = button(page, 'Проверить');

  await check.last().click();
  await button(page, 'Провести приход').click();
  await expect(check).toHaveCount(3);
  // The receipt named the cable, which the merge has dropped, so its 30 m are expected on the card
  // that was kept.
  expect(await rows(page, 'SELECT name, stock_qty FROM materials WHERE stock_qty > 0')).toEqual([
    ['Провод', 30],
  ]);

  await check.last().click();
  // With its object gone the write-off can't be saved as it stands. Another reason has to be
  // chosen first, and the row is then stored with no object, as the last line of the test checks.
  await expect(button(page, 'Списать')).toBeDisabled();
  await page.getByRole('radio', {name: 'Корректировка склада'}).click();
  await button(page, 'Списать').click();
  await expect(check).toHaveCount(2);

  await check.last().click();
  // This is the write-off that still names the cable: the form resolves the old name to the card
  // that was kept. Leaving without saving keeps the proposal waiting, so two are still there for
  // the next step.
  await expect(page.getByRole('radio', {name: 'Провод'})).toBeChecked();
  await page.goBack();

  await check.first().click();
  await expect(button(page, 'Добавить в список (1)')).toBeDisabled();
  await page.getByRole('radio', {name: 'Склад'}).click();
  await button(page, 'Добавить в список (1)').click();
  await expect(check).toHaveCount(1);
  // The list to buy keeps the name as it was proposed, unlike the receipt, which went to the
  // merged card.
  expect(await rows(page, 'SELECT name, object_id FROM buy_items')).toEqual([[CABLE, null]]);
  expect(await rows(page, 'SELECT qty, object_id FROM writeoffs')).toEqual([[30, null]]);
});

test('a sheet stays with its screen when a notification leads to another', async ({
  page,
  standIn: {model},
}) => {
  const {house} = await openChat(page);
  await ask(page, model, 'Цены', [
    'propose_raise_prices',
    {object_id: null, percent: 10, reason: ''},
  ]);
  await button(page, 'Проверить').click();
  await page.getByRole('checkbox', {name: /^Штроба/}).click();
  const data = {route: `/object/${house}`};
  // The tap leads to the object while the sheet is open. The sheet has to disappear with the chat,
  // since otherwise it would cover the object and its button couldn't be used.
  await page.evaluate(tap => app.tapNotification(tap), {identifier: 'walk', date: 1, data});
  await expect(button(page, 'Сохранить (1)')).toBeHidden();
  await button(page, 'Выработка вручную').click();
  await expect(page).toHaveURL(/output/);
  await page.goBack();
  await page.goBack();
  // Two steps back return to the chat, where the sheet is open again with the tick still off: the
  // button counts one price. Declining to update the object's prices afterwards doesn't undo the
  // saving.
  await button(page, 'Сохранить (1)').click();
  await button(page, 'Не надо').click();
  await expect(shown(page, 'Применено')).toBeVisible();
});

test('what was said of books that were replaced is forgotten, a late answer with it', async ({
  page,
  standIn: {model, faults},
}) => {
  const {cable} = await openChat(page);
  const lines = [{name: CABLE, unit: 'м', qty: 30, price_rub: 60}];
  await ask(page, model, 'Купил', ['propose_receipt', {object_id: null, lines}]);
  // The opened copy stays in the page and a handle to it comes back, to be passed to the restore
  // later. It is made before the receipt is booked, so restoring it brings the stock back to 0.
  const copy = await page.evaluateHandle(async () =>
    app.backups.openBackupZip(await app.backups.buildBackupZip()),
  );
  await button(page, 'Проверить').click();
  await button(page, 'Провести приход').click();
  await expect(shown(page, 'Применено')).toBeVisible();
  model.script('assistant', 'Уже записано');
  const late = faults.hold('/assistant');
  await field(page).fill('Записано?');
  await button(page, 'Отправить').click();
  // The request must have left before the books are replaced; otherwise the answer released later
  // wouldn't belong to the old conversation.
  await late.arrived;

  await page.evaluate(picked => app.backups.restoreBackup(picked), copy);
  expect(await rows(page, `SELECT stock_qty FROM materials WHERE id = '${cable}'`)).toEqual([[0]]);
  await expect(shown(page, 'Спросите своими словами')).toBeVisible();
  late.release();
  // The list holds the new question alone: neither the earlier ones nor the decision on the
  // receipt survive the restore.
  expect((await ask(page, model, 'Купил')).questions).toEqual(['Купил']);
  await expect(shown(page, 'Уже записано')).toBeHidden();
});

test('a price that is corrected in the chat is asked about where the old one stands', async ({
  page,
  standIn: {model},
}) => {
  const {house: object_id, socket: work_id} = await openChat(page);
  await page.evaluate(object_id => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    // The work recorded is the first row of the object's prices, the socket, whose price the model
    // then proposes to change.
    const {object_work_id} = ledger.listObjectPrice(db, object_id)[0]!;
    const items = [{object_work_id, qty: 10}];
    ledger.createOutput(db, {object_id, work_date: '2026-03-10', items, writeoffs: []}, deps);
  }, object_id);
  const changes = [{work_id, price_rub: 50}];
  await ask(page, model, 'Розетка по 50', ['propose_set_prices', {object_id, changes, reason: ''}]);
  await button(page, 'Проверить').click();
  await button(page, 'Сохранить (1)').click();
  // 50 ₽ against 500 ₽ is a tenfold drop, so the form asks first whether the price is meant and
  // then what to do with work already recorded. The dots in both patterns stand for the space
  // before the unit, whichever kind it is.
  await answer(page, /«Розетка»: 50.₽ за шт, а было 500.₽/, 'Сохранить всё равно');
  await answer(
    page,
    /записанная работа, 10.шт: 5.000.₽, станет 500.₽/,
    'Исправить записанную работу',
  );
  // 10 sockets at 50 ₽ make 500 ₽, stored in kopecks. Replaced rows are left out by deleted_at,
  // and the poll allows for the time between the answer and the write.
  await expect
    .poll(() => rows(page, 'SELECT total FROM outputs WHERE deleted_at IS NULL'))
    .toEqual([[500_00]]);
});
