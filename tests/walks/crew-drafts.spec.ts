/*
 * Walks a crew member's phone through the ways work and purchases reach the owner: a receipt,
 * dictation, moving a record over from a house of his own, and a request to reopen accepted work.
 * The screens are driven by their visible Russian texts, and the first test reads the outcome from
 * `standIn.crews.waiting()`, so it checks what arrived and not just what the phone shows. Its
 * steps share one growing list of submissions and must run in order. The second test needs both
 * phones, since the owner has to accept the work before it can be corrected.
 */
import type {Page} from '@playwright/test';
import type {ControlledStandIn} from '../server/controls';
import {
  inviteCrew,
  joinByLink,
  openCrewAtWork,
  openHouse,
  openOwner,
  openWorker,
  output,
  typeWork,
  volume,
  waitingOf,
} from './crews';
import {fakeDevices, speak} from './devices';
import {expect, test} from './fixtures';
import {expectShown, shown} from './opening';
import {fileOf} from './picked-files';
import {answer, button, giveConsent} from './steps';

// At the top level this holds for both tests, and both record speech through `speak`.
test.use(fakeDevices());

/** A whole picture, of a kind that messengers save and the server doesn't take. */
const STICKER = Buffer.from(
  'UklGRiQAAABXRUJQVlA4IBgAAAAwAQCdASoBAAEAAwA0JaQAA3AA/vuUAAA=',
  'base64',
);

/**
 * The member also has a «Дом» of his own, so the crew's name in this text is what picks the
 * owner's house on the receipt and dictation screens.
 */
const CREW_OBJECT = 'Бригада «Электрики» · Дом - уйдёт владельцу на проверку';

/**
 * Without `exact`, Playwright matches part of a name in any letter case, and «Количество» would
 * also find «Количество, м».
 */
const field = (page: Page, name: string) => page.getByRole('textbox', {name, exact: true});

async function attach(page: Page, name: string, file: string): Promise<void> {
  // The wait starts before the click; the chooser may open at once, and a wait begun afterwards
  // would miss the event.
  const choosing = page.waitForEvent('filechooser');
  await button(page, name).click();
  await (await choosing).setFiles(file);
}

/** A worker with a house of his own, named like the owner's; gives its id. */
async function openWithOwnHouse(page: Page, standIn: ControlledStandIn): Promise<string> {
  await openWorker(page, standIn);
  await giveConsent(page);
  return page.evaluate(() => {
    const {appDb: db, seedDeps: deps, ledger} = app;
    // Prices are in hundredths of a rouble, so 70_00 is 70 ₽. The work has the same name and unit
    // as the owner's, which lets the last step move a record of it across.
    ledger.createWorkType(db, {name: 'Штроба', unit: 'м', default_price: 70_00}, deps);
    return ledger.createObject(db, {name: 'Дом'}, deps);
  });
}

/** The code of a crew on the owner's house, and the id of the only work there. */
async function invitation(owner: Page, standIn: ControlledStandIn) {
  await openOwner(owner, standIn);
  const code = await inviteCrew(owner);
  const chasing = await owner.evaluate(() => {
    const [house] = app.expoDb.getAllSync<{id: string}>(
      `SELECT id FROM objects WHERE name = 'Дом'`,
    );
    return app.ledger.listObjectPrice(app.appDb, house!.id)[0]!.object_work_id;
  });
  // Both values have been read by now, and the rest of the test looks at `standIn` instead of the
  // owner's screen.
  await owner.close();
  return {code, chasing};
}

test('without mirrors a member sends a purchase, dictated work and what he booked as his own', async ({
  page,
  standIn,
  anotherPhone,
}) => {
  test.slow();
  standIn.crews.withoutLocalObjects();
  const {code, chasing} = await invitation(await anotherPhone(), standIn);
  const ownHouse = await openWithOwnHouse(page, standIn);
  // One inner list for each submission, holding the quantities of its lines: [[25], [9]] is two
  // submissions of one line, whereas [[25, 9]] would be one submission of two.
  const waiting = () => standIn.crews.waiting().map(({lines}) => lines.map(line => line.qty));
  await joinByLink(page, code);
  await page.goto('/');
  await expect(shown(page, 'Вы в бригаде')).toBeVisible();
  await button(page, 'Понятно').click();
  await expect(shown(page, 'Вы в бригаде')).toBeHidden();

  await test.step('a photographed receipt becomes a purchase with a PDF', async () => {
    await page.evaluate(() => app.router.push('/receipt'));
    await attach(page, 'Из галереи', fileOf('чек.webp', STICKER));
    await expect(button(page, 'Открыть фото')).toBeVisible();
    await shown(page, CREW_OBJECT).click();
    await shown(page, '+ Кабель · м').click();
    // Saved too early on purpose: quantity and price are still empty, so a warning has to come up
    // and nothing may be sent.
    await button(page, 'Сохранить и отправить').click();
    await answer(page, 'Проверьте количество и цену');
    await field(page, 'Количество, м').fill('20');
    await field(page, 'Цена за единицу из документа, ₽').fill('62,5');
    await shown(page, 'Оплатил сам').click();
    await attach(page, '+ PDF', fileOf('накладная.pdf', '%PDF-1.4'));
    await expect(shown(page, 'PDF: накладная.pdf')).toBeVisible();
    // A double tap must send the purchase once; a second submission would make the list [[20],
    // [20]].
    await button(page, 'Сохранить и отправить').dblclick();
    await expect.poll(waiting).toEqual([[20]]);
    // Read once, without polling, so it relies on both files being there by the time the purchase
    // is waiting. The picture went in as WebP and has to arrive as JPEG, ahead of the PDF.
    const files = standIn.spaces().flatMap(({id}) => standIn.spaceFiles(id));
    expect(files.map(({mime}) => mime)).toEqual(['image/jpeg', 'application/pdf']);
  });

  await test.step('it goes back to the drafts, and out again corrected', async () => {
    await page.getByRole('tab', {name: 'Объекты'}).click();
    await page.getByRole('button', {name: /^Дом .* Объект открыт бригадам/}).click();
    await expectShown(page, '· отправлено', 'Кабель: 20 × 62,50 ₽', 'Оплатил сам', 'Файлов: 2');
    await button(page, 'Вернуть в черновики').click();
    await answer(page, 'Вернуть в черновики?', 'Вернуть');
    // The draft is the same purchase taken back, so after resending the list is [[25]] and not
    // [[20], [25]]. Price, payer and both files are left as they were.
    await field(page, 'Количество').fill('25');
    await button(page, 'Сохранить и отправить').click();
    await expectShown(page, 'Кабель: 25 × 62,50 ₽');
    await expect.poll(waiting).toEqual([[25]]);
  });

  await test.step('what is dictated and not in the price list goes in the note', async () => {
    // Shared by both dictated items. The one matched to `chasing` has a line in the owner's price
    // list; the one with a null match has none.
    const rest = {unit: 'м', price: 0, amount: 0, confidence: 1, spoken_price: null};
    const items = [
      {...rest, work_name: 'штробил', work_match: chasing, qty: 8},
      {...rest, work_name: 'штукатурка', work_match: null, qty: 2.5},
    ];
    // The answer has to be scripted before anyone speaks, because the recording is what calls for
    // it.
    standIn.model.script('voice_output', {transcript: 'день', items, writeoffs: [], warnings: []});
    await page.evaluate(() => app.router.push('/voice'));
    await shown(page, CREW_OBJECT).click();
    await speak(page, 'Начать запись', 'Закончить запись');
    // The model heard 8 and the member corrects it to 9, so 9 must be sent. The plaster adds no
    // second quantity: the submission is [9], not [9, 2.5].
    await field(page, 'Штроба (м)').fill('9');
    await button(page, 'Отправить владельцу').click();
    await answer(page, 'Не нашлось в прайсе: Штукатурка 2,5 м', 'Отправить');
    await expect(shown(page, 'Штроба (м): 9')).toBeVisible();
    await expect.poll(waiting).toEqual([[25], [9]]);
  });

  await test.step('work booked on his own house of that name moves to the owner', async () => {
    // Opened by id, because two houses called «Дом» are now on this phone.
    await page.evaluate(id => app.router.push(`/object/${id}`), ownHouse);
    await button(page, 'Выработка вручную').click();
    await page.getByRole('textbox', {name: /^Объём, м/}).fill('4');
    await button(page, 'Провести выработку').click();
    await button(page, 'Перенести запись владельцу').click();
    await answer(page, '• Штроба (м) - 4', 'Перенести');
    await answer(page, 'Записей: 1. Они в «Объекты → Дом».');
    await expect(shown(page, 'Это объект бригады?')).toBeHidden();
    // The moved record joins the two earlier submissions as one of its own, with the 4 m typed on
    // his own house.
    await expect.poll(waiting).toEqual([[25], [9], [4]]);
  });
});

test('a told correction of accepted work asks the owner for it, and the telling is done with', async ({
  page: worker,
  standIn,
  anotherPhone,
}) => {
  const owner = await anotherPhone();
  await openCrewAtWork(owner, worker, standIn);
  await typeWork(worker, 20);
  await openHouse(owner);
  await output(owner, 20).click();
  await button(owner, 'Принять').click();
  // The correction below is about accepted work, so the test goes no further until nothing of the
  // worker's is waiting.
  await expect.poll(() => waitingOf(worker)).toHaveLength(0);

  await openHouse(worker);
  await expectShown(worker, 'Заказчику: принято заказчиком');
  await giveConsent(worker);
  // The match must be an id that the worker's own database knows. He has entered one record, so
  // the first row is the right one.
  const work_match = await worker.evaluate(
    () =>
      app.expoDb.getAllSync<{id: string}>('SELECT object_work_id AS id FROM output_items')[0]!.id,
  );
  const line = {work_name: 'Штроба', work_match, qty: 17, unit: 'м', price: 0, amount: 0};
  // Marked as a correction from 20 to 17, which ties the telling to the accepted record instead of
  // making a new one.
  const items = [{...line, confidence: 1, is_correction: true, was_qty: 20}];
  standIn.model.script('voice_output', {
    transcript: 'не 20, а 17',
    items,
    writeoffs: [],
    warnings: [],
  });
  await button(worker, 'Надиктовать выработку').click();
  await speak(worker, 'Начать запись', 'Закончить запись');
  await expectShown(worker, 'Заказчик уже принял эту запись');
  // While the correction is unresolved the dictation can't be finished; the way on is through the
  // record itself.
  await expect(button(worker, 'Готово')).toBeDisabled();
  await button(worker, 'Открыть запись').click();
  // Still 20: dictating 17 has not touched what the owner accepted.
  await expect(volume(worker)).toHaveValue('20');
  await button(worker, 'Попросить отменить приёмку').click();
  // The request is filled in from the correction, `was_qty` 20 and `qty` 17. The no-break spaces
  // are written as escapes because they can't be told from plain ones by eye.
  await expect(worker.getByLabel('Что нужно изменить')).toHaveValue(
    'Штроба - 20\u00a0м → 17\u00a0м',
  );
  await button(worker, 'Попросить').click();
  await expectShown(worker, 'просите отменить приёмку');
  await worker.goBack();
  // Back on the dictation screen, the request counts as the outcome of the correction, so there is
  // nothing left to confirm.
  await expect(button(worker, 'Готово')).toBeHidden();
  await expectShown(worker, 'просите отменить приёмку: Штроба - 20\u00a0м → 17\u00a0м');
});
