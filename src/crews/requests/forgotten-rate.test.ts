/*
 * Follows one piece of work that is accepted while the crew has no rate for it, up to its being
 * paid after all. The lack of a rate has to be told before acceptance, after it, in the member's
 * report and in the doubts about that report. Then the rate is set, the acceptance is undone, and
 * accepting the report books the work anew with its amount. The steps depend on each other, so
 * their order can't change.
 */
import {expect, test} from 'vitest';
import {doubtTexts} from '#/crews/money/desk-texts';
import {readReportCard} from '#/crews/money/report-card';
import {listOutputs} from '#/ledger/output/outputs';
import {acceptRequest, applyApprovedRequests} from '#/team/owner/apply/acceptance';
import {crewPay, crewPayText} from '#/team/owner/inbox/crew-pay';
import {reportDoubts} from '#/team/owner/inbox/report-doubts';
import {inboxViews, refreshInbox} from '#/team/owner/inbox/stored-requests';
import {finishUnaccept} from '#/team/owner/inbox/unaccept';
import {applyDepsInMemory} from '../../../tests/team/applying';
import {billingMember, march} from '../../../tests/team/billing-member';
import {correctionNote, missingRateNote} from './inbox-card';

test('work accepted without a rate says so wherever it is met, and how it gets one', async () => {
  const {owner, member, space, db, site, work, pass, draft} = await billingMember();
  const {team, deps, works} = owner;
  const context = applyDepsInMemory(deps, undefined, owner.client.razu, space);
  // The views come from the owner's database, so they are refreshed from the team's side first.
  // Taking the first one relies on this test having a single request.
  const read = async () => {
    await refreshInbox(owner.db, team, space, deps.now());
    return inboxViews(owner.db)[0]!;
  };
  const noRate = {work_type_id: works.chasing, mode: 'none', value: 0} as const;
  // Saved and passed on before the work is recorded, so the record is made with no rate in force.
  await team.saveRates(space, member.id, [noRate]);
  await pass();
  work(10);
  await pass();
  const request = await read();
  // The same note speaks of what acceptance would do here and, after it, of what it has done.
  expect(missingRateNote(request)).toMatch(/^Ставка бригады не задана: Штроба\. Если принять/);

  await acceptRequest(owner.db, team, space, request, context);
  const accepted = await read();
  expect(missingRateNote(accepted)).toBe('Принято без ставки, бригаде 0 ₽: Штроба');
  expect(correctionNote(accepted, false)).toMatch(/^Забыли ставку\? Задайте её и отмените приёмку/);
  const [booked] = listOutputs(owner.db);
  expect(crewPayText(crewPay(owner.db, booked!.id)!)).toMatch(/получит за неё 0\s₽.*отмените/);

  await pass();
  const report = draft();
  const days = march(1, 10);
  const noted = readReportCard(db, site, report.id, days)!.totals!.notes.map(({text}) => text);
  expect(noted).toContainEqual(expect.stringMatching(/^Без ставки, и потому 0 ₽: записей 1\./));
  report.queue();
  await pass();
  const waiting = async () => {
    // Refreshes the stored requests first, because the doubts are worked out against the owner's
    // database.
    await read();
    const [sent] = await team.memberReports(space, {status: 'submitted'});
    return {id: sent!.id, said: doubtTexts(sent!, reportDoubts(owner.db, sent!.lines))};
  };
  expect((await waiting()).said).toEqual([expect.stringMatching(/задайте ставку и примите отчёт/)]);

  // The rate alone doesn't change work already accepted. The acceptance is undone on the team's
  // side and then finished in the owner's books, and only then does the doubt become a go-ahead.
  await owner.setShare(member.id, 60);
  const undone = await team.unaccept(space, request.id);
  await finishUnaccept(owner.db, team, space, undone, deps);
  const {id, said} = await waiting();
  expect(said).toEqual([expect.stringMatching(/Если не хватало только ставки, принимайте\.$/)]);
  await team.acceptReport(space, id);
  // Accepting the report approves its work, and this call enters it in the books. The crew's pay
  // is now 540 roubles, where it was 0 before.
  await applyApprovedRequests(owner.db, team, space, context);
  expect(crewPay(owner.db, listOutputs(owner.db)[0]!.id)).toMatchObject({amount: 540_00});
});
