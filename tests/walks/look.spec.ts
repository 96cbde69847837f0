/*
 * Checks how the app looks and moves: tabs, theme, text size and whether long names fit. Settings
 * are changed through the app's own buttons and sliders, and the outcome is read from computed
 * styles and measured boxes. The tests of fit set a screen 360 pixels wide before the app opens,
 * as that is where labels and titles run out of room.
 */
import {expect, test} from './fixtures';
import {expectReady, openApp, openTabs} from './opening';

test('tabs change by tap and by swipe', async ({page}) => {
  await openTabs(page);
  const expectOpen = (name: string) =>
    expect(page.getByRole('tab', {name, exact: true, selected: true})).toBeVisible();
  for (const name of ['Объекты', 'Работы', 'Склад', 'Ещё']) {
    await page.getByRole('tab', {name, exact: true}).click();
    await expectOpen(name);
    await expect(page.getByRole('heading', {level: 1, name})).toBeVisible();
  }
  // The mouse stands in for a finger. The eight steps make the drag a row of small moves instead
  // of one jump.
  const swipe = async (from: number, to: number) => {
    await page.mouse.move(from, 600);
    await page.mouse.down();
    await page.mouse.move(to, 600, {steps: 8});
    await page.mouse.up();
  };
  // Dragging to the right goes back one tab, from «Ещё» to «Склад», and dragging to the left goes
  // forward. The second drag to the left starts on the last tab and must stay there.
  await swipe(100, 300);
  await expectOpen('Склад');
  await swipe(300, 100);
  await swipe(300, 100);
  await expectOpen('Ещё');
});

test('theme and text size apply at once and are there from the first moment of the next start', async ({
  page,
}) => {
  // The phone itself asks for light, so the dark colours seen after the reload can come only from
  // the setting.
  await page.emulateMedia({colorScheme: 'light'});
  await openTabs(page);
  // Each press moves to the next theme: from the phone's own to light, then from light to dark.
  await page.getByRole('button', {name: 'Тема: как в телефоне. Переключить'}).click();
  await page.getByRole('button', {name: 'Тема: светлая. Переключить'}).click();
  await page.getByRole('tab', {name: 'Ещё'}).click();
  await page.getByRole('button', {name: /^Настройки/}).click();
  await expect(page.getByRole('radio', {name: 'Тёмная'})).toBeChecked();

  const title = page.getByRole('heading', {name: 'Размер текста'});
  const apply = page.getByRole('button', {name: 'Применить'});
  await expect(title).toHaveCSS('font-size', '17px');
  for (let i = 0; i < 5; i++) await page.getByRole('slider').first().press('ArrowRight');
  for (let i = 0; i < 2; i++) await page.getByRole('slider').last().press('ArrowRight');
  // Moving the sliders alone must not touch the text on the screen; the size changes only when it
  // is applied.
  await expect(title).toHaveCSS('font-size', '17px');
  await apply.click();
  await expect(title).toHaveCSS('font-size', '22.5px');
  await expect(page.getByRole('button', {name: 'Применено'})).toBeDisabled();

  await page.reload();
  await expectReady(page);
  await expect(title).toHaveCSS('font-size', '22.5px');
  await expect(title).toHaveCSS('color', 'rgb(230, 228, 223)');
  // The html element is checked as well as the text, because it lies behind the app's own screens
  // and would show through as a light ground.
  await expect(page.locator('html')).toHaveCSS('background-color', 'rgb(18, 18, 18)');
});

test('the largest text keeps the labels of the tabs apart on a narrow phone', async ({page}) => {
  await page.setViewportSize({width: 360, height: 780});
  await openApp(page);
  await page.evaluate(() => app.showKit({part: 'tabs', theme: 'light', size: 20, weight: 'bold'}));
  const label = async (name: string) =>
    (await page.getByRole('tab', {name}).getByText(name).boundingBox())!;
  const [home, objects] = [await label('Главная'), await label('Объекты')];
  // The gap is the left edge of the second label less the right edge of the first. With the first
  // at 20 and 60 wide, and the second at 90, it would be 10.
  expect(objects.x - home.x - home.width).toBeGreaterThan(7);
});

test('the largest text leaves a long title whole', async ({page}) => {
  await page.setViewportSize({width: 360, height: 780});
  await openTabs(page);
  await page.goto('/menu/settings');
  for (let i = 0; i < 5; i++) await page.getByRole('slider').first().press('ArrowRight');
  await page.getByRole('button', {name: 'Применить'}).click();
  await page.goto('/join/ABCDEF-GH2345');
  const title = page.getByRole('heading', {level: 1, name: 'Присоединиться к бригаде'});
  await expect(title).toBeVisible();
  // Text that is cut off makes scrollWidth larger than clientWidth: 300 in a box of 280 would give
  // 20. Zero means that the whole title fits.
  expect(await title.evaluate(({scrollWidth, clientWidth}) => scrollWidth - clientWidth)).toBe(0);
});

test('objects whose names differ at the end are told apart on a narrow phone', async ({page}) => {
  await page.setViewportSize({width: 360, height: 780});
  await openTabs(page);
  // One short name and one that is far too long for a single line; in both, what tells the place
  // apart stands at the end and is lost first when a name is cut.
  const names = [
    'Красноармейская 15, кв. 12',
    'Жилой комплекс «Северное сияние», корпус 3, секция Б, этажи 14-17',
  ];
  await page.evaluate(sites => {
    const {appDb, ledger, seedDeps} = app;
    const payment = {kind: 'in', category: 'customer_payment', op_date: '2026-03-10'} as const;
    for (const name of sites) {
      // Each object gets a payment of 123 456 ₽, so its name is tested on an object that has money
      // to show, not on an empty one.
      const object_id = ledger.createObject(appDb, {name}, seedDeps);
      ledger.createCashOp(appDb, {...payment, object_id, amount: 123_456_00}, seedDeps);
    }
  }, names);
  await page.getByRole('tab', {name: 'Объекты'}).click();
  const expectWhole = async (name: string) => {
    const shownName = page.getByText(name, {exact: true}).filter({visible: true});
    // The tab before it names them, too.
    await expect(shownName).toHaveCount(1);
    // Both directions are compared: a name kept to one line overflows in width, while one kept to
    // a number of lines overflows in height.
    const cut = await shownName.evaluate(
      text => text.scrollWidth > text.clientWidth || text.scrollHeight > text.clientHeight,
    );
    expect(cut).toBe(false);
  };
  for (const name of names) await expectWhole(name);
  await page.getByText(names[1]!, {exact: true}).filter({visible: true}).click();
  // Waiting for this heading makes sure that the object's screen is open, so the name measured
  // next is the one shown there and not the one in the list.
  await expect(page.getByRole('heading', {level: 1, name: 'Объект'})).toBeVisible();
  await expectWhole(names[1]!);
});
