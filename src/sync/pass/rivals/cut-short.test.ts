import {expect, test} from 'vitest';
import type {Database} from '#/db/database';
import {deletePurchase, getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {placeQty} from '#/ledger/stock/places';
import {forgetTeamSync} from '#/sync/pass/sync-team';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';
import type {Waiting} from '../../../../tests/sync/syncing-phone';

test('the later of two corrections stands alone although the app is ended while it settles them', async () => {
  let [isSettling, waited, limit] = [false, 0, 0];
  const waiting: Waiting = (name, work) => {
    if (!isSettling || name !== 'pause' || ++waited <= limit) return work();
    [waited, limit] = [0, limit + 1];
    return Promise.reject(new Error('The app was ended'));
  };
  const books = await openSyncingBooks();
  const {site, material, buy, wish, later} = books;
  const material_id = material();
  const purchase = buy(material_id, 10, 100, site);
  await books.sync();
  const desk = await books.secondPhone(waiting);
  await desk.sync();

  for (const [{db, deps}, qty] of [[books, 12] as const, [desk, 15] as const]) {
    later(60);
    const now = books.deps.now();
    const items = [{material_id, qty, price: 100}];
    const correction = {doc_date: '2026-03-10', object_id: site, items};
    updatePurchase(db, purchase, correction, {...deps, now: () => now});
  }
  // More than one transaction takes.
  for (let i = 0; i <= 200; i++) wish();
  await books.sync();
  expect(await desk.sync()).toMatchObject({kind: 'conflict'});

  isSettling = true;
  const isDone = () =>
    desk.sync(true).then(
      ({kind}) => kind === 'done',
      () => false,
    );
  while (!(await isDone())) {
    expect(limit).toBeLessThan(50);
    forgetTeamSync(desk.db);
  }
  expect(limit).toBeGreaterThan(10);
  await books.sync();
  for (const {db} of [books, desk]) {
    expect(placeQty(db, material_id, site).own).toBe(15);
    expect(column(db, 'SELECT amount FROM cash_ops WHERE deleted_at IS NULL')).toEqual([1500]);
  }
});

test('a purchase that is deleted before its lines have come takes them along', async () => {
  const books = await openSyncingBooks();
  const {site, material, buy, wish} = books;
  const material_id = material();
  const purchase = buy(material_id, 10, 100, site);
  for (let i = 0; i <= 200; i++) wish();
  await books.sync();

  const linesOf = (db: Database) =>
    column(db, 'SELECT id FROM purchase_items WHERE deleted_at IS NULL');
  let isDeleted = false;
  const desk = await books.secondPhone((_, work) => {
    if (!isDeleted && getPurchaseForEdit(desk.db, purchase)) {
      expect(linesOf(desk.db)).toEqual([]);
      deletePurchase(desk.db, purchase, desk.deps);
      isDeleted = true;
    }
    return work();
  });
  for (const device of [desk, books]) expect(await device.sync()).toMatchObject({kind: 'done'});
  expect(isDeleted).toBe(true);
  for (const {db} of [books, desk]) {
    expect(linesOf(db)).toEqual([]);
    expect(placeQty(db, material_id, site).own).toBe(0);
  }
});
