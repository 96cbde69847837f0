/*
 * Checks the controls themselves: that a dropped request and a lost answer look alike to the phone
 * but differ on the server, and that an unscripted model call is reported at the end.
 */
import {afterEach, expect, test, vi} from 'vitest';
import {currentAccount} from '#/server/identity/account-store';
import {fixedDeps} from '../support';
import {ControlledStandIn} from './controls';
import {testPhone} from './phone';
import {testStandIn} from './stand-in';

afterEach(() => vi.restoreAllMocks());

test('a dropped request changes nothing, a lost answer does', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const standIn = testStandIn();
  const {db, client} = await testPhone(standIn, {signedInAs: '8 900 123-45-67'});
  expect(currentAccount(db)?.phone).toBe('+79001234567');

  standIn.faults.dropRequest('POST /auth/logout');
  standIn.faults.loseAnswer('/auth/logout');
  // Faults are used up oldest first, so the first logout never reaches the server and the account
  // stays; the second is carried out before its answer is lost, which leaves null.
  for (const account of [currentAccount(db), null]) {
    await expect(client.authLogout()).rejects.toMatchObject({kind: 'network'});
    expect((await client.me()).account).toEqual(account);
  }
});

test('a call to the model without a script fails the test', async () => {
  const standIn = new ControlledStandIn(fixedDeps());
  await expect(standIn.model.ask({task: 'receipt', messages: []})).rejects.toThrow();
  expect(() => standIn.finish()).toThrow('receipt');
});
