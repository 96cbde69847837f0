/*
 * Follows one phone through a sign-in, a start over, a sign-out and a new sign-in, checking after
 * each whether earlier books are worth looking for.
 */
import {expect, test} from 'vitest';
import {enterWork} from '../../../tests/backup/books';
import {BackupPhone} from '../../../tests/backup/phone';
import {rememberAccount} from '#/server/identity/account-store';
import {mayHaveWorked} from './earlier-work';

const ACCOUNT = {phone: '+79001234567'};

test('only a sign-in that is later than the start over brings books to look for', async () => {
  const phone = new BackupPhone();
  const {db, deps} = phone;
  // Leaving the account out keeps the stored one, while null signs out.
  const isSought = (hour: number, account?: typeof ACCOUNT | null) => {
    deps.at(`2026-03-10T${hour}:00:00.000Z`);
    if (account !== undefined) rememberAccount(db, account, deps);
    return mayHaveWorked(db, deps.now());
  };
  expect([isSought(10), isSought(11, ACCOUNT)]).toEqual([false, true]);
  enterWork(phone, 'wall');
  deps.at('2026-03-10T12:00:00.000Z');
  await phone.keeper.startOver();
  // At 13 the sign-in of 11 is older than the start over of 12; at 14 nobody is signed in; the
  // sign-in at 15 is later, so the search is on again.
  expect([isSought(13), isSought(14, null), isSought(15, ACCOUNT)]).toEqual([false, false, true]);
});
