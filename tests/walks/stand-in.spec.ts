import type {Page} from '@playwright/test';
import {expect, test} from './fixtures';
import {openApp} from './opening';
import {signIn} from './signing-in';

/**
 * Boils a reply down to its status and top-level keys, as in '404 detail'. A body that isn't JSON
 * gives 'broken', and a failed fetch 'no answer'.
 */
function ask(page: Page, path: string): Promise<string> {
  return page.evaluate(async address => {
    const reply = await fetch(address, {method: 'POST', body: '{}'}).catch(() => null);
    if (!reply) return 'no answer';
    const body = await reply.json().then(Object.keys, () => ['broken']);
    return `${reply.status} ${body.join()}`;
  }, `/api/kelo${path}`);
}

test("the server answers from the app's origin, and its faults reach the browser", async ({
  page,
  standIn,
}) => {
  const path = '/register-device';
  await page.goto('/metadata.json');
  expect(await ask(page, '/nothing')).toBe('404 detail');

  // Faults set for a path are used up one per request, in the order they were set, so the four
  // asks below meet them in turn.
  standIn.faults.loseAnswer(path);
  standIn.faults.cutBody(path, 'break');
  standIn.faults.answer(path, 500, {detail: 'Сбой'});
  const held = standIn.faults.hold(path);
  expect(await ask(page, path)).toBe('no answer');
  expect(await ask(page, path)).toBe('200 broken');
  expect(await ask(page, path)).toBe('500 detail');
  const late = ask(page, path);
  await held.arrived;
  held.release();
  expect(await late).toBe('200 device_token');
  // The request whose answer was lost counts too.
  expect(standIn.requests(path)).toHaveLength(4);
});

test('the browsers of a walk are devices of one server', async ({page, anotherPhone, standIn}) => {
  const devices = [];
  for (const phone of [page, await anotherPhone()]) {
    await openApp(phone);
    await signIn(phone, standIn, '+79001234567');
    devices.push(await phone.evaluate(() => app.keloClient().me()));
  }
  const [first, second] = devices;
  expect(first?.account?.phone).toBe('+79001234567');
  expect(second?.account).toEqual(first?.account);
  expect(second?.device_id).not.toBe(first?.device_id);
});
