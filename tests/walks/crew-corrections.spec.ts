/*
 * Follows a crew's record on two phones, the owner's and the worker's, after something in it or
 * around it has changed: a wrong quantity, a new rate, a deletion made offline. The worker enters
 * work, the owner accepts it, and both then see what may still be altered and by whom. Steps
 * inside a test build on one another and can't be reordered. The sums rest on a price of 90 ₽ a
 * metre, of which the crew gets 60 %, that is 54 ₽.
 */
import {
  giveShare,
  openCrewAtWork,
  openHouse,
  output,
  sendReport,
  typeWork,
  volume,
  waitingOf,
} from './crews';
import {expect, test} from './fixtures';
import {expectShown, shown, startAt} from './opening';
import {answer, button, field} from './steps';

test('a digit too many in accepted work is mended where the crew is paid for it', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  const worker = await anotherPhone();
  await openCrewAtWork(owner, worker, standIn);

  await test.step('90 m instead of 9 are accepted', async () => {
    await typeWork(worker, 90);
    await openHouse(owner);
    await output(owner, 90).click();
    await button(owner, 'Принять').click();
    await expectShown(owner, 'Отмените приёмку, поправьте запись');
    await button(owner, 'К объекту').click();
  });

  await test.step('the owner corrects his record, and reads what that leaves as it is', async () => {
    await output(owner, 90).click();
    await expectShown(owner, 'получит за неё 4 860 ₽');
    // Changes the owner's own record to 9 m. The crew's record keeps 90 m, so the crew is still
    // due 90 × 54 = 4 860 ₽, which the later steps rely on.
    await volume(owner).first().fill('9');
    await button(owner, 'Сохранить изменения').click();
    await expect(output(owner, 9)).toBeVisible();
  });

  // The id is read on the worker's phone and used in the worker's addresses alone. The first link
  // is taken, so the worker must be linked to an object by now.
  const house = await worker.evaluate(
    () => app.expoDb.getAllSync<{object_id: string}>('SELECT * FROM brigade_links')[0]!.object_id,
  );
  await test.step('the report of the crew shows it before it is accepted', async () => {
    await startAt(worker, `/object/${house}`);
    await expectShown(worker, 'принято, ждёт вашего отчёта: 4 860 ₽');
    await startAt(worker, `/report/${house}`);
    await button(worker, 'Новый отчёт').click();
    // In the pattern \s also matches a no-break space between the groups of digits.
    await sendReport(worker, /4\s860\s₽/);

    await openHouse(owner);
    await output(owner, 9).click();
    await button(owner, 'Удалить').click();
    // Deleting doesn't get through: the record is tied to an acceptance and by now to a sent
    // report as well. The dialog leads to the crew's record instead.
    await answer(owner, /получит за неё 4\s860\s₽/, 'К записи бригады');
    await expectShown(owner, 'отмените приёмку и верните отчёт');
    await startAt(owner, '/team/reports');
    await expectShown(owner, 'В вашем учёте другое: записей 1, бригаде за них 4 860 ₽');
    await button(owner, 'Записи: 1').click();
    await expectShown(owner, 'У вас в этой записи: Штроба - 9 м');

    await startAt(worker, `/object/${house}`);
    await output(worker, 90).click();
    await button(worker, 'Попросить отменить приёмку').click();
    await field(worker, 'Что нужно изменить (заказчик увидит)').fill('9 м, лишний ноль');
    await button(worker, 'Попросить').click();
    await startAt(owner, '/team/reports');
    await expectShown(owner, 'Бригада просит отменить приёмку: записей 1, бригаде за них 4 860 ₽');
    await button(owner, 'Записи: 1').click();
    await expectShown(owner, '«9 м, лишний ноль». У вас в этой записи: Штроба - 9 м');
    await button(owner, 'Принять').click();
    // Accepting a report whose crew asks for an undo brings up a question with the crew's words.
    // Cancelling leaves the report undecided, so it can still be returned below.
    await answer(owner, /Бригада просит отменить приёмку.*«9 м, лишний ноль»/, 'Отмена');
    // The first tap opens the field for the reason, the second sends it, and the dialog asks once
    // more.
    await button(owner, 'Вернуть').click();
    await field(owner, 'Причина - её увидит бригада').fill('9 метров');
    await button(owner, 'Вернуть').click();
    await answer(owner, 'Вернуть отчёт?', 'Вернуть');
    await expect(shown(owner, 'Отчётов, которые ждут приёмки, нет.')).toBeVisible();
  });

  await test.step('with the acceptance undone, the record itself is corrected', async () => {
    await openHouse(owner);
    await output(owner, 9).click();
    await button(owner, 'Отменить приёмку').click();
    await answer(owner, 'Отменить приёмку?', 'Отменить приёмку');
    // Now the crew's record itself is corrected, which was not possible while it was accepted.
    // Afterwards both sides agree on 9 m: 9 × 90 = 810 ₽ of revenue and 9 × 54 = 486 ₽ for the
    // crew.
    await field(owner, /^Количество/).fill('9');
    await button(owner, 'Сохранить правку').click();
    await button(owner, 'Принять').click();
    await expectShown(owner, 'бригаде по её ставке: 486 ₽', 'Отмените приёмку, поправьте запись');
    await button(owner, 'К объекту').click();
    await expectShown(owner, 'Выручка 810 ₽', 'Бригадам (труд): −486 ₽');
  });

  await test.step('money for the crew is entered where its debt is', async () => {
    await button(owner, 'Платёж / расход').first().click();
    await owner.getByRole('radio', {name: 'Расход'}).click();
    await field(owner, 'Сумма, ₽').fill('100');
    await owner.getByRole('radio', {name: 'Выплата бригаде'}).click();
    await button(owner, 'Отчёты бригад и долг').click();
    await expectShown(owner, 'Долг бригадам', 'принято, ждёт отчёта бригады 486 ₽');
    await button(owner, 'Выплатить').click();
    // The sum typed before the detour through the debts must come along into the payout form.
    await expect(field(owner, 'Сумма, ₽')).toHaveValue('100');
    await button(owner, 'Отмена').click();

    await openHouse(owner);
    await button(owner, 'Платёж / расход').first().click();
    await owner.getByRole('radio', {name: 'Расход'}).click();
    await owner.getByRole('radio', {name: 'Прочее'}).click();
    await field(owner, 'Сумма, ₽').fill('200');
    await field(owner, 'Комментарий').fill('аванс электрикам');
    await button(owner, 'Сохранить').click();
    // The comment has the crew's name in another case, "электрикам" for "Электрики", and that is
    // enough for the question. Saying yes turns the expense into a payout and keeps the 200 in the
    // form.
    await answer(owner, 'Это выплата бригаде «Электрики»?', 'Да, внести выплатой');
    await expect(field(owner, 'Сумма, ₽')).toHaveValue('200');
    await expectShown(owner, 'Выплата · Электрики');
  });

  await test.step('the crew bills it in the report that came back, and has no second one', async () => {
    await startAt(worker, `/report/${house}`);
    await expect(worker.getByRole('button', {name: /^Отчёт .*, возвращён/})).toBeVisible();
    // While a returned report exists, this button must lead back to it. The count at the end
    // proves it: one report, sent again, now for 486 ₽.
    await button(worker, 'Новый отчёт').click();
    await sendReport(worker, /486\s₽/);
    await startAt(worker, `/report/${house}`);
    await expect(worker.getByRole('button', {name: /^Отчёт .*, отправлен/})).toBeVisible();
    await expect(worker.getByRole('button', {name: /^Отчёт /})).toHaveCount(1);
  });
});

test('after a new rate the owner says which one an older record is paid by', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  const worker = await anotherPhone();
  await openCrewAtWork(owner, worker, standIn);
  await typeWork(worker, 12);
  // The share rises after the work was entered, so two rates fit the record: 12 × 63 = 756 ₽ by
  // the new one and 12 × 54 = 648 ₽ by the former.
  await giveShare(owner, 70);

  await openHouse(owner);
  await output(owner, 12).click();
  await expectShown(owner, 'бригаде по её ставке: 756 ₽, по прежней - 648 ₽: выберете при приёмке');
  await button(owner, 'Принять').click();
  await answer(owner, 'По какой расценке принять?', 'По прежней: 648 ₽');
  await expectShown(owner, 'бригаде по её ставке: 648 ₽');

  await test.step('and once more when it is corrected later', async () => {
    await button(owner, 'Отменить приёмку').click();
    await answer(owner, 'Отменить приёмку?', 'Отменить приёмку');
    await field(owner, /^Количество/).fill('11');
    await button(owner, 'Сохранить правку').click();
    await button(owner, 'Принять').click();
    // The earlier answer isn't carried over. Undoing the acceptance opens the choice again, now
    // for 11 × 54 = 594 ₽.
    await answer(owner, 'По какой расценке принять?', 'По прежней: 594 ₽');
    await expectShown(owner, 'бригаде по её ставке: 594 ₽');
    await openHouse(worker);
    await output(worker, 11).click();
    await expectShown(worker, '594 ₽');
  });
});

test('a deletion that the acceptance has overtaken goes on once the owner undoes it', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  const worker = await anotherPhone();
  await openCrewAtWork(owner, worker, standIn);
  await typeWork(worker, 12);

  // Offline, the deletion takes effect on the worker's phone at once but can't reach the server,
  // which leaves the owner time to accept the record first.
  await worker.context().setOffline(true);
  await output(worker, 12).click();
  await button(worker, 'Удалить').click();
  await answer(worker, 'Удалить', 'Удалить');
  await expect(output(worker, 12)).toBeHidden();
  await openHouse(owner);
  await output(owner, 12).click();
  await button(owner, 'Принять').click();
  await expectShown(owner, 'Отмените приёмку, поправьте запись');
  await worker.context().setOffline(false);

  // A new start with the network back. The deletion now meets the acceptance, and the worker is
  // told so and led to the bin.
  await startAt(worker, '/');
  await expectShown(worker, '«Дом»: удаление записи за');
  await button(worker, 'Открыть корзину').click();
  await button(worker, 'Попросить отменить приёмку').click();
  await field(worker, 'Что нужно изменить (заказчик увидит)').fill('Это в другом доме');
  await button(worker, 'Попросить').click();
  await expectShown(worker, 'просите отменить приёмку');

  await openHouse(owner);
  await shown(owner, /^От бригад: 1/).click();
  await expectShown(owner, 'Бригада просит отменить приёмку: «Это в другом доме»');
  await button(owner, 'Открыть запись').click();
  await button(owner, 'Отменить приёмку').click();
  await answer(owner, 'Отменить приёмку?', 'Отменить приёмку');
  await expect(button(owner, 'Принять')).toBeVisible();
  await startAt(worker, '/');
  // Nothing of the worker's may wait for the owner any more: the deletion went on by itself after
  // the undo, without being asked for again. The owner looks after that.
  await expect.poll(() => waitingOf(worker)).toEqual([]);
  await openHouse(owner);
  await expect(output(owner, 12)).toBeHidden();
});
