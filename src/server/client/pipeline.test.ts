import {afterEach, beforeEach, describe, expect, test, vi} from 'vitest';
import {getSetting, setSetting} from '#/db/settings';
import {testPhone} from '../../../tests/server/phone';
import {JPEG} from '../../../tests/server/pictures';
import {testStandIn} from '../../../tests/server/stand-in';

const SILENT = {kind: 'network', message: 'сервер не ответил вовремя'};
const BROKEN = {
  kind: 'network',
  message: 'нет связи с сервером (TypeError: Network request failed)',
};

// `void` matters: Vitest treats a function returned from `beforeEach` as a cleanup, and a mock is
// a function.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks().useRealTimers());

async function connected() {
  const standIn = testStandIn();
  const phone = await testPhone(standIn, {consent: true});
  return {
    ...phone,
    standIn,
    faults: standIn.faults,
    paths: () => standIn.requests().map(({path}) => path),
  };
}

describe('the token', () => {
  test('is asked for once by calls that start together', async () => {
    const {client, paths} = await connected();
    const views = await Promise.all([client.me(), client.me(), client.me()]);
    expect(new Set(views.map(view => view.device_id)).size).toBe(1);
    expect(paths()).toEqual(['/register-device', '/me', '/me', '/me']);
  });

  test('is asked for again after a registration that failed', async () => {
    const {client, faults} = await connected();
    faults.answer('/register-device', 503);
    faults.answer('/register-device', 200, {device_token: 'short'});
    await expect(client.me()).rejects.toMatchObject({kind: 'server'});
    await expect(client.me()).rejects.toMatchObject({kind: 'invalid_output'});
    await expect(client.me()).resolves.toMatchObject({account: null});
  });

  test('is renewed when the server refuses it, and the body is sent again', async () => {
    const {client, db, deps, standIn, paths} = await connected();
    setSetting(db, 'device_token', '', deps);
    await client.sendFeedback({text: 'Спасибо', screen: 'menu', canReply: true});
    expect(paths()).toEqual(['/feedback', '/register-device', '/feedback']);
    expect(standIn.letters()).toMatchObject([{text: 'Спасибо'}]);
  });

  test('is renewed only once in a call', async () => {
    const {client, faults, paths} = await connected();
    await client.register();
    // `Infinity` keeps the refusal in place for every attempt. The call must stop after one
    // renewal, or it would go round without end.
    faults.answer('/me', 401, {detail: 'Кто вы?'}, Infinity);
    await expect(client.me()).rejects.toMatchObject({
      kind: 'rejected',
      status: 401,
      message: 'Кто вы?',
    });
    // The first path is the registration made by the test itself.
    expect(paths().slice(1)).toEqual(['/me', '/register-device', '/me']);
  });

  // The order of steps sets up the race. The request must arrive with the old token before the
  // sign-in stores a new one, and its refusal is let go afterwards. The client should then repeat
  // the call with the stored token and not replace it, which would lose the account.
  test('stays when the refusal of an earlier one comes after a sign-in', async () => {
    const {client, db, faults, signIn, standIn} = await connected();
    await client.register();
    standIn.forgetToken();
    const refusal = faults.hold('/me');
    const late = client.me();
    await refusal.arrived;
    await signIn('+79001234567');
    const token = getSetting(db, 'device_token');

    refusal.release();
    expect((await late).account?.phone).toBe('+79001234567');
    expect(getSetting(db, 'device_token')).toBe(token);
  });
});

describe('a refusal', () => {
  // A complete quota refusal. The rows below take it apart to show which pieces are needed.
  const quota = {
    code: 'quota_exceeded',
    category: null,
    remaining: 0,
    resets_at: '2026-04-01',
    message: 'Лимит',
  };

  // Status and detail decide the kind together. The quota body counts as `quota` with 402, but not
  // with 403, nor when `remaining` is missing. A 429 is normally `server`, yet `rejected` with the
  // code `fiscal_limit`. If the detail has no text message, the error names the status instead.
  test.each<[number, unknown, object]>([
    [402, quota, {kind: 'quota', message: 'Лимит', resetsAt: '2026-04-01'}],
    [402, {...quota, remaining: undefined}, {kind: 'rejected', message: 'Лимит'}],
    [403, quota, {kind: 'rejected', message: 'Лимит'}],
    [
      422,
      {code: 'llm_invalid_output', message: 'Не понял', raw: '{'},
      {kind: 'invalid_output', message: 'Не понял', raw: '{'},
    ],
    [422, [{loc: 'body'}], {kind: 'rejected', message: 'сервер ответил 422'}],
    [429, {code: 'fiscal_limit', message: 'Завтра'}, {kind: 'rejected', message: 'Завтра'}],
    [429, 'Не так часто', {kind: 'server', message: 'Не так часто'}],
    [500, {message: 5}, {kind: 'server', message: 'сервер ответил 500'}],
  ])('%i with the detail %j', async (status, detail, error) => {
    const {client, faults} = await connected();
    faults.answer('/me', status, {detail});
    await expect(client.me()).rejects.toMatchObject({name: 'KeloError', status, ...error});
  });

  // A page that isn't JSON gives an ordinary server error with 503. With 200 the parsing itself
  // fails, and the caller gets a `SyntaxError`, not a `KeloError`.
  test('that is no JSON is told by its status, and such a success is no error of ours', async () => {
    const {client, faults} = await connected();
    faults.answer('/me', 503, '<html>');
    faults.answer('/me', 200, '<html>');
    await expect(client.me()).rejects.toMatchObject({
      kind: 'server',
      message: 'сервер ответил 503',
    });
    await expect(client.me()).rejects.toThrow(new SyntaxError('ответ сервера не по контракту'));
  });
});

describe('a bad connection', () => {
  /** How long the call waits, in whole seconds, and how it ends. */
  async function timed(call: Promise<unknown>) {
    // Undefined stands for "not settled yet", so a call that resolves to undefined would keep the
    // loop running forever.
    let outcome: unknown;
    void call.then(
      value => (outcome = value),
      (error: unknown) => (outcome = error),
    );
    const start = Date.now();
    while (outcome === undefined) {
      // Lets pending promises and real I/O go on first. The fake clock jumps to its next timer
      // only if the call is still waiting after that, so the measured time is no longer than
      // needed.
      await new Promise(setImmediate);
      if (outcome === undefined) await vi.advanceTimersToNextTimerAsync();
    }
    return {seconds: (Date.now() - start) / 1000, outcome};
  }

  // `setImmediate` is left real, as `timed` relies on it to make progress.
  beforeEach(() => void vi.useFakeTimers({toFake: ['setTimeout', 'clearTimeout', 'Date']}));

  test('gives up on a silent server, later for a document, and once a slow line has taken its photos', async () => {
    const signals: AbortSignal[] = [];
    // This fetch never settles, not even when its signal is aborted, so the client has to end the
    // wait by itself.
    const fetch = (_: string, {signal}: RequestInit) =>
      new Promise<never>(() => signals.push(signal!));
    const {client, db, deps, files} = await testPhone(testStandIn(), {
      consent: true,
      device: {fetch},
    });
    // With a token in place, no registration adds its own request or waiting time.
    setSetting(db, 'device_token', 'secret', deps);

    expect(await timed(client.me())).toMatchObject({seconds: 90, outcome: SILENT});
    expect(await timed(client.receipt([], {materials: []}))).toMatchObject({
      seconds: 180,
      outcome: SILENT,
    });
    // Two photos of 3,200,000 bytes make 6,400,000. The 400 seconds added to the document's 180
    // amount to one second for every 16,000 bytes.
    files.set('file:///page.jpg', new Uint8Array(3_200_000));
    const photo = {uri: 'file:///page.jpg', name: 'page.jpg', type: 'image/jpeg'};
    expect(await timed(client.receipt([photo, photo], {materials: []}))).toMatchObject({
      seconds: 180 + 400,
      outcome: SILENT,
    });
    // Giving up must also abort the request, for all three calls.
    expect(signals.map(signal => signal.aborted)).toEqual([true, true, true]);
    // The warnings logged on the way must not contain the token.
    expect(JSON.stringify(vi.mocked(console.warn).mock.calls)).not.toContain('secret');
  });

  // The reply begins and then its body stops or breaks off. Both must end as `network` errors, not
  // as replies that break the contract.
  test.each([
    ['/me', 'stall', SILENT],
    ['/me', 'break', BROKEN],
    ['/auth/claim-data', 'break', BROKEN],
  ] as const)('a body of %s that comes to a %s is worth another try', async (path, end, error) => {
    const {client, faults} = await connected();
    await client.register();
    faults.cutBody(path, end);
    const call = path === '/me' ? client.me() : client.authClaimData('0'.repeat(32));
    expect((await timed(call)).outcome).toMatchObject(error);
  });

  // The limit is on silence, not on the whole reply. A byte comes every 89 seconds, just under the
  // limit of 90, so the 16 bytes take over 23 minutes and still pass. The Cyrillic letters are
  // split between chunks and must be joined again.
  test('a slow body that still moves passes', async () => {
    const bytes = [...new TextEncoder().encode('{"intro":"Да"}')];
    const body = new ReadableStream<Uint8Array>({
      async pull(stream) {
        await new Promise(resolve => setTimeout(resolve, 89_000));
        if (bytes.length > 0) stream.enqueue(Uint8Array.of(bytes.shift()!));
        else stream.close();
      },
    });
    const fetch = () => Promise.resolve(new Response(body));
    const {client, db, deps} = await testPhone(testStandIn(), {consent: true, device: {fetch}});
    setSetting(db, 'device_token', 'secret', deps);

    expect((await timed(client.reportText({} as never))).outcome).toBe('Да');
    // No timer may be left running once the reply is complete.
    expect(vi.getTimerCount()).toBe(0);
  });
});

test('files that can not be read are named, and nothing is sent', async () => {
  const {client, files, paths} = await connected();
  files.set('file:///kept.jpg', JPEG);
  // The first name is the file that exists, and the other two are missing.
  const [kept, ...gone] = ['kept', 'gone', 'lost'].map(name => ({
    uri: `file:///${name}.jpg`,
    name: 'page.jpg',
    type: 'image/jpeg',
  }));
  // Photos are numbered from 1 by their place in the call, so with the readable one in the middle
  // the message names 1 and 3 of 3. `files` holds the missing ones in the same order.
  await expect(client.receipt([gone[0]!, kept!, gone[1]!], {materials: []})).rejects.toMatchObject({
    kind: 'rejected',
    message: expect.stringMatching(/^Не удалось прочитать фото 1, 3 из 3\./) as string,
    files: gone,
  });
  const clip = {uri: 'file:///gone.m4a', name: 'voice.m4a', type: 'audio/mp4'};
  // A file sent on its own is reported without a number.
  await expect(client.assistantVoice(clip)).rejects.toThrow('Не удалось прочитать файл.');
  // Files are read before the token is asked for, so not even a registration is sent.
  expect(paths()).toEqual([]);
});
