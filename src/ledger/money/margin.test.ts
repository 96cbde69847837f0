/*
 * Checks the periods on offer and the margin of each object against real tables filled through the
 * test books. The cases write work, write-offs, uses, labor and reports around March 2026, then
 * read them back by object and, in several cases, as the period's total from getHomeMoney. Reading
 * both ways shows that they agree on which day a cost belongs to, and where the total holds more
 * than the rows.
 */
import {sql} from 'drizzle-orm';
import {describe, expect, it, test} from 'vitest';
import {stamp} from '#/db/deps';
import {materialUses, writeoffs} from '#/db/schema/ledger';
import {brigadeLabor} from '#/db/schema/team';
import {openBilledBooks} from '../../../tests/books/billed-books';
import {acceptAsOwner} from '../../../tests/books/owners-acceptance';
import {getHomeMoney} from './home-money';
import {marginByObject, periodOf} from './margin';

const MARCH = {from: '2026-03-01', to: '2026-03-31'};
const MARCH_DAYS: [string, string] = [MARCH.from, MARCH.to];
/**
 * After the end of March, so a report sent then counts in March only if its period decides and not
 * the day of sending.
 */
const SENT = '2026-04-05T10:00:00.000Z';

test.each([
  ['month', '2025-01-01', '2025-01-31'],
  ['prev', '2024-12-01', '2024-12-31'],
  ['quarter', '2024-11-01', '2025-01-31'],
  ['year', '2025-01-01', '2025-01-31'],
  ['all', '2000-01-01', '2025-01-31'],
  ['unknown', '2025-01-01', '2025-01-31'],
])('on 15 January «%s» is %s to %s', (key, from, to) => {
  // Months count from 0 in Date, so this is January: going back from it has to cross into the year
  // before. An unknown key gives the current month.
  expect(periodOf(key, new Date(2025, 0, 15))).toEqual({from, to});
});

test('the month before the 31st of March is February', () => {
  // February has no 31st, so a step of one month back that kept the day would overflow into March
  // again.
  const now = new Date(2025, 2, 31, 23, 30);
  expect(periodOf('prev', now)).toEqual({from: '2025-02-01', to: '2025-02-28'});
  expect(periodOf('quarter', now)).toEqual({from: '2025-01-01', to: '2025-03-31'});
});

describe('margin by object', () => {
  function openSpent() {
    const books = openBilledBooks();
    const {db, deps} = books;
    const material_id = books.material();
    return {
      ...books,
      writeOff: (
        object_id: string | null,
        cost: number,
        more: Partial<typeof writeoffs.$inferInsert> = {},
      ): string => {
        // `more` comes last, so a case can replace the stamped created_at as well as add a day, an
        // output or a deletion.
        const row = {...stamp(deps), object_id, material_id, qty: 1, cost, ...more};
        db.insert(writeoffs).values(row).run();
        return row.id;
      },
      use: (object_id: string, use_date: string, cost: number): void => {
        const row = {...stamp(deps), object_id, material_id, use_date, cost};
        db.insert(materialUses).values(row).run();
      },
      labor: (object_id: string, labor_date: string, labor: number): void => {
        const {id: request_id, created_at} = stamp(deps);
        db.insert(brigadeLabor)
          .values({request_id, created_at, object_id, labor_date, labor})
          .run();
      },
    };
  }

  it('takes material, tools and crews from work and sales', () => {
    const {db, object, work, report, payment, writeOff, use, labor} = openSpent();
    const [small, large, paidOnly] = [object('Дача'), object('Дом'), object('Гараж')];
    // Money received is no revenue, so this object must not appear in the rows.
    payment(paidOnly, 5_000);
    // With neither an output nor for_date, its day is that of created_at, which the clock of the
    // books sets.
    writeOff(small, 300);
    const output_id = work(large, '2026-03-10', 10_000);
    writeOff(large, 2_000, {output_id});
    use(large, '2026-03-12', 150);
    labor(large, '2026-03-31', 3_000);
    const lines = [{kind: 'material' as const, qty: 1, price: 500}];
    // Of the 11,500 billed, 10,000 is the work and 500 the material, which leaves 1,000 as extra.
    // The work is then not counted twice: 10,000 + 1,000 + 500 is 11,500 again.
    report(large, MARCH_DAYS, {total_billed: 11_500, sent_at: SENT}, lines);
    writeOff(null, 70);

    // The material of «Дом» is 2,000 written off and 150 for the use of a tool, so its margin is
    // 11,500 − 2,150 − 3,000 = 6,350.
    expect(marginByObject(db, MARCH)).toEqual([
      {id: large, name: 'Дом', revenue: 11_500, material: 2_150, labor: 3_000, margin: 6_350},
      {id: small, name: 'Дача', revenue: 0, material: 300, labor: 0, margin: -300},
    ]);
    // The write-off of no object counts in the period's total alone.
    expect(getHomeMoney(db, MARCH)).toMatchObject({material: 2_520, margin: 5_980});
    // The report was sent in April and still brings nothing there.
    expect(marginByObject(db, {from: '2026-04-01', to: '2026-04-30'})).toEqual([]);
  });

  // A day begins at 21:00 UTC of the day before, three hours ahead of UTC, so both ends of March
  // are tried to the instant. Where for_date is given it wins over created_at, in either
  // direction.
  test.each([
    ['on its own day', {for_date: '2026-03-31', created_at: '2026-04-09T10:00:00.000Z'}, true],
    ['on another day', {for_date: '2026-04-01', created_at: '2026-03-09T10:00:00.000Z'}, false],
    ['after midnight on the first', {created_at: '2026-02-28T21:00:00.000Z'}, true],
    ['before midnight on the last', {created_at: '2026-03-31T20:59:59.999Z'}, true],
    ['at midnight after the last', {created_at: '2026-03-31T21:00:00.000Z'}, false],
    ['deleted', {for_date: '2026-03-31', deleted_at: SENT}, false],
  ])('a free write-off %s', (_when, values, counts) => {
    const {db, object, writeOff} = openSpent();
    writeOff(object(), 100, values);
    expect(marginByObject(db, MARCH)).toHaveLength(counts ? 1 : 0);
    expect(getHomeMoney(db, MARCH).material).toBe(counts ? 100 : 0);
  });

  it('dates a write-off by its output and forgets it with the output', () => {
    const {db, object, work, writeOff} = openSpent();
    const site = object();
    const early = work(site, '2026-02-28', 0);
    const deleted = work(site, '2026-03-10', 0, {deleted_at: SENT});
    // A write-off with an output ignores its own for_date: the work was done in February, so March
    // must not see it.
    writeOff(site, 100, {output_id: early, for_date: '2026-03-10'});
    writeOff(site, 100, {output_id: deleted});
    expect(marginByObject(db, MARCH)).toEqual([]);
  });

  it("counts on an owner's object what the crew bears and what passes through", () => {
    const books = openSpent();
    const {db, crewObject, work, report, writeOff, use} = books;
    const repaid = crewObject();
    // Here the crew member bears the material himself, so his write-offs are his cost; on the
    // other object they are not.
    const own = crewObject({material_terms: 'member'});
    const worked = [repaid, own].map(site => {
      const output_id = work(site, '2026-03-10', 1_000);
      writeOff(site, 100, {output_id});
      writeOff(site, 20, {for_date: '2026-03-11'});
      // Outside March, and large enough to show at once if the period were ignored for an owner's
      // object.
      writeOff(site, 5_000, {for_date: '2026-04-11'});
      return output_id;
    });
    use(repaid, '2026-03-12', 3);
    const accepted = {sent_at: SENT, accepted_at: SENT};
    const report_id = report(repaid, MARCH_DAYS, {total_billed: 1_700, ...accepted});
    const lines = [{kind: 'purchase', counted: true, total: 700, material_terms: 'compensate'}];
    acceptAsOwner(books, {report_id, object_id: repaid}, worked.slice(0, 1), lines);
    // The first has 3 for the use and 700 of purchases repaid through the report, with nothing for
    // its write-offs of 100 and 20. The second has just those two, 120.
    expect(marginByObject(db, MARCH)).toMatchObject([
      {id: repaid, revenue: 1_700, material: 703},
      {id: own, revenue: 1_000, material: 120},
    ]);
    // 703 + 120 = 823, and 2,700 − 823 = 1,877.
    expect(getHomeMoney(db, MARCH)).toMatchObject({material: 823, revenue: 2_700, margin: 1_877});
  });

  it('leaves out deleted objects and keeps the newest first among equals', () => {
    const {db, deps, object, work} = openSpent();
    const older = object();
    // Moves the clock, so the next objects are created later than the first. With equal revenue,
    // that alone decides the order.
    deps.at('2026-03-11T09:00:00.000Z');
    const newer = object();
    const gone = object();
    for (const site of [older, newer, gone]) work(site, '2026-03-10', 1_000);
    db.run(sql`update objects set deleted_at = ${SENT} where id = ${gone}`);
    // An archived object keeps its row, unlike a deleted one.
    db.run(sql`update objects set status = 'archived' where id = ${older}`);
    expect(marginByObject(db, MARCH).map(({id}) => id)).toEqual([newer, older]);
  });
});
