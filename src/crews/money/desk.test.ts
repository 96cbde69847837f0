/*
 * Checks the money side of crews: debts, what is left on reports, the payout form and the texts
 * shown to the owner. The cases share one crew with two accepted reports of 540 ₽ and 210 ₽, which
 * make up its debt of 750 ₽; most expected sums follow from these. Amounts are in kopecks, written
 * so that the last two digits after the underscore are the kopecks. Helpers build fresh accounts
 * per case, with changed figures where a case needs them.
 */
import {describe, expect, it} from 'vitest';
import type {MemberReportLine, OwnerReport} from '#/server/formats/team/crew-reports';
import type {Doubts} from '#/team/owner/inbox/report-doubts';
import type {Accounts} from '#/team/owner/payouts/accounts';
import type {PayoutRow} from '#/team/owner/payouts/payout-rows';
import {memoryDb} from '../../../tests/support';
import {accountsOn, debtRows, nothingOwed, paidOn, withTotals} from './debts';
import {doubtTexts, loadErrorText, recordLabel, returnQuestion} from './desk-texts';
import type {Overrides} from './payout-plan';
import {
  ADVANCE,
  basisOn,
  lineLabel,
  objectOptions,
  payoutQuestion,
  planOf,
  startAdvanceObject,
  startAmount,
  withOverrides,
} from './payout-plan';
import type {PayoutTarget} from './payout-target';
import {leftOnReports, payoutChoices} from './payout-target';

const CREW = {member_id: 'crew', brigade: 'Электрики'};
/**
 * Months count from zero, so 2 is March. Midday in local time keeps the date the same when it is
 * turned back into a local day, whatever the time zone of the machine.
 */
const noon = (day: number) => new Date(2026, 2, day, 12).toISOString();
const MARCH = {id: 'march', object_id: 'house', total: 540_00, accepted_at: noon(5)};
const LATER = {id: 'later', object_id: 'garage', total: 210_00, accepted_at: noon(9)};
/**
 * The debt equals the two reports together, 540 ₽ and 210 ₽, with nothing paid yet.
 */
const FIGURES = {...CREW, potential: 0, accepted: 750_00, payouts: 0, debt: 750_00};

/**
 * `figures` changes the member's totals but not the row of the shed. The report `foreign` belongs
 * to another member and is there to be left out.
 */
const accounts = (figures = {}, counted: Accounts['counted'] = []): Accounts => ({
  settlement: {
    members: [{...FIGURES, ...figures}],
    rows: [{...FIGURES, object_id: 'shed', object_name: 'Сарай'}],
  },
  accepted: [
    {...CREW, ...MARCH},
    {...CREW, ...LATER},
    {...CREW, ...MARCH, id: 'foreign', member_id: 'other'},
  ],
  ...{counted, reports: [], members: [], day: '2026-03-10'},
});

/**
 * The garage is missing on purpose of the fallback: it has to appear as 'объект', while the shed
 * gets its name from the settlement row.
 */
const NAMES = new Map([['house', 'Дом']]);
const TARGET: PayoutTarget = {
  ...{...nothingOwed(CREW), space: 'space', debt: 750_00},
  ...payoutChoices(accounts(), [CREW], NAMES),
};
/**
 * Formatted sums may hold non-breaking spaces; turning any whitespace into a plain space lets the
 * expected texts be typed normally.
 */
const plain = (text: string) => text.replaceAll(/\s/g, ' ');

describe('the debt to a crew', () => {
  const sent = {...CREW, id: 'payout', status: 'sent', via: 'phone', amount: 50_00} as PayoutRow;
  const queued = {...sent, status: 'queued'};
  // The settlement already includes the payout of 50 ₽, and `counted` says so; without that entry
  // it would be subtracted a second time.
  const settling = accounts({payouts: 50_00, debt: 700_00}, [
    {id: 'payout', object_id: 'house', amount: 50_00},
  ]);

  // What moves the debt is the difference from the counted amount. Corrected to 60 ₽, the payout
  // adds 60 - 50 = 10, so 700 becomes 690. Cancelled, it adds 0 - 50 = -50, so 700 goes back to
  // 750. A queued payout of 800 ₽ lowers the debt to -50, shown as an advance, but doesn't count
  // as paid.
  it.each([
    ['an unsent payout', accounts(), [queued], '700 ₽', 'выплачено 0 ₽'],
    ['one confirmed since the settlement', accounts(), [sent], '700 ₽', 'выплачено 50 ₽'],
    ['one of the cabinet since', accounts(), [{...sent, via: 'lk'}], '700 ₽', 'выплачено 50 ₽'],
    ['one in the settlement', settling, [sent], '700 ₽', 'выплачено 50 ₽'],
    ['one corrected since', settling, [{...sent, amount: 60_00}], '690 ₽', 'выплачено 60 ₽'],
    [
      'one cancelled since',
      settling,
      [{...sent, status: 'cancel_queued'}],
      '750 ₽',
      'выплачено 0 ₽',
    ],
    ['an advance', accounts(), [{...queued, amount: 800_00}], 'аванс 50 ₽', 'выплачено 0 ₽'],
    [
      'waiting work',
      accounts({potential: 9_00}),
      [],
      '750 ₽',
      'выплачено 0 ₽ · ожидает приёмки 9 ₽ (ещё не долг)',
    ],
  ])('with %s', (_, given, payouts, value, figures) => {
    const row = debtRows(given, payouts, () => 0)[0]!;
    expect([row.value, row.figures].map(plain)).toEqual([value, `принято 750 ₽ · ${figures}`]);
  });

  // First case: -130 of the old membership and 200 of the new make 70, and 90 of unreported work
  // brings it to 160. Second case: -30 and 200 make 170, with the 90 it is 260, and the unsent 50
  // leaves 210.
  it.each([
    ['paid beyond closed work', 100_00, 0, '160 ₽'],
    ['paid for a part of it, which the server has yet to hear', 0, 50_00, '210 ₽'],
  ])('is one for whoever joined again: %s', (_, paid, unsent, value) => {
    // Both memberships carry the same account_id, and the test expects them to end up in one row.
    const member = (id: string, object: string, revoked_at: string | null) => {
      return {id, account_id: 7, name: null, objects: [object], revoked_at, pending: 0};
    };
    const nothing = {potential: 0, accepted: 0, payouts: 0, debt: 0};
    const before = {...nothing, member_id: 'before', brigade: 'Электрики'};
    const now = {...nothing, member_id: 'now', brigade: 'Снова', accepted: 200_00, debt: 200_00};
    const on = (object_id: string) => ({object_id, object_name: null});
    // The 90 ₽ waiting on the house is the sole potential, so no other object can give unreported
    // work.
    const settlement = {
      rows: [
        {...before, ...on('house'), potential: 90_00, payouts: paid, debt: -paid},
        {...before, ...on('garage'), payouts: 30_00, debt: -30_00},
        {...now, ...on('garage')},
      ],
      members: [{...before, potential: 90_00, payouts: paid + 30_00, debt: -paid - 30_00}, now],
    };
    // Access to the house is revoked, which is why its accepted work counts into the debt instead
    // of waiting for a report.
    const members = [member('before', 'house', noon(1)), member('now', 'garage', null)];
    // The callback offers 120 ₽, more than the 90 ₽ that wait there; the smaller of the two is
    // taken.
    const rows = debtRows(
      {...accounts(), settlement, members, accepted: []},
      [{...queued, member_id: 'before', object_id: 'house', amount: unsent}],
      () => 120_00,
    );
    // The row goes under the current membership, not the revoked one.
    expect(rows).toMatchObject([{brigade: 'Снова', member_id: 'now'}]);
    expect(plain(rows[0]!.value)).toBe(value);
    expect(plain(rows[0]!.figures)).toMatch(/принято без отчёта 90 ₽$/);
  });

  it('on one object has what was done and paid there, also when a payout has moved since', () => {
    const on = (object_id: string, accepted: number) => ({...FIGURES, object_id, accepted});
    // The house starts at 540 - 50 = 490 and the garage at 210, as the settlement still has the
    // payout on the house.
    const rows = [on('house', 540_00), on('garage', 210_00)].map(row => {
      const payouts = row.object_id === 'house' ? 50_00 : 0;
      return {...row, object_name: null, payouts, debt: row.accepted - payouts};
    });
    const all = accounts({}, [{id: 'payout', object_id: 'house', amount: 50_00}]);
    const moved = {...sent, object_id: 'garage'};
    const [here, there] = ['garage', 'house'].map(object => {
      // Both the accounts and the payouts have to be narrowed to the object, or the move would be
      // seen on one side alone.
      const onIt = accountsOn({...all, settlement: {...all.settlement, rows}}, object);
      return debtRows(onIt, paidOn([moved], object), () => 0)[0]!;
    });
    // The garage gets the payout as new: 210 - 50 = 160. On the house it is worth 0 against the
    // counted 50, so 490 + 50 = 540.
    expect([here, there].map(row => plain(row!.value))).toEqual(['160 ₽', '540 ₽']);
    // What he was paid ahead on the house is for the garage, too.
    const [inAll] = debtRows(accounts({payouts: 700_00, debt: 50_00}), [], () => 0);
    // The debt is capped at min(160, 50) = 50, while the shown value stays at 160 ₽ and `inAll`
    // carries the other row.
    expect(withTotals([here!], [inAll!])).toMatchObject([{value: here!.value, debt: 50_00, inAll}]);
    // With equal debts the row comes back unchanged, without `inAll`.
    expect(withTotals([here!], [here!])).toEqual([here]);
  });

  it('is paid on its own reports and objects', () => {
    // The foreign report, though on the same object, isn't among them.
    expect(TARGET.reports).toMatchObject([MARCH, LATER]);
    expect(TARGET.objects.map(({name}) => name)).toEqual(['Сарай', 'Дом', 'объект']);
    expect(payoutChoices(accounts(), [CREW], NAMES, 'garage').reports).toMatchObject([LATER]);
  });

  it('gets its first advance on the object where its work waits for a report', () => {
    const all = accounts();
    const [row] = all.settlement.rows;
    // The shed comes first in the rows but has nothing waiting; the house with its 90 ₽ has to win
    // over the order.
    const rows = [row!, {...row!, object_id: 'house', potential: 90_00}];
    const choices = payoutChoices(
      {...all, accepted: [], settlement: {...all.settlement, rows}},
      [CREW],
      NAMES,
    );
    expect(startAdvanceObject({...TARGET, ...choices})).toBe('house');
  });

  it('has an advance taken off its own reports only', () => {
    const others = {member_id: 'others', brigade: null};
    // Stands on the same object as the crew's March report, so that matching by object alone would
    // take the advance off the wrong one.
    const theirs = {...MARCH, id: 'theirs', ...others};
    const advance = {object_id: 'house', report_id: null, amount: 40_00};
    const paidTo = ([member]: readonly string[]) => (member === CREW.member_id ? [advance] : []);
    const people = [nothingOwed(CREW), nothingOwed(others)];
    // The 40 ₽ comes off March: 540 - 40 = 500. The other crew's 540 ₽ stays whole.
    const left = leftOnReports([...TARGET.reports, theirs], people, paidTo);
    expect([...left].sort()).toEqual([
      ['later', 210_00],
      ['march', 500_00],
      ['theirs', 540_00],
    ]);
  });

  it('is owed no more on its reports than altogether, wherever its advance stands', () => {
    // No report lies on the shed, so the advance can't be matched by object. It still lowers the
    // whole: 750 - 300 = 450, which March takes up entirely, leaving 0 for the later report.
    const advance = {object_id: 'shed', report_id: null, amount: 300_00};
    const left = leftOnReports(TARGET.reports, [nothingOwed(CREW)], () => [advance]);
    expect([...left].sort()).toEqual([
      ['later', 0],
      ['march', 450_00],
    ]);
  });
});

describe('the form of a payout', () => {
  const db = memoryDb();
  const preset = {object_id: 'house', report_id: 'march', amount: 500_50};

  // Without a preset the amount is the debt and the object that of the later report. A preset
  // brings its own amount and object. With a negative debt the amount starts empty.
  it.each<[Partial<PayoutTarget>, string, string | null]>([
    [{}, '750', 'garage'],
    [{preset}, '500,5', 'house'],
    [{debt: -10_00, reports: []}, '', 'shed'],
  ])('starts from %o', (changes, amount, object) => {
    const target = {...TARGET, ...changes};
    expect([startAmount(target), startAdvanceObject(target)]).toEqual([amount, object]);
  });

  it('spreads an amount over the reports, unless one report is paid', () => {
    // 800 ₽ fills the reports by their totals, 540 and 210, and the remaining 50 becomes an
    // advance on the chosen object.
    const {lines} = planOf(db, TARGET, '800', 'shed');
    expect(lines.map(line => [lineLabel(TARGET, line), line.amount])).toEqual([
      ['Дом · по отчёту от 05.03.2026', 540_00],
      ['объект · по отчёту от 09.03.2026', 210_00],
      ['Сарай · аванс', 50_00],
    ]);
    // A preset keeps the whole amount on its own report, even beyond what that report totals.
    expect(planOf(db, {...TARGET, preset}, '800', null).lines).toEqual([
      {...preset, amount: 800_00},
    ]);
    // With no report to take the amount, an advance needs an object, and none is chosen here.
    expect(planOf(db, {...TARGET, reports: []}, '1', null).error).toBe(
      'Выберите объект для аванса',
    );
  });

  // An override replaces the amount of its line: 540 + 100,50 = 640,50. Text that is no number
  // adds nothing and blocks the payment. Each of the huge amounts is still an exact integer in
  // kopecks, but their sum passes the safe integer limit, so there is no total.
  it.each<[string, Overrides, number | null, boolean]>([
    ['750', {later: '100,5'}, 640_50, true],
    ['750', {later: 'сто'}, 540_00, false],
    ['750', {march: '90071992547409', later: '90071992547409'}, null, false],
    ['0', {}, 0, false],
  ])('adds up %s with %o', (amount, overrides, total, isPayable) => {
    const {lines} = planOf(db, TARGET, amount, null);
    expect(withOverrides(lines, overrides)).toMatchObject({total, isPayable});
  });

  it('asks before it pays more than the debt', () => {
    // Paying exactly the debt raises no question.
    expect(payoutQuestion(db, TARGET, '2026-03-10', 750_00)).toBeNull();
    // With an advance already standing, a single kopeck is enough to be asked.
    const over = payoutQuestion(db, {...TARGET, debt: -10_00}, '2026-03-10', 1);
    expect(over?.text).toContain('станет авансом');
  });

  it('keeps an edited payout on its object, and its report only there', () => {
    expect(objectOptions(TARGET.objects, 'gone')[0]).toEqual({value: 'gone', label: 'объект'});
    // March lies on the house, so moving the payout to the garage drops the report and makes it an
    // advance.
    const bases = ['house', 'garage'].map(object => basisOn(TARGET.reports, object, 'march'));
    expect(bases).toEqual(['march', ADVANCE]);
  });
});

// Being uncounted is explained for a purchase but not for a write-off, and a rejected or cancelled
// record names that instead.
it.each([
  ['work', 'pending', true, 'работа'],
  ['work', 'rejected', false, 'работа - отклонено'],
  ['purchase', 'approved', false, 'закупка (не компенсируется)'],
  ['purchase', 'cancelled', false, 'закупка - отозвано бригадой'],
  ['writeoff', 'approved', false, 'списание'],
])('names a record of a report: %s, %s', (kind, status, counted, label) => {
  expect(recordLabel({date: '2026-03-10', kind, status, counted})).toBe(`10.03.2026 · ${label}`);
});

// The 404 is recognised by its `status` and not by its message; an ordinary error keeps its own
// message.
it.each([
  [Object.assign(new Error('Not Found'), {status: 404}), 'Сервер ещё не умеет отчёты бригад'],
  [new Error('Сервер занят'), 'Сервер занят'],
  [undefined, 'Нет связи с сервером'],
])('says why the reports could not be loaded: %s', (error, text) => {
  expect(loadErrorText(error)).toContain(text);
});

it('says what to do with work that the crew sent twice, or that the owner entered himself', () => {
  // Holds just the fields that `doubtTexts` reads from a record, hence the cast.
  const line = {request_id: 'day', counted: true, total: 3_500_00} as MemberReportLine;
  const doubts = new Map([['day', [{kind: 'recorded', text: ''}]]]) as unknown as Doubts;
  const [told] = doubtTexts({lines: [line]} as OwnerReport, doubts);
  // The pattern also fixes the order: the advice for a double sending comes before that for the
  // owner's own entry.
  expect(plain(told!)).toMatch(
    /записей 1, бригаде за них 3 500 ₽\. .*дважды, отклоните.*внесли её сами, удалите свою запись/,
  );
});

// Of the record `returnQuestion` needs just its status, which decides about the added sentence.
it.each([
  ['pending', false],
  ['applied', true],
])('says what a crew can’t correct in a report that goes back: %s', (status, isSaid) => {
  const question = returnQuestion({lines: [{status} as MemberReportLine]}, 'Точек 6');
  expect(question.includes('отмените их приёмку')).toBe(isSaid);
});
