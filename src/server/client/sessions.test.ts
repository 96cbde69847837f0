import {beforeEach, expect, test, vi} from 'vitest';
import {getSetting, setSetting} from '#/db/settings';
import {sha256Hex} from '#/domain/sha256';
import {authStampOf, rememberAccount} from '#/server/identity/account-store';
import type {TestPhone} from '../../../tests/server/phone';
import {testPhone} from '../../../tests/server/phone';
import {ENDPOINT, testStandIn} from '../../../tests/server/stand-in';

const NUMBER = '+79001234567';
const CHANGED = {kind: 'network', message: 'Сеанс изменился. Задача сохранена на телефоне.'};

// `void` matters: Vitest runs a function returned from this hook as cleanup, and the spy is itself
// a function.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

/**
 * The stamp is hashed from the sign-in of this moment, so the confirmation no longer fits after a
 * sign-out. Call it after any change of account.
 */
function confirmIdentity({db, deps}: TestPhone, account: number): void {
  setSetting(
    db,
    'razu_identity',
    JSON.stringify({account, stamp: sha256Hex(authStampOf(db))}),
    deps,
  );
}

test('the address of the settings holds from the next request on, unless it is empty', async () => {
  const fetch = vi.fn((_: string) => Promise.resolve(new Response()));
  const {client, db, deps} = await testPhone(testStandIn(), {device: {fetch}});
  setSetting(db, 'device_token', 'token', deps);
  for (const endpoint of ['https://other.example', '']) {
    setSetting(db, 'llm_endpoint', endpoint, deps);
    await client.authLogout();
  }
  expect(fetch.mock.calls.map(([address]) => address)).toEqual([
    'https://other.example/auth/logout',
    `${ENDPOINT}/auth/logout`,
  ]);
});

test("a session's client never registers", async () => {
  const standIn = testStandIn();
  const {client, sessionClient} = await testPhone(standIn);
  // Without a stored token the error is raised before sending, hence the empty list of requests
  // below.
  await expect(sessionClient().me()).rejects.toMatchObject({
    kind: 'rejected',
    status: 401,
    message: 'Войдите в аккаунт',
  });
  expect(standIn.requests()).toEqual([]);

  // Now a token is stored but the server refuses it. The one registration counted is this explicit
  // call, so the 401 led to no second one.
  await client.register();
  standIn.forgetToken();
  await expect(sessionClient().me()).rejects.toMatchObject({kind: 'rejected', status: 401});
  expect(standIn.requests('/register-device')).toHaveLength(1);
});

test("a session's client sends nothing once the user has signed out", async () => {
  const standIn = testStandIn();
  const {db, deps, sessionClient} = await testPhone(standIn, {signedInAs: NUMBER});
  // This client holds the stamp from before the sign-out, while the one made at the end takes the
  // new stamp and works.
  const earlier = sessionClient();
  rememberAccount(db, null, deps);

  await expect(earlier.me()).rejects.toMatchObject(CHANGED);
  expect(standIn.requests('/me')).toEqual([]);
  await expect(sessionClient().me()).resolves.toBeDefined();
});

test("an account's client works only while that account is confirmed for this sign-in", async () => {
  const standIn = testStandIn();
  const phone = await testPhone(standIn, {signedInAs: NUMBER});
  const scoped = phone.scopedClient(7);
  await expect(scoped.me()).rejects.toMatchObject(CHANGED);
  confirmIdentity(phone, 8);
  await expect(scoped.me()).rejects.toMatchObject(CHANGED);

  confirmIdentity(phone, 7);
  expect((await scoped.me()).account?.phone).toBe(NUMBER);

  // Not awaited, so the sign-out overtakes the call before it is sent. The single request counted
  // below is the earlier one that succeeded.
  const crossed = scoped.me();
  rememberAccount(phone.db, null, phone.deps);
  await expect(crossed).rejects.toMatchObject(CHANGED);
  await expect(scoped.me()).rejects.toMatchObject(CHANGED);
  expect(standIn.requests('/me')).toHaveLength(1);
});

test("an account's client stores no token that comes after a sign-out", async () => {
  const standIn = testStandIn();
  const phone = await testPhone(standIn);
  confirmIdentity(phone, 7);
  // The phone has no token yet, so the call has to register first. Holding that reply leaves room
  // to sign out between the request and the storing of its token.
  const registration = standIn.faults.hold('/register-device');
  const call = phone.scopedClient(7).me();
  await registration.arrived;
  rememberAccount(phone.db, null, phone.deps);
  registration.release();

  // The shorter message comes from `setToken`, not from the check before each request, and so
  // tells which of the two stopped the call.
  await expect(call).rejects.toMatchObject({kind: 'network', message: 'Сеанс изменился.'});
  expect(getSetting(phone.db, 'device_token')).toBeNull();
});
