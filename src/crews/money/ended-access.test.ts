/*
 * Follows one crew's pay after its access to an object ends, comparing what the owner's side shows
 * with what the member's own database says. twoSides builds both and hands back steps that the
 * tests chain: record work, pass, accept, view, pay, close and join again. view and pay both go
 * through desk, which syncs the owner's database before it reads any debt. The member's figures
 * come from a separate database and are current only after pass, so the order of passes and
 * closings is part of what is tested.
 */
import {expect, it} from 'vitest';
import {acceptedWithoutReport, brigadePotential} from '#/ledger/crews/potential';
import {brigadeRecordMark} from '#/ledger/crews/record-status';
import {getHomeMoney} from '#/ledger/money/home-money';
import {refreshInbox} from '#/team/owner/inbox/stored-requests';
import {loadAccounts} from '#/team/owner/payouts/accounts';
import {listPayouts, queuePayout} from '#/team/owner/payouts/payouts';
import {syncPayouts} from '#/team/owner/payouts/sync-payouts';
import {unbilledWork} from '#/team/owner/payouts/unbilled-work';
import {billingMember, march} from '../../../tests/team/billing-member';
import type {DebtRow} from './debts';
import {debtRows} from './debts';
import {planOf, startAmount} from './payout-plan';
import type {PayoutTarget} from './payout-target';
import {linesByCrew, payoutChoices} from './payout-target';

/**
 * Formatted sums hold no-break spaces, so all whitespace becomes a plain space before it is
 * compared with the literals below.
 */
const plain = (text: string) => text.replaceAll(/\s/g, ' ');

/** An owner and his crew in the house, each with his own view of what is owed. */
async function twoSides() {
  const crew = await billingMember();
  const {owner, space, member, db, site, pass, rows} = crew;
  const {team, deps, house} = owner;

  async function desk(): Promise<{row: DebtRow; target: PayoutTarget}> {
    // Payouts and the inbox are brought up to date before the accounts are loaded, as everything
    // below is read from the owner's local database.
    await syncPayouts(owner.db, team, space, deps);
    await refreshInbox(owner.db, team, space, deps.now());
    const accounts = await loadAccounts(owner.db, team, space, deps);
    const unbilledOn = (crews: readonly string[], id: string) =>
      unbilledWork(owner.db, crews, [id]);
    const shown = debtRows(accounts, listPayouts(owner.db), unbilledOn);
    // One row is expected after joinAgain too: the old and the new access of one crew must not
    // split its debt in two.
    expect(shown).toHaveLength(1);
    const [row] = shown as [DebtRow];
    return {row, target: {...row, space, ...payoutChoices(accounts, row.crews, new Map())}};
  }

  return {
    ...crew,
    // Finds the owner's request by the member's local record id. The record has to be passed on
    // first; with no matching row the lookup gives undefined and this throws.
    accept: (record: string) =>
      team.approve(space, rows().find(({local_id}) => local_id === record)!.request_id),
    /** What both say: the owner's line, then the member's debt, waiting sum and work without a report. */
    view: async () => {
      const {row} = await desk();
      // The owner's row is taken before this pass and the member's debt and sums after it, so a
      // payout that desk has just synced can reach the member first.
      await pass();
      // Drops the first two parts of the figures and keeps the rest, such as the note on accepted
      // work.
      const figures = row.figures.split(' · ').slice(2);
      const sums = [brigadePotential(db, site), acceptedWithoutReport(db, site)];
      return [plain([row.value, ...figures].join(' · ')), crew.finance().debt, ...sums];
    },
    /** Pays what the form offers, or so much; gives the amount. */
    pay: async (amount?: string, advanceOn = house.id): Promise<string> => {
      const {target} = await desk();
      const offered = startAmount(target);
      // Takes the same path as the form: the offered text is parsed and split into lines. An empty
      // offer gives no lines, so nothing is queued and the empty text is returned.
      const {lines} = planOf(owner.db, target, amount ?? offered, advanceOn);
      for (const paid of linesByCrew(target, lines)) {
        queuePayout(owner.db, {space, pay_date: '2026-03-10', ...paid}, deps);
      }
      await syncPayouts(owner.db, team, space, deps);
      // A refused payout fails here, at its cause, and not later as an odd sum in a view.
      expect(listPayouts(owner.db).map(({error}) => error)).not.toContainEqual(expect.any(String));
      return amount ?? offered;
    },
    close: () => team.revoke(space, member.id),
    joinAgain: async () => {
      const {code} = await team.invite(space, deps.newId(), [house.id], 'Электрики снова');
      await member.team.join(code);
      // The new access is taken to be the last in the member list. It gets its share again, so
      // that 10 units still come to 540 ₽ in later reports.
      await owner.setShare((await team.members(space)).at(-1)!.id, 60);
      await pass();
    },
  };
}

// Ten units are worth 540 ₽. After the end of the access 540 is owed; paying 200 and then 340
// settles it, and 100 more is an advance.
it('is paid once for accepted work that the end of the access left without a report', async () => {
  const {work, pass, accept, view, pay, close, joinAgain, queued} = await twoSides();
  const id = work(10, {work_date: '2026-03-05'});
  await pass();
  await accept(id);
  expect(await view()).toEqual(['0 ₽ · принято, ждёт отчёта бригады 540 ₽', 0, 0, 0]);
  await close();
  expect(await view()).toEqual(['540 ₽ · принято без отчёта 540 ₽', 540_00, 0, 540_00]);
  expect(await pay('200')).toBe('200');
  expect(await view()).toEqual(['340 ₽ · принято без отчёта 540 ₽', 340_00, 0, 540_00]);
  expect(await pay()).toBe('340');
  expect(await view()).toEqual(['0 ₽ · принято без отчёта 540 ₽', 0, 0, 540_00]);
  expect(await pay()).toBe('');
  expect(await pay('100')).toBe('100');
  expect(await view()).toEqual(['аванс 100 ₽ · принято без отчёта 540 ₽', -100_00, 0, 540_00]);

  // With the access back, the work waits for a report again and no longer counts as owed, so all
  // that was paid, 200 + 340 + 100, shows as an advance of 640 ₽.
  await joinAgain();
  expect(await view()).toEqual([
    'аванс 640 ₽ · принято, ждёт отчёта бригады 540 ₽',
    ...[-640_00, 0, 0],
  ]);
  // The report takes in the work of 5 March and earns its 540 ₽ against the 640 paid, which leaves
  // the 100 ₽ advance. Were the work counted twice, a debt would show here.
  const report = await queued(march(1, 5));
  await pass();
  await report.accept();
  expect(await view()).toEqual(['аванс 100 ₽', -100_00, 0, 0]);
  expect(await pay()).toBe('');
  // Another 540 ₽ in the next report, less the advance of 100, leaves 440 to pay.
  work(10);
  const next = await queued(march(6, 10));
  await pass();
  await next.accept();
  expect(await view()).toEqual(['440 ₽', 440_00, 0, 0]);
  expect(await pay()).toBe('440');
  expect(await view()).toEqual(['0 ₽', 0, 0, 0]);
});

it('is owed for accepted work what an advance on another object leaves, on both phones', async () => {
  const {owner, db, space, member, work, pass, accept, view, pay, close} = await twoSides();
  const {house, garage} = owner;
  const total = () => {
    const {owed, advances} = getHomeMoney(db, march(1, 31));
    return {owed, advances};
  };
  await owner.team.scope(space, member.id, [house.id, garage.id]);
  const id = work(10);
  await pass();
  await accept(id);
  // The 300 ₽ goes to the garage while the work is on the house, so the two meet only in totals
  // taken over both objects.
  await pay('300', garage.id);
  expect((await view())[0]).toBe('аванс 300 ₽ · принято, ждёт отчёта бригады 540 ₽');
  await close();
  // The owner's row nets both objects, 540 − 300 = 240. The member's debt here is that of the one
  // site and stays 540, while the total from getHomeMoney agrees with the owner's 240.
  expect(await view()).toEqual(['240 ₽ · принято без отчёта 540 ₽', 540_00, 0, 540_00]);
  expect(total()).toEqual({owed: 240_00, advances: 0});
  expect(await pay()).toBe('240');
  expect((await view())[0]).toBe('0 ₽ · принято без отчёта 540 ₽');
  expect(total()).toEqual({owed: 0, advances: 0});
});

it('waits for nothing that the end of the access leaves open, and is owed what is accepted all the same', async () => {
  const {db, site, work, pass, accept, view, pay, close, joinAgain} = await twoSides();
  // Reads `ids` at each call, so the record that is added later is marked as well.
  const marks = () => ids.map(id => brigadeRecordMark(db, 'outputs', id)!.label);
  const ids = [work(10)];
  await pass();
  // Entered but not passed on before the access ends, unlike the first record, so both a sent and
  // an unsent one are covered.
  ids.push(work(5));
  await close();
  await pass();
  expect([marks(), brigadePotential(db, site)]).toEqual([['доступ закрыт', 'доступ закрыт'], 0]);
  await accept(ids[0]!);
  expect(await view()).toEqual(['540 ₽ · принято без отчёта 540 ₽', 540_00, 0, 540_00]);
  await pay();
  expect(await view()).toEqual(['0 ₽ · принято без отчёта 540 ₽', 0, 0, 540_00]);
  await joinAgain();
  // The accepted record is no longer part of the potential; what counts is the second, 5 units at
  // 54 ₽, which is 270.
  expect([marks(), brigadePotential(db, site)]).toEqual([['принято', 'отправлено'], 270_00]);
});

it('keeps waiting for what is in a report, and for records while another object is open', async () => {
  const {db, owner, member, space, site, work, pass, queued} = await twoSides();
  const standing = (id: string) => [
    brigadeRecordMark(db, 'outputs', id)!.label,
    brigadePotential(db, site),
  ];
  const id = work(10);
  await pass();
  // The house is closed to the member while the garage is open. His access as a whole goes on, so
  // the record keeps waiting.
  await owner.team.scope(space, member.id, [owner.garage.id]);
  await pass();
  expect(standing(id)).toEqual(['отправлено', 540_00]);
  await owner.team.scope(space, member.id, [owner.house.id]);
  // Once the record is in a report, even revoking the whole access below leaves its 540 ₽
  // expected.
  await queued();
  await pass();
  await owner.team.revoke(space, member.id);
  await pass();
  expect(standing(id)).toEqual(['отправлено', 540_00]);
});
