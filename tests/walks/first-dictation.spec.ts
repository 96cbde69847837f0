/*
 * Takes a new user from the wizard through a first dictation to a booked day, then dictates a
 * second day and deletes its draft. The microphone is Chromium's fake one, so what was "heard"
 * comes from the scripted model answer, not from the sound.
 */
import type {VoiceOutputResult} from '#/ledger/jobs/voice-output-result';
import {fakeDevices, speak} from './devices';
import {expect, test} from './fixtures';
import {expectShown, openApp, shown} from './opening';
import {answer, button} from './steps';

test.use(fakeDevices());

/**
 * The work matches nothing in the price list and has no price of its own, so the sum rests on the
 * spoken one: 10 × 350_00 = 350000 hundredths, the 3 500 ₽ expected below.
 */
const HEARD: VoiceOutputResult = {
  transcript: 'поставил десять розеток',
  items: [
    {
      work_name: 'Штробление под щит',
      work_match: null,
      qty: 10,
      unit: 'шт',
      price: 0,
      amount: 0,
      confidence: 0.9,
      spoken_price: 350_00,
    },
  ],
  writeoffs: [],
  buys: [],
  warnings: [],
};

test('a new user ticks his trade, dictates, consents on the way and books the day', async ({
  page,
  standIn,
}) => {
  // One answer for each of the two dictations.
  standIn.model.script('voice_output', HEARD, HEARD);
  await openApp(page);
  await page.getByRole('checkbox', {name: /Электромонтаж/}).click();
  // A pattern, because the label goes on after this word once a trade is ticked.
  await button(page, /^Дальше/).click();
  await button(page, 'Пропустить').click();
  await page.getByLabel('Название').fill('Красная 15');
  await button(page, 'Готово').click();
  await expect(page).toHaveURL(/\/object\//);
  await page.goBack();

  await button(page, 'Надиктовать выработку').click();
  await speak(page, 'Начать запись', 'Закончить запись');
  await answer(page, 'Запись сохранена - разберу сразу после согласия.', 'Посмотреть');
  await page.getByRole('checkbox', {name: 'Даю согласие на распознавание'}).click();
  await button(page, 'Продолжить').click();

  await button(page, /^Требует внимания: 1 черновик/)
    .first()
    .click();
  await shown(page, /^1 работа/).click();
  await button(page, 'Добавить').click();
  await button(page, 'Провести выработку').click();
  await expectShown(page, 'Выручка 3 500 ₽');

  // A dictated day whose object is gone can still be got rid of.
  await button(page, 'Надиктовать выработку').click();
  await speak(page, 'Начать запись', 'Закончить запись');
  await expect(button(page, 'Провести выработку')).toBeVisible();
  // Without a WHERE this marks every object as deleted; `created_at` merely serves as a date that
  // is at hand.
  await page.evaluate(() => app.expoDb.execSync('UPDATE objects SET deleted_at = created_at'));
  await page.reload();
  await expect(shown(page, 'Нечего подтверждать')).toBeVisible();
  await button(page, 'Удалить').click();
  await answer(page, 'Вернуть её можно из корзины.', 'Удалить');
  await expect(button(page, /^Требует внимания/)).toBeHidden();
});
