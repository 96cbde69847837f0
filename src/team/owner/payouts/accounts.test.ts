/*
 * Runs an owner's device and a crew member against a test server and checks which accounts stay
 * readable from the owner's database. Changes are made on the server first, then a device pass
 * brings them over, and the stored answer is read back without asking the server. The last tests
 * check that the answer is bound to the account and disappears with the books.
 */
import {beforeEach, describe, expect, it} from 'vitest';
import {teamAnswers} from '#/db/schema/team';
import {spaceOf} from '#/sync/capture/state';
import {releaseBooks} from '#/team/hosts/deleted-account';
import {ownerDevice} from '../../../../tests/team/owner-device';
import {startOver, takeCopy} from '../../../../tests/backup/copies';
import type {CrewMember, CrewOwner} from '../../../../tests/server/crew';
import {withCrew} from '../../../../tests/server/crew';
import {lastCrews} from '#/team/crews/crew-list';
import {lastAccounts, loadAccounts} from './accounts';

describe('what the phone knows of its crews without a network', () => {
  let owner: CrewOwner;
  let member: CrewMember;
  let space: string;
  let device: ReturnType<typeof ownerDevice>;

  beforeEach(async () => {
    ({owner, member, space} = await withCrew());
    device = ownerDevice(owner, space);
    await device.pass();
  });

  // Accepts the report through the server's API, so the phone learns of it only with the next
  // pass.
  async function bill(): Promise<void> {
    const {id} = await member.post();
    const report = await member.submit([id]);
    await owner.team.acceptReport(space, report.id);
  }
  // Gives the day, the first member's debt in kopecks and the number of accepted reports, or null
  // when nothing is stored.
  const known = () => {
    const accounts = lastAccounts(owner.db, space);
    return (
      accounts && [accounts.day, accounts.settlement.members[0]?.debt, accounts.accepted.length]
    );
  };

  it('comes with each pass, and is written only when it is news', async () => {
    expect(known()).toEqual(['2026-03-10', 0, 0]);
    await bill();
    device.later();
    await device.pass();
    expect(known()).toEqual(['2026-03-10', 540_00, 1]);
    await owner.team.createPayouts(space, member.advance(100_00));
    device.later();
    await device.pass();
    // The payout of 100_00 lowers the debt from 540_00 to 440_00.
    expect(known()).toEqual(['2026-03-10', 440_00, 1]);

    expect(lastAccounts(owner.db, space)?.counted).toHaveLength(1);

    const written = owner.db.select().from(teamAnswers).all();
    device.later();
    await device.pass();
    // On the same day with equal figures nothing is stored again, so the rows match in full.
    expect(owner.db.select().from(teamAnswers).all()).toEqual(written);
    // A new day alone brings a fresh load, though the debt is the same.
    device.later(24 * 60);
    await device.pass();
    expect(known()).toEqual(['2026-03-11', 440_00, 1]);
  });

  it('counts a payout once that the server told of in the sum before it came by itself', async () => {
    await owner.team.createPayouts(space, member.advance(100_00));
    await loadAccounts(owner.db, owner.team, space, owner.deps);
    // The settlement already includes the payout, but the phone has no row for it yet, so it is
    // not listed as counted.
    expect(lastAccounts(owner.db, space)?.counted).toEqual([]);
    device.later();
    await device.pass();
    // The settlement has not moved since; the difference in counted payouts is what causes the
    // reload.
    expect(lastAccounts(owner.db, space)?.counted).toMatchObject([{amount: 100_00}]);
    expect(known()).toEqual(['2026-03-10', -100_00, 0]);
  });

  it('is shown to no other account', () => {
    const account = owner.account();
    expect([spaceOf(owner.db, account), spaceOf(owner.db, account + 1)]).toEqual([space, null]);
    expect([lastCrews(owner.db, space)?.rows.length, lastCrews(owner.db, null)]).toEqual([1, null]);
  });

  it.each([
    ['a restore', () => takeCopy(owner.db)()],
    ['a start over', () => startOver(owner.db)],
    ['the end of the account', () => releaseBooks(owner.db, owner.deps)],
  ])('goes with the books: %s', (_, replace) => {
    // Without this, the empty table below could simply mean that nothing had been stored.
    expect(known()).not.toBeNull();
    replace();
    expect(owner.db.select().from(teamAnswers).all()).toEqual([]);
  });
});
