/*
 * Checks what a phone knows after its books were filled from another's copy: whether its account
 * holds more than the copy brought, and whether another device's warehouse came along.
 * openNewPhone makes such a phone, copied from books that had or had not synced with an account.
 */
import {expect, test} from 'vitest';
import {rememberAccount} from '#/server/identity/account-store';
import {takeCopy} from '../../tests/backup/copies';
import {openSyncingBooks} from '../../tests/sync/syncing-books';
import {OWNER, syncingPhone} from '../../tests/sync/syncing-phone';
import {goOnWithoutAccount, isBehindAccount, othersWarehouse} from './after-copy';

async function openNewPhone(isInAccount: boolean) {
  const {db, standIn, sync} = await openSyncingBooks();
  if (isInAccount) await sync();
  const phone = await syncingPhone(standIn);
  // Clears the phone's own account first, so that what it knows of one afterwards comes from the
  // copy.
  rememberAccount(phone.db, null, phone.deps);
  takeCopy(db)(phone.db);
  return phone;
}

test('a copy on a new phone is behind its account until the sign-in has brought the rest', async () => {
  const phone = await openNewPhone(true);
  expect(isBehindAccount(phone.db)).toBe(true);
  // Copied on before anybody has signed in, it still knows.
  takeCopy(phone.db)();
  expect(isBehindAccount(phone.db)).toBe(true);
  await phone.signIn(OWNER);
  expect(isBehindAccount(phone.db)).toBe(false);
  await phone.sync();
  // Once caught up, losing the account does not put the phone behind again.
  rememberAccount(phone.db, null, phone.deps);
  expect(isBehindAccount(phone.db)).toBe(false);
});

test('nobody is sent to an account that never was, or that he does without', async () => {
  expect(isBehindAccount((await openNewPhone(false)).db)).toBe(false);
  const {db, deps} = await openNewPhone(true);
  goOnWithoutAccount(db, deps);
  expect(isBehindAccount(db)).toBe(false);
});

test('a copy may bring the warehouse of another device as long as that one is in use', async () => {
  const former = await openSyncingBooks();
  await former.sync();
  const phone = await syncingPhone(former.standIn);
  const warned = async () => {
    // Brings the phone's clock up to the former device's, so that the ten days added below pass on
    // both.
    phone.deps.at(former.deps.now());
    await phone.sync();
    return othersWarehouse(phone.db) !== '';
  };
  await phone.signIn(OWNER);
  expect(await warned()).toBe(true);
  former.later(10 * 24 * 3600);
  expect(await warned()).toBe(false);
});
