/*
 * Drives the whole server through requests as a phone would send them. The first test walks a
 * table of bad requests and expects a status with a message in Russian; the others follow tokens,
 * content packs and feedback letters over several calls. Each test makes its own server, and the
 * refusals make one for each case, so numbers and versions never carry over.
 */
import {expect, test} from 'vitest';
import {ContentResponseSchema} from '#/server/formats/content';
import {bareDevice, formOf} from '../tests/server/device';
import {JPEG, PNG, WEBP} from '../tests/server/pictures';
import {ENDPOINT, testStandIn} from '../tests/server/stand-in';

const LETTER = {text: 'Не вижу склад', screen: 'menu', can_reply: 'true', app_version: '1.0.0'};
/**
 * The detail has to open with a capitalised Cyrillic word followed by a space, which a bare error
 * code or an English library message would fail.
 */
const IN_RUSSIAN = {detail: expect.stringMatching(/^[А-Я][а-я]* /) as string};

// The sizes sit just past or well over a limit: 5_242_881 bytes is 5 MiB and one more. Twenty zero
// bytes match no picture format, so they are refused by content and not by size.
test.each<[string, number, string, unknown]>([
  ['an unknown path', 404, 'GET /nothing', undefined],
  ['a body that is no JSON', 422, 'POST /auth/request', '{'],
  ['a missing field', 422, 'POST /auth/request', {phone: '9001234567'}],
  ['the channel "test"', 422, 'POST /auth/request', {phone: '9001234567', channel: 'test'}],
  ['a short number', 422, 'POST /auth/request', {phone: '900', channel: 'sms'}],
  ['a NUL in an address', 422, 'POST /auth/email/request', {email: 'ivan@mail.example\0'}],
  ['a huge body', 413, 'POST /auth/request', 'x'.repeat(70_000)],
  ['a bad query', 422, 'GET /content?since=x', undefined],
  ['no account', 403, 'GET /account/source', undefined],
  ['a body that is no form', 422, 'POST /feedback', LETTER],
  ['an empty letter', 422, 'POST /feedback', formOf({...LETTER, text: ' '})],
  ['no picture', 415, 'POST /feedback', formOf(LETTER, [['file', new Uint8Array(20)]])],
  ['a huge picture', 413, 'POST /feedback', formOf(LETTER, [['file', new Uint8Array(5_242_881)]])],
])('%s is refused with %i, in Russian', async (_name, status, address, body) => {
  const device = await bareDevice(testStandIn());
  expect(await device.send(address, body)).toEqual({status, body: IN_RUSSIAN});
});

test('only a known token gets in, and the server does not hold it', async () => {
  const standIn = testStandIn();
  const [device, other] = [await bareDevice(standIn), await bareDevice(standIn)];
  // The rows of the table are searched as one JSON text, so the raw token would be found in
  // whichever column it stood.
  expect(JSON.stringify(standIn.services.store.all('SELECT * FROM devices'))).not.toContain(
    device.token,
  );
  standIn.forgetToken(device.token);
  expect(await device.send('GET /me')).toEqual({status: 401, body: IN_RUSSIAN});
  // A request with no token at all is refused like one with a forgotten token, while the other
  // device keeps its access.
  expect((await standIn.fetch(`${ENDPOINT}/me`)).status).toBe(401);
  expect((await other.send('GET /me')).status).toBe(200);
});

test('content gives the packs above the version that the phone holds', async () => {
  const standIn = testStandIn();
  const device = await bareDevice(standIn);
  const since = async (held: number) =>
    ContentResponseSchema.parse((await device.send(`GET /content?since=${held}`)).body);
  const {version, packs} = await since(0);
  expect(packs).toContainEqual(expect.objectContaining({kind: 'preset', key: 'electrical'}));
  expect(await since(version)).toEqual({version, packs: []});

  // The same pack one version higher: a phone at the former version gets just this pack, and a
  // full fetch still counts as many packs, since the newer one takes the place of the older.
  const newer = {...packs[0]!, version: version + 1};
  standIn.publishPack(newer);
  expect(await since(version)).toEqual({version: version + 1, packs: [newer]});
  expect((await since(0)).packs).toHaveLength(packs.length);
});

test('a letter sent again keeps its number and takes the newer text', async () => {
  const standIn = testStandIn();
  const device = await bareDevice(standIn);
  const send = async (fields: object, picture: typeof PNG) =>
    (await device.send('POST /feedback', formOf({...LETTER, ...fields}, [['file', picture]]))).body;
  // Sixteen characters 250 times make 4000, with line breaks among them.
  const longest = 'строка,\nещё одна'.repeat(250);
  expect(await send({client_id: 'a'}, PNG)).toEqual({id: 1});
  expect(await send({}, JPEG)).toEqual({id: 2});
  expect(await send({client_id: 'a', text: longest}, WEBP)).toEqual({id: 1});
  // Letters without a `client_id` are new each time, even with the same text and picture. The
  // repeat of 'a' used up no number, so this one is 3.
  expect(await send({}, JPEG)).toEqual({id: 3});
  expect(standIn.letters()).toMatchObject([{text: longest, screenshot: WEBP}, {id: 2}, {id: 3}]);
});
