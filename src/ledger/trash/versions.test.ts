import {expect, test} from 'vitest';
import {column} from '../../../tests/sync/syncing-books';
import type {Act, Device} from '../../../tests/sync/three-devices';
import {openDevices} from '../../../tests/sync/three-devices';
import type {TrashKind} from './trash';
import {recordNow} from './versions';

test.each<[Act, TrashKind, string]>([
  ['corrects the output to 4 m', 'output', 'outputs'],
  ['corrects the purchase to 12 m', 'purchase', 'purchases'],
  ['corrects the write-off to 4 m', 'writeoff', 'writeoffs'],
  ['corrects the payment to 2000', 'cash', 'cash_ops WHERE purchase_id IS NULL'],
  ['corrects the move to 2 m', 'move', 'stock_moves'],
])('when the phone %s, a form on the tablet finds the %s', async (corrects, kind, table) => {
  const {devices, act} = await openDevices();
  const {phone, tablet} = devices as Record<'phone' | 'tablet', Device>;
  const live = () => column(tablet.db, `SELECT iif(deleted_at IS NULL, id, NULL) FROM ${table}`);
  await tablet.sync();
  const before = live();
  act('phone', [corrects], 0);
  await phone.sync();
  await tablet.sync();

  const after = live();
  const [old] = before.filter(id => !after.includes(id));
  expect(after).toContain(recordNow(tablet.db, kind, old!));
});
