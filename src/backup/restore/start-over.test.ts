/*
 * Follows what a start over does to the books on its own phone, on a second phone of the same
 * account and in the account of a stranger. Signed in, its deletions go to the account with the
 * next sync; signed out, it empties this phone alone. The harder cases lie between: deletions that
 * still wait, or whose answer was lost, when the phone is signed out and starts over again.
 * `rememberAccount(db, null, deps)` is the signing out, and the order of the syncs decides which
 * phone knows of what.
 */
import {expect, test} from 'vitest';
import {startOver, takeCopy} from '../../../tests/backup/copies';
import {column, openSyncingBooks, PUSH} from '../../../tests/sync/syncing-books';
import {OWNER, STRANGER} from '../../../tests/sync/syncing-phone';
import type {Database} from '#/db/database';
import {addBuyItem} from '#/ledger/buying/buy-list';
import {createCashOp} from '#/ledger/money/cash';
import {createObject, renameObject} from '#/ledger/objects/objects';
import {upsertNorm} from '#/ledger/prices/norms';
import {deleteObject} from '#/ledger/trash/deletion';
import {rememberAccount} from '#/server/identity/account-store';
import {teamHasOutgoing} from '#/sync/capture/state';

/**
 * Deleted objects keep their row with `deleted_at` set, so an emptied phone is one where this
 * gives nothing.
 */
const OBJECTS = 'SELECT name FROM objects WHERE deleted_at IS NULL ORDER BY name';

/** An owner's two phones and his space, all of which hold his house and the second phone's bath. */
async function twoPhones() {
  const books = await openSyncingBooks();
  const second = await books.secondPhone();
  const objectsOf = (db: Database) => column(db, OBJECTS);
  const syncAll = async () => {
    // The first phone goes twice: its second pass fetches what the second phone sent only after
    // the first one.
    for (const phone of [books, second, books]) await phone.sync();
  };
  await syncAll();
  // With the bath taken out, the one name left is that of the house, which the tests need for
  // their expected lists.
  const [house] = objectsOf(books.db).filter(name => name !== 'Баня');
  return {...books, second, house: house!, objectsOf, syncAll};
}

test('a signed-in start over clears the account’s other phones too', async () => {
  const {db, second, objectsOf, syncAll} = await twoPhones();
  startOver(db);
  await syncAll();
  expect([objectsOf(db), objectsOf(second.db)]).toEqual([[], []]);
});

test('a signed-out start over stays on its phone, which gets the books back with the account', async () => {
  const {db, deps, wish, signIn, second, house, objectsOf, syncAll} = await twoPhones();
  // Entered while signed in but not synced, so the wipe takes its only copy: at the end the second
  // phone has just the wish for the gate.
  wish('never sent');
  rememberAccount(db, null, deps);
  startOver(db);
  const garage = createObject(db, {name: 'Гараж'}, deps);
  wish('Ворота', garage);
  // The garage and its wish are already entered here, and still nothing counts as outgoing while
  // the phone has no account. They reach the second phone only after the sign-in below.
  expect(teamHasOutgoing(db)).toBe(false);

  await signIn(OWNER);
  await syncAll();

  const all = ['Баня', 'Гараж', house].sort();
  expect([objectsOf(db), objectsOf(second.db)]).toEqual([all, all]);
  expect(column(second.db, 'SELECT name FROM buy_items')).toEqual(['Ворота']);
});

test('an empty phone gets the account’s books, without an entry of its own', async () => {
  const {db, deps, signIn, sync, second, house, objectsOf} = await twoPhones();
  rememberAccount(db, null, deps);
  startOver(db);
  await signIn(OWNER);
  await sync();
  expect(objectsOf(db)).toEqual(['Баня', house].sort());

  // The first phone doesn't know of this garage when it starts over, so its deletions cover just
  // the house and the bath. The second phone takes those and sends the garage in the same sync,
  // and the last sync fetches it.
  createObject(second.db, {name: 'Гараж'}, second.deps);
  startOver(db);
  await sync();
  await second.sync();
  await sync();
  expect(objectsOf(db)).toEqual(['Гараж']);
});

test('after a signed-in start over, too, another account can have the phone', async () => {
  const {db, deps, signIn, sync, standIn} = await twoPhones();
  startOver(db);
  await sync();
  rememberAccount(db, null, deps);
  await signIn(STRANGER);
  // Idle means that nothing of the owner's books is left over to be sent into the stranger's
  // account. The garage then opens a second space beside the owner's.
  expect(await sync()).toEqual({kind: 'idle'});
  createObject(db, {name: 'Гараж'}, deps);
  expect(await sync()).toMatchObject({kind: 'done'});
  expect(standIn.spaces()).toHaveLength(2);
});

test('a signed-in start over reaches the account also when another one, signed out, overtakes it', async () => {
  const {db, deps, wish, signIn, second, objectsOf, syncAll} = await twoPhones();
  startOver(db);
  createObject(db, {name: 'Сарай'}, deps);
  // The first round finds the deletions of the signed-in start over still unsent, the second finds
  // them as the first one put them back. They have to outlast both, while the shed and the garage,
  // which no sync ever sent, are simply gone.
  for (const name of ['Гараж', 'Погреб']) {
    rememberAccount(db, null, deps);
    startOver(db);
    wish('Ворота', createObject(db, {name}, deps));
  }
  await signIn(OWNER);
  await syncAll();
  expect([objectsOf(db), objectsOf(second.db)]).toEqual([['Погреб'], ['Погреб']]);
});

test('deletions whose answer was lost are no conflict after the next start over', async () => {
  const {db, deps, sync, signIn, standIn, objectsOf} = await twoPhones();
  startOver(db);
  // The server has taken the deletions, but the phone can't know that and has to send them again
  // after the next sign-in. The repeat must end with nothing pending, not in a conflict.
  standIn.faults.loseAnswer(PUSH);
  expect(await sync()).toMatchObject({kind: 'retry'});
  rememberAccount(db, null, deps);
  startOver(db);
  await signIn(OWNER);
  expect(await sync()).toMatchObject({kind: 'done', result: {pending: 0}});
  expect(objectsOf(db)).toEqual([]);
});

test('nor are they when something new had gone with them', async () => {
  const {db, deps, sync, signIn, standIn, objectsOf} = await twoPhones();
  startOver(db);
  // The shed goes out in the same push as the deletions. A batch with anything but deletions isn't
  // put back after a signed-out start over, only the deletions themselves are; the shed returns
  // because the server had already received it.
  createObject(db, {name: 'Сарай'}, deps);
  standIn.faults.loseAnswer(PUSH);
  expect(await sync()).toMatchObject({kind: 'retry'});
  rememberAccount(db, null, deps);
  startOver(db);
  await signIn(OWNER);
  expect(await sync()).toMatchObject({kind: 'done', result: {pending: 0}});
  expect(objectsOf(db)).toEqual(['Сарай']);
});

test('what another phone enters meanwhile is not emptied with it', async () => {
  const {db, deps, sync, signIn, standIn, second, objectsOf, syncAll} = await twoPhones();
  startOver(db);
  createObject(second.db, {name: 'Гараж'}, second.deps);
  await second.sync();
  // This time the push doesn't arrive at all, though the same sync still fetches the garage. The
  // signed-out start over then removes the garage from this phone, which must not turn into a
  // deletion for the account.
  standIn.faults.dropRequest(PUSH);
  expect(await sync()).toMatchObject({kind: 'retry'});
  expect(objectsOf(db)).toEqual(['Гараж']);
  rememberAccount(db, null, deps);
  startOver(db);
  await signIn(OWNER);
  await syncAll();
  expect([objectsOf(db), objectsOf(second.db)]).toEqual([['Гараж'], ['Гараж']]);
});

test('nor does a wish on an emptied object bring the books back', async () => {
  const {db, deps, site, sync, signIn, standIn, second, objectsOf, syncAll} = await twoPhones();
  // The wish is on the server before the start over, but this phone hasn't fetched it, so the
  // deletions made there don't include it.
  addBuyItem(second.db, {name: 'Клеммы', object_id: site, who: 'self'}, second.deps);
  await second.sync();
  startOver(db);
  standIn.faults.dropRequest(PUSH);
  expect(await sync()).toMatchObject({kind: 'retry'});
  rememberAccount(db, null, deps);
  startOver(db);
  await signIn(OWNER);
  await syncAll();
  expect([objectsOf(db), objectsOf(second.db)]).toEqual([[], []]);
});

test('a start over also gets past a record at which the sync had stopped', async () => {
  const {db, deps, site, sync, later, second, objectsOf, syncAll} = await twoPhones();
  deleteObject(second.db, site, second.deps);
  later(60);
  // The rename meets a record that the second phone has deleted, and the sync stops there with a
  // conflict. The start over deletes that same record, and has to get its deletions past it.
  renameObject(db, site, 'Баня', deps);
  await second.sync();
  expect(await sync()).toMatchObject({kind: 'conflict'});
  later(60);
  startOver(db, deps);
  await syncAll();
  expect([objectsOf(db), objectsOf(second.db)]).toEqual([[], []]);
});

test('an undone start over brings back all, also on an object that another phone has gone on with', async () => {
  const {db, site, material, buy, later, second, syncAll} = await twoPhones();
  buy(material(), 10, 100, site);
  await syncAll();
  const undo = takeCopy(db);
  const payment = {kind: 'in' as const, category: 'customer_payment' as const, amount: 500};
  // Entered after the copy was taken, so the undo alone can't bring this payment back; it has to
  // come by sync.
  createCashOp(second.db, {...payment, op_date: '2026-03-10', object_id: site}, second.deps);
  await second.sync();
  startOver(db);
  await syncAll();
  later(60);
  undo();
  await syncAll();
  for (const phone of [db, second.db]) {
    const live = (columns: string) => column(phone, `SELECT ${columns} WHERE deleted_at IS NULL`);
    // The purchase of 10 at 100 gives the 1000. Without a comparer `sort` compares as text, which
    // puts 1000 before 500.
    expect(live('amount FROM cash_ops').sort()).toEqual([1000, 500]);
    expect(live('own_qty FROM material_stock')).toEqual([10]);
  }
});

test('an undone start over brings back the price list also where no object is left', async () => {
  const {db, deps, site, priced, material, sync, later} = await openSyncingBooks();
  priced('Розетка', 300);
  const [work_type_id] = column(db, 'SELECT id FROM work_types');
  upsertNorm(db, {work_type_id: work_type_id!, material_id: material(), qty_per_unit: 1}, deps);
  await sync();
  later(60);
  // The only object is deleted before the copy is taken, so the undo must bring back the work
  // type, the material and the norm without one to lead to them.
  deleteObject(db, site, deps);
  await sync();
  later(60);
  const undo = takeCopy(db);
  startOver(db, deps);
  await sync();
  later(60);
  undo();
  await sync();
  for (const table of ['work_types', 'materials', 'consumption_norms']) {
    expect(column(db, `SELECT id FROM ${table} WHERE deleted_at IS NULL`), table).toHaveLength(1);
  }
});

test('another account gets the phone also while the emptying of the first one waits', async () => {
  const {db, deps, signIn, sync, second, objectsOf} = await twoPhones();
  // The second phone stays with the owner. That its list doesn't change shows that the waiting
  // deletions went neither into the stranger's account nor to the owner's.
  const before = objectsOf(second.db);
  startOver(db);
  rememberAccount(db, null, deps);
  startOver(db);
  await signIn(STRANGER);
  createObject(db, {name: 'Гараж'}, deps);
  expect(await sync()).toMatchObject({kind: 'done', result: {pending: 0}});
  await second.sync();
  expect([objectsOf(db), objectsOf(second.db)]).toEqual([['Гараж'], before]);
});

test('after a signed-out start over the phone takes whoever signs in', async () => {
  const {db, deps, signIn, sync, second, objectsOf} = await twoPhones();
  const before = objectsOf(second.db);
  // Signed out before the start over, so here no deletions were waiting at all, unlike in the test
  // above.
  rememberAccount(db, null, deps);
  startOver(db);
  await signIn(STRANGER);
  createObject(db, {name: 'Гараж'}, deps);
  expect(await sync()).toMatchObject({kind: 'done'});
  await second.sync();
  expect([objectsOf(db), objectsOf(second.db)]).toEqual([['Гараж'], before]);
});
