import {describe, expect, test} from 'vitest';
import {AccountViewSchema, MaxLoginStartSchema} from '#/server/formats/account';
import {bareDevice, DATA_ID, formOf} from '../../tests/server/device';
import {PNG} from '../../tests/server/pictures';
import {testStandIn} from '../../tests/server/stand-in';
import {phoneNumber} from './addresses';

const PHONE = '+79001234567';
const OTHER_PHONE = '+79007654321';
const EMAIL = 'ivan@mail.example';

// A leading 8 or 7 gives way to +7, and ten bare digits get +7 in front. '812 123-45-67' and '8
// 900 123-45-6' both have ten digits: the first is taken whole and becomes +78121234567, while the
// second counts as a number one digit short and gives null.
test.each([
  ['8 900 123-45-67', PHONE],
  ['+7 (900) 123-45-67', PHONE],
  ['9001234567', PHONE],
  [' 79001234567 ', PHONE],
  ['812 123-45-67', '+78121234567'],
  ['+998 90 123 45 67', '+998901234567'],
  ['+7 900 123-45-6', null],
  ['8 900 123-45-6', null],
  ['7 900 123-45-6', null],
  ['900123456x', null],
])('the number %s is %s', (typed, number) => {
  expect(phoneNumber(typed)).toBe(number);
});

describe('a code', () => {
  // Asks for a code by voice and returns it with helpers. verify gives the bare status and lets a
  // test swap the number or the device while the rest stays the same.
  async function codeSent() {
    const standIn = testStandIn();
    const device = await bareDevice(standIn);
    const request = () => device.send('POST /auth/request', {phone: PHONE, channel: 'voice'});
    const sent = await request();
    const verify = async (code: string, phone = PHONE, from = device) =>
      (await from.send('POST /auth/verify', {phone, code, data_id: DATA_ID})).status;
    // This is the first code; a test that asks again has to read the newer one from lastCode
    // itself.
    return {standIn, device, sent, request, verify, code: standIn.lastCode(PHONE)};
  }

  test('signs in once, however number and code are typed', async () => {
    const {device, sent, verify, code} = await codeSent();
    expect(sent.body).toEqual({channel: 'voice', length: 4, expires_in: 300});
    // Blanks around the code and another spelling of the number are accepted, and the account
    // still shows the number in its normal form.
    expect(await verify(` ${code} `, '8 900 123-45-67')).toBe(200);
    const account = AccountViewSchema.parse(await device.account());
    expect(account).toEqual({phone: PHONE, email: null, support_id: expect.any(String) as string});
    // The first success has used the code up.
    expect(await verify(code)).toBe(400);
  });

  // Four wrong tries leave room for the right code, even in the last of its 300 seconds. A fifth
  // wrong try spoils the code at once, and so does reaching second 300 with no wrong tries at all.
  test.each([
    {wrongTries: 4, seconds: 299, status: 200},
    {wrongTries: 5, seconds: 0, status: 400},
    {wrongTries: 0, seconds: 300, status: 400},
  ])(
    'gets $status after $wrongTries wrong ones and $seconds s',
    async ({wrongTries, seconds, status}) => {
      const {standIn, verify, code} = await codeSent();
      for (let i = 0; i < wrongTries; i++) expect(await verify('wrong')).toBe(400);
      standIn.moveClock(seconds);
      expect(await verify(code)).toBe(status);
    },
  );

  test('holds for its device and address only, until the next one', async () => {
    const {standIn, request, verify, code} = await codeSent();
    expect(await verify(code, OTHER_PHONE)).toBe(400);
    expect(await verify(code, PHONE, await bareDevice(standIn))).toBe(400);
    // A new code can equal the old one by chance, and then the old one would rightly be accepted
    // below. Asking until they differ keeps the test steady.
    while (standIn.lastCode(PHONE) === code) await request();
    expect(await verify(code)).toBe(400);
    expect(await verify(standIn.lastCode(PHONE))).toBe(200);
  });
});

// field is the key that carries the address in the bodies of both routes, so one test body serves
// phone and e-mail.
test.each([
  {address: PHONE, route: '/auth/verify', request: '/auth/request', field: 'phone'},
  {address: EMAIL, route: '/auth/email/verify', request: '/auth/email/request', field: 'email'},
])(
  'the code for $address can be guessed ten times, however many codes and devices there are',
  async ({address, route, request, field}) => {
    const standIn = testStandIn();
    // Every guess comes from a new device and asks for a code first, so the limit that shows up
    // must belong to the address. Without an argument it types the code last sent to that address.
    const guess = async (code?: string) => {
      const device = await bareDevice(standIn);
      const sent = await device.send(`POST ${request}`, {[field]: address, channel: 'sms'});
      const typed = {[field]: address, code: code ?? standIn.lastCode(address), data_id: DATA_ID};
      return [sent.status, (await device.send(`POST ${route}`, typed)).status];
    };
    // The ten wrong guesses all fall on the same clock reading. The eleventh round is refused at
    // both steps, though it types the last code that was sent.
    for (let i = 0; i < 10; i++) expect(await guess('wrong')).toEqual([200, 400]);
    expect(await guess()).toEqual([429, 429]);
    // A device with another number in between must not lift the block on this address.
    await bareDevice(standIn, OTHER_PHONE);
    // The block ends 600 seconds after the guesses: at 599 both steps still give 429, and one
    // second later both pass.
    standIn.moveClock(599);
    expect(await guess()).toEqual([429, 429]);
    standIn.moveClock(1);
    expect(await guess()).toEqual([200, 200]);
  },
);

test('a bound e-mail leads into the same account', async () => {
  const standIn = testStandIn();
  const bound = await (await bareDevice(standIn, PHONE)).prove(EMAIL, '/auth/email/bind');
  expect(standIn.lastCode(EMAIL)).toMatch(/^\d{6}$/);
  // The blank and the capital letters must not make a second address. Equal bodies mean that the
  // support_id agrees too, so this is the very same account and not a twin.
  const entered = await (
    await bareDevice(standIn)
  ).prove(' Ivan@Mail.example', '/auth/email/verify');
  expect(entered.body.account).toMatchObject({phone: PHONE, email: EMAIL});
  expect(entered.body).toEqual(bound.body);
});

// Both devices enter by e-mail, so their account has no number yet. Adding one leaves the second
// device signed in; replacing it signs the second device out and keeps the one that made the
// change.
test('a first number keeps the other devices signed in, a changed one does not', async () => {
  const standIn = testStandIn();
  const [first, second] = [await bareDevice(standIn), await bareDevice(standIn)];
  for (const device of [first, second]) await device.prove(EMAIL, '/auth/email/verify');
  await first.prove(PHONE, '/auth/change-phone');
  expect(await second.account()).toMatchObject({phone: PHONE});
  await first.prove(OTHER_PHONE, '/auth/change-phone');
  expect(await second.account()).toBeNull();
  expect(await first.account()).toMatchObject({phone: OTHER_PHONE, email: EMAIL});
});

// Number and e-mail belong to one other account, so each row tries to take an address already in
// use. The second device shows that the 409 changed neither the account nor its sign-ins.
test.each([
  [OTHER_PHONE, '/auth/change-phone'],
  [EMAIL, '/auth/email/bind'],
])("another account's %s is refused, and nobody is signed out", async (address, path) => {
  const standIn = testStandIn();
  await (await bareDevice(standIn, OTHER_PHONE)).prove(EMAIL, '/auth/email/bind');
  const [first, second] = [await bareDevice(standIn, PHONE), await bareDevice(standIn, PHONE)];
  expect((await first.prove(address, path)).status).toBe(409);
  expect(await second.account()).toMatchObject({phone: PHONE, email: null});
});

test('a login through MAX waits for the right digits, on the device that started it', async () => {
  const standIn = testStandIn();
  const device = await bareDevice(standIn);
  const started = await device.send('POST /auth/max/start', {});
  const {token, confirm_code} = MaxLoginStartSchema.parse(started.body);
  const status = (from = device) => from.send('POST /auth/max/status', {token, data_id: DATA_ID});

  // Wrong digits leave the login pending, so the right ones still work afterwards.
  expect(standIn.confirmMax('wrong', PHONE)).toBe(false);
  expect((await status()).body).toEqual({state: 'pending'});
  expect(standIn.confirmMax(confirm_code, PHONE)).toBe(true);
  // Asked between the confirmation and the owner's next request: a stranger with the right token
  // gets 404 and does not use the confirmation up.
  expect((await status(await bareDevice(standIn))).status).toBe(404);
  const done = await status();
  expect(done.body).toMatchObject({state: 'done', account: {phone: PHONE}});
  expect(await status()).toEqual(done);

  await device.send('POST /auth/logout');
  // The login still says done after the logout, but the account in the reply is read afresh and is
  // null.
  expect((await status()).body).toEqual({state: 'done', account: null});
  standIn.moveClock(300);
  expect((await status()).status).toBe(410);
});

test('a claim and a logout can be repeated, and the token outlives the logout', async () => {
  const device = await bareDevice(testStandIn(), PHONE);
  const claim = () => device.send('POST /auth/claim-data', {data_id: 'a'.repeat(32)});
  const logOut = () => device.send('POST /auth/logout');
  const statuses = [];
  // The steps are awaited one by one because their order matters: both claims need the account
  // that the first logout takes away.
  for (const step of [claim, claim, logOut, logOut]) statuses.push((await step()).status);
  expect(statuses).toEqual([200, 200, 204, 204]);
  // The 403 asks for an account, so the device token itself was still recognised.
  expect(await claim()).toEqual({status: 403, body: {detail: 'Войдите в аккаунт'}});
});

test('the question about the source stands until the account has answered or skipped', async () => {
  const standIn = testStandIn();
  standIn.askSource();
  const [first, second] = [await bareDevice(standIn, PHONE), await bareDevice(standIn, PHONE)];
  expect((await second.send('GET /account/source')).body).toEqual({ask: true});
  // The first device skips and the question ends on the second, because the answer is kept by
  // account.
  await first.send('POST /account/source', {heard: 'skip'});
  expect((await second.send('GET /account/source')).body).toEqual({ask: false});
});

test('a deleted account takes all that was its own, and nothing else', async () => {
  const standIn = testStandIn();
  const {store} = standIn.services;
  const [first, second] = [await bareDevice(standIn, PHONE), await bareDevice(standIn, PHONE)];
  const other = await bareDevice(standIn, OTHER_PHONE);
  // Both accounts leave a letter with a picture, a consent event and a source answer, each marked
  // with its own name, so whatever remains shows whose it was.
  for (const [name, device] of Object.entries({first, other})) {
    const letter = {text: name, screen: 'menu', can_reply: 'true', app_version: '1'};
    await device.send('POST /feedback', formOf(letter, [['file', PNG]]));
    await device.send('POST /auth/consent', {kind: name, version: 2, event: 'given'});
    await device.send('POST /account/source', {heard: name});
  }
  // Letter 1 is the first account's, as the loop awaits one device after the other. The file name
  // must be read now, while the letter's row still exists.
  const {file} = store.get<{file: string}>('SELECT file FROM letters WHERE id = 1')!;

  expect((await first.send('POST /auth/delete-account', {confirm: 'да'})).status).toBe(400);
  // Blanks and small letters are forgiven in the confirming word, but another word is not.
  expect((await first.send('POST /auth/delete-account', {confirm: ' удалить '})).status).toBe(204);
  expect([await first.account(), await second.account()]).toEqual([null, null]);
  expect(await other.account()).toMatchObject({phone: OTHER_PHONE});
  expect(standIn.letters()).toMatchObject([{text: 'other'}]);
  expect(standIn.consentEvents()).toEqual([{kind: 'other', version: 2, event: 'given'}]);
  expect(standIn.sourceAnswers()).toEqual([{heard: 'other', note: null}]);
  // The picture itself must be gone, not only the row that named it.
  expect(() => store.files.read(file)).toThrow();
  expect(store.get('SELECT 1 FROM accounts WHERE phone = ?', PHONE)).toBeUndefined();
});
