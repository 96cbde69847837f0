/*
 * Plays through what happens when the owner changes or deletes a record that was made from a
 * crew's accepted request. openAccepted sets up one such request and hands out closures over the
 * same database, so each step sees what the last one left. A test picks one act on the record,
 * then bills, undoes or mends, and compares the figures. The act comes before billing, inside a
 * submitted report or after that report is accepted. The expected sums rest on one rule: income
 * follows the owner's record at once, while the crew's pay follows the request until that is
 * undone.
 */
import {expect, test} from 'vitest';
import {editBody} from '#/crews/requests/edit-form';
import {inboxFlags} from '#/crews/requests/inbox-card';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {deleteOutput, getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {createOutput, listOutputs} from '#/ledger/output/outputs';
import {restoreFromTrash} from '#/ledger/trash/restore';
import {listTrash} from '#/ledger/trash/trash';
import {acceptRequest, applyApprovedRequests} from '#/team/owner/apply/acceptance';
import {applyDepsInMemory} from '../../../../tests/team/applying';
import {workingMember} from '../../../../tests/team/member-books';
import {crewPay} from './crew-pay';
import {reportDoubts} from './report-doubts';
import {inboxViews, refreshInbox} from './stored-requests';
import {finishUnaccept} from './unaccept';

/**
 * Metres, then rubles a metre. The ledger counts in kopecks, so figures and payShown divide by 100
 * before they are compared with these.
 */
const SENT = 90;
const CREW = 54;
const OWNER = 90;

/** The crew has sent 90 m of chasing at 54 ₽, which the owner has accepted at his 90 ₽. */
async function openAccepted() {
  const {owner, member, space, work, edit, pass} = await workingMember();
  const {db, deps, team, house} = owner;
  const context = applyDepsInMemory(deps, undefined, owner.client.razu, space);
  // Refreshes before it reads, so that callers get the request as the server has it now. Taking
  // the first view is enough because a single request is sent.
  const look = async () => {
    await refreshInbox(db, team, space, deps.now());
    return inboxViews(db)[0]!;
  };
  const accept = async () => acceptRequest(db, team, space, await look(), context);
  const sent = work(SENT);
  await pass();
  await accept();

  // The id is taken once, right after the acceptance. An edit puts a new record in place of the
  // old one, so a test can play just one of the acts on it.
  const [record] = listOutputs(db).map(({id}) => id);
  const line = (qty: number) => ({object_work_id: house.chasing, qty});
  const correct = (qty: number) => {
    const {output} = getOutputForEdit(db, record!)!;
    updateOutput(db, record!, {...output, items: [line(qty)], writeoffs: []}, deps);
  };
  const remove = () => deleteOutput(db, record!, deps);

  /** What the owner may do to his record, and how many metres stand in his books then. */
  const acts = {
    'corrects it down': () => correct(9),
    'corrects it up': () => correct(100),
    'deletes it': remove,
    'deletes it and brings it back': () => {
      remove();
      restoreFromTrash(db, listTrash(db, deps)[0]!.id, deps);
    },
    'splits it': () => {
      correct(60);
      const rest = {object_id: house.id, work_date: '2026-03-11', writeoffs: []};
      // At the very moment of the correction it would pass for a part of the corrected record.
      const now = new Date(Date.parse(deps.now()) + 1000).toISOString();
      createOutput(db, {...rest, items: [line(SENT - 60)]}, {...deps, now: () => now});
    },
  };
  const bill = async () => (await member.submit([(await look()).id])).id;
  const acceptReport = async (id: string) => {
    await team.acceptReport(space, id);
    await applyApprovedRequests(db, team, space, context);
  };
  // Undoing has two halves: the server gives its consent, and finishUnaccept then takes its answer
  // into the owner's books.
  const undo = async () =>
    finishUnaccept(db, team, space, await team.unaccept(space, (await look()).id), deps);
  // The closing look is needed because reported reads the local database without refreshing it.
  const editTo = async (metres: number) => {
    const request = await look();
    const lines = [{qty: String(metres), price: ''}];
    const edit = editBody(db, request, {date: request.date, note: '', lines});
    await team.ownerEdit(space, request.id, edit);
    await look();
  };
  /** As a mistake is mended: the request says what was done, and is accepted once more. */
  const mend = async (metres: number) => {
    expect(inboxFlags(await look()).undoable).toBe(true);
    expect(await undo()).toBe('done');
    // With nothing done there are no metres to accept again, so the request is turned down and
    // both income and pay stay at zero.
    if (metres === 0) return team.reject(space, (await look()).id, 'Дважды');
    await editTo(metres);
    return accept();
  };
  const figures = async () => {
    const {earned, labor} = getObjectFinance(db, house.id);
    const {members} = await team.settlement(space);
    return {earned: earned / 100, labor: labor / 100, owed: members[0]!.debt / 100};
  };
  // Takes the first submitted report, so one has to be waiting. The \s also matches no-break
  // spaces, which lets the expected texts be typed with plain ones.
  const reported = async () => {
    const [report] = await team.memberReports(space, {status: 'submitted'});
    return [...reportDoubts(db, report!.lines).values()]
      .flat()
      .map(({text}) => text.replaceAll(/\s/g, ' '));
  };
  const ask = async (reason: string) => {
    await member.team.askUnaccept(space, (await look()).id, reason);
    await look();
  };
  const sendAgain = async () => {
    await pass();
    edit(sent, SENT);
    await pass();
  };
  // A record without crew pay comes to 0, which turns into an empty list and drops out: after a
  // split just the corrected record shows an amount.
  const payShown = () =>
    listOutputs(db).flatMap(({id}) => (crewPay(db, id)?.amount ?? 0) / 100 || []);
  return {
    owner,
    space,
    acts,
    bill,
    acceptReport,
    undo,
    mend,
    figures,
    reported,
    payShown,
    ask,
    editTo,
    accept,
    sendAgain,
  };
}

/**
 * Derived from the acts themselves, so that a misspelt name in the table below fails the type
 * check.
 */
type Act = keyof Awaited<ReturnType<typeof openAccepted>>['acts'];

/**
 * The metres are what the whole books hold after the act, and the texts speak of the one record.
 * That is why a split has 60 + 30 = 90 m, with nothing to mend, and yet shows 60 m in the report.
 */
const CASES: [Act, metres: number, seen: string[]][] = [
  ['corrects it down', 9, ['У вас в этой записи: Штроба - 9 м']],
  ['corrects it up', 100, ['У вас в этой записи: Штроба - 100 м']],
  ['deletes it', 0, ['У вас этой записи уже нет: она удалена']],
  ['deletes it and brings it back', SENT, []],
  ['splits it', SENT, ['У вас в этой записи: Штроба - 60 м']],
];

test.each(CASES)(
  'the owner %s before it is billed, and then the record itself',
  async (act, metres) => {
    const {acts, bill, acceptReport, mend, figures, payShown} = await openAccepted();
    acts[act]();
    expect(payShown()).toEqual(metres === 0 ? [] : [SENT * CREW]);
    // After a correction to 9 m the income is 9 × 90 = 810 ₽, but labor is still 90 × 54 = 4860 ₽.
    // Nothing is owed before a report is accepted.
    expect(await figures()).toEqual({earned: metres * OWNER, labor: SENT * CREW, owed: 0});
    if (metres !== SENT) await mend(metres);
    const right = {earned: metres * OWNER, labor: metres * CREW};
    expect(await figures()).toEqual({...right, owed: 0});
    // A rejected request can't be billed, so the deleted record skips this and the debt stays at
    // zero.
    if (metres > 0) await acceptReport(await bill());
    expect(await figures()).toEqual({...right, owed: metres * CREW});
  },
);

test.each(CASES)(
  'the owner %s while it lies in a report, and sees it there',
  async (act, metres, seen) => {
    const {owner, space, acts, bill, acceptReport, mend, figures, reported} = await openAccepted();
    const report = await bill();
    expect(await reported()).toEqual([]);
    acts[act]();
    expect(await reported()).toEqual(seen);
    // Where the metres agree in total the report is accepted as it is, even if a split makes it
    // show a difference.
    if (metres === SENT) {
      await acceptReport(report);
    } else {
      // The report goes back first, as mend expects a request that can be undone; the mended
      // metres are then billed in a new one.
      await owner.team.returnReport(space, report, 'Метры');
      await mend(metres);
      if (metres > 0) await acceptReport(await bill());
    }
    const right = {earned: metres * OWNER, labor: metres * CREW};
    expect(await figures()).toEqual({...right, owed: metres * CREW});
  },
);

test('the crew asks a record in its report back, and the owner sees it there until it is mended', async () => {
  const {owner, space, acts, bill, undo, editTo, accept, figures, reported, acceptReport, ask} =
    await openAccepted();
  const report = await bill();
  await ask('9 м, лишний ноль');
  const asked = 'Бригада просит отменить приёмку: «9 м, лишний ноль»';
  expect(await reported()).toEqual([asked]);
  acts['corrects it down']();
  expect(await reported()).toEqual([asked, 'У вас в этой записи: Штроба - 9 м']);
  expect(await undo()).toBe('done');
  const undone = ['Приёмка отменена: «9 м, лишний ноль»'];
  // The undoing replaces both earlier texts: without an accepted record there are no metres to
  // compare, and the crew's reason is kept.
  expect(await reported()).toEqual(undone);
  await owner.team.returnReport(space, report, 'Метры');
  // Billing the same request again doesn't clear the mark. It takes an edit, which clears it even
  // before the owner accepts once more.
  const unchanged = await bill();
  expect(await reported()).toEqual(undone);
  await owner.team.returnReport(space, unchanged, 'Метры');
  await editTo(9);
  const edited = await bill();
  expect(await reported()).toEqual([]);
  await owner.team.returnReport(space, edited, 'Ещё раз');
  await accept();
  const mended = await bill();
  expect(await reported()).toEqual([]);
  await acceptReport(mended);
  expect(await figures()).toEqual({earned: 9 * OWNER, labor: 9 * CREW, owed: 9 * CREW});
});

test.each(CASES)('the owner %s after that is his debt, which stays', async (act, metres) => {
  const {acts, bill, acceptReport, undo, figures} = await openAccepted();
  await acceptReport(await bill());
  acts[act]();
  await expect(undo()).rejects.toThrow('Запись в принятом отчёте - приёмку не отменить');
  const owed = SENT * CREW;
  // The accepted report fixes the pay at 4860 ₽ in labor and debt alike, whatever the record says
  // now; only the income moves with the act.
  expect(await figures()).toEqual({earned: metres * OWNER, labor: owed, owed});
});
