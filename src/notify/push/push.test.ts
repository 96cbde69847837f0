/*
 * Tests the push code from the probes to the upload plan, without a phone or a server. The
 * provider tests start from services that work and spoil one or two answers in each case; the plan
 * tests pass finished probes and keys to `planPushSync`. The last two tests cover reading stored
 * registrations and the behaviour over the open app.
 */
import {describe, expect, it, test, vi} from 'vitest';
import {setSetting} from '#/db/settings';
import type {PushServices, RuStorePushModule} from '#/platform/push';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {foregroundBehavior} from './foreground';
import type {Probe} from './providers';
import {pushProviders} from './providers';
import {planPushSync, PUSH_REFRESH_MS, readRegistered} from './push-sync';

const giving =
  <T>(value: T) =>
  () =>
    Promise.resolve(value);
/**
 * Throws at once instead of rejecting, and its `never` lets it stand in for a function of any
 * result type.
 */
const failing = (message: string) => (): never => {
  throw new Error(message);
};

/**
 * Both providers work unless told otherwise. `phone` is spread last, so a `ruStoreModule: null` in
 * it replaces the whole store, whatever `store` holds.
 */
function providersOf(phone: Partial<PushServices>, store: Partial<RuStorePushModule> = {}) {
  return pushProviders({
    platform: 'android',
    fcmConfigured: () => true,
    deviceToken: giving({type: 'android', data: 'f'}),
    onDeviceToken: () => ({remove() {}}),
    ruStoreModule: {
      isConfigured: () => true,
      checkAvailability: giving('available'),
      getToken: giving('r'),
      addListener: () => ({remove() {}}),
      ...store,
    },
    ...phone,
  });
}

describe('the providers', () => {
  // The last column lists the states in the order of the probes, FCM first and RuStore second.
  it.each<[string, Partial<PushServices>, Partial<RuStorePushModule>, string]>([
    ['at work', {}, {}, 'token token'],
    ['on an iPhone', {platform: 'ios'}, {}, 'unavailable unavailable'],
    [
      'not in the build',
      {fcmConfigured: () => false, ruStoreModule: null},
      {},
      'unavailable unavailable',
    ],
    [
      'not set up',
      {deviceToken: failing('Default firebaseApp is not initialized')},
      {isConfigured: failing('')},
      'unavailable unavailable',
    ],
    [
      'not on the phone',
      {deviceToken: failing('MISSING_INSTANCEID_SERVICE')},
      {checkAvailability: giving('unavailable')},
      'unavailable unavailable',
    ],
    [
      'out of reach',
      {deviceToken: failing('SERVICE_NOT_AVAILABLE')},
      {getToken: failing('')},
      'error error',
    ],
    [
      'with empty tokens',
      {deviceToken: giving({type: 'android', data: ''})},
      {getToken: giving('')},
      'unavailable error',
    ],
    [
      'with strange answers',
      {deviceToken: giving({type: 'ios', data: 'f'})},
      {checkAvailability: giving('maybe')},
      'unavailable error',
    ],
  ])('%s', async (_, phone, store, states) => {
    const probes = await providersOf(phone, store).probeProviders();
    expect(probes.map(({state}) => state).join(' ')).toBe(states);
  });

  it('tell of a token once, however often the phone announces it', () => {
    const [listener, remove] = [vi.fn(), vi.fn()];
    // The fakes announce their tokens while the listener is being added. FCM's a, a, b make two
    // changes, and RuStore's b makes a third although FCM has named it, since each source is
    // compared with itself only.
    const subscription = providersOf(
      {onDeviceToken: tell => (['a', 'a', 'b'].forEach(token => tell(token)), {remove})},
      {addListener: (_, tell) => (tell({token: 'b'}), {remove})},
    ).addProviderTokenListener(listener);
    // One `remove` must end both subscriptions, hence the two calls expected below.
    subscription.remove();
    expect([listener.mock.calls.length, remove.mock.calls.length]).toEqual([3, 2]);
  });
});

describe('the plan', () => {
  const NOW = Date.parse('2026-03-10T09:00:00.000Z');
  // Makes a registration uploaded `age` milliseconds before `NOW`; a negative age puts it in the
  // future.
  const held = (age: number, key = 'k') => ({key, at: new Date(NOW - age).toISOString()});
  const token = (text: string): Probe => ({provider: 'fcm', state: 'token', token: text});
  const PUT = [{op: 'put', provider: 'fcm', token: 't', key: 'k'}];

  // Each row gives the probe, the stored registration and the expected steps. The two rows around
  // `PUSH_REFRESH_MS` fix the limit: one millisecond less plans nothing, the full time plans an
  // upload. The "error" row has an equally old registration and still expects no step, as there is
  // no token to send and no ground to delete.
  it.each<[string, Probe, {key: string; at: string} | undefined, unknown[]]>([
    ['a first token', token(' t\n'), undefined, PUT],
    ['another key', token('t'), held(0, 'old'), PUT],
    ['less than a week', token('t'), held(PUSH_REFRESH_MS - 1), []],
    ['a week', token('t'), held(PUSH_REFRESH_MS), PUT],
    ['a time in the future', token('t'), held(-1), PUT],
    ['an unreadable time', token('t'), {key: 'k', at: 'once'}, PUT],
    ['a blank token', token(' '), undefined, []],
    ['too long a token', token('t'.repeat(4097)), undefined, []],
    ['an error', {provider: 'fcm', state: 'error'}, held(PUSH_REFRESH_MS), []],
    ['a provider that never was', {provider: 'fcm', state: 'unavailable'}, undefined, []],
    [
      'a provider that is gone',
      {provider: 'fcm', state: 'unavailable'},
      held(0),
      [{op: 'delete', provider: 'fcm'}],
    ],
  ])('for %s', (_, probe, fcm, plan) => {
    // The current key is `k` in every row, so only a registration made with another key, such as
    // `old`, counts as changed.
    expect(planPushSync([probe], {fcm}, {fcm: 'k'}, NOW)).toEqual(plan);
  });
});

// Broken JSON reads as no registrations. In the second row `fcm` fails by its numeric key,
// `rustore` survives beside it, and the unknown `apns` is dropped.
test.each([
  ['{', {}],
  [
    '{"fcm":{"key":1,"at":""},"rustore":{"key":"k","at":"t"},"apns":{}}',
    {rustore: {key: 'k', at: 't'}},
  ],
])('of the registrations %s only the sound ones are read', (stored, registered) => {
  const db = memoryDb();
  setSetting(db, 'push_registered', stored, fixedDeps());
  expect(readRegistered(db)).toEqual(registered);
});

// Only the computer sign-in stays quiet; missing data counts as an ordinary notification.
test.each([
  [{group: 'pc_login'}, false],
  [{group: 'brigade'}, true],
  [null, true],
])('over the open app a notification with %j draws attention: %s', (data, draws) => {
  expect(foregroundBehavior(data)).toEqual({banner: draws, sound: draws});
});
