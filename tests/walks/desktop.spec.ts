/*
 * Walks the app in a window 1400 px wide with a mouse and no touch, and checks that it keeps to a
 * middle column and answers to drags, wheel and keyboard. Objects are put straight into the page's
 * database through `app`, and the rest goes through the screen. `expectInColumn` measures where an
 * element stands, and `dragLeft` makes the one mouse swipe that three of the walks share.
 */
import type {Locator, Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {openApp, openTabs} from './opening';

test.use({viewport: {width: 1400, height: 900}, hasTouch: false});

const button = (page: Page, name: string) => page.getByRole('button', {name, exact: true});
const openTab = (page: Page, name: string) => page.getByRole('tab', {name, selected: true});

/**
 * The bounds are those of a centred column 480 px wide: (1400 - 480) / 2 = 460, and 460 + 480 =
 * 940. An element that isn't there yet has no box, so the destructuring throws and `toPass` tries
 * again.
 */
function expectInColumn(element: Locator): Promise<void> {
  return expect(async () => {
    const {x, width} = (await element.boundingBox())!;
    expect(x).toBeGreaterThanOrEqual(460);
    expect(x + width).toBeLessThanOrEqual(940);
  }).toPass();
}

async function dragLeft(page: Page, from: Locator): Promise<void> {
  await from.hover();
  // Measured after the hover, which may have scrolled the element. The pointer goes from its
  // centre to 150 px further left, in eight moves rather than one jump.
  const {x, y, width, height} = (await from.boundingBox())!;
  await page.mouse.down();
  await page.mouse.move(x + width / 2 - 150, y + height / 2, {steps: 8});
  await page.mouse.up();
}

test('the app stands in a column, where a swipe with the mouse presses nothing', async ({page}) => {
  await openTabs(page);
  await page.evaluate(() => app.ledger.createObject(app.appDb, {name: 'Дом'}, app.seedDeps));
  await page.getByRole('tab', {name: 'Объекты'}).click();
  await expectInColumn(page.getByRole('tablist').last());

  const house = page.getByRole('button', {name: /^Дом/});
  await dragLeft(page, house);
  // The swipe ended on the next tab and no object was opened; the plain click below shows that the
  // same button does open one.
  await expect(openTab(page, 'Работы')).toBeVisible();
  await page.getByRole('tab', {name: 'Объекты'}).click();
  await house.click();
  await expect(page).toHaveURL(/\/object\//);
});

test('a wheel beside the column turns its screen, and a focused control stays clear of the tab bar', async ({
  page,
}) => {
  await openTabs(page);
  await page.evaluate(() => {
    for (let i = 1; i <= 9; i++) {
      app.ledger.createObject(app.appDb, {name: `Дом ${i}`}, app.seedDeps);
    }
  });
  await page.getByRole('tab', {name: 'Объекты'}).click();
  const houses = page.getByRole('button', {name: /^Дом \d/});
  const topOf = async (house: Locator) => (await house.boundingBox())!.y;
  const before = await topOf(houses.first());
  // x = 100 is well to the left of the column, which starts at 460.
  await page.mouse.move(100, 450);
  await page.mouse.wheel(0, 150);
  await expect.poll(() => topOf(houses.first())).toBe(before - 150);

  const bar = await topOf(page.getByRole('tablist').last());
  await houses.first().focus();
  // Each Tab must land on the next house, and its lower edge must not pass the top of the tab bar.
  for (let i = 1; i <= 6; i++) {
    await page.keyboard.press('Tab');
    await expect(houses.nth(i)).toBeFocused();
    const {y, height} = (await houses.nth(i).boundingBox())!;
    expect(y + height).toBeLessThanOrEqual(bar);
  }
});

test('a mouse drags a strip and stays on its tab', async ({page}) => {
  await openApp(page);
  await page.evaluate(() => app.showKit({part: 'tabs', theme: 'light', size: 20, weight: 'bold'}));
  await page.setViewportSize({width: 480, height: 900});
  const last = button(page, 'Отчёт заказчику');
  // With ratio 1 a button that is partly cut off also counts as out of view.
  await expect(last).not.toBeInViewport({ratio: 1});
  await dragLeft(page, button(page, 'Списание'));
  await expect(last).toBeInViewport({ratio: 1});
  await expect(openTab(page, 'Объекты')).toBeVisible();
});

test('photos are shown in the column and turned with the mouse', async ({page}) => {
  await openTabs(page);
  await page.evaluate(() => app.ledger.createObject(app.appDb, {name: 'Дом'}, app.seedDeps));
  await page.goto('/output/new');
  await page.getByRole('radio', {name: 'Дом'}).click();
  for (const count of [1, 2]) {
    // The wait starts before the click, or the chooser could open unnoticed.
    const chooser = page.waitForEvent('filechooser');
    await button(page, 'Из галереи').click();
    await (await chooser).setFiles('assets/icon.png');
    await expect(button(page, 'Открыть фото')).toHaveCount(count);
  }
  await button(page, 'Открыть фото').first().click();
  const viewer = page.getByRole('dialog');
  await expectInColumn(viewer.getByRole('button', {name: 'Закрыть'}));
  await dragLeft(page, viewer.getByLabel('Фото', {exact: true}).first());
  await expect(viewer).toContainText('2 из 2');
});
