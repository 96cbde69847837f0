/*
 * Tries the app's controls and rows apart from its real screens, on the page that app.showKit puts
 * up. The helper openKit starts the app and then shows one part with a set theme, size and weight,
 * so tests can rely on the first font size being 15px. The tests work with real mouse and key
 * events and judge by focus, field values, styles and the heading of the dialog that opens.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {openApp} from './opening';

async function openKit(page: Page, part: 'controls' | 'lists'): Promise<void> {
  await openApp(page);
  // The part is handed over as an argument, because the callback runs in the page and can't see
  // the variables of the test.
  await page.evaluate(
    shown => app.showKit({part: shown, theme: 'light', size: 15, weight: 'regular'}),
    part,
  );
}

const button = (page: Page, name: string) => page.getByRole('button', {name, exact: true});

test('a dialog takes the focus, closes by Escape and gives the focus back', async ({page}) => {
  await openKit(page, 'controls');
  const remove = button(page, 'Удалить');
  await remove.click();
  const dialog = page.getByRole('dialog');
  await expect(dialog.getByRole('heading')).toContainText('Удалить «Кабель силовой');
  await expect(dialog.locator(':focus')).toBeVisible();

  await page.keyboard.press('Escape');
  await expect(dialog).toBeHidden();
  await expect(remove).toBeFocused();
});

test('a dialog without a way out waits for its answer', async ({page}) => {
  await openKit(page, 'controls');
  // The second click of the pair must neither close the dialog nor open another one: the locators
  // below expect a single match.
  await button(page, 'Удалить').dblclick();
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('button', {name: 'Удалить'}).click();
  await expect(dialog.getByRole('heading')).toHaveText('Удалено');

  // Neither Escape nor a click near the corner of the screen may close this dialog. If one did,
  // the press of «Понятно» would find no button and fail.
  await page.keyboard.press('Escape');
  await page.mouse.click(10, 10);
  await dialog.getByRole('button', {name: 'Понятно'}).click();
  await expect(dialog).toBeHidden();
});

test('a sum is worked out before the button that follows acts', async ({page}) => {
  await openKit(page, 'controls');
  const qty = page.getByLabel('Количество, м');
  await button(page, 'Калькулятор').click();
  await expect(qty).toBeFocused();
  await page.keyboard.type('12');
  // The button for plus must leave the focus in the field, or the 8 typed next would go elsewhere.
  await button(page, 'Плюс').first().click();
  await page.keyboard.type('8');
  await expect(qty).toHaveValue('12+8');

  await button(page, 'Провести выработку').click();
  // 12+8 makes 20, and the dialog has to show it at the first press, though nothing was done
  // before that to finish the sum.
  await expect(page.getByRole('dialog')).toContainText('20 × 12+8');
});

test('Enter walks through the fields', async ({page}) => {
  await openKit(page, 'controls');
  await page.getByLabel('Материал', {exact: true}).focus();
  await page.keyboard.press('Enter');
  await expect(page.getByLabel('Количество, м')).toBeFocused();
  await page.keyboard.type('3+4');
  // Enter does two things here: it works 3+4 out to 7 and moves on to the price.
  await page.keyboard.press('Enter');
  await expect(page.getByLabel('Количество, м')).toHaveValue('7');
  await expect(page.getByLabel('Цена за единицу, ₽')).toBeFocused();
});

test('a slider follows the finger and the keys, and the texts follow at once', async ({page}) => {
  await openKit(page, 'controls');
  const size = page.getByRole('slider').first();
  const track = await size.boundingBox();
  const label = page.getByText('Без чека');
  await expect(label).toHaveCSS('font-size', '15px');

  await page.mouse.move(track!.x + track!.width * 0.3, track!.y + 20);
  await page.mouse.down();
  // The finger ends 60 pixels past the end of the track, so the value has to stop at the largest
  // size, 20. One key press back then gives 19.
  await page.mouse.move(track!.x + track!.width + 60, track!.y + 20, {steps: 5});
  await page.mouse.up();
  await expect(label).toHaveCSS('font-size', '20px');

  await size.press('ArrowLeft');
  await expect(label).toHaveCSS('font-size', '19px');
});

test('a button inside a row acts alone', async ({page}) => {
  await openKit(page, 'lists');
  const heading = page.getByRole('dialog').getByRole('heading');
  // A press that also reached the row around the button would bring up «Долг», the row's own
  // dialog, instead of «Оплата».
  await button(page, 'Оплатить').click();
  await expect(heading).toHaveText('Оплата');
  await button(page, 'Понятно').click();
  await expect(heading).toBeHidden();

  await page.getByText('Долг за материал').click();
  await expect(heading).toHaveText('Долг');
  await button(page, 'Понятно').click();
  await expect(heading).toBeHidden();

  await page.getByRole('button', {name: 'Долг за материал'}).press('Enter');
  await expect(heading).toHaveText('Долг');
});
