/*
 * Follows the money and the records when a crew's access ends, when the same work arrives twice,
 * and when the owner has already entered it himself. Work is put straight into the worker's
 * ledger, the owner decides on it through the screens, and the sums on both phones are then
 * compared. At 54 ₽ a metre, 10 m is 540 ₽ and 5 m is 270 ₽, which is where most of the expected
 * texts come from. Within a test the later steps build on the records and payments of the earlier
 * ones.
 */
import type {Page} from '@playwright/test';
import {
  acceptReport,
  crewRow,
  inviteCrew,
  joinByLink,
  openCrew,
  openCrewAtWork,
  openHouse,
  openHub,
  sendReport,
  waitingOf,
} from './crews';
import {expect, test} from './fixtures';
import {expectShown, shown, startAt} from './opening';
import {answer, button, field} from './steps';

/** So many metres each, at 54 ₽; gives the house. */
const enterWork = (worker: Page, ...metres: number[]) =>
  enterWorkOn(worker, '2025-03-05', ...metres);

/**
 * Books work on the crew's house from inside the worker's page and gives the id of that house.
 * Each volume becomes a record of its own, so `10, 5` leaves two entries for the owner to decide
 * on, not one of 15 m.
 */
function enterWorkOn(worker: Page, day: string, ...metres: number[]): Promise<string> {
  // `evaluate` passes a single argument, so the day and the volumes travel as one tuple; `as
  // const` keeps the first typed as a string and the rest as numbers.
  return worker.evaluate(
    ([work_date, ...volumes]) => {
      const {appDb: db, expoDb, seedDeps: deps, ledger} = app;
      const {object_id} = expoDb.getAllSync<{object_id: string}>('SELECT * FROM brigade_links')[0]!;
      const {object_work_id} = ledger.listObjectPrice(db, object_id)[0]!;
      for (const qty of volumes) {
        const items = [{object_work_id, qty}];
        const work = {object_id, work_date, items, writeoffs: []};
        ledger.createOutput(db, work, deps);
      }
      return object_id;
    },
    [day, ...metres] as const,
  );
}

async function openDesk(owner: Page): Promise<void> {
  await openHub(owner);
  await button(owner, 'Отчёты бригад и долг').click();
}

test('a crew that leaves is paid once for its work, and both phones call it the same', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  const worker = await anotherPhone();
  await openCrewAtWork(owner, worker, standIn);
  const house = await enterWork(worker, 10, 5);
  await expect.poll(() => waitingOf(worker)).toHaveLength(2);
  // Called again before each look at the worker's sums, so that the house is opened anew after
  // what the owner has done.
  const openObject = () => startAt(worker, `/object/${house}`);

  await test.step('the owner is told what the crew has yet to report, and closes it all the same', async () => {
    await openHouse(owner);
    await shown(owner, /^От бригад: 2/).click();
    // The last button belongs to the record entered first, the 10 m. Accepting it leaves 540 ₽ to
    // be reported and 5 × 54 = 270 ₽ still waiting, as the worker's screen must show.
    await button(owner, 'Принять').last().click();
    await expect(button(owner, 'Принять')).toHaveCount(1);
    await openObject();
    await expectShown(worker, 'ожидает приёмки заказчиком: 270 ₽', 'ждёт вашего отчёта: 540 ₽');
    await openCrew(owner);
    // Closing the one house gives the same warning as revoking the whole access. It is cancelled
    // here, but the switch stays changed, which is why «Назад» then asks about losing the changes.
    await owner.getByRole('switch', {name: 'Дом'}).click();
    await button(owner, 'Сохранить доступ').click();
    await answer(owner, /без отчёта: 540\s₽/, 'Отмена');
    await button(owner, 'Назад').click();
    await answer(owner, 'То, что вы ввели или изменили, пропадёт.', 'Остаться');
    await button(owner, 'Отозвать доступ').click();
    await answer(owner, /без отчёта: 540\s₽/, 'Отозвать');
    // The name goes in as a pattern, so its brackets are escaped, with doubled backslashes because
    // it is a string.
    await expect(crewRow(owner, 'Электрики \\(доступ отозван\\)')).toBeVisible();
  });

  await test.step('what the owner refuses or never got waits for nothing', async () => {
    await openHouse(owner);
    await shown(owner, /^От бригад: 1/).click();
    // The first click asks for a reason, the second sends it, and the dialog then repeats the
    // reason for confirmation.
    await button(owner, 'Отклонить').click();
    await field(owner, /Причина/).fill('Не сделано');
    await button(owner, 'Отклонить').click();
    await answer(owner, 'Не сделано', 'Отклонить');
    await expect(shown(owner, 'Записей, которые ждут решения, нет.')).toBeVisible();
    await openDesk(owner);
    // The refused 270 ₽ is gone from the debt, while the accepted 540 ₽ is owed although the
    // access was revoked before any report.
    await expectShown(owner, 'Электрики 540 ₽', 'выплачено 0 ₽ · принято без отчёта 540 ₽');
    await openObject();
    await expectShown(
      worker,
      'Заказчик должен 540 ₽',
      'принято без отчёта: 540 ₽',
      'доступ закрыт',
    );
    // Checked after the texts above have appeared; on a page still loading, a count of zero would
    // pass without proving anything.
    await expect(shown(worker, /ожидает приёмки заказчиком:|отправлено/)).toHaveCount(0);
  });

  await test.step('paid, it is settled', async () => {
    await button(owner, 'Выплатить').click();
    // The sum is offered ready, equal to the debt, so paying without typing brings it to 540 − 540
    // = 0.
    await expect(field(owner, 'Дом · без отчёта')).toHaveValue('540');
    await button(owner, 'Выплатить').click();
    await expectShown(owner, 'Электрики 0 ₽', 'выплачено 540 ₽ · принято без отчёта 540 ₽');
    await openObject();
    await expectShown(worker, 'Заказчик должен 0 ₽', 'выплачено заказчиком 540 ₽');
  });

  await test.step('joined again, the crew reports it, and nobody owes anything', async () => {
    // The same worker comes back under another crew name, which shows that his earlier work and
    // payment are still counted.
    await joinByLink(worker, await inviteCrew(owner, 'Снова'));
    await openCrew(owner, 'Снова');
    await button(owner, 'Расценки бригады').click();
    // As agreed before.
    await expectShown(owner, 'бригаде 54 ₽');
    await startAt(worker, `/report/${house}`);
    await button(worker, 'Новый отчёт').click();
    // The period has to include 5 March, the day on which `enterWork` books.
    await field(worker, 'С').fill('01.03.2025');
    await field(worker, 'По').fill('10.03.2025');
    // The refused 5 m stay out of the report; with them it would be 810 ₽.
    await sendReport(worker, /540\s₽/);
    await openDesk(owner);
    await acceptReport(owner, /540\s₽/);
    // The report covers work that is already paid for. Its 540 ₽ must not be added to the debt a
    // second time, and the payment made to «Электрики» counts for «Снова».
    await expectShown(owner, 'Долг бригадам Снова 0 ₽ принято 540 ₽ · выплачено 540 ₽');
    await expect(button(owner, 'Выплатить')).toHaveCount(1);
    await openObject();
    await expectShown(worker, 'Заказчик должен 0 ₽', 'выплачено заказчиком 540 ₽');
  });
});

test('a day that a crew sends twice is accepted again only on the owner’s word', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  const worker = await anotherPhone();
  await openCrewAtWork(owner, worker, standIn);
  await enterWork(worker, 10, 10);
  await expect.poll(() => waitingOf(worker)).toHaveLength(2);
  await openHouse(owner);
  await shown(owner, /^От бригад: 2/).click();
  await button(owner, 'Принять').first().click();
  // Waits for the accepted record to leave the list. The next click names no position, and
  // Playwright refuses to click while two buttons match.
  await expect(button(owner, 'Принять')).toHaveCount(1);
  await button(owner, 'Принять').click();
  // Turning back decides nothing: the record is still there to accept, and the next attempt asks
  // the same question.
  await answer(owner, 'Эта работа уже записана', 'Вернуться');
  await expect(button(owner, 'Принять')).toHaveCount(1);
  await button(owner, 'Принять').click();
  // The two pieces of advice stand in one dialog, one for each way the double may have come about;
  // `.+` skips the text between them.
  const advice = /Если бригада прислала её дважды, отклоните.+Если вы внесли её сами, удалите свою/;
  await answer(owner, advice, 'Принять ещё раз');
  await expect(shown(owner, 'Записей, которые ждут решения, нет.')).toBeVisible();
});

test('a crew’s record takes the place of the one that the owner had entered himself', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  const worker = await anotherPhone();
  await openCrewAtWork(owner, worker, standIn);
  // The owner's own entry for the same work and volume as the crew's, with 40 of a material
  // written off. The crew's entries have no write-offs, so the 40 can be traced to this one.
  const enterOwn = (work_date: string) =>
    owner.evaluate(work_date => {
      const {appDb: db, expoDb, seedDeps: deps, ledger} = app;
      const [{object_id, material_id}] = expoDb.getAllSync<object>(
        'SELECT object_id, material_id FROM material_stock WHERE own_qty > 0',
      ) as [{object_id: string; material_id: string}];
      const {object_work_id} = ledger.listObjectPrice(db, object_id)[0]!;
      const work = {object_id, work_date, items: [{object_work_id, qty: 10}]};
      ledger.createOutput(db, {...work, writeoffs: [{material_id, qty: 40}]}, deps);
    }, work_date);
  // Deleted rows stay in the tables with `deleted_at` set. For write-offs that is tested in the
  // join and not in WHERE, so a record that has lost its write-off still shows up, with a null
  // quantity, and fails the comparison.
  const records = () =>
    owner.evaluate(() =>
      app.expoDb.getAllSync<object>(
        `SELECT outputs.note, writeoffs.qty FROM outputs
       LEFT JOIN writeoffs ON output_id = outputs.id AND writeoffs.deleted_at IS NULL
       WHERE outputs.deleted_at IS NULL`,
      ),
    );
  await enterOwn('2025-03-05');
  const house = await enterWork(worker, 10);
  await expect.poll(() => waitingOf(worker)).toHaveLength(1);
  await openHouse(owner);
  await shown(owner, /^От бригад: 1/).click();
  await button(owner, 'Принять').click();
  await answer(owner, 'Эта работа уже записана', 'Принять вместо моей');
  await expect(shown(owner, 'Записей, которые ждут решения, нет.')).toBeVisible();
  // The note shows that the crew's record is the one that remained, and the 40 that the owner's
  // write-off passed over to it. A single row means the 10 m are not counted twice.
  const taken = {note: 'Бригада «Электрики»', qty: 40};
  expect(await records()).toEqual([taken]);

  await test.step('and so does one that is accepted with its report', async () => {
    // Another day, because the work of 5 March has already been replaced and accepted.
    await enterOwn('2025-03-12');
    await enterWorkOn(worker, '2025-03-12', 10);
    await expect.poll(() => waitingOf(worker)).toHaveLength(1);
    await startAt(worker, `/report/${house}`);
    await button(worker, 'Новый отчёт').click();
    // Both days are in the report: (10 + 10) × 54 = 1 080 ₽.
    await sendReport(worker, /1\s080\s₽/);
    await openDesk(owner);
    await button(owner, 'Принять').click();
    // Two questions in turn: first what to do with the double, then whether to accept the sum of
    // the report.
    await answer(owner, 'Эта работа уже записана', 'Принять вместо моей');
    await answer(owner, /1\s080\s₽/, 'Принять');
    await expect(shown(owner, 'Отчётов, которые ждут приёмки, нет.')).toBeVisible();
    expect(await records()).toEqual([taken, taken]);
  });
});
