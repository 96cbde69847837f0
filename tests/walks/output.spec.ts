/*
 * Walks through the form that records work done and checks how each entry changes the material.
 * Most walks start from the same small books, fill in the form, answer the questions it asks and
 * then compare the live outputs and the remaining stock with sums that can be worked out by hand.
 * Those sums rest on 90 ₽ and 1.05 m of cable for a metre of work, with 200 m in the warehouse.
 * Several walks leave the form midway, by closing, reloading or opening another screen, to see
 * that what was typed is still there.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {expectReady, expectShown, openTabs, shown} from './opening';
import {answer} from './steps';

/** Two houses, a work with its cable norm, and 200 m of cable for 50 ₽ on the warehouse. */
async function openBooks(page: Page): Promise<void> {
  await openTabs(page);
  await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const work = ledger.createWorkType(
      db,
      {name: 'Прокладка кабеля', unit: 'м', default_price: 9000},
      deps,
    );
    const cable = ledger.createMaterial(
      db,
      {name: 'Кабель', unit: 'м', is_consumable: false},
      deps,
    );
    // Posting 100 m of work therefore takes 105 m of cable. The expected stocks below follow from
    // this factor.
    ledger.upsertNorm(db, {work_type_id: work, material_id: cable, qty_per_unit: 1.05}, deps);
    for (const name of ['Дом', 'Гараж']) ledger.createObject(db, {name}, deps);
    const items = [{material_id: cable, qty: 200, price: 5000}];
    ledger.createManualPurchase(db, {doc_date: '2026-03-01', items}, deps);
  });
}

/** Live outputs with the cable they wrote off, and what is left of it. */
function books(page: Page): Promise<string[]> {
  return page.evaluate(() => {
    // The check for deleted write-offs stands in the join, not in WHERE, so an output without any
    // write-off stays in the list with 0. The sum covers all materials of an output, not only
    // cable.
    const outputs = app.expoDb.getAllSync<{name: string; total: number; cable: number}>(
      `SELECT name, total, coalesce(sum(qty), 0) AS cable
       FROM outputs JOIN objects ON objects.id = outputs.object_id
       LEFT JOIN writeoffs ON output_id = outputs.id AND writeoffs.deleted_at IS NULL
       WHERE outputs.deleted_at IS NULL GROUP BY outputs.id ORDER BY outputs.created_at`,
    );
    // Takes the first material without a condition, so the last line means something only while
    // cable is the sole one. It counts what lies on the objects as well as in the warehouse.
    const [stock] = app.expoDb.getAllSync<{qty: number}>('SELECT stock_qty AS qty FROM materials');
    return [
      ...outputs.map(({name, total, cable}) => `${name}: ${total / 100} ₽, кабель ${cable}`),
      `осталось ${stock!.qty}`,
    ];
  });
}

/**
 * The pattern is open at the end and would match м² as well, so the walk with such a work looks
 * for its field by a longer name.
 */
const volume = (page: Page) => page.getByRole('textbox', {name: /^Объём, м/});
const button = (page: Page, name: string) => page.getByRole('button', {name, exact: true});

test('a day’s work survives the app’s death, is posted once, edited, copied, moved and deleted', async ({
  page: first,
  context,
}) => {
  await openBooks(first);
  await first.goto('/output/new');
  await first.getByRole('radio', {name: 'Гараж'}).click();
  await first.getByLabel('Зона / место').fill('яма');
  await first.getByRole('radio', {name: 'Дом'}).click();
  // The place belongs to the object it was typed for: the house starts empty, and the garage gets
  // its «яма» back after the restart.
  await expect(first.getByLabel('Зона / место')).toHaveValue('');
  await button(first, 'Работа, которой нет в прайсе').click();
  // A new work that is begun but never added. It has to survive in the draft, and it blocks
  // posting further down.
  await first.getByLabel('Название').fill('Штроба');
  await volume(first).fill('60+40');
  // Closed right after typing, with no chance to save by hand. The new page shares the browser
  // context, and with it the stored draft.
  await first.close();

  const page = await context.newPage();
  await page.goto('/');
  await expectReady(page);
  await page.goto('/output/new');
  await expect(shown(page, /^Черновик от \d\d\.\d\d \d\d:\d\d - продолжаете/)).toBeVisible();
  await expect(page.getByRole('radio', {name: 'Дом', checked: true})).toBeVisible();
  // The draft keeps the sum as it was typed, while the write-off already uses its result: 100 m ×
  // 1.05 = 105 m.
  await expect(volume(page)).toHaveValue('60+40');
  await expect(shown(page, 'со склада 105 м')).toBeVisible();
  await page.getByRole('radio', {name: 'Гараж'}).click();
  await expect(page.getByLabel('Зона / место')).toHaveValue('яма');
  await page.getByRole('radio', {name: 'Дом'}).click();
  await button(page, 'Провести выработку').click();
  await answer(page, 'Новая работа ещё не в выработке');
  // Emptying the name drops the unfinished work, after which nothing stands in the way of posting.
  await page.getByLabel('Название').fill('');
  await button(page, 'Провести выработку').dblclick();
  await expect(page.getByRole('tab', {name: 'Главная'})).toBeVisible();
  // 100 m at 90 ₽ make 9000 ₽, and 200 − 105 leaves 95 m. One line despite the double click means
  // one posting.
  expect(await books(page)).toEqual(['Дом: 9000 ₽, кабель 105', 'осталось 95']);

  await page.getByRole('tab', {name: 'Работы'}).click();
  const record = (volume: string) => shown(page, `Прокладка кабеля: ${volume} м`);
  await record('100').click();
  await volume(page).fill('120');
  await button(page, 'Сохранить изменения').click();
  await expect(record('120')).toBeVisible();
  // An edit replaces the old write-off and doesn't add to it: 120 × 1.05 = 126, and 200 − 126 =
  // 74.
  expect(await books(page)).toEqual(['Дом: 10800 ₽, кабель 126', 'осталось 74']);

  await record('120').click();
  await volume(page).fill('130');
  await button(page, 'Повторить сегодня').click();
  await answer(page, 'Сначала сохраните изменения этой записи');
  // Typing the stored volume again counts as no change, so the record can be copied now.
  await volume(page).fill('120');
  await button(page, 'Повторить сегодня').click();
  await expect(button(page, 'Провести выработку')).toBeVisible();
  await volume(page).fill('100');
  // A repeat of 100 m would need 105 m of cable with 74 m left, so the form warns and posting asks
  // first. With 10 m the need is 10.5 m, which leaves 63.5 m.
  await expect(shown(page, /на объекте и складе 74\sм, списываете 105/)).toBeVisible();
  await button(page, 'Провести выработку').dblclick();
  await button(page, 'Вернуться').click();
  await volume(page).fill('10');
  await button(page, 'Провести выработку').click();
  await expect(record('10')).toBeVisible();
  const copied = ['Дом: 10800 ₽, кабель 126', 'Дом: 900 ₽, кабель 10.5'];
  expect(await books(page)).toEqual([...copied, 'осталось 63.5']);

  await record('10').click();
  await page.getByRole('radio', {name: 'Гараж'}).click();
  await button(page, 'Перенести').click();
  await expect(shown(page, /^Перенесено на «Гараж», цены те же/)).toBeVisible();
  await button(page, 'Сохранить изменения').click();
  await expect(button(page, 'Сохранить изменения')).toBeHidden();
  // The record changes its object but keeps its price, its cable and, being sorted by creation
  // time, its place in the list.
  expect(await books(page)).toEqual([copied[0], 'Гараж: 900 ₽, кабель 10.5', 'осталось 63.5']);

  await record('10').click();
  await button(page, 'Удалить').click();
  // Looked for inside the dialog, because the button that opened it has the same name.
  await page.getByRole('dialog').getByRole('button', {name: 'Удалить'}).click();
  await expect(record('120')).toBeVisible();
  await expect(record('10')).toBeHidden();
  await button(page, 'Вернуть удалённое').click();
  await expect(record('10')).toBeVisible();
  // Two outputs and the line with the stock: the deleted record is back.
  expect(await books(page)).toHaveLength(3);
});

test('the rooms of earlier work on the object are offered, narrowed by what is typed', async ({
  page,
}) => {
  await openBooks(page);
  await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const [house] = app.expoDb.getAllSync<{id: string}>(
      "SELECT id FROM objects WHERE name = 'Дом'",
    );
    const [line] = ledger.listObjectPrice(db, house!.id);
    // The books hold a single work, so the first price line is the right one. With no write-offs
    // given, these outputs take no cable.
    const items = [{object_work_id: line!.object_work_id, qty: 1}];
    for (const note of ['мансарда', 'Холл']) {
      const input = {object_id: house!.id, work_date: '2026-03-02', items, writeoffs: [], note};
      ledger.createOutput(db, input, deps);
    }
  });
  await page.goto('/output/new');
  await page.getByRole('radio', {name: 'Дом'}).click();
  const zone = page.getByLabel('Зона / место');
  const hall = page.getByRole('radio', {name: 'Холл'});
  await expect(hall).toBeVisible();
  await zone.fill('Ман');
  await expect(hall).toBeHidden();
  // Stored as «мансарда» but offered with a capital letter, and this is how it lands in the field.
  await page.getByRole('radio', {name: 'Мансарда'}).click();
  await expect(zone).toHaveValue('Мансарда');
  await page.getByRole('radio', {name: 'Гараж'}).click();
  await expect(zone).toHaveValue('');
  await expect(hall).toBeHidden();
});

test('a number that can’t be read is marked once it is left', async ({page}) => {
  await openBooks(page);
  await page.goto('/output/new');
  await page.getByRole('radio', {name: 'Дом'}).click();
  const mark = shown(page, /введите только число$/);
  await volume(page).fill('35 м');
  // Nothing is marked while the field has the focus, since the user may still be typing.
  await expect(mark).toBeHidden();
  await volume(page).blur();
  await expect(mark).toBeVisible();
  await volume(page).fill('30+5');
  await volume(page).blur();
  // Leaving the field turns a sum into its result, 30 + 5 into 35, and clears the mark.
  await expect(volume(page)).toHaveValue('35');
  await expect(mark).toBeHidden();
});

test('an object made for a form that is gone leaves another form on its own object', async ({
  page,
}) => {
  await openBooks(page);
  await page.goto('/output/new');
  await button(page, 'Новый объект').click();
  // The form that asked for the object doesn't outlive this.
  await page.reload();
  await page.getByRole('textbox', {name: /^Название/}).fill('Баня');
  await button(page, 'Создать объект').click();

  await shown(page, 'Гараж', {exact: true}).click();
  await button(page, 'Выработка вручную').click();
  await volume(page).fill('10');
  await button(page, 'Провести выработку').click();
  await expect(button(page, 'Выработка вручную')).toBeVisible();
  // The output is on the garage, where the form was opened, and not on «Баня», which was made for
  // the lost form. 10 m take 10.5 m of 200.
  expect(await books(page)).toEqual(['Гараж: 900 ₽, кабель 10.5', 'осталось 189.5']);
});

test('material made from the form goes into its write-off, and a mistyped price is mended', async ({
  page,
}) => {
  await openBooks(page);
  await page.goto('/output/new');
  await page.getByRole('radio', {name: 'Дом'}).click();
  await volume(page).fill('10');
  await button(page, 'Новый материал').click();
  await page.getByRole('textbox', {name: /^Название/}).fill('Стяжка');
  await button(page, 'Добавить').click();
  await page.getByRole('textbox', {name: /^Количество, /}).fill('10');
  await button(page, 'Провести выработку').click();
  // The new material was made without a price, so posting asks before it goes on.
  await answer(page, '«Стяжка»: нет цены', 'Провести всё равно');
  await expect(page.getByRole('tab', {name: 'Главная'})).toBeVisible();
  await page.getByRole('tab', {name: 'Работы'}).click();
  await shown(page, 'Прокладка кабеля: 10 м').click();
  await button(page, 'Цена не та? Поправьте в прайсе объекта').click();
  await expect(page).toHaveURL(/\/object\/[^/]+\/price/);
  // Changes the object's price behind the form's back, to 80 ₽. The date far ahead makes this
  // change later than anything else stamped in the walk.
  await page.evaluate(() =>
    app.expoDb.execSync(
      "UPDATE object_works SET price = 8000, updated_at = '2099-01-01T12:00:00Z'",
    ),
  );
  await page.goBack();
  await button(page, 'В прайсе объекта 80 ₽ за м - взять эту цену').click();
  await expect(page.getByRole('button', {name: /взять эту цену/})).toHaveCount(0);
  await volume(page).fill('1');
  // Cable follows the volume by its norm, but «Стяжка» was entered by hand and has none, so its 10
  // stay, and the form says so.
  const stayed = /«Стяжка»: объём работ изменился, списание осталось прежним - 10/;
  await expect(shown(page, stayed)).toBeVisible();
  await button(page, 'Сохранить изменения').click();
  await answer(page, stayed, 'Провести всё равно');
  await expect(shown(page, 'Прокладка кабеля: 1 м')).toBeVisible();
  // 1 m at the new 80 ₽. The 11.05 is 1.05 m of cable plus the 10 of «Стяжка», since the sum runs
  // over all materials.
  expect(await books(page)).toContain('Дом: 80 ₽, кабель 11.05');
});

test('the very thing that a work without a norm puts in is written off by one press', async ({
  page,
}) => {
  await openBooks(page);
  await page.evaluate(() => app.expoDb.execSync('DELETE FROM consumption_norms WHERE true'));
  await page.goto('/output/new');
  await page.getByRole('radio', {name: 'Дом'}).click();
  await volume(page).fill('7');
  // With no norm left the form offers cable in the same amount as the work, 7 m for 7 m. After the
  // press the offer goes, so it can't be taken twice.
  await button(page, 'списать «Кабель», 7 м').click();
  await expect(button(page, 'списать «Кабель», 7 м')).toBeHidden();
  await button(page, 'Провести выработку').click();
  await expect(page.getByRole('tab', {name: 'Главная'})).toBeVisible();
  expect(await books(page)).toEqual(['Дом: 630 ₽, кабель 7', 'осталось 193']);
});

test('material that is made while another is chosen for a norm takes its place', async ({page}) => {
  await openBooks(page);
  await page.goto('/output/new');
  await page.getByRole('radio', {name: 'Дом'}).click();
  await volume(page).fill('10');
  await button(page, 'другой материал…').click();
  await button(page, 'Новый материал').click();
  await page.getByRole('textbox', {name: /^Название/}).fill('Провод');
  await button(page, 'Добавить').click();
  await expect(page.getByRole('switch', {name: 'Списать: Провод (вместо «Кабель»)'})).toBeVisible();
  await expect(button(page, 'другой материал…')).toBeVisible();
  // The new material takes over the line of the norm. A line of its own, which could be removed,
  // would mean that it was added beside the cable.
  await expect(button(page, 'Убрать строку')).toHaveCount(0);
});

test('material without work is told where it is written off', async ({page}) => {
  await openBooks(page);
  await page.goto('/output/new');
  await page.getByRole('radio', {name: 'Дом'}).click();
  await button(page, 'Новый материал').click();
  await page.getByRole('textbox', {name: /^Название/}).fill('Затирка');
  await button(page, 'Добавить').click();
  await page.getByRole('textbox', {name: /^Количество, /}).fill('3');
  const hint = shown(
    page,
    /^Впишите объём работы\. Только материал спишите через «Склад → Списать»/,
  );
  await expect(hint).toBeVisible();
  // A quantity of material alone is not enough to post; the hint goes as soon as the work has a
  // volume.
  await expect(button(page, 'Провести выработку')).toBeDisabled();
  await volume(page).fill('1');
  await expect(hint).toBeHidden();
});

test('material that lies on another house is brought from the form, and what was written off by hand is taken once', async ({
  page,
}) => {
  await openBooks(page);
  await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger, expoDb} = app;
    const [{id: material_id}] = expoDb.getAllSync<{id: string}>('SELECT id FROM materials') as [
      {id: string},
    ];
    const houses = new Map(
      expoDb
        .getAllSync<{id: string; name: string}>('SELECT id, name FROM objects')
        .map(({id, name}) => [name, id]),
    );
    const items = [{material_id, qty: 60, price: 5000}];
    const bought = {doc_date: '2026-03-01', object_id: houses.get('Гараж')!, items};
    ledger.createManualPurchase(db, bought, deps);
    // Leaves 2 m of the 200 in the warehouse and 60 m on the garage, so the 210 m needed below
    // can't be met from the house's side.
    ledger.createManualWriteoff(db, {material_id, qty: 198, object_id: houses.get('Дом')!}, deps);
  });
  await page.goto('/output/new');
  await page.getByRole('radio', {name: 'Дом'}).click();
  await volume(page).fill('200');
  await expect(shown(page, /На объекте «Гараж» лежит 60\sм: переместите сюда/)).toBeVisible();
  await button(page, 'Переместить сюда').click();
  const chosen = (name: string) => page.getByRole('radio', {name}).filter({visible: true}).first();
  // The form for moving comes filled in with the material, the place it lies on and all 60 m. The
  // output form stays in the page behind it, hence the filter for what is visible.
  for (const name of ['Кабель', 'Гараж']) await expect(chosen(name)).toBeChecked();
  const moved = page.getByRole('textbox', {name: /^Количество/}).filter({visible: true});
  await expect(moved).toHaveValue('60');
  await moved.fill('20');
  await button(page, 'Переместить').click();

  await button(page, 'Провести выработку').click();
  await answer(page, /198\sм за этот день уже списано вручную/, 'Провести без уже списанного');
  await expect(page.getByRole('tab', {name: 'Главная'})).toBeVisible();
  // The norm asks for 210 m and 198 m are already written off by hand, so only 12 m are added.
  // Moving 20 m doesn't touch the total: 260 − 198 − 12 = 50.
  expect(await books(page)).toEqual(['Дом: 18000 ₽, кабель 12', 'осталось 50']);
});

test('where the norm asks for a little more than there is, the first answer takes what there is', async ({
  page,
}) => {
  await openBooks(page);
  await page.goto('/output/new');
  await page.getByRole('radio', {name: 'Дом'}).click();
  await volume(page).fill('192');
  await button(page, 'Провести выработку').click();
  await answer(page, /списываете 201,6 - склад уйдёт в минус/, 'Хватило того, что есть');
  await expect(page.getByRole('tab', {name: 'Главная'})).toBeVisible();
  // 192 × 1.05 = 201.6 m, a little over the 200 there are. The answer writes off exactly 200 and
  // leaves 0, while the pay still follows the full volume: 192 × 90 = 17280 ₽.
  expect(await books(page)).toEqual(['Дом: 17280 ₽, кабель 200', 'осталось 0']);
});

test('what the norm takes in vain each time leaves it from the form', async ({page}) => {
  await openBooks(page);
  await page.goto('/output/new');
  await page.getByRole('radio', {name: 'Дом'}).click();
  await volume(page).fill('20');
  await page.getByRole('switch', {name: 'Списать: Кабель'}).click();
  await button(page, 'убрать из нормы…').click();
  await button(page, 'Удалить норму').click();
  await answer(page, 'Удалить норму?', 'Удалить');
  // Removing the norm from within the form keeps the typed volume. The section of norms goes, as
  // this was the only one.
  await expect(volume(page)).toHaveValue('20');
  await expect(shown(page, 'Списание по нормам')).toHaveCount(0);
});

test('a mistyped price of a new work is mended with one answer, and a picked work needs a volume', async ({
  page,
}) => {
  await openBooks(page);
  const sauna = await page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    for (const name of ['Штроба', 'Розетка', 'Щит', 'Люстра', 'Бра']) {
      ledger.createWorkType(db, {name, unit: 'шт', default_price: 50000}, deps);
    }
    return ledger.createObject(db, {name: 'Баня'}, deps);
  });
  await page.goto('/output/new');
  await page.getByRole('radio', {name: 'Баня'}).click();
  await page.getByRole('radio', {name: 'Люстра'}).click();
  await button(page, 'Работа, которой нет в прайсе').click();
  await page.getByLabel('Название').fill('Тёплый пол');
  await page.getByLabel('Цена, ₽').fill('8000');
  // Name and price are there, but a work can't be added until its unit is chosen.
  await expect(button(page, 'Добавить')).toBeDisabled();
  await page.getByRole('radio', {name: 'м²', exact: true}).click();
  await page.getByRole('textbox', {name: /^Объём, м²/}).fill('6');
  await button(page, 'Добавить').click();
  // Only the new work counts, 6 × 8000 ₽. «Люстра» is picked but has no volume yet.
  await expectShown(page, 'Итого выработка 48 000 ₽');
  // The app may be ended by a call before the volume is typed.
  await page.reload();
  await button(page, 'Провести выработку').click();
  // The picked work came back after the reload, still without a volume, so posting is refused by
  // its name until it is removed.
  await answer(page, 'Проверьте число: «Люстра»');
  await button(page, 'Убрать «Люстра»').click();
  await button(page, 'Провести выработку').click();
  await expect(page.getByRole('tab', {name: 'Главная'})).toBeVisible();

  await page.goto(`/object/${sauna}/price`);
  await page.getByRole('button', {name: /^Цена «Тёплый пол»/}).click();
  await page.getByRole('textbox', {name: /^Цена «/}).fill('800');
  await page.keyboard.press('Enter');
  // Correcting the price offers to recount what was already posted with it: 6 × 800 = 4 800 ₽. The
  // dots in the pattern stand for whatever kind of space the sums are printed with.
  await answer(
    page,
    /записанная работа, 6.м²: 48.000.₽, станет 4.800.₽/,
    'Исправить записанную работу',
  );
  await expect(page.getByRole('dialog')).toBeHidden();
  expect(await books(page)).toContain('Баня: 4800 ₽, кабель 0');

  await page.goto('/output');
  await shown(page, 'Тёплый пол: 6 м²').click();
  await button(page, 'Работа, которой нет в прайсе').click();
  // The small letter doesn't make it another work: the form finds the price line of 800 ₽ and asks
  // which price holds.
  await page.getByLabel('Название').fill('тёплый пол');
  await page.getByRole('radio', {name: 'м²', exact: true}).click();
  await page.getByLabel('Цена, ₽').fill('900');
  await button(page, 'Добавить').click();
  await answer(page, 'В прайсе 800 ₽ за м², вы ввели 900 ₽.', 'Обновить расценку объекта');
  await answer(
    page,
    /записанная работа, 6.м²: 4.800.₽, станет 5.400.₽/,
    'Исправить записанную работу',
  );
  // The record that is open here was corrected along with the others.
  await page.reload();
  await page.getByRole('textbox', {name: /^Объём, м²/}).fill('7');
  await button(page, 'Сохранить изменения').click();
  await expect(page.getByRole('tab', {name: 'Главная'})).toBeVisible();
  // 7 m² at 900 ₽. The open record took the corrected price, as 800 ₽ would have given 5600.
  expect(await books(page)).toContain('Баня: 6300 ₽, кабель 0');
});
