/*
 * Checks how the stored account, the auth epoch, the auth stamp and the data id depend on one
 * another, all of them kept as settings of a fresh database. A forced rememberAccount always
 * renews the epoch, while a device view does so only when phone or e-mail differ. The last group
 * follows the data id from its making through the claim to a restore and a sign-out.
 */
import {describe, expect, it} from 'vitest';
import {writtenRows} from '#/db/kept-reading';
import {getSetting, setSetting} from '#/db/settings';
import type {DeviceMe} from '#/server/formats/account';
import {testPhone} from '../../../tests/server/phone';
import {testStandIn} from '../../../tests/server/stand-in';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {
  authEpoch,
  authStampOf,
  currentAccount,
  dataIdToClaim,
  ensureDataId,
  isSignedIn,
  markDataIdClaimed,
  rememberAccount,
  rememberAccountFromMe,
} from './account-store';

const IVAN = {phone: '+79001234567', email: null, support_id: 'AB 123-456'};

function signedIn() {
  const db = memoryDb();
  const deps = fixedDeps();
  rememberAccount(db, IVAN, deps);
  return {db, deps, epoch: authEpoch(db)};
}

describe('the stored account', () => {
  // Plants damaged records past rememberAccount: an empty text, which is also what a sign-out
  // stores, JSON that breaks off, and an account without its phone field. Each has to read as
  // nobody without throwing.
  it.each(['', '{"phone"', '{"email":"a@b.ru"}'])('reads %j as signed out', stored => {
    const {db, deps} = signedIn();
    setSetting(db, 'account', stored, deps);
    expect(currentAccount(db)).toBeNull();
  });

  it('gets a new epoch when forced, though nothing has changed', () => {
    const {db, deps, epoch} = signedIn();
    rememberAccount(db, IVAN, deps);
    expect(authEpoch(db)).not.toBe(epoch);
    expect(currentAccount(db)).toEqual(IVAN);
  });

  // The last column tells whether the epoch is renewed. Only phone and e-mail count: a new support
  // number is stored under the old epoch, and a missing e-mail equals null, because waysIn turns
  // both into null.
  it.each<[string, DeviceMe['account'], boolean]>([
    ['says nothing of the account', undefined, false],
    ['has another support number', {...IVAN, support_id: 'CD 000-001'}, false],
    ['leaves out the missing e-mail', {phone: IVAN.phone}, false],
    ['has another phone', {...IVAN, phone: '+79000000000'}, true],
    ['has an e-mail', {...IVAN, email: 'ivan@example.com'}, true],
    ['has no account', null, true],
  ])('follows a device view that %s', (_, account, renewed) => {
    const {db, deps, epoch} = signedIn();
    rememberAccountFromMe(db, {device_id: 1, account, auth_available: true}, deps);
    // Undefined and null differ: a view that says nothing leaves the stored account in place,
    // while null signs the phone out.
    expect(currentAccount(db)).toEqual(account === undefined ? IVAN : account);
    expect(authEpoch(db) !== epoch).toBe(renewed);
    expect(getSetting(db, 'auth_available')).toBe('1');
  });

  // Numbers are compared by their last ten digits. '8 900 123-45-67' and the account's old phone
  // both give 9001234567, so the bills move to the new number; '+79031112233' gives other digits
  // and stays.
  it.each([
    ['8 900 123-45-67', '+79000000000'],
    ['+79031112233', '+79031112233'],
  ])('takes a new number along to the bills, unless they have another: %s', (typed, told) => {
    const {db, deps} = signedIn();
    setSetting(db, 'profile_phone', typed, deps);
    rememberAccount(db, {...IVAN, phone: '+79000000000'}, deps);
    expect(getSetting(db, 'profile_phone')).toBe(told);
  });

  it('is not written again by a device view that brings no news', () => {
    const {db, deps} = signedIn();
    rememberAccountFromMe(db, {device_id: 1, account: IVAN}, deps);
    // Counted after the first view, since that one still has auth_available to store. The second
    // finds every value unchanged and must write no row.
    const written = writtenRows(db);
    rememberAccountFromMe(db, {device_id: 1, account: IVAN}, deps);
    expect(writtenRows(db)).toBe(written);
    // A view without auth_available is stored as '0', the same as a plain false.
    expect(getSetting(db, 'auth_available')).toBe('0');
  });

  it('speaks to the server only with a token', async () => {
    const {db, deps, client} = await testPhone(testStandIn());
    rememberAccount(db, IVAN, deps);
    // The account alone isn't enough: there is no device token until the phone registers.
    expect(isSignedIn(db)).toBe(false);
    await client.register();
    expect(isSignedIn(db)).toBe(true);
    rememberAccount(db, null, deps);
    // rememberAccount leaves the token alone, so here it is the missing account that decides.
    expect(isSignedIn(db)).toBe(false);
  });
});

it('makes the auth stamp of the token itself, the epoch and the address', async () => {
  const {db, deps, client} = await testPhone(testStandIn());
  // Settings that were never written read as null. JSON keeps this apart from an empty text, so
  // clearing the address below gives another stamp than never having set it.
  expect(authStampOf(db)).toBe('[null,null,null]');
  const token = await client.register();
  rememberAccount(db, IVAN, deps);
  setSetting(db, 'llm_endpoint', '', deps);
  expect(authStampOf(db)).toBe(`["${token}","${authEpoch(db)}",""]`);
});

describe('the data id', () => {
  // Each of these breaks the form of 32 lowercase hex digits: nothing at all, capitals, and one
  // digit too few.
  it.each(['', 'A'.repeat(32), 'a'.repeat(31)])('replaces %j, and then stays', stored => {
    const db = memoryDb();
    const deps = fixedDeps();
    setSetting(db, 'data_id', stored, deps);
    const made = ensureDataId(db, deps);
    // Each new id loses its dashes and its first 12 digits, which leaves 20. Two of them make 40,
    // cut to 32: all 20 of the first and 12 of the second.
    expect(made).toBe('70008000000000000002700080000000');
    expect(ensureDataId(db, deps)).toBe(made);
  });

  it('waits for its claim only while somebody is signed in', () => {
    const {db, deps} = signedIn();
    // An account without a data id has nothing to claim.
    expect(dataIdToClaim(db)).toBeNull();
    const dataId = ensureDataId(db, deps);
    expect(dataIdToClaim(db)).toBe(dataId);
    markDataIdClaimed(db, dataId, deps);
    expect(dataIdToClaim(db)).toBeNull();

    const restored = 'b'.repeat(32);
    setSetting(db, 'data_id', restored, deps);
    // The claim is remembered by its value, not as a flag, so another id is due again without
    // anything being reset.
    expect(dataIdToClaim(db)).toBe(restored);
    rememberAccount(db, null, deps);
    expect(dataIdToClaim(db)).toBeNull();
  });
});
