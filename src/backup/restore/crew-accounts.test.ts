/*
 * Restores a copy over an owner's books that have moved on since, and checks what becomes of gives
 * of material and payouts to the crew. A case takes the copy with takeCopy, changes the books or
 * the server, then calls the returned function to restore. The pushes, syncs and passes that
 * follow carry the restored books to the server and back, and their order is part of the scenario.
 */
import {describe, expect, test} from 'vitest';
import {takeCopy} from '../../../tests/backup/copies';
import {PUSH} from '../../../tests/sync/syncing-books';
import {applyDepsInMemory} from '../../../tests/team/applying';
import {handingOver} from '../../../tests/team/handing-over';
import type {PayingOwner} from '../../../tests/team/paying';
import {payingOwner} from '../../../tests/team/paying';
import {teamPayouts} from '#/db/schema/team';
import {acceptRequest} from '#/team/owner/apply/acceptance';
import {cancelHandover} from '#/team/owner/handovers/gives';
import {listHandovers} from '#/team/owner/handovers/handover-rows';
import {refreshInbox} from '#/team/owner/inbox/stored-requests';
import {reconcileOwner} from '#/team/owner/inbox/unaccept';

describe('a give', () => {
  async function giving() {
    const crew = await handingOver();
    const {db, deps, push} = crew.owner;
    await push();

    function copy() {
      const restore = takeCopy(db);
      // The clock is set after the copy is taken, so what a test does next bears this time.
      deps.at('2026-03-10T10:00:00.000Z');
      return restore;
    }
    return {
      ...{...crew, copy, push},
      statuses: () => listHandovers(db).map(({status}) => status),
      /** In the house, and reserved there. */
      inHouse: () => crew.metres().slice(1, 3),
    };
  }

  test('that was unsent in the copy goes out, and can be cancelled', async () => {
    const {owner, give, copy, push, ownerPass, statuses, inHouse} = await giving();
    const id = give(40);

    copy()();
    await push();
    await ownerPass();
    expect([statuses(), inHouse()]).toEqual([['sent'], [40, 40]]);

    cancelHandover(owner.db, id, owner.deps);
    await ownerPass();
    expect([statuses(), inHouse()]).toEqual([['cancelled'], [0, 0]]);
  });

  test('that was unsent in the copy stays cancelled when its material has gone back', async () => {
    const {owner, give, copy, push, ownerPass, statuses, inHouse} = await giving();
    const id = give(40);
    const restore = copy();
    cancelHandover(owner.db, id, owner.deps);
    // The copy still holds the give as unsent, while its material has gone back. Sending it again
    // after the restore would put 40 into the house once more.
    await push();

    restore();
    await push();
    await ownerPass();

    expect([statuses(), inHouse()]).toEqual([['cancelled'], [0, 0]]);
  });

  test('made after the copy is rebuilt after the pull, less what the crew has used', async () => {
    const {owner, member, space, cable, received, copy, push, ownerPass, inHouse} = await giving();
    const {db, deps, team, files, client} = owner;
    const restore = copy();
    await received(40);
    const {id} = await member.post({materials: [{name: 'Кабель', unit: 'м', qty: 12, ref: cable}]});
    const [request] = await team.lookup(space, [id]);
    await acceptRequest(
      db,
      team,
      space,
      request!,
      applyDepsInMemory(deps, files, client.razu, space),
    );
    await push();

    restore();
    // The inbox is read and reconciled between the two passes, so that the 12 used can come off
    // the rebuilt give: 40 - 12 = 28 in both figures.
    await ownerPass();
    await push();
    await refreshInbox(db, team, space, deps.now());
    await reconcileOwner(db, team, space, deps);
    await ownerPass();

    expect(inHouse()).toEqual([28, 28]);
  });
});

describe('a payout that was unsent in the copy', () => {
  test('goes out from a phone that never knew it', async () => {
    const {owner, db, pay, sync, books} = await payingOwner();
    pay([100_00]);
    const restore = takeCopy(db);
    // Empties the payouts of the current books, so the copy is the one place that still knows of
    // this payout.
    db.delete(teamPayouts).run();

    restore();
    await owner.push();
    await sync();

    expect(await books()).toEqual({owner: [100_00], member: [100_00]});
  });

  test('leaves no expense on the phone that has cancelled it since', async () => {
    const {owner, db, pay, cancel, sync, books} = await payingOwner();
    const [id] = pay([100_00]);
    const restore = takeCopy(db);
    // No sync follows before the restore, so the copy takes the payout for unsent while the
    // replaced books know it as cancelled.
    cancel(id!);

    restore();
    await owner.push();
    await sync();

    expect(await books()).toEqual({owner: [], member: []});
  });
});

test('a payout made and cancelled after the copy leaves no expense, though the sync holds one', async () => {
  const {owner, db, pay, cancel, sync, books} = await payingOwner();
  const restore = takeCopy(db);
  const [id] = pay([100_00]);
  // The sync posts the payout and the push then sends its expense. No push follows the
  // cancellation, so the space still holds the expense when the copy, which knows of no payout, is
  // restored.
  await sync();
  await owner.push();
  cancel(id!);
  await sync();

  restore();
  await sync();
  await owner.push();
  await sync();

  expect(await books()).toEqual({owner: [], member: []});
});

// The last column is what both books and the space must hold in the end. An edit there and back
// ends at the first amount, so it must leave a single expense of 100_00.
test.each<[string, (paying: PayingOwner, id: string) => unknown, isOnTheWay: boolean, number[]]>([
  ['cancelled', ({cancel}, id) => cancel(id), false, []],
  ['cancelled with its expense on the way', ({cancel}, id) => cancel(id), true, []],
  ['edited', ({edit}, id) => edit(id, {amount: 70_00}), false, [70_00]],
  [
    'edited there and back',
    ({edit}, id) => [70_00, 100_00].forEach(amount => edit(id, {amount})),
    false,
    [100_00],
  ],
])(
  'a payout made after the copy and then %s has the same expense everywhere',
  async (_, change, isOnTheWay, paid) => {
    const paying = await payingOwner();
    const {standIn, owner, space, db, pay, sync, books} = paying;
    const restore = takeCopy(db);
    const [id] = pay([100_00]);
    await sync();
    // Holds the expense back until deliver is called, after the restored books have pushed and
    // synced.
    const deliver = isOnTheWay ? standIn.faults.deliverLate(PUSH) : null;
    await owner.sync();
    change(paying, id!);

    restore();
    await owner.push();
    await sync();
    await deliver?.();
    await owner.push();

    expect(await books()).toEqual({owner: paid, member: paid});
    // Deleted records can still be listed in the space, so they are left out. Comparing the whole
    // list also catches a payout with two expenses.
    const expenses = standIn
      .spaceRecords(space)
      .filter(({data, deleted}) => data.category === 'brigade_payout' && !deleted);
    expect(expenses.map(({data}) => data.amount)).toEqual(paid);
  },
);

test.each([
  ['posted', true, [100_00]],
  ['never posted', false, []],
])('a payout in no copy that was %s is in both books or in neither', async (_, isPosted, paid) => {
  const {standIn, owner, space, db, pay, sync, books} = await payingOwner();
  const restore = takeCopy(db);
  pay([100_00]);
  // Without this sync the push sends no expense for the payout, as the check before the restore
  // confirms.
  if (isPosted) await sync();
  await owner.push();
  const expenses = standIn
    .spaceRecords(space)
    .filter(({data}) => data.category === 'brigade_payout');
  expect(expenses.map(({data}) => data.amount)).toEqual(paid);
  // Now neither the copy nor the current books hold the payout, so a posted one can come back from
  // the server alone.
  db.delete(teamPayouts).run();

  restore();
  await owner.push();
  await sync();

  expect(await books()).toEqual({owner: paid, member: paid});
});
