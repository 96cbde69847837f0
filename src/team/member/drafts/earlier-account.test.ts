/*
 * Follows records that one member account has entered after another account signs in on the same
 * books. withEarlierRecord prepares such a record at a chosen draft status, and each act in WAYS
 * should make it a record of the present account unless the owner has accepted it. The last two
 * tests use fuller set-ups, in which the invitation, the sign-in and the join come before the
 * record is taken over.
 */
import {describe, expect, it, test} from 'vitest';
import {brigadeChip} from '#/ledger/crews/chips';
import {EARLIER_ACCOUNT} from '#/ledger/crews/guards';
import {earlierRecords, objectRecords} from '#/ledger/crews/potential';
import {brigadeRecordChipState} from '#/ledger/crews/record-status';
import {getOutputDetails} from '#/ledger/output/outputs';
import {writeTeamState} from '#/sync/capture/state';
import {hasOutgoingDrafts} from '#/team/member/membership';
import {takeCopy} from '../../../../tests/backup/copies';
import {SECOND_MEMBER} from '../../../../tests/server/crew';
import {billingMember} from '../../../../tests/team/billing-member';
import {
  CHASING,
  offered,
  openMemberBooks,
  workingMember,
} from '../../../../tests/team/member-books';
import type {DraftStatus} from './draft-format';
import {takeOverRecords} from './record-drafts';

/** Per metre, by account. */
const RATES: Record<number, number> = {7: 54_00, 8: 60_00};

/** Ten metres that account 7 has entered, on an object that belongs to account 8 since. */
function withEarlierRecord(status: DraftStatus | 'unsent') {
  const books = openMemberBooks();
  const {db, deps, mirror, sent, site} = books;
  const id = books.work(10);
  if (status !== 'unsent') sent(1, status);
  // The account is switched before the offer is mirrored, and the offer carries that account's own
  // rate, so a total shows which account's price a record follows.
  function signIn(account: number): void {
    writeTeamState(db, {member_account: account});
    mirror([offered([{...CHASING, price: RATES[account]!}])], true, account);
  }
  // The ten metres were entered before this call; from here on account 8 is the present one.
  signIn(8);
  const takeOver = (record: string) => takeOverRecords(db, [{entity: 'outputs', id: record}], deps);
  // The pair holds the records of the present account and then those of earlier ones, so a
  // takeover turns [0, 1] into [1, 0].
  const counted = () => [objectRecords(db, site).length, earlierRecords(db, site).length];
  const chip = (record: string) =>
    brigadeChip(brigadeRecordChipState(db, 'outputs', record)!, 'member').key;
  return {...books, id, signIn, takeOver, counted, chip};
}

type Books = ReturnType<typeof withEarlierRecord>;

/**
 * Correcting a record, or deleting and restoring it, has to move it without an explicit takeover.
 * Taking over twice must leave the same single record and single new draft as doing it once.
 */
const WAYS: [string, (books: Books) => void][] = [
  ['taken over', ({id, takeOver}) => takeOver(id)],
  ['taken over twice', ({id, takeOver}) => [takeOver(id), takeOver(id)]],
  ['corrected', ({id, edit}) => void edit(id, 12)],
  ['deleted and brought back', ({id, remove, restoreLast}) => [remove(id), restoreLast()]],
];

describe.each(WAYS)('a record of an earlier account that is %s', (_, act) => {
  it.each([
    ['unsent', []],
    ['pending', [[7, 'cancelling']]],
    ['rejected', [[7, 'rejected']]],
  ] as const)('goes on as one of the present account: %s', (status, left) => {
    const books = withEarlierRecord(status);
    expect([books.counted(), books.chip(books.id)]).toEqual([[0, 1], 'earlier']);
    // Ten metres at 54_00: signing in as account 8 has not repriced the record.
    expect(books.total(books.id)).toBe(540_00);
    act(books);
    // The record is looked up again, so nothing below relies on its id surviving the act.
    const [record] = objectRecords(books.db, books.site);
    expect([books.counted(), books.chip(record!.id)]).toEqual([[1, 0], 'draft']);
    const metres = getOutputDetails(books.db, record!.id).items[0]!.qty;
    // The rate of account 8 applies now: 10 × 60_00 = 600_00, or 12 × 60_00 = 720_00 after the
    // correction.
    expect(books.total(record!.id)).toBe(metres * RATES[8]!);
    const rows = books.rows();
    // A pending request of account 7 stays behind as a withdrawal and a rejected one stays as it
    // was, while an unsent draft leaves no row of its own.
    expect(rows.map(row => [row.account, row.status])).toEqual([...left, [8, 'draft']]);
    expect(new Set(rows.map(row => row.request_id)).size).toBe(rows.length);

    // Seen from account 7, the record now belongs to somebody else: it has moved and was not
    // copied.
    books.signIn(7);
    expect(books.counted()).toEqual([0, 1]);
  });

  it('stays with it once the owner has accepted it', () => {
    const books = withEarlierRecord('approved');
    expect(books.chip(books.id)).toBe('earlier_accepted');
    expect(() => act(books)).toThrow(EARLIER_ACCOUNT);
    expect(books.counted()).toEqual([0, 1]);
  });
});

test('what an earlier account has left to withdraw waits for it alone', () => {
  const {db, id, remove, signIn} = withEarlierRecord('pending');
  remove(id);
  expect(hasOutgoingDrafts(db)).toBe(false);
  signIn(7);
  expect(hasOutgoingDrafts(db)).toBe(true);
});

// The share is set for the last member listed after the join, so it concerns the new account.
test('from a new account the member bills what he does, and what he takes over', async () => {
  const {db, deps, site, owner, space, member, work, pass, queued, finance} = await billingMember();
  const [first, second] = [work(10), work(20)];
  await pass();
  const {code} = await owner.team.invite(space, owner.deps.newId(), [owner.house.id], 'Снова');
  await member.signIn(SECOND_MEMBER);
  await member.team.join(code);
  await owner.setShare((await owner.team.members(space)).at(-1)!.id, 60);
  await pass();
  work(5);
  takeOverRecords(db, [{entity: 'outputs', id: first}], deps);
  const report = await queued();
  await pass();
  await report.accept();
  await pass();
  // Fifteen metres at 54 ₽.
  expect(finance().debt).toBe(810_00);
  // The twenty metres that were not taken over stay out of the debt: 20 × 54_00 = 1080_00.
  expect(earlierRecords(db, site)).toMatchObject([{id: second, amount: 1080_00}]);
});

test.each([10, 12])('%s m that he has taken over are the same in an older copy', async metres => {
  const {db, deps, site, owner, space, member, work, edit, pass, standIn} = await workingMember();
  const id = work(10);
  await pass();
  const {code} = await owner.team.invite(space, owner.deps.newId(), [owner.house.id], 'Снова');
  await member.signIn(SECOND_MEMBER);
  await member.team.join(code);
  await pass();
  // The copy predates the takeover, so restoring it brings back books in which the record is still
  // the earlier account's. The pass after restore() has to bring the takeover in again, without a
  // duplicate.
  const restore = takeCopy(db);
  if (metres === 10) takeOverRecords(db, [{entity: 'outputs', id}], deps);
  else edit(id, metres);
  await pass();
  restore();
  await pass();

  expect(earlierRecords(db, site)).toEqual([]);
  const records = objectRecords(db, site);
  expect(records.map(({id}) => getOutputDetails(db, id).items[0]!.qty)).toEqual([metres]);
  // That of the earlier account waits for it to be withdrawn.
  expect(standIn.crews.waiting()).toHaveLength(2);
  edit(records[0]!.id, 15);
  await pass();
  // The edit replaces the present account's quantity, 10 or 12, with 15. The earlier account's
  // request for 10 metres is left alone.
  expect(standIn.crews.waiting().map(({items}) => items[0]!.qty)).toEqual([10, 15]);
});
