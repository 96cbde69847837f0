/*
 * Checks that the versions an edit leaves behind can be followed both ways. From an old id,
 * recordNow must find what replaced it after a sync between devices. From the newest id, ancestors
 * must find each earlier version once, even in a long history.
 */
import {expect, test} from 'vitest';
import {updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {openBooks} from '../../../tests/books/books';
import {column} from '../../../tests/sync/syncing-books';
import type {Act, Device} from '../../../tests/sync/three-devices';
import {openDevices} from '../../../tests/sync/three-devices';
import type {TrashKind} from './trash';
import {ancestors, recordNow} from './versions';

// The last value goes into the query right after FROM, so it may carry a condition: payments that
// belong to a purchase are left out.
test.each<[Act, TrashKind, string]>([
  ['corrects the output to 4 m', 'output', 'outputs'],
  ['corrects the purchase to 12 m', 'purchase', 'purchases'],
  ['corrects the write-off to 4 m', 'writeoff', 'writeoffs'],
  ['corrects the payment to 2000', 'cash', 'cash_ops WHERE purchase_id IS NULL'],
  ['corrects the move to 2 m', 'move', 'stock_moves'],
])('when the phone %s, a form on the tablet finds the %s', async (corrects, kind, table) => {
  const {devices, act} = await openDevices();
  const {phone, tablet} = devices as Record<'phone' | 'tablet', Device>;
  // A deleted row gives null instead of its id.
  const live = () => column(tablet.db, `SELECT iif(deleted_at IS NULL, id, NULL) FROM ${table}`);
  // The tablet must have the record before the phone corrects it, or there would be no old id to
  // look up.
  await tablet.sync();
  const before = live();
  act('phone', [corrects], 0);
  await phone.sync();
  await tablet.sync();

  const after = live();
  // The correction deleted this row and made another, so its id is missing among the live ones.
  const [old] = before.filter(id => !after.includes(id));
  expect(after).toContain(recordNow(tablet.db, kind, old!));
});

test('a long receipt that was corrected often is given an object at once', () => {
  const {db, deps, material, object} = openBooks('2026-03-10T09:00:00.000Z');
  const items = Array.from({length: 20}, (_, i) => {
    return {material_id: material({name: `Материал ${i}`}), qty: 1, price: 100};
  });
  const receipt = {doc_date: '2026-03-10', object_id: null, items};
  let id = createManualPurchase(db, receipt, deps);
  // Each edit gets a minute of its own, because versions are linked by the moment at which one
  // goes and the next is made.
  for (let minute = 10; minute < 20; minute++) {
    deps.at(`2026-03-10T09:${minute}:00.000Z`);
    id = updatePurchase(db, id, receipt, deps);
  }
  deps.at('2026-03-10T10:00:00.000Z');
  id = updatePurchase(db, id, {...receipt, object_id: object('Дом')}, deps);
  // Ten edits in the loop and the one that gives the object make eleven earlier versions, though
  // twenty items tell of each.
  expect(ancestors(db, 'purchase', [id]).get(id)!.size).toBe(11);
});
