/*
 * Checks what `forgetTeamAccount` lets go and what it keeps, for an owner's books and for a
 * member's. The owner's space, reserves and waiting requests go only if the account given is the
 * one the books belong to, while the recorded work stays in both cases.
 */
import {expect, test} from 'vitest';
import {memberAccount} from '#/ledger/crews/joined-crews';
import {memberBrigades} from '#/ledger/crews/memberships';
import {readTeamState, writeTeamState} from '#/sync/capture/state';
import {refreshInbox} from '#/team/owner/inbox/stored-requests';
import {pendingInbox} from '#/team/owner/inbox/waiting';
import {openSyncingBooks} from '../../../tests/sync/syncing-books';
import {OWNER} from '../../../tests/sync/syncing-phone';
import {handingOver} from '../../../tests/team/handing-over';
import {workingMember} from '../../../tests/team/member-books';
import {forgetTeamAccount} from './deleted-account';

test('an owner who signs up again gets a new space with all his books', async () => {
  const {db, deps, client, signIn, sync, work, priced, photo, onServer} = await openSyncingBooks();
  work(priced('Розетка', 30_000), 4, '2026-03-10', {photo_uris: [photo('щит')]});
  await sync();
  const records = () => onServer().map(({entity, id}) => `${entity} ${id}`);
  const before = records();

  await client.authDeleteAccount('УДАЛИТЬ');
  // The account is read from the books' own state, so the comparison in `forgetTeamAccount` holds
  // and the space is released.
  forgetTeamAccount(db, readTeamState(db).account!, deps);
  await signIn(OWNER);

  expect(await sync()).toMatchObject({kind: 'done', result: {pending: 0, quarantined: 0}});
  // Sorted, because the second upload may send the same records in another order.
  expect(records().sort()).toEqual(before.sort());
});

test('his crews hold nothing and nothing of theirs waits, unless the books are another account’s', async () => {
  const {owner, space, received, work, pass, metres} = await handingOver();
  const {db, deps} = owner;
  await received(40);
  work(10);
  await pass();
  await refreshInbox(db, owner.team, space, deps.now());
  writeTeamState(db, {account: 5, space});
  const standing = () => [readTeamState(db).space, pendingInbox(db).length, metres().slice(0, 3)];

  // The books belong to account 5, so forgetting 6 leaves the space, the one waiting request and
  // the metres alone. Forgetting 5 clears the first two and takes the last figure from 40 to 0.
  forgetTeamAccount(db, 6, deps);
  expect(standing()).toEqual([space, 1, [60, 40, 40]]);
  forgetTeamAccount(db, 5, deps);
  expect(standing()).toEqual([null, 0, [60, 40, 0]]);
});

test('a member’s objects close, and his records stay', async () => {
  const {db, deps, work, total} = await workingMember();
  const output = work(10);
  const earned = total(output);

  forgetTeamAccount(db, memberAccount(db)!, deps);

  expect(memberBrigades(db)).toMatchObject([{active: false}]);
  expect(total(output)).toBe(earned);
});
