/*
 * Runs two devices of one owner against the same test server and checks that they end with the
 * same payout, whichever of them changed it. Each scenario acts on the devices while they are out
 * of step, then lets them pass in turn. The books of both devices and the records on the server
 * must then agree, with no expense doubled or left behind.
 */
import {expect, it} from 'vitest';
import type {PayoutValues} from './payout-rows';
import {findPayout} from './payout-rows';
import {PULL} from '../../../../tests/sync/syncing-books';
import {syncingPhone} from '../../../../tests/sync/syncing-phone';
import {payingOwner, payoutCash} from '../../../../tests/team/paying';
import {cancelPayout, editPayout} from './payouts';
import {syncPayouts} from './sync-payouts';

/** The owner's phone and his tablet, which both know a payout of 100 ₽. */
async function payingDevices() {
  const {standIn, owner, space, pay} = await payingOwner();
  const id = pay([100_00])[0]!;
  const devices = [owner, await syncingPhone(standIn)].map(({db, deps, client, sync}) => ({
    db,
    edit: (changes: Partial<PayoutValues>) =>
      editPayout(db, id, {...findPayout(db, id)!, ...changes}, deps),
    cancel: () => cancelPayout(db, id, deps),
    /** As a pass does; gives how the exchange of the books went. */
    async pass() {
      const {kind} = await sync();
      // The books go first, because syncPayouts returns at once while hasPulled is false.
      await syncPayouts(db, client.team, space, deps);
      return kind;
    },
  }));
  const [phone, tablet] = devices as [(typeof devices)[0], (typeof devices)[0]];
  // Both devices need the payout's row before a scenario starts, as edit reads it without a check
  // for null.
  for (const device of [phone, phone, tablet, tablet, phone]) await device.pass();
  return {standIn, space, id, phone, tablet, passes: [phone, tablet, phone, tablet, phone, tablet]};
}

type Devices = Awaited<ReturnType<typeof payingDevices>>;

it.each<[string, (devices: Devices) => void, number[]]>([
  [
    'is edited in the cabinet',
    ({standIn, id}) => standIn.crews.editPayout(id, {amount: 70_00}),
    [70_00],
  ],
  [
    'is edited on both',
    ({phone, tablet}) => {
      // The phone passes first, so its 7000 reaches the server before the tablet's 8000 and is the
      // amount expected on both.
      phone.edit({amount: 70_00});
      tablet.edit({amount: 80_00, note: 'наличными'});
    },
    [70_00],
  ],
  [
    'is edited on one and cancelled on the other',
    ({phone, tablet}) => {
      phone.edit({amount: 70_00});
      tablet.cancel();
    },
    [],
  ],
  [
    'is cancelled on one and edited on the other',
    ({phone, tablet}) => {
      phone.cancel();
      tablet.edit({amount: 70_00});
    },
    [],
  ],
])('holds up no device when a payout %s', async (_, act, amounts) => {
  const devices = await payingDevices();
  act(devices);
  for (const device of devices.passes) expect(await device.pass()).not.toBe('conflict');
  const paidOf = (db: Devices['phone']['db']) => payoutCash(db).map(cash => cash.amount);
  expect([devices.phone, devices.tablet].map(({db}) => paidOf(db))).toEqual([amounts, amounts]);
  // Comparing the whole list also catches duplicates: an expense sent by both devices would give
  // two amounts of 7000 instead of one.
  const expenses = devices.standIn
    .spaceRecords(devices.space)
    .filter(({entity, deleted, data}) => entity === 'cash_ops' && !deleted && !data.purchase_id);
  expect(expenses.map(({data}) => data.amount)).toEqual(amounts);
});

it('sends its expense again when another device was quicker with the same', async () => {
  const {standIn, id, phone, tablet} = await payingDevices();
  standIn.crews.editPayout(id, {amount: 70_00});
  for (const device of [phone, tablet]) await device.pass();
  const held = standIn.faults.hold(PULL);
  // The pass is not awaited here, since it can't finish before the release. Waiting for the
  // request to arrive makes sure that the phone's pass runs while the tablet's pull is held.
  const late = tablet.pass();
  await held.arrived;
  await phone.pass();
  held.release();
  expect(await late).toBe('done');
});
