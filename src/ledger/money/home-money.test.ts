/*
 * Tests the money figures of the home screen on billed books, from write-offs that lack a cost,
 * through what a report adds to the work it covers, to the whole month. The fixed cases have sums
 * that can be followed by hand. The last test draws random histories and demands that the home
 * figures equal those added up object by object, so a change to one calculation without the other
 * shows up there.
 */
import {eq, sql} from 'drizzle-orm';
import fc from 'fast-check';
import {describe, expect, it} from 'vitest';
import {stamp} from '#/db/deps';
import {materials, writeoffs} from '#/db/schema/ledger';
import type {BilledObjectFinance} from '#/domain';
import {sumKopecks} from '#/domain';
import {getObjectsFinance} from '#/ledger/objects/object-finance';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {acceptAsOwner} from '../../../tests/books/owners-acceptance';
import {
  getHomeMoney,
  recostZeroWriteoffs,
  reportRevenueParts,
  zeroCostWriteoffs,
} from './home-money';
import {marginByObject} from './margin';

const MARCH = {from: '2026-03-01', to: '2026-03-31'};
const MARCH_DAYS: [string, string] = [MARCH.from, MARCH.to];
const APRIL = {from: '2026-04-01', to: '2026-04-30'};
/**
 * Serves as the border between covered and late work: a report sent at this moment does not cover
 * work entered after it, even if the work's day lies in the billed period.
 */
const SENT = '2026-04-05T10:00:00.000Z';

describe('write-offs without cost', () => {
  function openUnpriced() {
    const books = openBilledBooks();
    const {db, deps} = books;
    return {
      ...books,
      // Inserts straight into the table, so the test itself sets the cost to zero; further fields
      // go over the defaults and may replace even that.
      writeOff(
        material_id: string,
        qty: number,
        more: Partial<typeof writeoffs.$inferInsert> = {},
      ) {
        const row = {...stamp(deps), material_id, qty, cost: 0, ...more};
        db.insert(writeoffs).values(row).run();
        return row.id;
      },
      // Sets the average price on the card directly, without a purchase to derive it from.
      priced(card: Partial<typeof materials.$inferInsert>) {
        const id = books.material();
        db.update(materials).set(card).where(eq(materials.id, id)).run();
        return id;
      },
      costOf: (id: string) => db.select().from(writeoffs).where(eq(writeoffs.id, id)).get()?.cost,
    };
  }

  it('are grouped by material, the dearest first, and get their own part of the price', () => {
    const books = openUnpriced();
    const {db, deps} = books;
    const [cheap, dear] = [books.priced({avg_price: 150}), books.priced({avg_price: 1_000})];
    const shared = books.writeOff(cheap, 3, {customer_qty: 1});
    const half = books.writeOff(cheap, 0.005);
    const other = books.writeOff(dear, 0.5);
    const rest = {name: 'Кабель', unit: 'м'};
    // Of the 3 written off, 1 is the customer's, so 2 × 150 = 300 is left to cost. The other row
    // gives 0.005 × 150 = 0.75, rounded to 1, and the group comes to 301. The dear material comes
    // to 500 and so stands first.
    expect(zeroCostWriteoffs(db)).toEqual([
      {...rest, material_id: dear, ids: [other], ownQty: 0.5, avg: 1_000, total: 500},
      {...rest, material_id: cheap, ids: [shared, half], ownQty: 2.005, avg: 150, total: 301},
    ]);

    deps.at('2026-03-11T09:00:00.000Z');
    // Two is the number of write-offs given a cost, not of materials. An unknown id is passed
    // over, and the dear material, which was not named, keeps its zero.
    expect(recostZeroWriteoffs(db, [cheap, 'unknown'], deps)).toBe(2);
    expect([shared, half, other].map(books.costOf)).toEqual([300, 1, 0]);
    expect(db.select().from(writeoffs).get()?.updated_at).toBe('2026-03-11T09:00:00.000Z');
    expect(zeroCostWriteoffs(db).map(group => group.material_id)).toEqual([dear]);
  });

  // Each row misses by one condition: it is all the customer's, its output is deleted, it is
  // deleted itself, it has a cost, its share of 0.1 rounds to nothing, its material has no price,
  // or its material is reusable.
  it('leave out what costs nothing rightly', () => {
    const books = openUnpriced();
    const {db} = books;
    const cable = books.priced({avg_price: 100});
    const deleted = books.work(books.object(), '2026-03-10', 0, {deleted_at: SENT});
    books.writeOff(cable, 2, {customer_qty: 2});
    books.writeOff(cable, 2, {output_id: deleted});
    books.writeOff(cable, 2, {deleted_at: SENT});
    books.writeOff(cable, 2, {cost: 1});
    books.writeOff(cable, 0.001);
    books.writeOff(books.priced({avg_price: 0}), 2);
    books.writeOff(books.priced({avg_price: 100, is_reusable: true}), 2);
    expect(zeroCostWriteoffs(db)).toEqual([]);

    const live = books.work(books.object(), '2026-03-10', 0);
    // A deleted material card does not excuse the zero, as long as the write-off and its output
    // are live.
    const counted = books.writeOff(books.priced({avg_price: 1, deleted_at: SENT}), 2, {
      output_id: live,
    });
    expect(zeroCostWriteoffs(db).map(({ids}) => ids)).toEqual([[counted]]);
  });
});

describe('revenue parts', () => {
  it('hold what a report adds to the work it covers', () => {
    const {db, deps, object, work, report} = openBilledBooks();
    const older = object();
    // The clock moves between the two objects so that their order is settled: the parts of the
    // newer one are expected first.
    deps.at('2026-03-11T09:00:00.000Z');
    const newer = object();
    work(older, '2026-03-10', 1_000);
    // Entered one millisecond after the report was sent, which is enough to keep it out of what
    // the report covers.
    work(older, '2026-03-11', 170, {created_at: '2026-04-05T10:00:00.001Z'});
    work(older, '2026-04-01', 9_000);
    const lines = [{kind: 'material' as const, qty: 2, price: 150}];
    const billed = report(older, MARCH_DAYS, {total_billed: 1_400, sent_at: SENT}, lines);
    work(newer, '2026-03-31', 500);
    const discount = report(newer, MARCH_DAYS, {total_billed: 0, sent_at: SENT});
    report(newer, MARCH_DAYS, {total_billed: 900});
    // For the older object, 1,400 billed less 300 of material and 1,000 of covered work leaves
    // 100. For the newer one, nothing billed against 500 of work gives −500, so a discount is a
    // negative extra. The report that was not sent is absent.
    expect(reportRevenueParts(db)).toEqual([
      {reportId: discount, objectId: newer, to: MARCH.to, extra: -500, material: 0, repaid: 0},
      {reportId: billed, objectId: older, to: MARCH.to, extra: 100, material: 300, repaid: 0},
    ]);
    expect(reportRevenueParts(db, APRIL)).toEqual([]);
  });

  // The two periods share just the first of March, and one common day is enough for the report
  // sent later to displace the earlier. The January report touches neither and stays.
  it('leave out a report that a later one overlaps', () => {
    const {db, object, report} = openBilledBooks();
    const site = object();
    const early = {sent_at: '2026-04-01T10:00:00.000Z'};
    const overlapped = report(site, ['2026-02-01', '2026-03-01'], early);
    const latest = report(site, MARCH_DAYS, {sent_at: SENT});
    const apart = report(site, ['2026-01-01', '2026-01-31'], early);
    const parts = reportRevenueParts(db).map(({reportId}) => reportId);
    expect(parts).toEqual([latest, apart]);
    expect(parts).not.toContain(overlapped);
    // The overlapped report stays out even where only its own month is asked for.
    expect(reportRevenueParts(db, {from: '2026-03-01', to: '2026-03-01'})).toEqual([]);
  });
});

describe('home money', () => {
  it('counts markup and sold material in the month in which the billed period ends', () => {
    const {db, object, work, report, payment} = openBilledBooks();
    const site = object();
    work(site, '2026-03-10', 10_000);
    // Done in March but entered after the report was sent, so it is earned in the month and still
    // not reported.
    work(site, '2026-03-11', 700, {created_at: '2026-04-06T10:00:00.000Z'});
    work(site, '2026-04-02', 2_000);
    const lines = [{kind: 'material' as const, qty: 3, price: 500}];
    report(site, MARCH_DAYS, {total_billed: 12_500, sent_at: SENT}, lines);
    payment(site, 4_000);

    // These figures describe how things stand, not what a month brought, so the same values are
    // expected for March and for April.
    const standing = {
      owed: 8_500,
      advances: 0,
      openAdvances: 0,
      unbilled: 2_700,
      brigadePending: 0,
      brigadeToReport: 0,
    };
    // The report's 12,500 less 1,500 of material and 10,000 of covered work leaves 1,000 extra.
    // Revenue is 10,700 + 1,000 + 1,500 = 13,200, and 12,500 less the 4,000 paid is still owed.
    // Unbilled are the late 700 and the 2,000 of April.
    expect(getHomeMoney(db, MARCH)).toEqual({
      earned: 10_700,
      reported: 10_000,
      notReported: 700,
      billedExtra: 1_000,
      billedMaterial: 1_500,
      revenue: 13_200,
      material: 0,
      consumables: 0,
      labor: 0,
      margin: 13_200,
      cashIn: 4_000,
      cashOut: 0,
      ...standing,
    });
    expect(getHomeMoney(db, APRIL)).toMatchObject({
      earned: 2_000,
      reported: 0,
      billedExtra: 0,
      revenue: 2_000,
      cashIn: 0,
      ...standing,
    });
  });

  it('takes material from the margin', () => {
    const {db, deps, object, work, material} = openBilledBooks();
    const output_id = work(object(), '2026-03-10', 10_000);
    const row = {...stamp(deps), output_id, material_id: material(), qty: 1, cost: 2_500};
    db.insert(writeoffs).values(row).run();
    expect(getHomeMoney(db, MARCH)).toMatchObject({
      revenue: 10_000,
      material: 2_500,
      margin: 7_500,
    });
  });

  // One object owes 5,000. Another has paid 300 too much and a third 400 without a report, which
  // makes 700 of advances. Were they netted, the debt would look smaller than it is.
  it('keeps debts and advances of different customers apart', () => {
    const {db, object, report, payment} = openBilledBooks();
    const [owing, ahead, unbilled, gone] = [object(), object(), object(), object()];
    report(owing, MARCH_DAYS, {total_billed: 5_000, sent_at: SENT});
    report(ahead, MARCH_DAYS, {total_billed: 1_000, sent_at: SENT});
    payment(ahead, 1_300);
    payment(unbilled, 400);
    payment(gone, 999);
    // The object is deleted after its payment was entered, and its 999 must then drop out of the
    // advances.
    db.run(sql`update objects set deleted_at = ${SENT} where id = ${gone}`);
    expect(getHomeMoney(db, MARCH)).toMatchObject({owed: 5_000, advances: 700});
  });

  it("counts on an owner's object only what he accepted", () => {
    const books = openBilledBooks();
    const {db, crewObject, work, report} = books;
    const site = crewObject();
    const worked = work(site, '2026-03-10', 10_000);
    const id = report(site, MARCH_DAYS, {total_billed: 11_000, sent_at: SENT});
    expect(reportRevenueParts(db)).toEqual([]);
    // A sent report changes nothing yet: the work still counts at its own 10,000, waits as
    // pending, and no debt arises.
    expect(getHomeMoney(db, MARCH)).toMatchObject({
      reported: 0,
      revenue: 10_000,
      owed: 0,
      unbilled: 0,
      brigadePending: 10_000,
    });
    db.run(sql`update reports set accepted_at = ${SENT} where id = ${id}`);
    acceptAsOwner(books, {report_id: id, object_id: site}, [worked]);
    // After acceptance the report's 11,000 replaces the work's 10,000 as revenue, and the same sum
    // becomes owed.
    expect(getHomeMoney(db, MARCH)).toMatchObject({
      reported: 10_000,
      revenue: 11_000,
      owed: 11_000,
    });
  });
});

// The home figures are for one month and the objects' finances for all time. They can be equal
// only because the generated days all lie in March; work or reports in another month would break
// the comparison without a fault in either.
it('agrees with the finance of the objects, however reports overlap and work comes late', () => {
  const day = fc.integer({min: 1, max: 28}).map(date => `2026-03-${String(date).padStart(2, '0')}`);
  const moment = day.map(date => `${date}T12:00:00.000Z`);
  const site = fc.nat({max: 2});
  const amount = fc.integer({min: 0, max: 100_000});
  // Three objects for up to twelve works and six reports make overlaps likely. A report's moment
  // may also be null, which leaves it unsent, and the moments of entry are drawn apart from the
  // days of work.
  const history = fc.record({
    works: fc.array(fc.tuple(site, day, amount, moment), {maxLength: 12}),
    reports: fc.array(fc.tuple(site, day, day, amount, fc.option(moment)), {maxLength: 6}),
    payments: fc.array(fc.tuple(site, amount), {maxLength: 3}),
  });
  fc.assert(
    fc.property(history, ({works, reports, payments}) => {
      // New books for each history, so that rows of one run cannot leak into the next.
      const {db, object, work, report, payment} = openBilledBooks();
      const sites = [object(), object(), object()];
      for (const [at, date, total, created_at] of works)
        work(sites[at]!, date, total, {created_at});
      for (const [at, a, b, total_billed, sent_at] of reports) {
        // Shifting by one bit halves the total and drops the remainder, so 7 gives 3: the material
        // stays in whole kopecks and never exceeds what is billed.
        const lines = [{kind: 'material' as const, qty: 1, price: total_billed >> 1}];
        // The two days are drawn independently, so they are put in order here; ISO days compare
        // correctly as text.
        report(sites[at]!, a < b ? [a, b] : [b, a], {total_billed, sent_at}, lines);
      }
      for (const [at, paid] of payments) payment(sites[at]!, paid);

      const finances = [...getObjectsFinance(db).values()];
      const sum = (figure: (finance: BilledObjectFinance) => number) =>
        sumKopecks(finances.map(figure));
      const {owed, advances, unbilled, notReported, revenue, margin} = getHomeMoney(db, MARCH);
      expect(notReported).toBe(unbilled);
      // Debt is split by sign for each object before adding, so an advance on one object cannot
      // hide what is owed on another.
      expect({owed, advances, unbilled, revenue, margin}).toEqual({
        owed: sum(({debt}) => Math.max(0, debt)),
        advances: sum(({debt}) => Math.max(0, -debt)),
        unbilled: sum(finance => finance.unbilled),
        revenue: sum(finance => finance.billed),
        margin: sum(finance => finance.margin),
      });
      // The margins by object have to add up to the month's margin too, so no part may be lost or
      // counted twice in the split.
      expect(sumKopecks(marginByObject(db, MARCH).map(row => row.margin))).toBe(margin);
    }),
    {numRuns: 40},
  );
});
