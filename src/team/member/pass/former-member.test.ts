import {expect, test} from 'vitest';
import {readReportCard} from '#/crews/money/report-card';
import {isActiveBrigadeObject, worksFor} from '#/ledger/crews/links';
import {memberBrigades} from '#/ledger/crews/memberships';
import {brigadeRecordMark} from '#/ledger/crews/record-status';
import {getHomeMoney, objectBalances} from '#/ledger/money/home-money';
import {overdueDebts} from '#/ledger/money/overdue-debt';
import {collectInsights} from '#/notify/insights';
import {handoverNotices, payoutNotices} from '#/team/member/notices';
import {takeBackRemainder} from '#/team/owner/handovers/returns';
import {takeCopy} from '../../../../tests/backup/copies';
import {joinCrew, MEMBER, SECOND_MEMBER, withCrew} from '../../../../tests/server/crew';
import {tablesWrittenBy} from '../../../../tests/sqlite';
import {billingMember, march} from '../../../../tests/team/billing-member';
import {handingOver} from '../../../../tests/team/handing-over';
import {workingMember} from '../../../../tests/team/member-books';
import {payoutCash} from '../../../../tests/team/paying';
import {refreshMemberObjects} from './refresh-objects';

/** Ten metres of chasing, 540 ₽, in a report that waits for the owner when he ends the access. */
async function revokedWithReport() {
  const crew = await billingMember();
  const {db, owner, member, space, standIn, site, pass} = crew;
  const output = crew.work(10);
  await crew.pass();
  // The copy is made when the output has been sent but the report does not exist yet; a later
  // `restore()` thus gives books that know nothing of the report.
  const restore = takeCopy(db);
  const report = await crew.queued();
  await pass();
  await owner.team.revoke(space, member.id);
  await pass();
  expect(isActiveBrigadeObject(db, site)).toBe(false);

  // Left to the caller, so that a test chooses when the owner acts; the phone knows nothing of it
  // until its next pass.
  async function settle() {
    const {id: report_id} = await report.accept();
    standIn.crews.pay(member.id, {object_id: owner.house.id, report_id, amount: 150_00});
  }
  return {...crew, output, report, restore, settle};
}

test('a member without an open object still belongs to the crew, until his access ends', async () => {
  const {db, owner, member, space, pass} = await workingMember();
  const crew = () => memberBrigades(db).map(({active, joined}) => ({active, joined}));
  const standing = () => [...crew(), worksFor(db, space)];
  // An empty scope closes the objects but not the membership: `active` turns false while `joined`
  // and worksFor stay true.
  await owner.team.scope(space, member.id, []);
  await pass();
  expect(standing()).toEqual([{active: false, joined: true}, true]);
  expect(await tablesWrittenBy(db, pass)).toEqual(['_team_state']);
  await owner.team.revoke(space, member.id);
  await pass();
  expect(standing()).toEqual([{active: false, joined: false}, false]);
});

test('a crew that never had an object for him is listed, too', async () => {
  const {owner} = await withCrew();
  const {db, team, deps} = await joinCrew(owner, {number: SECOND_MEMBER, objects: []});
  await refreshMemberObjects(db, team, () => deps.now());
  expect(memberBrigades(db)).toMatchObject([
    {brigade: 'Электрики', active: false, joined: true, objects: []},
  ]);
});

test('what the owner accepts and pays after the end of the access reaches the member', async () => {
  const {db, site, output, report, settle, finance, pass} = await revokedWithReport();
  const standing = () => brigadeRecordMark(db, 'outputs', output)!.mark;
  const card = () => readReportCard(db, site, report.id, march(1, 10))!;
  expect(card()).toMatchObject({canWithdraw: false, totals: {total: 540_00}});
  expect(standing()).toBe('sent');
  await settle();
  await pass();
  expect(report.row()).toMatchObject({status: 'accepted', total: 540_00});
  expect(standing()).toBe('accepted');
  expect(payoutCash(db)).toMatchObject([{amount: 150_00, report_id: report.id}]);
  expect(payoutNotices(db, site)).toHaveLength(1);
  expect(finance()).toMatchObject({debt: 390_00});
  // `\s` also matches a no-break space, which may stand before the currency sign.
  const paid = expect.stringMatching(/^оплачено 150\s₽ из 540\s₽/) as string;
  expect(card().totals).toMatchObject({label: 'Заказчик принял', notes: [{text: paid}]});
});

test.each([
  ['another object', true, 'garage'],
  ['another object, while the first one stays open', false, 'garage'],
  ['the same object', true, 'house'],
] as const)(
  'who signs in next on the phone and works on %s is owed nothing of the first one’s money',
  async (_, isRevoked, next) => {
    const crew = await billingMember();
    const {db, owner, member, space, standIn, site, work, queued, pass, finance} = crew;
    const owed = () => getHomeMoney(db, march(1, 31)).owed;
    // Asked as of June, long after the work in March, so that unpaid debts and unbilled work are
    // due for a reminder.
    const reminders = () =>
      collectInsights(db, new Date('2026-06-01T09:00:00')).map(({key}) => key);
    const signIn = async (number: string, object: 'house' | 'garage') => {
      await member.signIn(number);
      // The second number needs an invitation, the first one only where his access was revoked;
      // otherwise he just signs in to the access he still has. The new member is the last of the
      // list, hence `at(-1)`.
      if (number !== MEMBER || isRevoked) {
        const {team, deps} = owner;
        const {code} = await team.invite(space, deps.newId(), [owner[object].id], 'Снова');
        await member.team.join(code);
        await owner.setShare((await team.members(space)).at(-1)!.id, 60);
      }
      await pass();
    };
    work(10, {work_date: '2026-03-05'});
    const report = await queued(march(1, 5));
    await pass();
    const {id: report_id} = await report.accept();
    const payout = {object_id: owner.house.id, report_id};
    standIn.crews.pay(member.id, {...payout, amount: 150_00});
    await pass();
    // Falls a day after the report's period, so it stays unbilled: it gives the second reminder
    // but adds nothing to the debt of 390 ₽.
    work(1, {work_date: '2026-03-06'});
    await pass();
    expect([finance().debt, owed()]).toEqual([390_00, 390_00]);
    expect(reminders()).toEqual([`customer_debt:${site}`, `unbilled_work:${site}`]);
    if (isRevoked) await owner.team.revoke(space, member.id);
    await pass();

    await signIn(SECOND_MEMBER, next);
    // The first member is paid the rest while the second one is signed in, so this payout shows in
    // the books only once its addressee is back.
    standIn.crews.pay(member.id, {...payout, amount: 390_00});
    await pass();
    expect([finance().debt, owed(), reminders()]).toEqual([0, 0, []]);
    expect(getHomeMoney(db, march(1, 31))).toMatchObject({brigadePending: 0, brigadeToReport: 0});
    const card = readReportCard(db, site, report.id, march(1, 5))!;
    expect(card.notes.at(-1)!.text).toContain('с прежнего аккаунта');
    expect(card.totals).toMatchObject({
      label: 'Заказчик принял',
      notes: [{text: 'об оплате узнает прежний аккаунт'}],
    });
    // On the same object his own work must count by itself: 5 metres make 270 ₽, with nothing
    // added or settled by the first one's report and its payouts.
    if (next === 'house') {
      work(5, {work_date: '2026-03-10'});
      const own = await queued(march(9, 10));
      await pass();
      await own.accept();
      await pass();
      expect([finance().debt, owed()]).toEqual([270_00, 270_00]);
      expect(reminders()).toEqual([`customer_debt:${site}`]);
      expect(overdueDebts(db, new Date('2026-06-01'), objectBalances(db))).toMatchObject([
        {debt: 270_00, amount: 270_00},
      ]);
      return;
    }

    // Back on his own account the first member gets the 390 ₽ paid meanwhile: 540 − 150 − 390
    // leaves 0, and both payouts are in his books.
    await signIn(MEMBER, 'house');
    expect([finance().debt, owed()]).toEqual([0, 0]);
    expect(payoutCash(db).map(({amount}) => amount)).toEqual([150_00, 390_00]);
  },
);

test('a report that had not left does not wait for the network, nor for the owner', async () => {
  const {db, owner, member, space, site, work, queued, pass} = await billingMember();
  work(10);
  const {id} = await queued();
  // Revoked before any pass could send the report, so the next pass is refused and the report ends
  // as not sent, while its total stays 540 ₽.
  await owner.team.revoke(space, member.id);
  await pass();
  const {notes, totals} = readReportCard(db, site, id, march(1, 10))!;
  expect(notes.map(({text}) => text)).toEqual([
    'Не отправлено: Нет доступа к бригаде',
    expect.stringContaining('закрыл доступ'),
  ]);
  expect(totals).toMatchObject({total: 540_00, notes: []});
});

test('also when his books come from a copy without that report', async () => {
  const {restore, settle, draft, finance, pass} = await revokedWithReport();
  await settle();
  // Goes back to the books before the report, after the owner has settled it: the pass must bring
  // both the report and its outcome from the server.
  restore();
  await pass();
  expect(draft().row()).toMatchObject({status: 'accepted', total: 540_00});
  expect(finance()).toMatchObject({debt: 390_00});
});

test('what the owner takes back after the end of the access leaves the member’s stock', async () => {
  const {owner, member, space, house, db, site, pass, received, metres} = await handingOver();
  await received(10);
  await owner.team.revoke(space, member.id);
  await pass();
  await takeBackRemainder(owner.db, owner.team, space, member.id, house, owner.deps);
  await pass();
  expect(metres()).toEqual([100, 0, 0, 0]);
  expect(handoverNotices(db, site)).toMatchObject([
    {kind: 'return', text: expect.stringContaining('Заказчик забрал материал') as string},
  ]);
});

test('what he entered while his access was closed arrives once he has it again', async () => {
  const {db, owner, member, space, site, standIn, work, rows, pass} = await workingMember();
  const {team} = owner;
  async function inviteAgain() {
    const {code} = await team.invite(space, owner.deps.newId(), [owner.house.id], 'Электрики');
    await member.team.join(code);
  }
  // Two ways to close and reopen: the scope emptied and filled again, and the membership revoked
  // and renewed by a new code. Each record is entered before the closing, so it stays a draft with
  // an error until the reopening. Both rounds share one phone, which gives two waiting records in
  // the end.
  for (const [qty, close, open] of [
    [
      10,
      () => team.scope(space, member.id, []),
      () => team.scope(space, member.id, [owner.house.id]),
    ],
    [5, () => team.revoke(space, member.id), inviteAgain],
  ] as const) {
    work(qty);
    await close();
    await pass();
    expect(isActiveBrigadeObject(db, site)).toBe(false);
    expect(rows().at(-1)).toMatchObject({status: 'draft', error: expect.any(String) as string});
    await open();
    await pass();
    expect(rows().at(-1)).toMatchObject({status: 'pending', error: null});
  }
  expect(standIn.crews.waiting()).toHaveLength(2);
});

test('also when his phone never learned that it was closed', async () => {
  const {owner, member, space, standIn, work, rows, pass} = await workingMember();
  work(10);
  await owner.team.scope(space, member.id, []);
  // With the list of crews lost, the phone does not learn from it that the object was closed, yet
  // the row carries the reason after this failed pass. By the next pass the access is open again,
  // so no change shows in that list, and the row must go out all the same.
  standIn.faults.dropRequest('/razu/shared/spaces');
  await expect(pass()).rejects.toThrow('нет связи');
  expect(rows()).toMatchObject([
    {status: 'draft', error: expect.stringContaining('закрыл') as string},
  ]);
  await owner.team.scope(space, member.id, [owner.house.id]);
  await pass();
  expect(rows()).toMatchObject([{status: 'pending', error: null}]);
});
