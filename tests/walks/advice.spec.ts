/*
 * Drives one story from a write-off without work to a closed object. The books are seeded through
 * the ledger inside the page, and the later steps go through the screens, so each step rests on
 * the state left by the one before. The seed gives money in kopecks and the screens show rubles:
 * 20 000 is the 200 ₽ of the work.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {expectShown, openTabs, shown} from './opening';
import {answer, button, field} from './steps';

const PIPE = 'Труба металлопластиковая 20 мм';

/** Laying pipe at 200 ₽ takes a metre of it; 24 m were written off on the 10th, and no work is in the books. */
async function openBooks(page: Page): Promise<void> {
  // The clock is fixed before the app opens, so that today is the 18th on whatever day the test
  // runs and can't be mistaken for the day of the write-off.
  await page.clock.setFixedTime('2026-03-18T12:00:00+03:00');
  await openTabs(page);
  await page.evaluate(name => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    const work = {name: 'Прокладка трубы', unit: 'м', default_price: 20_000} as const;
    const work_type_id = ledger.createWorkType(db, work, deps);
    const material_id = ledger.createMaterial(db, {name, unit: 'м', is_consumable: false}, deps);
    ledger.upsertNorm(db, {work_type_id, material_id, qty_per_unit: 1}, deps);
    const object_id = ledger.createObject(db, {name: 'Дом'}, deps);
    // At 60 ₽ a metre, the 24 m written off cost 1 440 ₽, the sum expected on the object later.
    const items = [{material_id, qty: 100, price: 6000}];
    ledger.createManualPurchase(db, {doc_date: '2026-03-10', items}, deps);
    const used = {material_id, qty: 24, object_id, for_date: '2026-03-10'};
    ledger.createManualWriteoff(db, used, deps);
    const wish = {name: 'Фитинг угловой', qty: 20, unit: 'шт', object_id, who: 'self'} as const;
    ledger.addBuyItem(db, wish, deps);
  }, PIPE);
}

test('forgotten work is entered from the check, and what waits is told before the object is closed', async ({
  page,
}) => {
  await openBooks(page);
  await page.evaluate(() => app.router.push('/audit'));
  await expectShown(page, 'Списание без выработки · Дом, 10.03.2026');
  await button(page, 'Открыть').click();
  await expect(field(page, 'Дата работ')).toHaveValue('10.03.2026');
  await field(page, /^Объём, м/).fill('24');
  await expectShown(page, 'уже списано за этот день: 24 м');
  await button(page, 'Провести выработку').click();
  await expectShown(page, 'Всё сходится');
  await page.goBack();

  await shown(page, 'Дом', {exact: true}).click();
  // 24 m at 200 ₽ give 4 800 ₽. The material stays at 24 × 60 = 1 440 ₽, which shows that entering
  // the work took no second 24 m; that would make 2 880 ₽.
  await expectShown(page, 'Выручка 4 800 ₽', 'Материал › −1 440 ₽');
  await button(page, 'Выработка вручную').click();
  await field(page, /^Объём, м/).fill('39');
  await button(page, 'Сохранить черновик и выйти').click();
  await expect(button(page, 'Завершить объект')).toBeVisible();
  await button(page, 'Завершить объект').click();
  const question = page.getByRole('dialog');
  await expect(question).toContainText(/выработка \(1\) на 7\s800\s₽/);
  await expect(question).toContainText(/Фитинг угловой 20\sшт/);
  // Opening the draft from the question leaves the object unfinished, so the closing has to be
  // started again below.
  await answer(page, 'Заказчику не выставлено', 'Открыть выработку');
  await expect(field(page, /^Объём, м/)).toHaveValue('39');
  await page.goBack();

  await button(page, 'Завершить объект').click();
  await answer(page, 'Завершить объект?', 'Да');
  await expectShown(page, 'Завершён');
  await page.goBack();
  const waiting = 'Требует внимания: 1 черновик · 2 на закрытых объектах';
  await button(page, waiting).click();
  await expectShown(
    page,
    'Черновики выработки (1)',
    'На закрытых объектах',
    'Купить: Фитинг угловой 20 шт',
  );
  await expectShown(page, 'Заказчику не выставлено: работы на 4 800 ₽');
  await button(page, 'Скрыть').first().click();
  await answer(page, 'Скрыть напоминание?', 'Скрыть');
  // The first reminder was the purchase, so the unbilled work is the one left in the count of
  // closed objects.
  await expect(shown(page, /^Купить: Фитинг/)).toBeHidden();
  await page.goBack();
  await expectShown(page, '1 черновик · 1 на закрытых объектах');
});
