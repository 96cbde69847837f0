/*
 * Walks through letting a computer into the owner's cabinet from the phone: by a code that is
 * typed or scanned, by a number chosen in a sheet, and by denying a request. The page plays the
 * phone, while standIn plays the server and the computers, which tell through isIn whether they
 * have been let in. The tests sign in first, then have a computer ask, act on the phone, and
 * compare both sides. Faults are set on standIn just before the tap that should meet them.
 */
import type {Page} from '@playwright/test';
import {OFFICE_PC} from '../server/cabinet-controls';
import type {ControlledStandIn} from '../server/controls';
import {openHub} from './crews';
import {fakeDevices} from './devices';
import {CAMERA_FILE, holdCodeToCamera} from './fake-camera';
import {expect, test} from './fixtures';
import {expectReady, openTabs, shown} from './opening';
import {signIn} from './signing-in';
import {answer, button} from './steps';

test.use({...fakeDevices({picture: CAMERA_FILE}), permissions: ['camera']});

const OWNER = '+79001234567';

const sheetOf = (page: Page) => page.getByRole('dialog', {name: 'Вход в кабинет на компьютере'});

/** Past the ledger, which would open it for the team at once. */
const addUnopenedObject = (page: Page) =>
  page.evaluate(() => {
    const now = app.seedDeps.now();
    app.expoDb.getAllSync(
      `INSERT INTO objects (id, created_at, updated_at, name) VALUES (?, ?, ?, 'Дом')`,
      [app.seedDeps.newId(), now, now],
    );
  });

/**
 * Names of the objects in all spaces, so an equal comparison with one name also proves that
 * nothing was sent twice.
 */
const objectsOnServer = (standIn: ControlledStandIn) =>
  standIn
    .spaces()
    .flatMap(space => standIn.spaceRecords(space.id))
    .flatMap(({entity, data}) => (entity === 'objects' ? [data.name] : []));

test('a computer is let in by its code and sees the objects, and all are signed out at once', async ({
  page,
  standIn,
}) => {
  await openTabs(page);
  await signIn(page, standIn, OWNER);
  // A second computer that is in from the start. It shows at the end that signing out reaches
  // further than the computer approved in this test.
  const remembered = standIn.cabinet.letIn(OWNER);
  await openHub(page);
  await page.getByRole('button', {name: /^Кабинет на компьютере - в Аккаунте/}).click();
  await expect(shown(page, 'Компьютеры с доступом', {exact: true})).toBeVisible();

  const field = page.getByLabel('Код с компьютера');
  // The Cyrillic ж is dropped, which leaves nine letters of the ten needed, so the button stays
  // disabled. One more "a" completes the code, and the field shows it in capitals as AAAAA-AAAAA.
  await field.fill('aaaaa-жaaaa');
  await expect(button(page, 'Проверить код')).toBeDisabled();
  await field.press('a');
  await button(page, 'Проверить код').click();
  await answer(page, 'Код не найден или устарел - обновите страницу на компьютере');
  await expect(field).toHaveValue('AAAAA-AAAAA');

  const {code, computer} = standIn.cabinet.showCode({user_agent: 'Safari, macOS', ip_net: null});
  holdCodeToCamera(`varnek-lk:${code}`);
  await button(page, 'Сканировать QR с экрана ПК').click();
  await expect(shown(page, 'Браузер: Safari, macOS')).toBeVisible();
  await expect(shown(page, 'Сеть: не определена')).toBeVisible();
  await expect(field).toHaveValue(code);
  // Scanning fills the field and shows which computer asks, but lets nobody in before the owner
  // confirms.
  expect(computer.isIn()).toBe(false);

  await addUnopenedObject(page);
  // The first approval must end in the message about the connection, and the second, with the same
  // code, in success. That is why approve is a function and is called twice.
  standIn.faults.loseAnswer('/razu/portal/approve');
  const approve = async () => {
    await button(page, 'Подтвердить вход').click();
    await answer(page, 'Пустить этот компьютер в кабинет?', 'Подтвердить');
  };
  await approve();
  await answer(page, 'Нет связи с сервером');
  await approve();
  await expect(shown(page, 'Компьютер подключён. Вернитесь в браузер.')).toBeVisible();
  await expect(field).toHaveValue('');
  expect(computer.isIn()).toBe(true);
  // The object was written past the ledger, so its arrival on the server shows that letting a
  // computer in opens the objects for it.
  await expect.poll(() => objectsOnServer(standIn)).toEqual(['Дом']);

  await button(page, 'Выйти из всех кабинетов на ПК').click();
  await answer(page, 'Завершить все сессии кабинета?', 'Выйти');
  await expect(
    shown(page, 'Все сессии на компьютерах завершены, компьютеры забыты.'),
  ).toBeVisible();
  await expect(button(page, 'Отозвать')).toBeHidden();
  expect([computer.isIn(), remembered.isIn()]).toEqual([false, false]);
});

test('a computer that is let in by its number sees the objects', async ({page, standIn}) => {
  await openTabs(page);
  await signIn(page, standIn, OWNER);
  const {number} = standIn.cabinet.askSignIn(OWNER);
  // No screen of team data is in sight here, which would open the object with a pass of its own.
  await page.goto('/more');
  await expect(sheetOf(page)).toBeVisible();
  // Added once the sheet is up, so what happens at the start of the page can't be what sends it.
  await addUnopenedObject(page);

  await button(page, `Число ${number}`).click();
  await expect.poll(() => objectsOnServer(standIn)).toEqual(['Дом']);
});

test('a stranger’s sign-in waits for a tab and is denied, within reach in the largest text', async ({
  page,
  standIn,
}) => {
  await page.setViewportSize({width: 360, height: 640});
  await openTabs(page);
  await signIn(page, standIn, OWNER);
  await page.getByRole('tab', {name: 'Ещё'}).click();
  await page.getByRole('button', {name: /^Настройки/}).click();
  // Five steps to the right on the first slider, with a narrow screen and a browser name of 200
  // wide letters, make the sheet as crowded as this test needs.
  for (let i = 0; i < 5; i++) await page.getByRole('slider').first().press('ArrowRight');
  await button(page, 'Применить').click();
  await expect(button(page, 'Применено')).toBeVisible();

  const {computer} = standIn.cabinet.askSignIn(OWNER, {...OFFICE_PC, user_agent: 'Ш'.repeat(200)});
  // Listening begins before the page is opened. Once this answer has come, a hidden sheet means
  // that it is held back on this screen, not that the request is still unknown.
  const polled = page.waitForResponse(/portal\/requests$/);
  await page.goto('/account');
  await expectReady(page);
  await polled;
  await expect(button(page, 'Проверить код')).toBeVisible();
  const sheet = sheetOf(page);
  await expect(sheet).toBeHidden();
  // Back among the tabs the sheet may appear, and the tap on the deny button below waits for it.
  await page.evaluate(() => app.router.dismissTo('/'));

  const deny = button(page, 'Это не я - отклонить');
  standIn.faults.dropRequest(/deny$/);
  await deny.click();
  await expect(sheet).toContainText('Не получилось отправить: нет связи с сервером.');
  const numbers = sheet.getByRole('button', {name: /^Число \d\d$/});
  await expect(numbers).toHaveCount(3);
  for (const control of [...(await numbers.all()), deny]) {
    // A ratio of 1 demands that the whole control is in view, without scrolling.
    await expect(control).toBeInViewport({ratio: 1});
  }
  await deny.click();
  await expect(sheet).toContainText('Вход отклонён.');
  // The sheet goes away by itself after the denial, for which it gets 15 seconds.
  await expect(sheet).toBeHidden({timeout: 15_000});
  expect(computer.isIn()).toBe(false);
});
