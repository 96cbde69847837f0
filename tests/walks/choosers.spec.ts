/*
 * Puts single parts of the interface on the page and works them as a user would: tabs, the date
 * chooser and photos. A test begins with show, which opens the app and has it draw one part with a
 * fixed theme, size and weight. Controls are then found by their accessible names, so a changed
 * Russian label breaks the test. What has to be in place in the browser beforehand must be set
 * before show, since that is where the app is opened.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {openApp, shown} from './opening';

type Part = Parameters<typeof app.showKit>[0]['part'];

async function show(page: Page, part: Part): Promise<void> {
  await openApp(page);
  // The arrow function runs in the browser and can't see the test's variables, so the part is
  // handed over as an argument.
  await page.evaluate(
    shown => app.showKit({part: shown, theme: 'light', size: 15, weight: 'regular'}),
    part,
  );
}

async function drag(page: Page, x: number, y: number, dx: number): Promise<void> {
  await page.mouse.move(x, y);
  await page.mouse.down();
  // Ten steps send moves along the way; without them the pointer would jump to its end in one
  // move.
  await page.mouse.move(x + dx, y, {steps: 10});
  await page.mouse.up();
}

const button = (page: Page, name: string) => page.getByRole('button', {name, exact: true});
const tab = (page: Page, name: string) => page.getByRole('tab', {name, exact: true});

test('a deleted record can be brought back until its list is left', async ({page}) => {
  await show(page, 'tabs');
  const output = button(page, 'Удалить: выработка за 12.03.2026');
  const purchase = button(page, 'Удалить: закупка за 13.03.2026');

  await output.click();
  await expect(output).toBeHidden();
  await expect(shown(page, 'Удалено: выработка за 12.03.2026')).toBeVisible();
  await button(page, 'Вернуть удалённое').click();
  await expect(output).toBeVisible();

  // Deleted anew, since the first deletion was undone. Leaving for another tab ends the offer to
  // restore, and the record has to stay gone.
  await output.click();
  await tab(page, 'Склад').click();
  await expect(button(page, 'Вернуть удалённое')).toBeHidden();
  await expect(purchase).toBeVisible();
  await expect(output).toBeHidden();
});

test('a swipe opens the next tab, scrolling a strip does not', async ({page}) => {
  await show(page, 'tabs');
  const strip = await button(page, 'Списание').boundingBox();
  // This drag starts on the strip and is longer than the next one (150 px against 90), yet Объекты
  // must be the selected tab after it. The shorter drag, away from the strip, then moves on to
  // Работы.
  await drag(page, strip!.x, strip!.y + 30, -150);
  await expect(tab(page, 'Объекты')).toHaveAttribute('aria-selected', 'true');
  await drag(page, 300, 600, -90);
  await expect(tab(page, 'Работы')).toHaveAttribute('aria-selected', 'true');
});

test('a date is mended where it is wrong, or picked', async ({page}) => {
  await show(page, 'choosers');
  const due = page.getByRole('textbox', {name: 'Купить до'});
  await due.pressSequentially('31022025');
  await expect(due).toHaveAccessibleName('Купить до - такой даты нет');

  // Mends the day digit by digit at the caret: 31 loses its 3 and gets a 2 (21), then loses the 1
  // and gets an 8 (28). Month and year must survive this.
  await page.keyboard.press('Home');
  await page.keyboard.press('Delete');
  await page.keyboard.type('2');
  await page.keyboard.press('Delete');
  await page.keyboard.type('8');
  await expect(due).toHaveValue('28.02.2025');

  const open = button(page, 'Купить до: выбрать в календаре');
  await open.click();
  // The calendar opens at the month of the typed date, so one step from February 2025 leads to
  // March.
  await button(page, 'Следующий месяц').click();
  await button(page, '08.03.2025').click();
  await expect(due).toHaveValue('08.03.2025');
  await expect(open).toBeFocused();
});

test('a photo is kept, looked at and deleted', async ({page}) => {
  // As on a busy machine: what is drawn learns its size late.
  await page.addInitScript(() => {
    const {ResizeObserver: Prompt} = window;
    window.ResizeObserver = class extends Prompt {
      constructor(tell: ResizeObserverCallback) {
        // Hands the same arguments on 200 ms later. The script is added before show, because it
        // takes effect as a page loads.
        super((...sizes) => setTimeout(() => tell(...sizes), 200));
      }
    };
  });
  await show(page, 'photos');
  // The wait starts before the click, or the event could pass unnoticed.
  const chosen = page.waitForEvent('filechooser');
  await button(page, 'Из галереи').click();
  const photo = await page.screenshot();
  await (
    await chosen
  ).setFiles(['1.png', '2.png'].map(name => ({name, mimeType: 'image/png', buffer: photo})));

  await button(page, 'Фото 2').click();
  await expect(shown(page, '2 из 2 · двойное касание')).toBeVisible();
  await page.mouse.dblclick(100, 200);
  await expect(shown(page, '2 из 2 · тяните пальцем')).toBeVisible();

  await button(page, 'Удалить').click();
  await page
    .getByRole('dialog', {name: 'Удалить фото?'})
    .getByText('Удалить', {exact: true})
    .click();
  // One photo is left, so the caption no longer counts "из 2".
  await expect(shown(page, 'двойное касание или два пальца - увеличить')).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(button(page, 'Фото 1')).toBeVisible();
  await expect(button(page, 'Фото 2')).toBeHidden();
});
