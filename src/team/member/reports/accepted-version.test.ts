import {expect, test} from 'vitest';
import {updatePurchase} from '#/ledger/buying/purchase-edits';
import {acceptedToReport} from '#/ledger/crews/potential';
import {brigadeRecordChipState} from '#/ledger/crews/record-status';
import {uuid5} from '#/sync/name-ids';
import {passContext} from '#/team/member/pass/pass-context';
import {sendDrafts} from '#/team/member/pass/sends';
import {addProposedWork} from '#/team/proposals/propose';
import {tablesWrittenBy} from '../../../../tests/sqlite';
import type {BillingMember} from '../../../../tests/team/billing-member';
import {billingMember} from '../../../../tests/team/billing-member';

interface Crew extends BillingMember {
  /** The only record, as his books have it now. */
  record: () => string;
  ownerEdits: (item: object) => Promise<unknown>;
}

/**
 * Both helpers read the first row or request when they are called, so a record must have been
 * entered, and for `ownerEdits` also passed on, before that.
 */
async function withOneRecord(): Promise<Crew> {
  const crew = await billingMember();
  const {owner, space, rows} = crew;
  return {
    ...crew,
    record: () => rows()[0]!.local_id!,
    async ownerEdits(item) {
      const {id, date} = (await owner.team.requests(space))[0]!;
      // The owner corrects the quantity to 8, whatever the member entered; `item` comes last and
      // could override it.
      const edit = {owner_rev: 0, date: date!, note: '', items: [{qty: 8, ...item}]};
      return owner.team.ownerEdit(space, id, edit);
    },
  };
}

// Each row gives the name, the sum expected in kopecks, then what the member enters, what the
// owner decides and what the member changes too late.
test.each<[string, number, (crew: Crew) => unknown, (crew: Crew) => unknown, (crew: Crew) => void]>(
  [
    [
      'a work that the owner had corrected',
      8 * 54_00,
      ({work}) => work(10),
      ({ownerEdits, owner}) => ownerEdits({ref: owner.house.chasing}),
      ({edit, record}) => edit(record(), 12),
    ],
    [
      'a purchase that the owner had corrected',
      8 * 10_00,
      ({buy}) => buy(11_00),
      ({ownerEdits}) => ownerEdits({name: 'Гофра', unit: 'м', price: 10_00}),
      ({db, deps, site: object_id, material_id, record}) => {
        // This would be worth 5 * 11_00, while the owner accepted 8 * 10_00.
        const items = [{material_id, qty: 5, price: 11_00}];
        updatePurchase(db, record(), {doc_date: '2026-03-09', object_id, items}, deps);
      },
    ],
    [
      'a work that the member had proposed',
      3 * 210_00,
      ({db, deps, site, work}) => {
        const object_work_id = addProposedWork(db, site, {name: 'Розетка 2', unit: 'шт'}, deps);
        work(3, {items: [{object_work_id, qty: 3}]});
      },
      async ({owner, space}) => {
        // The request with its proposal is there because a pass runs between entering and
        // deciding.
        const {id, proposals} = (await owner.team.requests(space))[0]!;
        const target = {object_work_id: owner.house.socket, brigade_price: null};
        await owner.team.proposalAccept(space, id, proposals![0]!.id, {owner_rev: 0, ...target});
      },
      ({edit, record}) => edit(record(), 12),
    ],
    [
      'a work that the change has taken out',
      10 * 54_00,
      ({work}) => work(10),
      () => {},
      ({edit, record, owner, space}) => {
        // The record now names another work only, so nothing in it tells of the 10 units that were
        // accepted.
        edit(record(), 1, {items: [{object_work_id: uuid5(space, owner.house.socket), qty: 1}]});
      },
    ],
  ],
)('changed too late, %s is billed as accepted', async (_, worth, enter, decide, change) => {
  const crew = await withOneRecord();
  const {db, site, standIn, owner, member, pass, draft} = crew;
  enter(crew);
  await pass();
  await decide(crew);
  await pass();
  standIn.crews.accept(standIn.crews.waiting()[0]!.id);
  change(crew);
  // A new share after the acceptance may move the rates, but must not move the accepted sum.
  await owner.setShare(member.id, 70);

  const context = passContext(member.deps, () => true);
  // Sending alone brings no accepted lines, so the report still has to wait; the full pass below
  // fetches them.
  await sendDrafts(db, member.team, context);
  const report = draft();
  expect(report.queue).toThrow('Нужна связь.');
  await pass();
  // Once the accepted lines are kept, a further pass must not write them again.
  expect(await tablesWrittenBy(db, pass)).not.toContain('_team_drafts');
  expect(acceptedToReport(db, site)).toBe(worth);
  expect(report.queue()).toMatchObject({total: worth, outrun: 1});
  expect(report.head().total_billed).toBe(worth);
  await pass();
  expect((await report.accept()).total).toBe(worth);
});

test('an edit that its report holds up, once the acceptance is undone, says so and leaves after the report', async () => {
  const {db, standIn, work, edit, pass, draft, record, rows} = await withOneRecord();
  const id = work(10);
  await pass();
  // The id is taken before the edit, because the acceptance and its undoing both concern this
  // first request.
  const request = rows()[0]!.request_id;
  standIn.crews.accept(request);
  edit(id, 12);
  await pass();
  const report = draft();
  report.queue();
  await pass();
  standIn.crews.undoAcceptance(request);
  await pass();
  await pass();
  const held = 'Запись в отчёте - сначала отзовите отчёт';
  // The undone acceptance would let the edit go, but the queued report still holds the record, and
  // the chip has to say so.
  expect(brigadeRecordChipState(db, 'outputs', record())).toMatchObject({error: held});

  report.withdraw();
  await pass();
  await pass();
  // The owner now waits on the edited quantity of 12, not on the 10 he had accepted before.
  expect(standIn.crews.waiting().map(({items}) => items[0]!.qty)).toEqual([12]);
  expect(brigadeRecordChipState(db, 'outputs', record())).toMatchObject({error: null});
});
