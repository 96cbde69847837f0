/*
 * Checks that a denied camera leads the receipt scanner to an explanation instead of a dead end.
 */
import {expect, test} from './fixtures';
import {shown} from './opening';
import {answer, button, openWithCable} from './receipt-steps';

// The first flag makes Chromium deny the request without a prompt; the second replaces the real
// camera, so none is needed.
test.use({
  launchOptions: {
    executablePath: process.env.CHROMIUM as string,
    args: ['--use-fake-ui-for-media-stream=deny', '--use-fake-device-for-media-stream'],
  },
});

test('a refused camera says where to allow it', async ({page}) => {
  await openWithCable(page);
  await button(page, 'Чек на склад').click();
  await button(page, 'Сканировать QR-код чека').click();
  await button(page, 'Разрешить камеру').click();
  await answer(page, 'Разрешите камеру в настройках телефона');
  await expect(shown(page, 'Камера нужна, чтобы прочитать QR-код чека.')).toBeVisible();
});
