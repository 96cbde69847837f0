/*
 * Checks when two devices that changed the same records count as agreeing. Each test opens fresh
 * devices, lets the phone and the desk act before either syncs, then syncs them in turn and looks
 * at the books. Like acts must leave one outcome and no noted clash, while unlike ones must leave
 * a clash on the device that syncs second.
 */
import {describe, expect, test} from 'vitest';
import {listTrash} from '#/ledger/trash/trash';
import {settledClashes} from '#/sync/pass/rivals/settled-clashes';
import type {Act, Acts, Story} from '../../../../tests/sync/three-devices';
import {DONE, openDevices} from '../../../../tests/sync/three-devices';

/**
 * Only the named parts of the story are compared, but a list must match in full. A correction
 * counted twice would thus show: the payment to 2000 leaves one 2000, and 12 m less one write-off
 * of 3 leave 9.
 */
const AGREED: [Acts, Partial<Story>][] = [
  [['deletes the payment'], {money: [900, 1000]}],
  [['deletes the output'], {earned: [], pipes: [19, 1]}],
  [['deletes the write-off', 'deletes the purchase'], {metres: [0, 0], money: [500, 900]}],
  [['deletes the move'], {pipes: [19, 0]}],
  [['deletes the wish'], {wishes: []}],
  [['deletes the report'], {report: []}],
  [['deletes the shed'], {shed: [], pricesInShed: []}],
  [['corrects the payment to 2000'], {money: [900, 1000, 2000]}],
  [['corrects the output to 2 m'], {earned: [600], pipes: [17, 1]}],
  [['corrects the write-off to 4 m'], {metres: [6, 0]}],
  [['corrects the purchase to 12 m'], {metres: [9, 0], money: [500, 900, 1200]}],
  [['corrects the move to 2 m'], {pipes: [17, 2]}],
];

describe.each([
  ['phone', 'desk'],
  ['desk', 'phone'],
])('what both devices have done alike asks nobody: the %s sends first, then the %s', (...order) => {
  test.each(AGREED)('%j', async (acts, outcome) => {
    const {devices, act, story, expectSameEverywhere} = await openDevices();
    act('phone', acts, 0);
    act('desk', acts, 1);
    // The second round brings the first device what the other sent after it. The tablet does
    // nothing itself and shows what a bystander receives.
    for (const name of [...order, 'tablet', ...order, 'tablet']) {
      expect(await devices[name]!.sync(), name).toMatchObject(DONE);
    }
    for (const {db} of Object.values(devices)) {
      expect(story(db)).toMatchObject(outcome);
      expect(settledClashes(db)).toEqual([]);
    }
    expectSameEverywhere();
  });
});

// In the last pair both outputs say 2 m and differ in what was taken, which has to be enough for a
// clash.
test.each<[Act, Act]>([
  ['deletes the payment', 'corrects the payment to 2000'],
  ['corrects the payment to 2000', 'deletes the payment'],
  ['corrects the payment to 2000', 'corrects the payment to 3000'],
  ['corrects the purchase to 12 m', 'corrects the purchase to 15 m'],
  ['corrects the output to 2 m', 'corrects the output to 4 m'],
  ['corrects the output to 2 m', 'corrects the output to 2 m that took 5'],
])('the user is told when the phone %j and the desk %j', async (onPhone, onDesk) => {
  const {devices, act} = await openDevices();
  act('phone', [onPhone], 0);
  act('desk', [onDesk], 1);
  for (const name of ['phone', 'desk']) expect(await devices[name]!.sync()).toMatchObject(DONE);
  // The desk is the one to look at: it syncs second and meets the phone's act while its own still
  // waits.
  expect(settledClashes(devices.desk!.db)).toHaveLength(1);
});

test('of one correction on two devices the trash shows nothing more than of one', async () => {
  const {devices, act} = await openDevices();
  act('phone', ['corrects the payment to 2000'], 0);
  act('desk', ['corrects the payment to 2000'], 1);
  // The phone syncs again to receive what the desk has sent. Each device made a replacement of its
  // own, and neither may turn up in the trash as a loser.
  for (const name of ['phone', 'desk', 'phone']) await devices[name]!.sync();
  for (const {db, deps} of [devices.phone!, devices.desk!]) expect(listTrash(db, deps)).toEqual([]);
});
