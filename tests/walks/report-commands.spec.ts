/*
 * Checks that a report can be changed by commands which the scripted model reads out of typed text
 * or speech. Parsing shows a plan, and the report changes once the plan is applied, so the totals
 * are compared before and after each step. The first test also covers a useless answer, a command
 * that fails, a recording that is abandoned and a lost network. The second checks that text and
 * plan survive while the list has their part of the screen unmounted.
 */
import type {Locator} from '@playwright/test';
import type {ReportCommand} from '../../src/server/formats/reports';
import {command} from '../books/report-commands';
import {fakeDevices, filesIn, speak, watchDevices} from './devices';
import {expect, test} from './fixtures';
import {expectShown, shown} from './opening';
import {openDraft} from './report-steps';
import {answer, button} from './steps';

test.use(fakeDevices());

test('a report is changed by a typed and by a spoken command', async ({page, standIn}) => {
  const devicesOn = await watchDevices(page);
  await openDraft(page);
  const choose = (name: string) => page.getByRole('radio', {name}).click();
  // Sets the model's next answer, so it has to run before the press that asks for it; typed text
  // gets its answer the same way as speech.
  const willHear = (transcript: string, ...commands: ReportCommand[]) =>
    standIn.model.script('report_command', {transcript, commands, warnings: []});
  const field = page.getByLabel('или текстом');

  await choose('Голосом');
  willHear(
    'наценка десять, скидка пятьсот, убери щит',
    command('set_markup', {section: 'work', pct: 10}),
    command('add_extra', {name: 'Скидка', price: -500_00}),
    command('remove_line', {ref: 'L0'}),
  );
  await field.fill('наценка десять, скидка пятьсот, убери щит');
  await button(page, 'Разобрать').click();
  // The plan is shown but not applied yet, so the total is still 10 × 350 = 3 500.
  await expectShown(page, 'Наценка на работы: +10 %', 'Итого 3 500 ₽');

  // An answer that is no plan must end in a message and leave the earlier plan and the typed text
  // in place.
  standIn.model.script('report_command', 'не знаю');
  await button(page, 'Разобрать').click();
  await answer(page, 'Сервер');
  await button(page, 'Применить (2)').click();
  // No line has the ref L0, so two commands go through: 3 500 + 10 % = 3 850, less 500 is 3 350.
  await answer(page, 'Применено 2 из 3: Строка не найдена - нет такой строки');
  await expectShown(page, 'Итого 3 350 ₽');
  await expect(field).toHaveValue('');

  // The messages hold JSON inside a JSON string, hence the escaped quotes in the pattern. The
  // draft has one work, so the first ref found is its line.
  const [, ref] = /"ref\\":\\"(L\d+)/.exec(JSON.stringify(standIn.model.calls[0]!.messages))!;
  willHear('розеток восемь', command('set_line', {ref, qty: 8}));
  await speak(page, 'Сказать', 'Готово - разобрать');
  await expectShown(page, 'Услышал: «розеток восемь»', '«Розетка»: 8 шт');
  await button(page, 'Применить (1)').click();
  // 8 × 385 = 3 080, less the discount of 500.
  await expectShown(page, 'Итого 2 580 ₽', 'Черновик сохраняется сам');

  await button(page, 'Сказать').click();
  await expect(button(page, 'Готово - разобрать')).toBeVisible();
  await choose('Руками');
  // Switching to manual entry in the middle of a recording must turn the devices off and leave no
  // voice file.
  await expect.poll(devicesOn).toBe(0);
  expect(await filesIn(page, 'voice')).toEqual([]);

  await page.reload();
  await expectShown(page, 'Итого 2 580 ₽');
  await choose('Голосом');
  await page.context().setOffline(true);
  await expect(shown(page, 'Нужен интернет.')).toBeVisible();
  await expect(button(page, 'Сказать')).toBeDisabled();
});

test('the text and the plan outlast a look at the top of a long report', async ({
  page,
  standIn,
}) => {
  await openDraft(page, 80);
  // The list draws a few heights of the window, so a low one needs fewer lines.
  await page.setViewportSize({width: 390, height: 480});
  // One turn of the wheel may fall short, so it is repeated without a pause until the target
  // shows.
  const scrollDownTo = (target: Locator) =>
    expect(async () => {
      await page.mouse.move(200, 200);
      await page.mouse.wheel(0, 700);
      await expect(target).toBeVisible({timeout: 200});
    }).toPass({intervals: [0]});
  const voice = page.getByRole('radio', {name: 'Голосом'});
  const field = page.getByLabel('или текстом');
  await scrollDownTo(voice);
  await voice.click();
  const commands = [command('include_materials', {on: true})];
  standIn.model.script('report_command', {transcript: 'с материалом', commands, warnings: []});
  await field.fill('с материалом');
  await button(page, 'Разобрать').click();
  await expect(button(page, 'Применить (1)')).toBeVisible();

  await page.getByLabel('С', {exact: true}).focus();
  // A count of 0 means the field has left the DOM, so its text and the plan have to be kept
  // outside it.
  await expect(field).toHaveCount(0);
  await scrollDownTo(button(page, 'Применить (1)'));
  await expect(field).toHaveValue('с материалом');
});
