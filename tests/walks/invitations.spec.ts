import type {Locator} from '@playwright/test';
import jsQR from 'jsqr';
import {inviteCrew, openHub, openOwner, openWorker} from './crews';
import {fakeDevices} from './devices';
import {CAMERA_FILE, holdCodeToCamera, holdPictureToCamera} from './fake-camera';
import {expect, test} from './fixtures';
import {shown} from './opening';
import {answer, button} from './steps';

test.use({...fakeDevices({picture: CAMERA_FILE}), permissions: ['camera']});

const SIDE = 400;

/** What the screen shows there, stretched to a square: four bytes a point. */
async function photograph(picture: Locator): Promise<Uint8ClampedArray> {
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
      return canvas.getImageData(0, 0, side, side).data.join();
    },
    [png, SIDE] as const,
  );
  return Uint8ClampedArray.from(points.split(','), Number);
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
  const field = worker.getByLabel('Код приглашения').filter({visible: true});
  await field.fill('aaaaaa-0aaaaaa');
  await button(worker, 'Присоединиться').click();
  await expect(shown(worker, 'Код не найден или уже не действует')).toBeVisible();
  await expect(field).toHaveValue('AAAAAA-AAAAAA');

  holdCodeToCamera('https://example.org/menu');
  await button(worker, 'Сканировать QR').click();
  await expect(worker.getByRole('dialog')).toContainText('Это не приглашение в бригаду');
  await worker.evaluate(() => app.router.back());
  await answer(worker, 'Наведите на QR приглашения от владельца.', 'Ещё раз');

  holdPictureToCamera(SIDE, (x, y) => qr[(y * SIDE + x) * 4]! < 128);
  await button(worker, 'Сканировать QR').click();
  await expect(field).toHaveValue(code);
  await button(worker, 'Присоединиться').click();
  await expect(shown(worker, 'Приглашение принято. Объектов: 1.')).toBeVisible();
  await worker.goBack();
  await expect(shown(worker, '«Электрики»')).toBeVisible();

  await owner.reload();
  await expect(shown(owner, 'Бригада не найдена: возможно, приглашение уже принято')).toBeVisible();
});

test("the objects' list shows each crew as soon as it is invited", async ({page, standIn}) => {
  await openOwner(page, standIn);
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
