/*
 * Checks when a report warns the owner that his books differ from what the crew bills, if the
 * difference makes up for an earlier one. openDays gives helpers over one set of books: accept
 * sends and accepts a day, correct changes the owner's record of it, and bill submits a report and
 * collects its doubts. Days are told apart by date, one record to each. A test accepts every
 * report before it bills the next day, because the gaps are summed over all that was billed so
 * far.
 */
import {expect, test} from 'vitest';
import {editBody} from '#/crews/requests/edit-form';
import {deleteOutput, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {listOutputs} from '#/ledger/output/outputs';
import {acceptRequest, applyApprovedRequests} from '#/team/owner/apply/acceptance';
import {applyDepsInMemory} from '../../../../tests/team/applying';
import {workingMember} from '../../../../tests/team/member-books';
import {reportDoubts} from './report-doubts';
import {inboxViews, refreshInbox} from './stored-requests';

/** The crew sends days of chasing, and the owner's books are to hold what was done. */
async function openDays() {
  const {owner, member, space, work, pass} = await workingMember();
  const {db, deps, team} = owner;
  const context = applyDepsInMemory(deps, undefined, owner.client.razu, space);
  const look = async () => {
    await refreshInbox(db, team, space, deps.now());
    return inboxViews(db);
  };
  // Relies on a single request waiting at a time: accept sees each day through before the next is
  // sent.
  const waiting = async () => (await look()).find(({status}) => status === 'pending')!;
  let corrections = 0;
  const correct = (day: string, qty: number) => {
    // What is made of two records in one moment would pass for parts of one.
    const at = new Date(Date.parse(deps.now()) + ++corrections * 1000).toISOString();
    const later = {...deps, now: () => at};
    const {id} = listOutputs(db).find(({work_date}) => work_date === day)!;
    const {output, items} = getOutputForEdit(db, id)!;
    if (qty === 0) return deleteOutput(db, id, later);
    const [{object_work_id}] = items as [(typeof items)[0]];
    updateOutput(db, id, {...output, items: [{object_work_id, qty}], writeoffs: []}, later);
  };
  /** Sends a day, which the owner accepts as so many metres; gives its request. */
  const accept = async (day: string, sent: number, accepted = sent) => {
    work(sent, {work_date: day});
    await pass();
    const request = await waiting();
    if (accepted !== sent) {
      const lines = [{qty: String(accepted), price: ''}];
      const body = editBody(db, request, {date: request.date, note: '', lines});
      await team.ownerEdit(space, request.id, body);
    }
    // Fetched anew, because the owner's edit has changed the request since it was read above.
    await acceptRequest(db, team, space, await waiting(), context);
    return request.id;
  };
  const bill = async (id: string, day: string) => {
    const report = await member.submit([id], {period_from: day, period_to: day});
    await look();
    // The first one is the right one as long as earlier reports are accepted. The doubts are
    // worked out here, so later corrections don't alter them.
    const [waits] = await team.memberReports(space, {status: 'submitted'});
    return {
      doubts: [...reportDoubts(db, waits!.lines).values()].flat().map(({text}) => text),
      accept: async () => {
        await team.acceptReport(space, report.id);
        await applyApprovedRequests(db, team, space, context);
      },
    };
  };
  const stopRate = () =>
    team.saveRates(space, member.id, [{work_type_id: owner.works.chasing, mode: 'none', value: 0}]);
  const setRate = () => owner.setShare(member.id, 60);
  return {accept, bill, correct, stopRate, setRate};
}

const [FIRST, NEXT, LAST] = ['2026-03-07', '2026-03-08', '2026-03-09'] as const;

// On the first day 25 m are billed. If 20 were done, 5 m are too much; on the next day 10 m are
// done. Accepted as 5, they leave a gap of 5, and -5 + 5 = 0 raises no doubt. Accepted as 8, they
// leave -5 + 2 = -3, which may wait for later records. Accepted as 3, they leave -5 + 7 = 2 m that
// the crew isn't paid for, and the report says so.
test.each<[string, done: number, accepted: number, corrected: number, isRight: boolean]>([
  ['what was too much is taken off the next record', 20, 5, 10, true],
  ['a record that was none, too', 0, 1, 26, true],
  ['less is taken off than was too much, the rest later', 20, 8, 10, true],
  ['more is taken off than was too much', 20, 3, 10, false],
])('%s', async (_, done, accepted, corrected, isRight) => {
  const {accept, bill, correct} = await openDays();
  const first = await bill(await accept(FIRST, 25), FIRST);
  expect(first.doubts).toEqual([]);
  await first.accept();
  correct(FIRST, done);

  const next = await accept(NEXT, corrected, accepted);
  correct(NEXT, corrected);
  const second = await bill(next, NEXT);
  expect(second.doubts).toHaveLength(isRight ? 0 : 1);
  await second.accept();

  // What was evened out counts once.
  const last = await accept(LAST, 10, 5);
  correct(LAST, 10);
  // Here 5 m are missing again. In the first case the sum is -5 + 5 + 5 = 5, so the old surplus
  // can't hide them a second time.
  expect((await bill(last, LAST)).doubts).toHaveLength(1);
});

test('what was accepted without a rate can be sent again to be paid, and stands in the books once', async () => {
  const {accept, bill, correct, stopRate, setRate} = await openDays();
  await stopRate();
  const unpaid = await bill(await accept(FIRST, 25), FIRST);
  // This doubt isn't about metres, as nobody has corrected the record.
  expect(unpaid.doubts).toHaveLength(1);
  await unpaid.accept();
  await setRate();
  const again = await accept(NEXT, 25);
  // The first record already holds the 25 m, so the second is deleted. Its gap of -25 matches the
  // 25 m once accepted without a rate and counts as evened.
  correct(NEXT, 0);
  expect((await bill(again, NEXT)).doubts).toEqual([]);
});
