/*
 * Checks what the app says is kept only on this phone, and whose books it takes them for, as syncs
 * and sign-ins change. The table runs one scenario a row against books that hold a single cash
 * expense. The second test follows a new object from the wrong account, through a conflict and
 * releaseBooks, into the right one.
 */
import {expect, test} from 'vitest';
import {column, openSyncingBooks} from '../../tests/sync/syncing-books';
import {OWNER, STRANGER, syncingPhone} from '../../tests/sync/syncing-phone';
import {createCashOp} from '#/ledger/money/cash';
import {createObject} from '#/ledger/objects/objects';
import {rememberAccount} from '#/server/identity/account-store';
import {releaseBooks} from '#/team/hosts/deleted-account';
import {othersBooks} from '#/team/passes/books-account';
import {onlyHereText} from './only-here';
import {clearsSpace} from './restore/reset-all-data';

type Books = Awaited<ReturnType<typeof openSyncingBooks>>;

/**
 * Belongs to no object, so no sync takes it to the account. That is why each row that has synced
 * still names the general income and expenses.
 */
const expense = {kind: 'out', category: 'fuel', amount: 500_00, op_date: '2026-03-10'} as const;

const NOWHERE = 'Все данные хранятся только на этом телефоне.';
const GENERAL = 'только на этом телефоне - общие доходы и расходы';

// The third value is the whole expected text, the fourth only a part of what othersBooks says, or
// null when the books are not another's.
test.each<
  [who: string, change: (books: Books) => unknown, onlyHere: string, others: string | null]
>([
  ['nobody has synced yet', () => {}, NOWHERE, null],
  [
    'the books’ own account',
    ({sync}) => sync(),
    `В аккаунте - записи по объектам, ${GENERAL}.`,
    null,
  ],
  [
    'nobody any more',
    async ({db, deps, sync}) => {
      // The sync ties the books to their account. Signing out afterwards must not change the
      // answer, so the expectations equal those of the row before.
      await sync();
      rememberAccount(db, null, deps);
    },
    `В аккаунте - записи по объектам, ${GENERAL}.`,
    null,
  ],
  [
    'another account, with a new object',
    async ({db, deps, sync, signIn}) => {
      // The order matters: the books are tied to OWNER first, and the object is made only under
      // STRANGER. So the sync ends in a conflict, and the text counts new objects and unsent
      // changes as kept only here.
      await sync();
      await signIn(STRANGER);
      createObject(db, {name: 'Гараж'}, deps);
      expect(await sync()).toMatchObject({kind: 'conflict'});
    },
    `В аккаунте ${OWNER} - записи по объектам, только на этом телефоне - новые объекты, общие доходы и расходы, ещё не отправленные изменения.`,
    `из аккаунта ${OWNER}, а вы вошли в ${STRANGER}`,
  ],
  [
    'a new account with the number that the first one has changed on another device',
    async ({sync, signIn, standIn, secondPhone}) => {
      await sync();
      // The second phone moves the first account over to STRANGER, which frees OWNER. Signing in
      // as OWNER then opens a different account, so the same sign-in no longer means the same
      // books.
      const {client} = await secondPhone();
      await client.authRequest(STRANGER, 'sms');
      await client.authChangePhone(STRANGER, standIn.lastCode(STRANGER));
      await signIn(OWNER);
    },
    `В другом аккаунте - записи по объектам, ${GENERAL}.`,
    `из прежнего аккаунта ${OWNER}, а сейчас с этим входом уже другой аккаунт`,
  ],
  [
    'the first account again',
    async ({db, deps, sync, signIn}) => {
      // The detour takes the steps of the conflict row, then returns. The last sync sends what had
      // waited, so the text is the same as after a plain sync.
      await sync();
      await signIn(STRANGER);
      createObject(db, {name: 'Гараж'}, deps);
      await sync();
      await signIn(OWNER);
      await sync();
    },
    `В аккаунте - записи по объектам, ${GENERAL}.`,
    null,
  ],
])('signed in is %s', async (_, change, onlyHere, others) => {
  const books = await openSyncingBooks();
  createCashOp(books.db, expense, books.deps);
  // Awaiting suits both kinds of change, the first row's, which does nothing, and the asynchronous
  // ones.
  await change(books);
  expect(onlyHereText(books.db)).toBe(onlyHere);
  // A null in the row passes through the && and demands null, which is why a missing standing is
  // turned into null too.
  expect(othersBooks(books.db)?.standing ?? null).toEqual(
    others && expect.stringContaining(others),
  );
});

test('who began with the wrong number takes his new object over to the account that has his books', async () => {
  const {standIn, sync, onServer} = await openSyncingBooks();
  await sync();
  const phone = await syncingPhone(standIn);
  const {db, deps} = phone;
  await phone.signIn(STRANGER);
  createObject(db, {name: 'Гараж'}, deps);
  await phone.sync();
  await phone.signIn(OWNER);
  expect(await phone.sync()).toMatchObject({kind: 'conflict'});
  // The books are still tied to STRANGER, so they count as another's here, and starting over would
  // not clear the account's space.
  expect([othersBooks(db) === null, clearsSpace(db)]).toEqual([false, false]);

  // Unties the books from STRANGER; the same sync that ended in a conflict now goes through with
  // nothing pending.
  releaseBooks(db, deps);
  expect(await phone.sync(true)).toMatchObject({kind: 'done', result: {pending: 0}});
  expect(column(db, 'SELECT name FROM objects ORDER BY name')).toEqual(['Гараж', 'Дом']);
  expect([othersBooks(db), clearsSpace(db), onlyHereText(db)]).toEqual([null, true, '']);
  // The first phone syncs once more to show that the merge made no duplicates: the server holds
  // «Гараж» and «Дом», two objects and not three.
  await sync();
  expect(onServer('objects')).toHaveLength(2);
});
