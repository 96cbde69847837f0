/*
 * Takes a phone, a desk and a tablet through deletions, restorings and syncs, and checks that a
 * record two devices have in their trash ends up in the books once. openTrashes brings the devices
 * to a common starting point; the last test builds its own, where one side corrects what the other
 * deletes. The order of syncs decides what a device knows when it acts, so the loops over devices
 * are part of each case.
 */
import {describe, expect, test} from 'vitest';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {expectRefused} from '../../../../tests/books/books';
import {column, PUSH} from '../../../../tests/sync/syncing-books';
import type {Act, Acts, Device} from '../../../../tests/sync/three-devices';
import {DONE, openDevices} from '../../../../tests/sync/three-devices';

const BACK: Act = 'brings back what it deleted last';

/** The phone and the desk have both deleted the same record. */
async function openTrashes(deletes: Act) {
  const books = await openDevices();
  const {devices, act, story} = books;
  const {phone, desk, tablet} = devices as Record<'phone' | 'desk' | 'tablet', Device>;
  if (deletes === 'deletes the purchase') act('phone', ['deletes the write-off'], -1);
  act('phone', ['buys 5 m dearly'], -1);
  for (const device of [phone, desk, tablet]) await device.sync();
  // Taken when the devices agree and the disputed record still stands: bringing it back must lead
  // to exactly this again.
  const before = story(phone.db);
  act('phone', [deletes], 0);
  act('desk', [deletes], 1);
  // The phone goes twice, as the desk sends its deletion after the phone's first pass.
  for (const device of [phone, desk, phone, tablet]) await device.sync(true);
  return {...books, phone, desk, tablet, before};
}

describe.each<Act>([
  'deletes the payment',
  'deletes the output',
  'deletes the write-off',
  'deletes the move',
  'deletes the purchase',
])('what the phone and the desk both have in their trash since each %s', deletes => {
  test('comes back only once', async () => {
    const {phone, desk, before, act, story} = await openTrashes(deletes);
    // Read before the phone restores: the line is gone afterwards, but its id is still needed for
    // the attempt that must be refused.
    const [line] = listTrash(desk.db, desk.deps);
    act('phone', [BACK], 2);
    for (const device of [phone, desk]) expect(await device.sync()).toMatchObject(DONE);
    act('desk', [], 3);
    expect(listTrash(desk.db, desk.deps)).not.toContainEqual(line);
    expectRefused(
      desk.db,
      () => restoreFromTrash(desk.db, line!.id, desk.deps),
      'Запись уже на месте - её вернули на другом устройстве',
    );
    expect(story(desk.db)).toEqual(before);
  });

  test.each([
    ['phone', 'desk'],
    ['desk', 'phone'],
  ])('counts once when both bring it back and the %s sends first', async (...order) => {
    const {devices, tablet, before, act, story, expectSameEverywhere} = await openTrashes(deletes);
    act('phone', [BACK], 2);
    act('desk', [BACK], 3);
    // The device that goes second pulls the other copy while its own is unsent, so keepOne takes
    // back its own. The second round tells the first device how it ended.
    for (const name of [...order, ...order]) await devices[name]!.sync(true);
    expect(await tablet.sync()).toMatchObject(DONE);
    for (const {db} of Object.values(devices)) expect(story(db)).toEqual(before);
    expectSameEverywhere();
  });
});

// KINDS has no entry for objects, so joinRestored passes over them.
test('an object that another device has brought back lies in no trash', async () => {
  const {phone, desk, act} = await openTrashes('deletes the shed');
  act('phone', [BACK], 2);
  for (const device of [phone, desk]) expect(await device.sync()).toMatchObject(DONE);
  expect(listTrash(desk.db, desk.deps)).toEqual([]);
});

// A corrected copy goes before an untouched one. With 2000 on the phone alone, isCorrected and
// there.includes(theirs) are both true there, so its copy is first; on the desk both are false,
// and its 500 gives way. Where both or neither are corrected, the smaller id decides between sent
// copies.
test.each<[string, onPhone: Acts, onDesk: Acts, number]>([
  ['phone', [], [], 500],
  ['desk', [], [], 500],
  ['phone', ['corrects what came back to 2000'], [], 2000],
  ['desk', ['corrects what came back to 2000'], [], 2000],
  ['phone', [], ['corrects what came back to 2000'], 2000],
  ['desk', [], ['corrects what came back to 2000'], 2000],
  ['phone', ['corrects what came back to 2000'], ['corrects what came back to 2000'], 2000],
  ['desk', ['corrects what came back to 2000'], ['corrects what came back to 2000'], 2000],
])(
  'both bring a payment back, and the %s sends while the other does: after %j and %j one stands',
  async (first, onPhone, onDesk, amount) => {
    const {devices, act, standIn, expectSameEverywhere} = await openTrashes('deletes the payment');
    act('phone', [BACK, ...onPhone], 2);
    act('desk', [BACK, ...onDesk], 3);
    const second = first === 'phone' ? 'desk' : 'phone';
    // The first device runs a whole sync while the second one's push is held back, so neither
    // knows of the other's copy when it sends its own.
    standIn.faults.add(PUSH, async (request, pass) => {
      await devices[first]!.sync();
      return pass(request);
    });
    for (const name of [second, first, second, first, 'tablet']) {
      expect(await devices[name]!.sync(), name).toMatchObject({kind: 'done'});
    }
    for (const {db} of Object.values(devices)) {
      const paid = "SELECT amount FROM cash_ops WHERE kind = 'in' AND deleted_at IS NULL";
      // Checks the number of rows as well as the amount: two standing copies would give [500,
      // 500].
      expect(column(db, paid)).toEqual([amount]);
    }
    expectSameEverywhere();
  },
);

test.each<[Act, Act]>([
  ['corrects the output to 2 m', 'deletes the output'],
  ['corrects the payment to 2000', 'deletes the payment'],
  ['corrects the purchase to 12 m', 'deletes the purchase'],
  ['corrects the write-off to 4 m', 'deletes the write-off'],
  ['corrects the move to 2 m', 'deletes the move'],
])('what one %s and the other deletes comes back only once', async (corrects, deletes) => {
  const {devices, act} = await openDevices();
  const {phone, desk} = devices as Record<'phone' | 'desk', Device>;
  // Nothing may have used what was bought.
  if (deletes === 'deletes the purchase') act('phone', ['deletes the write-off'], -1);
  for (const device of [phone, desk]) await device.sync();
  act('desk', [corrects], 0);
  act('phone', [deletes], 1);
  // The deletion is the later act, so it wins over the correction; the phone's second pass brings
  // it what the desk sent.
  for (const device of [phone, desk, phone]) await device.sync(true);
  const [line] = listTrash(phone.db, phone.deps);
  act('desk', [BACK], 2);
  for (const device of [desk, phone]) expect(await device.sync()).toMatchObject(DONE);
  act('phone', [], 3);
  expect(listTrash(phone.db, phone.deps).map(({id}) => id)).not.toContain(line!.id);
  expectRefused(
    phone.db,
    () => restoreFromTrash(phone.db, line!.id, phone.deps),
    'Запись уже на месте - её вернули на другом устройстве',
  );
});
