/*
 * Takes an invitation to a crew from the owner's phone to the worker's and checks what each side
 * sees. The owner's page makes the code with inviteCrew; a second page, from anotherPhone, uses
 * it, first as a QR photographed off the owner's screen and held to a fake camera, then as a link
 * opened directly. What the camera sees has to be set before the scan button is pressed. The last
 * test stays with the owner and reads the list of objects after each invitation.
 */
import type {Locator, Page} from '@playwright/test';
import jsQR from 'jsqr';
import {inviteCrew, openHub, openOwner, openWorker, output, volume, waitingOf} from './crews';
import {fakeDevices} from './devices';
import {CAMERA_FILE, holdCodeToCamera, holdPictureToCamera} from './fake-camera';
import {expect, test} from './fixtures';
import {expectReady, shown} from './opening';
import {provePhone} from './signing-in';
import {answer, button, field} from './steps';

test.use({...fakeDevices({picture: CAMERA_FILE}), permissions: ['camera']});

/**
 * Side in pixels of the square that photograph draws, jsQR reads and holdPictureToCamera paints.
 * The three have to agree, because a point is found by its index: 400 × 400 points at four bytes
 * make 640 000 values.
 */
const SIDE = 400;

/** What the screen shows there, stretched to a square: four bytes a point. */
async function photograph(picture: Locator): Promise<Uint8ClampedArray> {
  // Spread into plain numbers to travel to the page as an argument of evaluate. The page builds
  // the bytes again and decodes the PNG itself, so no image decoder is needed on the test's side.
  const png = [...(await picture.screenshot())];
  const points = await picture.page().evaluate(
    async ([bytes, side]) => {
      const canvas = new OffscreenCanvas(side, side).getContext('2d')!;
      canvas.drawImage(
        await createImageBitmap(new Blob([new Uint8Array(bytes)])),
        0,
        0,
        side,
        side,
      );
      // The values come back joined into one string, which is split into numbers again outside the
      // page.
      return canvas.getImageData(0, 0, side, side).data.join();
    },
    [png, SIDE] as const,
  );
  return Uint8ClampedArray.from(points.split(','), Number);
}

/** Presses of buttons, and the fields that were chosen to type in. */
async function countTaps(page: Page): Promise<() => number> {
  // The count lives in the test's process, not in the page, so a navigation doesn't reset it. Call
  // this before the first goto: an init script runs only in documents loaded after it was added.
  let taps = 0;
  await page.exposeFunction('tapped', () => taps++);
  await page.addInitScript(() => {
    const tapped = () => void (window as unknown as {tapped: () => void}).tapped();
    const isField = (event: Event) => event.target instanceof HTMLInputElement;
    // Choosing a field by tap raises both a click and a focusin, so clicks on fields are left out
    // and the tap counts once. Listening in the capture phase also catches a click whose handler
    // stops it from going further.
    document.addEventListener('click', event => !isField(event) && tapped(), true);
    document.addEventListener('focusin', event => isField(event) && tapped(), true);
  });
  return () => taps;
}

test("the QR on the owner's screen takes a worker into the crew, and works once", async ({
  page: owner,
  baseURL,
  standIn,
  anotherPhone,
}) => {
  await owner.emulateMedia({colorScheme: 'dark'});
  await openOwner(owner, standIn);
  const code = await inviteCrew(owner);
  const qr = await photograph(owner.getByRole('img', {name: 'QR-код'}));
  expect(jsQR(qr, SIDE, SIDE)?.data).toBe(`${baseURL}/j/${code}`);

  const worker = await anotherPhone();
  await openWorker(worker, standIn);
  await openHub(worker);
  await worker.getByRole('button', {name: /^Присоединиться к чужой бригаде/}).click();
  const codeField = worker.getByLabel('Код приглашения').filter({visible: true});
  // The field puts right what is typed: letters become capitals and the zero is dropped, so
  // aaaaaa-0aaaaaa turns into AAAAAA-AAAAAA. The code is well formed but unknown, which brings the
  // refusal.
  await codeField.fill('aaaaaa-0aaaaaa');
  await button(worker, 'Присоединиться').click();
  await expect(shown(worker, 'Код не найден или уже не действует')).toBeVisible();
  await expect(codeField).toHaveValue('AAAAAA-AAAAAA');

  holdCodeToCamera('https://example.org/menu');
  await button(worker, 'Сканировать QR').click();
  await expect(worker.getByRole('dialog')).toContainText('Это не приглашение в бригаду');
  await worker.evaluate(() => app.router.back());
  await answer(worker, 'Наведите на QR приглашения от владельца.', 'Ещё раз');

  // The red byte of a point stands at (y × 400 + x) × 4, so x 3 and y 2 give 3212. A value below
  // 128 counts as dark, which turns the photograph back into two colours.
  holdPictureToCamera(SIDE, (x, y) => qr[(y * SIDE + x) * 4]! < 128);
  await button(worker, 'Сканировать QR').click();
  await expect(codeField).toHaveValue(code);
  await button(worker, 'Присоединиться').click();
  await expect(shown(worker, 'Бригада «Электрики»')).toBeVisible();
  await openHub(worker);
  await expect(shown(worker, '«Электрики»')).toBeVisible();

  // The worker has joined by now, so the owner's reloaded screen has to say that this invitation
  // no longer stands.
  await owner.reload();
  await expect(shown(owner, 'Бригада не найдена: возможно, приглашение уже принято')).toBeVisible();
});

test('an invited worker gets from the link to his first record without a question of the first start', async ({
  page: owner,
  standIn,
  anotherPhone,
}) => {
  await openOwner(owner, standIn);
  const code = await inviteCrew(owner);
  const worker = await anotherPhone();
  const taps = await countTaps(worker);
  await worker.goto(`/j/${code}`);
  await expectReady(worker);
  await button(worker, 'Войти в аккаунт').click();
  await provePhone(worker, standIn, '+79005550007', 'Подтвердить');
  await button(worker, 'Присоединиться').click();
  await button(worker, 'Выработка вручную').first().click();
  await volume(worker).fill('10');
  await button(worker, 'Провести выработку').click();
  await expect.poll(() => waitingOf(worker)).toHaveLength(1);
  // Five taps are made right here: sign in, join, open the form, choose the volume field and book.
  // That leaves four at most for the sign-in steps and for focus that the app itself moves into a
  // field.
  expect(taps()).toBeLessThan(10);

  await worker.evaluate(() => app.router.dismissTo('/'));
  await expect(worker.getByRole('tab', {name: 'Главная', selected: true})).toBeVisible();
  await worker.evaluate(() => app.router.push('/object/new'));
  // Spaces at the ends and a small first letter must not make a second object, so this name has to
  // be met as the crew's «Дом». The query at the end proves that only one row exists.
  await field(worker, 'Название *').fill(' дом ');
  await button(worker, 'Создать объект').click();
  await answer(worker, '«Дом» у вас уже есть', 'Открыть объект бригады');
  await expect(output(worker, 10)).toBeVisible();
  const objects = () => worker.evaluate(() => app.expoDb.getAllSync('SELECT name FROM objects'));
  expect(await objects()).toEqual([{name: 'Дом'}]);
});

test("the objects' list shows each crew as soon as it is invited", async ({page, standIn}) => {
  await openOwner(page, standIn);
  // Each pair holds the crew to invite and the label expected after it. The second pass expects
  // both names, in the order of inviting, so a list that kept its first state would fail.
  for (const [crew, crews] of [
    ['Электрики', 'Электрики'],
    ['Сантехники', 'Электрики, Сантехники'],
  ]) {
    await inviteCrew(page, crew);
    await page.evaluate(() => app.router.dismissTo('/objects'));
    await expect(
      page.getByRole('button', {name: /рассчитались/}).getByLabel(`Бригады: ${crews}`),
    ).toBeVisible();
  }
});
