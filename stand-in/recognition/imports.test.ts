import {expect, test} from 'vitest';
import {CALLER_ADDRESS} from '../frame/callers';
import {formOf} from '../../tests/server/device';
import {testPhone} from '../../tests/server/phone';
import {PDF} from '../../tests/server/pictures';
import {ENDPOINT, testStandIn} from '../../tests/server/stand-in';

const CONTEXT = {works: [{id: 'socket', name: 'Розетка', unit: 'шт', price: 100}], materials: []};
const WORK = {name: 'Розетка', work_match: 'socket', unit: 'шт', price: 500, confidence: 1};
const READING = {works: [{...WORK, src: [1]}], materials: [], norms: [], warnings: []};
const NUMBER = '9001234567';

async function setUp() {
  const standIn = testStandIn();
  const {client} = await testPhone(standIn, {signedInAs: NUMBER});
  const open = () => client.importSession(CONTEXT);
  // `from` stands for the uploader's network address, by which wrong codes are counted.
  const upload = async (code: string, file = PDF, from = '192.0.2.1') => {
    const body = formOf({code}, [['files', file]]);
    const headers = {[CALLER_ADDRESS]: from};
    const reply = await standIn.fetch(`${ENDPOINT}/import`, {method: 'POST', headers, body});
    return {status: reply.status, page: await reply.text()};
  };
  const deliver = async () => {
    standIn.model.script('price_import', READING);
    await upload((await open()).code);
  };
  return {standIn, client, open, upload, deliver};
}

test('a code serves one upload, which is read with the context of its session', async () => {
  const {standIn, client, open, upload} = await setUp();
  const {code, display, url} = await open();
  expect(display).toBe(`${code.slice(0, 3)} ${code.slice(3)}`);
  expect(await (await standIn.fetch(url)).text()).toContain('<form');

  // Nine zero bytes are no readable file. The refusal leaves the session in place, so the same
  // code works below.
  expect((await upload(display, new Uint8Array(9))).status).toBe(415);
  standIn.model.script('price_import', READING, READING);
  // Both uploads find the session before either has finished, so both ask the model, hence two
  // scripted answers. The first to finish removes the session, and the other gets 404. Sorting
  // makes the check independent of which one wins.
  const twins = await Promise.all([upload(display), upload(code)]);
  expect(twins.map(({status}) => status).sort()).toEqual([200, 404]);
  expect((await upload(code)).page).toContain('Код не подошёл');
  expect(await client.importPending()).toMatchObject([
    {result: {...READING, files: [{n: 1, name: 'a.jpg'}]}},
  ]);
});

test('a code lasts ten minutes, and ten wrong ones shut the page for as long to whoever sent them', async () => {
  const {standIn, open, upload} = await setUp();
  const old = await open();
  standIn.moveClock(600);
  // The session expires at second 600 and has to be later than now, so at exactly 600 it is
  // refused. This is also the first of the ten misses.
  expect((await upload(old.code)).status).toBe(404);
  for (let n = 0; n < 9; n++) expect((await upload('"><b>')).page).not.toContain('<b>');

  standIn.moveClock(300);
  const {code} = await open();
  // Even a right code is refused now, as the misses are looked at before the code. The next upload
  // comes from another address and gets through.
  expect((await upload(code)).status).toBe(429);
  standIn.model.script('price_import', READING);
  expect((await upload((await open()).code, PDF, '192.0.2.2')).status).toBe(200);
  // It is now 600 seconds since the misses, while the code from second 900 runs until 1500.
  standIn.moveClock(300);
  standIn.model.script('price_import', READING);
  expect((await upload(code)).status).toBe(200);
});

test('results are those of the device and its account, and no id comes twice', async () => {
  const {standIn, client, deliver} = await setUp();
  await deliver();
  await deliver();
  standIn.moveClock(120);
  // The same number on another device: it shares the account but not the device, so it sees the
  // results through account_id.
  const second = (await testPhone(standIn, {signedInAs: NUMBER})).client;
  const stranger = (await testPhone(standIn)).client;
  const ids = async (own: typeof client) => (await own.importPending()).map(({id}) => id);

  // Result 1 isn't the stranger's, so nothing is deleted and no error comes back; the list of
  // `second` below still has it.
  await stranger.importConsume(1);
  expect(await ids(stranger)).toEqual([]);
  expect(await ids(second)).toEqual([1, 2]);
  await second.importConsume(2);
  // Consuming a result that has already gone is no error either, so a phone may repeat the
  // request.
  await second.importConsume(2);
  // Result 2 was the newest and is deleted, yet the next one gets 3.
  await deliver();
  expect(await ids(client)).toEqual([1, 3]);
});

test('a result that nobody takes is deleted after a day', async () => {
  const {standIn, client, deliver} = await setUp();
  await deliver();
  // At 86,399 seconds the first result is still there; one second later its age is exactly a day
  // and it goes.
  standIn.moveClock(24 * 60 * 60 - 1);
  await deliver();
  expect(await client.importPending()).toMatchObject([{id: 1}, {id: 2}]);
  standIn.moveClock(1);
  expect(await client.importPending()).toMatchObject([{id: 2}]);
  // Looks into the table itself, to tell a deleted row from one that is merely left out of the
  // reply.
  expect(standIn.services.store.all('SELECT id FROM import_results')).toMatchObject([{id: 2}]);
});

test('a deleted account takes its sessions and results with it', async () => {
  const {client, open, upload, deliver} = await setUp();
  await deliver();
  const {code} = await open();
  // The device remains and may still ask, but the rows that name the account went with it,
  // although they name the device too.
  await client.authDeleteAccount('УДАЛИТЬ');
  expect(await client.importPending()).toEqual([]);
  expect((await upload(code)).status).toBe(404);
});

test('without a model there is no session', async () => {
  const {standIn, open} = await setUp();
  standIn.services.model = null;
  await expect(open()).rejects.toMatchObject({status: 409});
});

test('a long list from a computer is read in pieces, of which one may fail once', async () => {
  const {standIn, client, open, upload} = await setUp();
  // 120 lines make three pieces of 40. The first scripted answer holds no JSON, so one piece is
  // asked again, which makes four questions.
  const lines = Array.from({length: 120}, (_, n) => `Розетка ${n};шт;${n}`).join('\n');
  standIn.model.script('price_import', 'Не вижу прайса', READING, READING, READING);
  await upload((await open()).code, new TextEncoder().encode(lines));
  const asked = standIn.model.calls.map(({messages}) => JSON.stringify(messages[1]));
  // The pattern wants a number and a semicolon after the word, so the «Розетка» of the context
  // isn't counted.
  expect(asked.map(text => text.match(/Розетка \d+;/g)?.length)).toEqual([40, 40, 40, 40]);
  const {works} = READING;
  expect(await client.importPending()).toMatchObject([
    {result: {works: [...works, ...works, ...works], files: [{n: 1}]}},
  ]);
});
