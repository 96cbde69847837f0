/*
 * Follows payouts from the owner's entry to the member's own cash book, partly by running only the
 * payout step and partly by whole passes. A payout becomes one cash row plus a notice, a later
 * change alters that row, and a cancel removes it. Other cases cover payouts that meet no object,
 * no valid date, no server support or the wrong owner, and money that stays with an earlier
 * account when the object changes hands.
 */
import {eq} from 'drizzle-orm';
import {expect, it, vi} from 'vitest';
import {brigadePayouts, brigadeReports} from '#/db/schema/team';
import {readTeamState, teamDirtyCount} from '#/sync/capture/state';
import {brigadeObjectId} from '#/team/member/mirror/materialize';
import {dismissPayoutNotice, payoutNotices} from '#/team/member/notices';
import {refreshMemberObjects} from '#/team/member/pass/refresh-objects';
import {cancelPayment, editPayment, standingParts} from '#/team/owner/payouts/payments';
import {findPayout, valuesOf} from '#/team/owner/payouts/payout-rows';
import {MEMBER, SECOND_MEMBER} from '../../../../tests/server/crew';
import {testPhone} from '../../../../tests/server/phone';
import {tablesWrittenBy} from '../../../../tests/sqlite';
import {billingMember} from '../../../../tests/team/billing-member';
import {payingOwner, payoutCash} from '../../../../tests/team/paying';
import {applyMemberPayout, memberPayoutCashId, refreshBrigadePayouts} from './received-payouts';

async function paidMember() {
  const paying = await payingOwner();
  const {db, deps, team} = paying.member;
  const refresh = () => refreshBrigadePayouts(db, team, deps);
  // The owner's db and deps in paying are replaced by the member's, so what follows reads the
  // member's books.
  return {...paying, crews: paying.standIn.crews, db, deps, refresh};
}

it('follows a payout from its entry to its cancel, and tells the member each change once', async () => {
  const {crews, db, deps, member, space, site, line, refresh} = await paidMember();
  async function told(): Promise<string[]> {
    await refresh();
    const notices = payoutNotices(db, site);
    for (const {id} of notices) dismissPayoutNotice(db, id, deps.now());
    return notices.map(({text}) => text.replaceAll(/\s/g, ' '));
  }
  // Entered and cancelled before the phone ever heard of it, this one must leave neither a notice
  // nor a cash row.
  crews.cancelPayout(crews.pay(member.id, line(1_00)));
  const id = crews.pay(member.id, {...line(500_00), note: ' '});
  expect(await told()).toEqual(['Заказчик отметил выплату 500 ₽']);
  const income = {id: memberPayoutCashId(space, id), kind: 'in', category: 'customer_payment'};
  expect(payoutCash(db)).toMatchObject([{...income, object_id: site, note: 'Выплата заказчика'}]);
  expect(await tablesWrittenBy(db, refresh)).toEqual([]);

  // A blank note already counted as none, so going from a space to nothing is no change worth
  // telling.
  crews.editPayout(id, {note: ''});
  expect(await told()).toEqual([]);
  crews.editPayout(id, {note: 'за март'});
  expect(await told()).toEqual(['Заказчик изменил выплату: 500 ₽ - «за март»']);
  crews.editPayout(id, {amount: 450_00});
  expect(await told()).toHaveLength(1);
  expect(payoutCash(db)).toMatchObject([{amount: 450_00, note: 'Выплата заказчика: за март'}]);

  crews.cancelPayout(id, 'Ошибка');
  expect(await told()).toEqual(['Заказчик отменил выплату 450 ₽ (Ошибка)']);
  // The dirty count stays 0: entries that come from the server are not counted as changes of the
  // phone's own.
  expect([payoutCash(db), teamDirtyCount(db)]).toEqual([[], 0]);
});

it('tells once of a payment that is spread over reports, and of each change of it', async () => {
  const {member, site, db, deps, pay, sync, memberPass} = await payingOwner();
  const [payment] = pay([500_00, 200_00, 100_00]).map(id => findPayout(db, id)!.batch_id!);
  const edit = (amount: number) => {
    // The values come from the first part, but the amount is for the whole payment: 900 replaces
    // 500 + 200 + 100.
    const values = valuesOf(standingParts(db, payment!)[0]!);
    editPayment(db, payment!, {...values, amount}, deps);
  };
  async function told(): Promise<string[]> {
    await sync();
    await memberPass();
    const notices = payoutNotices(member.db, site);
    for (const {id} of notices) dismissPayoutNotice(member.db, id, deps.now());
    return notices.map(({text}) => text.replaceAll(/\s/g, ' '));
  }
  expect(await told()).toEqual(['Заказчик отметил выплату 800 ₽']);
  edit(900_00);
  expect(await told()).toEqual(['Заказчик изменил выплату: 900 ₽']);
  cancelPayment(db, payment!, deps);
  expect(await told()).toEqual(['Заказчик отменил выплату 900 ₽']);
});

it('books the payout of a report on the report in his own books', async () => {
  const {standIn, db, owner, member, work, queued, pass} = await billingMember();
  work(10);
  const report = await queued();
  await pass();
  const {id: report_id} = await report.accept();
  standIn.crews.pay(member.id, {object_id: owner.house.id, report_id, amount: 540_00});
  await pass();
  // The payout names the server's id of the report; the cash row must carry the id the phone
  // itself uses.
  expect(payoutCash(db)).toMatchObject([{report_id: report.id}]);
});

it('comes to a new phone together with the report that it has paid', async () => {
  const {standIn, owner, member, work, queued, pass} = await billingMember();
  work(10);
  const sent = await queued();
  await pass();
  const {id: report_id} = await sent.accept();
  standIn.crews.pay(member.id, {object_id: owner.house.id, report_id, amount: 540_00});
  const {db, deps, client} = await testPhone(standIn, {signedInAs: MEMBER});
  // No full pass runs on the new phone: this refresh alone must bring the report and the payout,
  // with the two linked.
  await refreshMemberObjects(db, client.team, () => deps.now());
  const [report] = db.select().from(brigadeReports).all();
  expect(payoutCash(db)).toMatchObject([{amount: 540_00, report_id: report!.report_id}]);
});

it('takes a payout once its object is on the phone', async () => {
  const {crews, db, owner, member, space, refresh, memberPass} = await paidMember();
  await owner.team.scope(space, member.id, [owner.house.id, owner.garage.id]);
  crews.pay(member.id, {object_id: owner.garage.id, amount: 70_00});
  // The garage is shared but not yet on the phone, so the payout is passed over, not lost; the
  // full pass brings the object first and then books it.
  expect(await refresh()).toBe(0);
  await memberPass();
  expect(payoutCash(db)).toMatchObject([{object_id: brigadeObjectId(space, owner.garage.id)}]);
});

it('skips a payout that cannot be entered, and takes the others', async () => {
  const {crews, db, member, line, refresh} = await paidMember();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  crews.pay(member.id, line(10_00));
  const bad = crews.pay(member.id, {...line(20_00), pay_date: '2026-02-30'});
  expect(await refresh()).toBe(1);
  expect(db.select().from(brigadePayouts).where(eq(brigadePayouts.id, bad)).all()).toEqual([]);
  // The entry dated 30 February fails and must leave neither a row nor the suppressed flag behind;
  // the 10 ₽ is booked all the same.
  expect(readTeamState(db).suppressed).toBe(false);
  warn.mockRestore();
});

it('ends quietly only where the server has no payouts', async () => {
  const {standIn, refresh} = await paidMember();
  // A 405 stands for a server without this route and counts as nothing to fetch; a 500 is a
  // failure and must reach the caller.
  standIn.faults.answer('/razu/shared/payouts', 405);
  expect(await refresh()).toBe(0);
  standIn.faults.answer('/razu/shared/payouts', 500);
  await expect(refresh()).rejects.toMatchObject({status: 500});
});

it('is not touched by another owner who names its id', async () => {
  const {crews, db, deps, member, line, refresh} = await paidMember();
  crews.pay(member.id, line(500_00));
  await refresh();
  const [payout] = (await member.team.myPayouts()).payouts;
  // Same payout id and a higher rev, 9 against 1, but another space: the rev alone must not let it
  // cancel the row.
  const foreign = {...payout!, space_id: deps.newId(), status: 'cancelled' as const, rev: 9};
  expect(applyMemberPayout(db, foreign, deps)).toBe(false);
  expect(db.select().from(brigadePayouts).get()).toMatchObject({status: 'active', rev: 1});
});

it('pays for none of the work of the account that has the object next', async () => {
  const {db, owner, member, space, standIn, work, pass, queued, finance} = await billingMember();
  const {id: house} = owner.house;
  const join = async (number: string) => {
    const {code} = await owner.team.invite(space, owner.deps.newId(), [house], 'Электрики');
    await member.signIn(number);
    await member.team.join(code);
    // The member who has just joined is last in the list; a share of 60 gives 54 ₽, so 5 metres
    // later make 270 ₽.
    await owner.setShare((await owner.team.members(space)).at(-1)!.id, 60);
    await pass();
  };
  work(10);
  await pass();
  await owner.team.approve(space, standIn.crews.waiting()[0]!.id);
  await owner.team.revoke(space, member.id);
  standIn.crews.pay(member.id, {object_id: house, amount: 540_00});
  await pass();
  expect(finance().debt).toBe(0);

  await join(SECOND_MEMBER);
  // No report was accepted, so all 540 ₽ were paid ahead and leave the object with their account;
  // otherwise the 270 ₽ of the next one would look paid.
  expect(finance()).toMatchObject({debt: 0, received: 0});
  work(5);
  const report = await queued();
  await pass();
  await report.accept();
  await pass();
  expect(finance().debt).toBe(270_00);
  expect(payoutCash(db)).toMatchObject([{amount: 540_00, object_id: null}]);

  await join(MEMBER);
  // The payout returns because its stored rev was set to 0 when it left, so the server's rev is
  // news again.
  expect(payoutCash(db)).toMatchObject([
    {amount: 540_00, object_id: brigadeObjectId(space, house)},
  ]);
});
