import {beforeEach, expect, test, vi} from 'vitest';
import {getSetting} from '#/db/settings';
import {sha256Hex} from '#/domain/sha256';
import {readPending, setChoice} from '#/notify/prefs/stored-prefs';
import type {Probe} from '#/notify/push/providers';
import {PUSH_REFRESH_MS, readRegistered} from '#/notify/push/push-sync';
import {authStampOf, rememberAccount} from '#/server/identity/account-store';
import {testPhone} from '../../tests/server/phone';
import {testStandIn} from '../../tests/server/stand-in';
import {memoryDb} from '../../tests/support';
import {NotifyWatch, PROBE_GAP_MS} from './notify-watch';

const PUT = 'PUT /push/token';
const NUMBER = '+79001234567';

type Happening = 'token' | 'foreground' | 'online' | 'settings';

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

async function openPhone(options: {signedInAs?: string} = {signedInAs: NUMBER}) {
  const standIn = testStandIn();
  // Requests not yet settled. One that fails has to be counted off as well, hence the finally
  // below; otherwise after would never return.
  let underWay = 0;
  const fetch: typeof standIn.fetch = (...request) => {
    underWay++;
    return standIn.fetch(...request).finally(() => underWay--);
  };
  const phone = await testPhone(standIn, {...options, device: {fetch}});
  const {db, deps, client} = phone;
  const probes: Probe[] = [
    {provider: 'fcm', state: 'token', token: ' first-token '},
    {provider: 'rustore', state: 'token', token: 'store-token'},
  ];
  const probeProviders = vi.fn(() => Promise.resolve([...probes]));
  // One listener for each event: a second start takes the place of the first, whose watch then
  // hears nothing more.
  const listeners = new Map<Happening, () => void>();
  const on = (name: Happening) => (listener: () => void) => {
    listeners.set(name, listener);
    return () => listeners.delete(name);
  };
  // What testPhone has already requested is not the watch's doing, and stays out of the first
  // answer.
  let told = standIn.requests().length;

  /** Lets the watch come to rest, and gives the requests that it made. */
  async function after(...happenings: Happening[]): Promise<string[]> {
    for (const name of happenings) listeners.get(name)?.();
    // Ends after three turns in a row with nothing under way; a request still open after the
    // second turn sets the count back to 0. A single quiet turn could fall between two steps of a
    // run.
    for (let quietTurns = 0; quietTurns < 3; quietTurns = underWay > 0 ? 0 : quietTurns + 1) {
      await new Promise(setImmediate);
    }
    const requests = standIn.requests().map(({method, path}) => `${method} ${path}`);
    // The old value of told is read as the start before the second argument moves it to the end.
    // Requests to /auth are counted, but not shown.
    return requests.slice(told, (told = requests.length)).filter(line => !line.includes('/auth'));
  }

  function start(): Promise<string[]> {
    new NotifyWatch({
      db,
      deps,
      api: client.notify,
      session: () => authStampOf(db),
      ensureNotifyChannels: () => Promise.resolve(),
      probeProviders,
      onNewToken: on('token'),
      onForeground: on('foreground'),
      onOnline: on('online'),
      onSettingsChange: on('settings'),
    }).start();
    return after();
  }

  return {
    ...phone,
    faults: standIn.faults,
    probes,
    probeProviders,
    start,
    after,
    wait: (ms: number) => deps.at(new Date(Date.parse(deps.now()) + ms).toISOString()),
    onServer: () => standIn.pushTokens().map(({token}) => token),
  };
}

test('a first start registers the phone and its tokens, and the next sends nothing', async () => {
  const {db, start, after, onServer} = await openPhone({});
  expect(await start()).toEqual(['POST /register-device', PUT, PUT]);
  expect(readRegistered(memoryDb())).toEqual({});
  // The stamp is no longer the one that start took, so the first settings event puts the tokens
  // again; the next finds it unchanged. The second watch does probe, but what is registered in the
  // database still holds.
  expect(await after('settings')).toEqual([PUT, PUT]);
  expect(await after('settings')).toEqual([]);
  expect(await start()).toEqual([]);
  expect(onServer()).toEqual(['first-token', 'store-token']);
  expect(readRegistered(db).fcm?.key).toBe(sha256Hex(`fcm\nfirst-token\n${authStampOf(db)}`));
  expect(getSetting(db, 'push_registered')).not.toContain('token');
});

test('the server follows a new token and a provider that is gone, but not one that failed', async () => {
  const {probes, start, after, onServer} = await openPhone();
  await start();
  probes[0] = {provider: 'fcm', state: 'token', token: 'second-token'};
  probes[1] = {provider: 'rustore', state: 'error'};
  expect(await after('token')).toEqual([PUT]);
  expect(onServer()).toEqual(['second-token', 'store-token']);
  probes[1] = {provider: 'rustore', state: 'unavailable'};
  expect(await after('token', 'token')).toEqual(['DELETE /push/token']);
  expect(onServer()).toEqual(['second-token']);
});

test('a sign-in and a sign-out put the tokens again and drop the choices', async () => {
  const {db, deps, signIn, start, after} = await openPhone();
  await start();
  const signOut = () => Promise.resolve(rememberAccount(db, null, deps));
  for (const change of [() => signIn('+79007654321'), signOut]) {
    setChoice(db, 'news', 'phone', false, deps);
    await change();
    // Settings has to come first: it clears the choice, so that the flush begun by online finds
    // nothing to send for the new account.
    expect(await after('settings', 'online')).toEqual([PUT, PUT]);
    expect(getSetting(db, 'notify_pending')).toBe('');
  }
});

test('returns to the app probe every six hours, and renew the tokens after a week', async () => {
  const {probeProviders, start, after, wait} = await openPhone();
  await start();
  wait(PROBE_GAP_MS - 1);
  await after('foreground', 'online');
  expect(probeProviders).toHaveBeenCalledTimes(1);
  wait(1);
  expect(await after('foreground')).toEqual([]);
  expect(probeProviders).toHaveBeenCalledTimes(2);
  // Together the three waits come to exactly PUSH_REFRESH_MS since the tokens were put.
  wait(PUSH_REFRESH_MS - PROBE_GAP_MS);
  expect(await after('foreground')).toEqual([PUT, PUT]);
});

test('a run that breaks off goes on from there when the network is back', async () => {
  const {faults, start, after, onServer} = await openPhone();
  faults.dropRequest(PUT);
  expect(await start()).toEqual([PUT]);
  // Lets the first PUT through, so that the 503 meets the second; only that one is left for the
  // next run.
  faults.add(PUT, (request, pass) => pass(request));
  faults.answer(PUT, 503);
  expect(await after('online')).toEqual([PUT, PUT]);
  expect(await after('foreground')).toEqual([PUT]);
  expect(onServer()).toHaveLength(2);
});

test('a refused step is skipped until the next run', async () => {
  const {faults, start, after, onServer} = await openPhone();
  faults.answer(PUT, 422);
  await start();
  // A refusal asks for no retry, so coming online does not probe. A token event does so in any
  // state.
  expect([await after('online'), onServer()]).toEqual([[], ['store-token']]);
  expect(await after('token')).toEqual([PUT]);
});

test('a run that fails is tried again, and what was asked for meanwhile runs once', async () => {
  const {probeProviders, start, after} = await openPhone();
  probeProviders.mockRejectedValueOnce(new Error('busy')).mockRejectedValueOnce(new Error('busy'));
  await start();
  expect(console.warn).toHaveBeenCalledWith('push-токены:', 'busy');
  // Online starts the second run, which fails too; both token events arrive during it and share
  // the third.
  expect(await after('online', 'token', 'token')).toEqual([PUT, PUT]);
  expect(probeProviders).toHaveBeenCalledTimes(3);
});

test('a choice made offline is sent once when the network is back', async () => {
  const {db, deps, client, faults, start, after} = await openPhone();
  setChoice(db, 'news', 'phone', false, deps);
  faults.dropRequest('/notify/prefs');
  expect(await start()).toContain('PUT /notify/prefs');
  // Both events join one flush while it is under way, so the choice goes out once.
  expect(await after('online', 'foreground')).toEqual(['PUT /notify/prefs']);
  expect([await after('online'), readPending(db)]).toEqual([[], {}]);
  expect((await client.notify.prefs()).groups[2]).toMatchObject({id: 'news', phone: false});
});
