/*
 * Checks how payments are spread over sent reports, how much recorded work those reports cover,
 * and whether a customer still holds an earlier version. Most tests open fresh books, add reports,
 * work and payments, and read the results back through the ledger's functions, so the order of the
 * inserts is part of the scenario. Money is in kopecks throughout. The last two tests need no such
 * books: one compares the rounding in SQL with `lineAmount` on random input, the other passes
 * plain objects.
 */
import {sql} from 'drizzle-orm';
import fc from 'fast-check';
import {describe, expect, it, test} from 'vitest';
import type {Database} from '#/db/database';
import {lineAmount} from '#/domain';
import type {ReportedLine} from '../../../tests/books/billed-books';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {memoryDb} from '../../../tests/support';
import {unbilledParts, workByObject, workInReports} from './billed-work';
import type {ReportPayment} from './billing';
import {
  billedReportsByObject,
  billOfRest,
  hasAgreedTo,
  holdsEarlierVersion,
  paymentNote,
  reportPayments,
  restNote,
} from './billing';
import {sumOfLineAmounts} from './billing-amounts';

const SENT = '2026-04-05T10:00:00.000Z';
/**
 * Shares no day with `APRIL`: `workByObject` adds up each output once only because reports in
 * force don't overlap.
 */
const MARCH: [string, string] = ['2026-03-01', '2026-03-31'];
const APRIL: [string, string] = ['2026-04-01', '2026-04-30'];

const billedReports = (db: Database, object: string) =>
  billedReportsByObject(db, [object]).get(object) ?? [];

const unbilledWork = (db: Database, object: string) =>
  workByObject(db, billedReports(db, object)).get(object)?.unbilled;

const unbilledSince = (db: Database, object: string) =>
  (unbilledParts(db, [object]).get(object) ?? []).map(({since}) => since);

describe('payments', () => {
  function twoReports(crew = false) {
    const books = openBilledBooks();
    const object = crew ? books.crewObject() : books.object();
    // On an owner's object a sent report counts once he has accepted it, so without this date
    // neither report could take a payment.
    const accepted = crew ? {accepted_at: SENT} : {};
    const first = books.report(object, MARCH, {total_billed: 100_000, sent_at: SENT, ...accepted});
    const second = books.report(object, APRIL, {total_billed: 50_000, sent_at: SENT, ...accepted});
    return {...books, object, first, second};
  }

  it('cover the oldest report first', () => {
    const {db, deps, object, first, second, payment} = twoReports();
    payment(object, 60_000);
    const isUnanswered = true;
    expect(reportPayments(db, object).get(first)).toMatchObject({status: 'sent', isUnanswered});
    deps.at('2026-05-01T09:00:00.000Z');
    payment(object, 60_000, null, '2026-05-01');
    // Of the second 60 000, 40 000 completes the first report and 20 000 is left for the second;
    // `withOthers` equals that whole payment. `isUnanswered` has to be gone from both by now.
    expect([...reportPayments(db, object)]).toEqual([
      [first, {status: 'paid', billed: 100_000, paid: 100_000}],
      [second, {status: 'sent', billed: 50_000, paid: 20_000, withOthers: 60_000}],
    ]);
  });

  it('cover the report they were made for, and with the rest the others', () => {
    const {db, object, first, second, payment} = twoReports();
    // Its own report takes 50 000 first, though it is the later one, and the remaining 20 000
    // passes to the older.
    payment(object, 70_000, second);
    expect(reportPayments(db, object).get(first)).toMatchObject({status: 'sent', paid: 20_000});
    expect(reportPayments(db, object).get(second)).toMatchObject({status: 'paid', paid: 50_000});
  });

  it('in whole rubles pay a bill with kopecks', () => {
    const {db, report, object: newObject, payment} = openBilledBooks();
    const object = newObject();
    const id = report(object, MARCH, {total_billed: 87_980_02, sent_at: SENT});
    // Leaves 1.02 rubles open, which is still a debt. The next ruble leaves 2 kopecks, and those
    // no longer keep the bill from being paid.
    payment(object, 87_979_00);
    expect(reportPayments(db, object).get(id)!.status).toBe('sent');
    payment(object, 1_00);
    expect(reportPayments(db, object).get(id)!.status).toBe('paid');
  });

  // Payments in order, then what each of two bills, for 100.00 and 50.00, has received. Stray
  // kopecks settle with the bill they fall on: 60.50 and 40.00 make 100.50, the half ruble is not
  // carried over, and the next 10.00 goes whole to the second. A full ruble too much is carried
  // over.
  it.each<[string, number[], paid: number[]]>([
    ['a little more than the first', [100_05], [100_00, 0]],
    ['a little less than the first', [99_95], [99_95, 0]],
    ['some kopecks more for each', [100_60, 50_60], [100_00, 50_00]],
    ['some kopecks less for each', [99_40, 49_40], [99_40, 49_40]],
    ['a rouble more than the first', [101_00], [100_00, 1_00]],
    ['both at once', [149_60], [100_00, 49_60]],
    ['in parts', [60_50, 40_00, 10_00], [100_00, 10_00]],
  ])('of round sums settle each bill with its kopecks: %s', (_, sums, paid) => {
    const {db, report, object: newObject, payment} = openBilledBooks();
    const object = newObject();
    report(object, MARCH, {total_billed: 100_00, sent_at: SENT});
    report(object, APRIL, {total_billed: 50_00, sent_at: SENT});
    for (const sum of sums) payment(object, sum);
    expect([...reportPayments(db, object).values()].map(bill => bill.paid)).toEqual(paid);
  });

  it('and a bill below zero pay the others', () => {
    const {db, object, first, second, report, payment} = twoReports();
    // Works like a payment of 20 000 to the oldest report. With the 90 000 below there are 110 000
    // to spread: 100 000 and 10 000.
    report(object, ['2026-05-01', '2026-05-31'], {total_billed: -20_000, sent_at: SENT});
    const paid = () => [first, second].map(id => reportPayments(db, object).get(id)?.paid);
    expect(paid()).toEqual([20_000, 0]);
    payment(object, 90_000);
    expect(paid()).toEqual([100_000, 10_000]);
  });

  it('beyond all bills belong to no report', () => {
    const {db, object, payment} = twoReports();
    payment(object, 1_000_000);
    expect([...reportPayments(db, object).values()].map(({paid}) => paid)).toEqual([
      100_000, 50_000,
    ]);
  });

  it('of just what is left of a later bill are meant for that one', () => {
    const {db, object, first, second, report, payment} = twoReports();
    report(object, APRIL, {total_billed: 70_000});
    payment(object, 10_000, second);
    // The second bill has 40 000 left, and 39 950 is near enough to mean it. Its full 50 000 no
    // longer matches anything, and 70 000 is the sum of a draft, which can't be meant.
    const sums = [40_000, 39_950, 100_000, 50_000, 70_000];
    const bills = [second, second, first, null, null];
    expect(sums.map(sum => billOfRest(db, object, sum))).toEqual(bills);
  });

  it('are meant for the bill that has taken the place of another of the same sum', () => {
    const {db, object, report} = twoReports();
    // Same days and same sum as the second report, but sent a day later, so the newer one has to
    // win.
    const anew = report(object, APRIL, {total_billed: 50_000, sent_at: '2026-04-06T10:00:00.000Z'});
    expect(billOfRest(db, object, 50_000)).toBe(anew);
  });

  it('in round sums leave a rest to be paid or forgiven, but the bill is agreed to', () => {
    const {db, object, first, payment} = twoReports();
    // One ruble of 1000 stays open: too much for the status to become paid, yet little enough to
    // count as agreement.
    payment(object, 99_900, first);
    expect(reportPayments(db, object).get(first)).toMatchObject({status: 'sent', paid: 99_900});
    expect(hasAgreedTo(db, object, first)).toBe(true);
  });

  it('of several bills at once leave a rest that is small beside what was paid', () => {
    const {db, object, second, payment} = twoReports();
    payment(object, 100_000);
    payment(object, 25_000);
    // The last payment was 25 000 and as much is still open, so the rest is an ordinary debt and
    // gets no note.
    expect(restNote(reportPayments(db, object).get(second)!)).toBeNull();
    const once = twoReports();
    // Pays 100 000 and 38 000. The open 12 000 is nearly a quarter of the second bill but under a
    // tenth of the payment, and it is the payment that it is measured against.
    once.payment(once.object, 138_000);
    const [, last] = reportPayments(once.db, once.object).values();
    expect(restNote(last!)).toContain('простили');
  });

  it('for a draft or a deleted report join the others', () => {
    const {db, object, first, report, payment} = twoReports();
    const draft = report(object, APRIL, {total_billed: 900});
    payment(object, 400, draft);
    // An id that no report has. Both sums fall to the oldest sent report, 400 + 500 = 900, while
    // the draft keeps nothing of its own.
    payment(object, 500, 'deleted');
    expect(reportPayments(db, object).get(first)?.paid).toBe(900);
    expect(reportPayments(db, object).get(draft)).toEqual({status: 'draft', billed: 900, paid: 0});
  });

  it('never pay a report that bills nothing, and leave other cash alone', () => {
    const {db, object, report, payment} = twoReports();
    const free = report(object, APRIL, {sent_at: SENT, accepted_at: SENT});
    payment(object, 1_000_000);
    // Turns the same cash into another category, so that the two billing reports fall back to
    // sent; the report for nothing stays accepted either way.
    db.run(sql`update cash_ops set category = 'other'`);
    const statuses = [...reportPayments(db, object).values()].map(({status}) => status);
    expect(statuses).toEqual(['sent', 'sent', 'accepted']);
    db.run(sql`update cash_ops set category = 'customer_payment'`);
    expect(reportPayments(db, object).get(free)?.status).toBe('accepted');
  });

  it("wait on an owner's object for his acceptance", () => {
    const {db, object, first, report, payment} = twoReports(true);
    // Created long before the others and named by the payment, so it would come first by either
    // rule; unaccepted, it still gets nothing, and the 3 000 goes to `first`.
    const asked = report(object, MARCH, {total_billed: 700, sent_at: SENT, created_at: '2020'});
    payment(object, 3_000, asked);
    expect(reportPayments(db, object).get(asked)).toEqual({status: 'sent', billed: 700, paid: 0});
    expect(reportPayments(db, object).get(first)?.paid).toBe(3_000);
    expect(billedReports(db, object).map(({id}) => id)).not.toContain(asked);
  });

  test.each([
    [
      {status: 'sent', billed: 5_000, paid: 2_000},
      'оплачено 20\u00a0₽ из 50\u00a0₽, осталось 30\u00a0₽',
    ],
    [{status: 'accepted', billed: 5_000, paid: 0}, 'ждём оплату 50\u00a0₽'],
    [{status: 'paid', billed: 5_000, paid: 5_000}, 'оплачен'],
  ] as const)('%o reads «%s»', (payment, note) => {
    // The sums are in kopecks, so 5 000 reads as 50 rubles, and a no-break space stands before the
    // sign.
    expect(paymentNote(payment)).toBe(note);
  });
});

describe('billed reports', () => {
  // The later of the two moments counts: an edit made before sending changes nothing.
  it.each([
    [null, '2026-04-01'],
    ['2026-04-02', '2026-04-02'],
    ['2026-03-31', '2026-04-01'],
  ])('sent on 2026-04-01 and edited %s, are as of %s', (edited_at, moment) => {
    const {db, object, report} = openBilledBooks();
    const site = object();
    report(site, MARCH, {sent_at: '2026-04-01', edited_at});
    expect(billedReports(db, site)).toMatchObject([{sentAt: moment}]);
  });

  it('carry the billed amount of their material and the work that they hold', () => {
    const {db, object, report} = openBilledBooks();
    const [site, other] = [object(), object()];
    // Material comes to 52: 1.5 × 101 = 151.5 rounds up to 152, and the second line adds its
    // billed 1 × -100, not its actual 81. The deleted line is skipped, and work is held apart.
    const lines: ReportedLine[] = [
      {kind: 'material', qty: 1.5, price: 101},
      {kind: 'material', qty: 9, price: 9, qty_billed: 1, price_billed: -100},
      {kind: 'material', qty: 7, price: 1000, deleted_at: SENT},
      {kind: 'work', qty: 7, price: 1000},
    ];
    const billed = {total_billed: 7_052, sent_at: SENT, edited_at: '2026-04-06T10:00:00.000Z'};
    const id = report(site, MARCH, billed, lines);
    // Not sent, so it must be missing from the result.
    report(site, APRIL, {total_billed: 100});
    const bare = report(other, MARCH, {total_billed: 100, sent_at: SENT});
    // An edit moves `sentAt`, but `owedSince` stays at the first sending, so that a correction
    // doesn't make the debt younger.
    expect(billedReports(db, site)).toEqual([
      {
        id,
        objectId: site,
        from: '2026-03-01',
        to: '2026-03-31',
        totalBilled: 7_052,
        sentAt: '2026-04-06T10:00:00.000Z',
        owedSince: SENT,
        material: 52,
        work: {amount: 7_000, lines: 1},
      },
    ]);
    expect([...billedReportsByObject(db).keys()]).toEqual([site, other]);
    expect(billedReports(db, other)).toMatchObject([{id: bare, material: 0}]);
    expect(billedReports(db, 'none')).toEqual([]);
  });

  it('cover as much work of their days as they hold, whenever it was entered', () => {
    const {db, object, work, report} = openBilledBooks();
    const site = object();
    // Holds 11.1 × 1 000 = 11 100 before any work is recorded. The 11 000 and the late 100 below
    // fill it exactly, so nothing is left to bill.
    const id = report(site, MARCH, {sent_at: SENT}, [{qty: 11.1, price: 1_000}]);
    expect(unbilledSince(db, site)).toEqual([]);
    work(site, '2026-03-31', 11_000);
    const entered = work(site, '2026-03-20', 100, {created_at: '2026-04-05T12:00:00.000Z'});
    expect(unbilledSince(db, site)).toEqual([]);
    work(site, '2026-04-01', 10_000);
    // Entered a millisecond after the 100. `lastRecorded` goes back from the newest entry, so the
    // 30 000 beyond the report falls on this day and not on 20 March.
    work(site, '2026-03-21', 30_000, {created_at: '2026-04-05T12:00:00.001Z'});
    work(site, '2026-03-02', 100_000, {deleted_at: SENT});
    work(object(), '2026-03-02', 1_000_000);
    expect(unbilledSince(db, site)).toEqual(['2026-04-01', '2026-03-21']);
    // Recorded in March are 41 100, less the 30 000 beyond what the lines hold.
    expect([...workInReports(db, billedReports(db, site))]).toEqual([[id, 11_100]]);
    expect(unbilledWork(db, site)).toBe(40_000);
    expect([...workInReports(db, [])]).toEqual([]);

    db.run(sql`update outputs set deleted_at = ${SENT} where id = ${entered}`);
    // The report still holds 11 100, so 100 of the later work moves into the place of the deleted
    // entry: 29 900 in March and 10 000 in April.
    expect(unbilledWork(db, site)).toBe(39_900);
  });

  // Three lines leave room for a difference of up to 102. One kopeck more and the whole 103 is to
  // be billed, not just the part above the limit. Less work than billed gives 0, not a negative
  // sum.
  it.each([
    [6_000, 0],
    [6_102, 0],
    [6_103, 103],
    [5_000, 0],
  ])('of three lines for 6000 leave of %d recorded %d to be billed', (recorded, left) => {
    const {db, object, work, report} = openBilledBooks();
    const site = object();
    // Has to stay out of the held work; counted in, it would cover every case here.
    const extra: ReportedLine = {kind: 'extra', qty: 1, price: 9_999};
    const lines = [1, 2, 3].map(qty => ({qty, price: 1_000}));
    report(site, MARCH, {sent_at: SENT}, [...lines, extra]);
    work(site, '2026-03-10', recorded);
    expect(unbilledWork(db, site)).toBe(left);
  });

  it('hold their total while their lines are still to come', () => {
    const {db, object, work, report} = openBilledBooks();
    const site = object();
    const id = report(site, MARCH, {sent_at: SENT, total_fact: 700});
    // Without a single line row `reportContents` falls back on `total_fact`, so 700 of the 900 are
    // covered.
    db.run(sql`delete from report_lines where report_id = ${id}`);
    work(site, '2026-03-10', 900);
    expect(unbilledWork(db, site)).toBe(200);
  });
});

test('the database rounds line amounts as the calculations do', () => {
  const db = memoryDb();
  // Thousandths give exact halves, also below zero, where the direction of rounding shows: -1.5 ×
  // 1 has to become -1. The arbitrary doubles add products with long binary tails.
  const qty = fc.oneof(
    fc.integer({min: -5_000_000, max: 5_000_000}).map(thousandths => thousandths / 1000),
    fc.double({min: -1000, max: 1000, noNaN: true}),
  );
  const price = fc.integer({min: -10_000_000, max: 10_000_000});
  fc.assert(
    fc.property(fc.array(fc.tuple(qty, price), {minLength: 1, maxLength: 50}), lines => {
      // One group for each pair, so each amount is compared by itself; in a single total, opposite
      // rounding errors could cancel out. The rows must come back in the order of `lines`.
      const amounts = db.all<{amount: number}>(sql`
        select ${sumOfLineAmounts(sql`value->>0`, sql`value->>1`)} as amount
        from json_each(${JSON.stringify(lines)}) group by key`);
      expect(amounts.map(({amount}) => amount)).toEqual(lines.map(line => lineAmount(...line)));
    }),
  );
});

const EDITED = '2026-04-05T09:00:00.000Z';
/**
 * Lies after the edit, so an acceptance at this moment is of the edited version, while one of 4
 * April is of the version before it.
 */
const AFTER = '2026-04-06T09:00:00.000Z';

// The report's fields, the payment's fields, and the answer, for a bill of 500.00. With a file,
// accepting it after the edit or paying 450.00 ends the doubt, but paying half doesn't. With a
// link, later acceptance isn't enough, while full payment is, unless the money is an advance and
// the bill is still unanswered.
test.each<
  [string, Partial<Parameters<typeof holdsEarlierVersion>[0]>, Partial<ReportPayment>, boolean]
>([
  ['a file', {}, {}, true],
  ['no change since', {edited_at: null}, {}, false],
  ['a word', {format: 'verbal'}, {}, false],
  ['a file, accepted before', {accepted_at: '2026-04-04T09:00:00.000Z'}, {}, true],
  ['a file, accepted since', {accepted_at: AFTER}, {}, false],
  ['a file, and half is paid', {}, {paid: 250_00}, true],
  ['a file, and all but a round sum is paid', {}, {paid: 450_00}, false],
  ['a link, which shows the old one', {link_id: 7, accepted_at: AFTER}, {}, true],
  ['a link, and all is paid', {link_id: 7}, {status: 'paid', paid: 500_00}, false],
  ['a link, and an advance has covered it', {link_id: 7}, {paid: 500_00, isUnanswered: true}, true],
])('whether the customer holds an earlier version after %s', (_, sent, payment, holds) => {
  // By default a file edited after sending and not accepted; each case overrides only what it
  // names, so the spread has to come last.
  const report = {format: 'pdf', edited_at: EDITED, accepted_at: null, link_id: null, ...sent};
  const unpaid = {status: 'sent', billed: 500_00, paid: 0} as const;
  expect(holdsEarlierVersion(report, {...unpaid, ...payment})).toBe(holds);
});
