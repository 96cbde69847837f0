/*
 * The phone empties its books while the desk, unaware of it, enters something, and the syncs
 * afterwards must keep the desk's entry along with what it needs. Each case compares the phone's
 * story with the expected remains and then all devices with one another. Two further tests cover a
 * payment that had left its object beforehand, and a deleted price that isWiped must not take for
 * part of a start over.
 */
import {expect, test} from 'vitest';
import {untoldDeletions} from '#/sync/pass/versions';
import {startOver} from '../../../../tests/backup/copies';
import {pickTrade} from '../../../../tests/sync/picked-trade';
import type {Acts} from '../../../../tests/sync/three-devices';
import {DONE, openDevices} from '../../../../tests/sync/three-devices';
import {listWorkTypes} from '#/ledger/prices/work-types';
import {deleteWorkType} from '#/ledger/trash/deletion';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {isWiped} from './wiped';

/** What the desk enters, and what is left of it and around it. */
const ENTRIES: [Acts, object][] = [
  [['buys 5 m'], {metres: [5, 0], money: [500], prices: [300], report: ['Кабель']}],
  [['uses the drill'], {uses: ['2026-03-10'], prices: [300]}],
  [['buys for the shed'], {metres: [0, 4], shed: ['Сарай'], pricesInShed: [500]}],
  [['bills the shed'], {shed: ['Сарай'], report: ['Навес']}],
  [['corrects the payment to 2000'], {money: []}],
  [['asks 350'], {shed: [], prices: [], money: []}],
  [['adds a work'], {shed: [], money: []}],
  [['adds a work', 'buys 5 m'], {metres: [5, 0], money: [500], report: ['Кабель']}],
];

/**
 * Each of the eight entries runs twice, sent and unsent, with the same remains expected, which
 * makes 16 cases.
 */
const CASES = ENTRIES.flatMap(([act, left]) =>
  [true, false].map(isSent => [act, isSent ? 'has sent it' : 'has not sent it', left] as const),
);

test.each(CASES)(
  'a start over leaves what another device enters meanwhile: the desk %s and %s',
  async (enters, sent, left) => {
    const {devices, act, story, expectSameEverywhere} = await openDevices();
    const {phone, desk, tablet} = devices as Record<
      'phone' | 'desk' | 'tablet',
      (typeof devices)[string]
    >;
    act('phone', ['rewrites the report'], 0);
    for (const device of [phone, desk]) await device.sync();
    act('desk', enters, 1);
    // If sent, the entry is on the server before the phone starts over, but the phone has not
    // fetched it. If unsent, it goes out only after the phone has sent its emptied books.
    if (sent === 'has sent it') await desk.sync();
    act('phone', [], 2);
    startOver(phone.db, phone.deps);
    pickTrade(phone, () => false);
    // Counted before the phone syncs again: what comes back from the desk must not change the
    // length of this list.
    const works = listWorkTypes(phone.db).length;

    expect(await phone.sync()).toMatchObject(DONE);
    for (const device of [desk, tablet]) {
      const {kind} = await device.sync();
      if (kind === 'conflict') await device.sync(true);
    }
    for (const device of [phone, desk, tablet, phone, desk, tablet]) {
      expect(await device.sync()).toMatchObject(DONE);
    }
    // Only the keys given in the entry are compared, but their lists must match in full, so an
    // empty money list means that no payment may be left.
    expect(story(phone.db)).toMatchObject(left);
    expect(listWorkTypes(phone.db)).toHaveLength(works);
    expectSameEverywhere();
  },
);

test('a start over leaves a payment that another device has taken off an object before', async () => {
  const {devices, act, story} = await openDevices();
  const {phone, desk} = devices as Record<'phone' | 'desk', (typeof devices)[string]>;
  act('desk', ['takes the payment off the house'], 1);
  // The phone has to learn that the payment is off the house before it starts over, or it would
  // still empty the books with the payment on it.
  for (const device of [desk, phone]) await device.sync();
  act('phone', [], 2);
  startOver(phone.db, phone.deps);
  for (const device of [phone, desk]) expect(await device.sync()).toMatchObject(DONE);
  expect(story(desk.db)).toMatchObject({money: [500], shed: []});
});

test('a price that went with its work passes for no start over', async () => {
  const {devices, act} = await openDevices();
  const phone = devices.phone!;
  act('phone', ['deletes the shed'], 0);
  act('phone', [], 1);
  const [work] = listWorkTypes(phone.db).filter(({name}) => name === 'Щит');
  deleteWorkType(phone.db, work!.id, phone.deps);
  act('phone', [], 2);
  const shed = listTrash(phone.db, phone.deps).find(({kind}) => kind === 'object');
  restoreFromTrash(phone.db, shed!.id, phone.deps);
  // The shed stands again, but the price of the deleted work does not. The single false also
  // proves that exactly one such deletion is waiting to be sent.
  const gone = untoldDeletions(phone.db, 'object_works');
  expect(gone.map(id => isWiped(phone.db, {entity: 'object_works', id}))).toEqual([false]);
});
