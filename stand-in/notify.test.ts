import {expect, test} from 'vitest';
import type {NotifyPrefs} from '#/server/formats/notify';
import {bareDevice, DATA_ID} from '../tests/server/device';
import {testStandIn} from '../tests/server/stand-in';

const PHONE = '+79001234567';

type Device = Awaited<ReturnType<typeof bareDevice>>;

const prefsOf = async (device: Device) =>
  (await device.send<NotifyPrefs>('GET /notify/prefs')).body;
/**
 * Relies on the order of the groups in the answer; the first test checks that the third one is
 * "news".
 */
const newsOf = async (device: Device) => (await prefsOf(device)).groups[2];
const choose = (device: Device, groups: unknown) => device.send('PUT /notify/prefs', {groups});

test("choices are the account's, and the device's while nobody is signed in", async () => {
  const standIn = testStandIn();
  // Only the second is signed in, so the first one's choice is kept for the device and the second
  // one's for the account.
  const [first, second] = [await bareDevice(standIn), await bareDevice(standIn, PHONE)];
  await choose(first, {news: {phone: false}});
  await choose(second, {news: {max: true}});
  // A patch changes just what it names: `max` from the patch before is still on when the first
  // device signs in to this account.
  const answer = await choose(second, {news: {email: true}, brigade: {phone: false}});
  expect(answer.body).toEqual(await prefsOf(second));

  await first.prove(PHONE, '/auth/verify');
  expect(await newsOf(first)).toMatchObject({id: 'news', phone: true, max: true, email: true});
  await first.send('POST /auth/delete-account', {confirm: 'УДАЛИТЬ'});
  // With the account gone the first device is back at its own choice, phone off, while the second,
  // which made none of its own, falls back to the defaults.
  expect(await newsOf(first)).toMatchObject({phone: false, max: false});
  expect(await newsOf(second)).toMatchObject({phone: true, max: false});
});

// Each patch also carries a valid change to "news". An unknown group, a value that isn't a boolean
// or an unknown channel must make the whole patch fail, not just its own part.
test.each([{other: {phone: true}}, {brigade: {phone: 1}}, {brigade: {sms: true}}])(
  'nothing is kept of a patch with %j',
  async wrong => {
    const device = await bareDevice(testStandIn());
    expect((await choose(device, {news: {phone: false}, ...wrong})).status).toBe(422);
    expect(await newsOf(device)).toMatchObject({phone: true});
  },
);

test('the channels are those that the account has bound', async () => {
  const standIn = testStandIn();
  const device = await bareDevice(standIn, PHONE);
  expect((await prefsOf(device)).channels).toEqual({max: false, email: false});
  type Started = {token: string; confirm_code: string};
  const {token, confirm_code} = (await device.send<Started>('POST /auth/max/start', {})).body;
  // Plays the user's part in the messenger; the device learns of it by asking for the status with
  // its token.
  standIn.confirmMax(confirm_code, PHONE);
  await device.send('POST /auth/max/status', {token, data_id: DATA_ID});
  expect((await prefsOf(device)).channels).toEqual({max: true, email: false});
  await device.prove('ivan@mail.example', '/auth/email/verify');
  // Proving the address turns `email` on and `max` off, so the channels aren't summed up over the
  // sign-ins of a device.
  expect((await prefsOf(device)).channels).toEqual({max: false, email: true});
});

test('a device has one token of a provider, and a token one device', async () => {
  const standIn = testStandIn();
  const [first, second] = [await bareDevice(standIn), await bareDevice(standIn)];
  const put = async (device: Device, provider: string, token: string) =>
    (await device.send('PUT /push/token', {provider, token})).status;
  await put(first, 'fcm', 'old');
  await put(first, 'fcm', 'new');
  expect((await prefsOf(first)).push).toBe(true);
  // The same token from another device moves there, which leaves the first without push.
  await put(second, 'fcm', 'new');
  expect((await prefsOf(first)).push).toBe(false);

  expect(await put(second, 'apns', 'a')).toBe(422);
  expect(await put(second, 'fcm', '')).toBe(422);
  expect(await put(second, 'fcm', 'x'.repeat(4097))).toBe(422);
  // The first device has no token left, yet deleting succeeds and doesn't touch the one that the
  // second now holds.
  expect((await first.send('DELETE /push/token?provider=fcm')).status).toBe(204);
  expect(standIn.pushTokens()).toEqual([{deviceId: 2, provider: 'fcm', token: 'new'}]);
});
