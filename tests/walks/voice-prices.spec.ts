/*
 * Walks through dictating prices: the model's replies are scripted, the page records from fake
 * devices, and the prices that end up saved are compared with what was said. `heard` builds a
 * reply, `standIn.model.script` queues it, and `savedPrices` reads back the default list and the
 * object's prices. A reply has to be queued before the step that sends the recording, because that
 * step uses it up. The tests share no data and differ in where the prices are told: at the first
 * start, in the settings, or on one object.
 */
import {expectOnlyNamedFiles} from './captured-files';
import {fakeDevices, filesIn, speak, watchDevices} from './devices';
import {expect, test} from './fixtures';
import {openApp, shown} from './opening';
import {openWithPrices, savedPrices} from './price-steps';
import {answer, button, giveConsent} from './steps';

test.use(fakeDevices());
test.afterEach(expectOnlyNamedFiles);

type Said = [name: string, rubles: number, unit: string, match?: string];

/**
 * Prices are given in rubles and replied in hundredths, so 100 becomes 10000. A work without a
 * match gets null, and a call without arguments gives a reply in which no price was heard.
 */
function heard(...said: Said[]) {
  const prices = said.map(([work_name, rubles, unit, match]) => ({
    work_name,
    work_match: match ?? null,
    unit,
    price: rubles * 100,
    confidence: 0.9,
  }));
  return {transcript: 'мои цены', prices, warnings: []};
}

test('a new user tells his trade and his prices', async ({page, standIn}) => {
  const devicesOn = await watchDevices(page);
  await openApp(page);
  await page.getByLabel('или напишите').fill('сантехник, кровля');
  await button(page, 'Отметить').click();
  await answer(page, 'Нужно согласие на распознавание', 'Посмотреть');
  // The question about consent holds the typed trades back, so the replies can still be queued
  // here. The first answers the text and the second the speech, whose two presets make the «2
  // специальности» on the button.
  standIn.model.script(
    'specialty',
    {transcript: '', presets: ['plumbing'], unmatched: 'кровля'},
    {transcript: '', presets: ['electrical', 'plumbing'], unmatched: null},
  );
  await page.getByRole('checkbox', {name: 'Даю согласие на распознавание'}).click();
  await button(page, 'Продолжить').click();
  await expect(shown(page, /^Понял: сантехника\..*«кровля» - готового набора нет/)).toBeVisible();
  await speak(page, 'Сказать', 'Готово');
  await button(page, 'Дальше - 2 специальности').click();

  // Two of these can be saved as they are: the cable goes from 90 to 100, and the chandelier is
  // new. The other two wait for an answer, one about its price and one, said without a unit, about
  // what it is counted in.
  standIn.model.script(
    'voice_prices',
    heard(
      ['Прокладка кабеля', 100, 'м'],
      ['Откос', 700, 'м'],
      ['Монтаж люстры', 2500, 'шт'],
      ['Точка света', 800, ''],
    ),
  );
  await speak(page, 'Надиктовать цены', 'Остановить запись');
  await expect(shown(page, '90 ₽ → 100 ₽ за м')).toBeVisible();
  await expect(button(page, 'Сохранить цены (2)')).toBeInViewport();
  await button(page, 'Дальше без сохранения').click();
  await answer(page, 'То, что вы надиктовали, пропадёт.', 'Остаться');
  await expect(shown(page, /^новых 1 · цена изменится 1\./)).toBeVisible();
  await button(page, 'Сохранить цены (2)').click();
  await expect(shown(page, /^Нужен ваш ответ: 2\./)).toBeVisible();
  await button(page, 'Поменять цену').click();
  await page.getByRole('radio', {name: 'точка', exact: true}).click();
  await button(page, 'Сохранить цены (2)').click();
  await page.getByLabel('Название').fill('Дом');
  await button(page, 'Готово').click();
  await expect(page).toHaveURL(/\/object\/[^/]+$/);
  expect((await savedPrices(page)).object).toMatchObject({
    'Прокладка кабеля': 100,
    'Монтаж люстры': 2500,
    'Точка света': 800,
    Откос: 700,
  });
  expect([await devicesOn(), await filesIn(page, 'voice')]).toEqual([0, []]);
});

test('dictated default prices outlive a failure, and the next ones add to them', async ({
  page,
  standIn,
}) => {
  const devicesOn = await watchDevices(page);
  const {socket} = await openWithPrices(page);
  await giveConsent(page);
  await page.goto('/settings/prices');
  // The reply is queued before speaking because the end of the recording sends it. A plain string
  // such as «шум» has none of the expected fields and is reported as a refusal.
  const dictate = (reading: string | object) => {
    standIn.model.script('voice_prices', reading);
    return speak(page, 'Надиктовать работы', 'Закончить');
  };
  const price = page.getByLabel('Цена за шт, ₽');

  await dictate(heard());
  await answer(page, 'Не расслышал ни одной работы с ценой');
  await dictate({...heard(['Щит', 4000, 'шт']), warnings: ['Проверьте цены']});
  await expect(shown(page, 'Проверьте цены')).toBeVisible();
  await expect(button(page, 'Выбрать - поменять цены разом')).toHaveCount(0);
  // The price corrected by hand has to outlive the failed dictation that follows: 4100 stays in
  // the open field and is what gets saved, not the 4000 that was heard.
  await button(page, 'Щит, править').click();
  await price.fill('4100');
  await dictate('шум');
  await answer(page, 'Модель отказалась это разбирать');
  await expect(price).toHaveValue('4100');

  // The shield from the dictation before is still open. Штроба is said at its present 300 and
  // counts as unchanged, which leaves the socket and the shield for the «(2)».
  await dictate(heard(['Розетка', 600, 'шт', socket], ['Штроба', 300, 'м']));
  await button(page, 'Розетка, править').click();
  await expect(price).toHaveValue('600');
  await expect(shown(page, 'Без изменений - 1')).toBeVisible();
  await button(page, 'Сохранить цены (2)').click();
  await button(page, 'Обновить (1)').click();
  await expect(shown(page, '«мои цены»')).toBeHidden();
  expect(await savedPrices(page)).toEqual({
    list: {Розетка: 600, Штроба: 300, Щит: 4100},
    object: {Розетка: 600},
  });

  await button(page, 'Надиктовать работы').click();
  await expect.poll(devicesOn).toBe(1);
  await button(page, 'Назад').click();
  await answer(page, 'То, что вы надиктовали, пропадёт.', 'Остаться');
  await button(page, 'Фото или файл').click();
  await expect.poll(devicesOn).toBe(0);
  expect(await filesIn(page, 'voice')).toEqual([]);
});

test('prices dictated without a network are sent again from where they were said', async ({
  page,
  context,
  standIn,
}) => {
  const {socket} = await openWithPrices(page);
  await giveConsent(page);
  await page.goto('/settings/prices');
  await context.setOffline(true);
  await speak(page, 'Надиктовать работы', 'Закончить');
  await answer(page, 'Нет связи с сервером');
  await button(page, 'Назад').click();
  await answer(page, 'То, что вы ввели или изменили, пропадёт.', 'Остаться');
  await context.setOffline(false);
  // Nothing is spoken again after this: the reply goes to the recording that was kept while the
  // network was off.
  standIn.model.script('voice_prices', heard(['Розетка', 600, 'шт', socket]));
  await button(page, 'Отправить запись ещё раз').click();
  await expect(button(page, 'Розетка, править')).toBeVisible();
  await expect(button(page, 'Отправить запись ещё раз')).toBeHidden();
});

test('prices dictated on an object stay there', async ({page, standIn}) => {
  const {house, socket, chasing} = await openWithPrices(page);
  await giveConsent(page);
  await page.goto(`/object/${house}/price`);
  standIn.model.script(
    'voice_prices',
    heard(['Розетка', 550, 'шт', socket], ['Штроба', 300, 'м', chasing], ['Щит', 4000, 'шт']),
  );
  await speak(page, 'Надиктовать работы', 'Закончить');
  await expect(button(page, 'Штроба, править')).toContainText('Добавится в объект');
  // With the switch off, the new shield goes to the object alone. The socket's 550 stays there
  // too, and the default list keeps 500.
  await page.getByRole('switch', {name: 'Новые работы - и в прайс по умолчанию'}).uncheck();
  await button(page, 'Сохранить цены (3)').click();
  await expect(button(page, 'Переименовать «Щит»')).toBeVisible();
  expect(await savedPrices(page)).toEqual({
    list: {Розетка: 500, Штроба: 300},
    object: {Розетка: 550, Штроба: 300, Щит: 4000},
  });

  await button(page, 'Убрать «Щит»').click();
  await answer(page, 'Убрать «Щит» из объекта?', 'Убрать');
  standIn.model.script('voice_prices', heard(['Щит', 4000, 'шт']));
  await speak(page, 'Надиктовать работы', 'Закончить');
  await button(page, 'Сохранить цены (1)').click();
  await expect(button(page, 'Переименовать «Щит»')).toBeVisible();
});

test('a slip that is corrected by dictation is asked about where the old price stands', async ({
  page,
  standIn,
}) => {
  const {house, socket} = await openWithPrices(page);
  // Ten pieces at 500 are booked before the slip, hence the 5 000 in the question; at 50 they come
  // to 500. The second object is created while the price is still 500, so it can be offered for
  // the same correction.
  await page.evaluate(object_id => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const items = [
      {object_work_id: ledger.listObjectPrice(db, object_id)[0]!.object_work_id, qty: 10},
    ];
    ledger.createOutput(db, {object_id, work_date: '2026-03-10', items, writeoffs: []}, deps);
    ledger.createObject(db, {name: 'Дача'}, deps);
  }, house);
  await giveConsent(page);
  await page.goto(`/object/${house}/price`);
  standIn.model.script('voice_prices', heard(['Розетка', 50, 'шт', socket]));
  await speak(page, 'Надиктовать работы', 'Закончить');
  await button(page, 'Поменять цену').click();
  await button(page, 'Сохранить цены (1)').click();
  await answer(
    page,
    /записанная работа, 10.шт: 5.000.₽, станет 500.₽/,
    'Исправить и прайс по умолчанию',
  );
  await expect(button(page, 'Обновить')).toBeDisabled();
  await page.getByRole('checkbox', {name: /^Дача, 500/}).click();
  await button(page, 'Обновить (1)').click();
  await expect
    .poll(() =>
      page.evaluate(() =>
        app.expoDb.getAllSync('SELECT total FROM outputs WHERE deleted_at IS NULL'),
      ),
    )
    .toEqual([{total: 500_00}]);
  expect(await savedPrices(page)).toEqual({
    list: {Розетка: 50, Штроба: 300},
    object: {Розетка: 50, Штроба: 300},
  });
});
