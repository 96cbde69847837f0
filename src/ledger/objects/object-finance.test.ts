/*
 * Checks the finances of objects against figures worked out by hand and against a slow calculation
 * from single rows. Rows go straight into the tables, so that deleted, unsent or edited records
 * can be combined freely. The first test covers one object, the second compares many objects at
 * once with each by itself, and the last covers owners' objects, where the terms decide which
 * material the crew member bears. The bulk queries must agree with the plain row-by-row reading in
 * every combination.
 */
import {and, eq, isNull} from 'drizzle-orm';
import {expect, test} from 'vitest';
import type {Database} from '#/db/database';
import {stamp} from '#/db/deps';
import {cashOps, materialUses, outputs, writeoffs} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import {brigadeLabor, brigadeReports, teamDrafts} from '#/db/schema/team';
import type {Money} from '#/domain';
import {isWithin, objectFinanceBilled, sumKopecks} from '#/domain';
import {billedReportsByObject} from '#/ledger/bills/billing';
import {reportTransit} from '#/ledger/crews/terms';
import {openBooks} from '../../../tests/books/books';
import {acceptAsOwner} from '../../../tests/books/owners-acceptance';
import {getObjectFinance, getObjectsFinance} from './object-finance';

/**
 * All columns are optional here, since the helpers below fill in the required ones.
 */
type Row<Table extends {$inferInsert: object}> = Partial<Table['$inferInsert']>;

/** Rows as the services leave them, in any combination. */
function openObjects() {
  const books = openBooks('2026-03-10T09:00:00.000Z');
  const {db, deps, material} = books;
  const cable = material();
  return {
    ...books,
    // The given row is spread last, so a test can override the stamp too, for example created_at
    // or deleted_at. The id is returned so that write-offs can refer to the output.
    output: (object_id: string, row: Row<typeof outputs>) => {
      const output = {...stamp(deps), object_id, work_date: '2026-03-10', total: 0, ...row};
      db.insert(outputs)
        .values({source: 'manual', ...output})
        .run();
      return output.id;
    },
    writeoff: (object_id: string, cost: number, row: Row<typeof writeoffs> = {}) => {
      const writeoff = {...stamp(deps), object_id, material_id: cable, qty: 1, cost, ...row};
      db.insert(writeoffs).values(writeoff).run();
      return writeoff.id;
    },
    // Each call makes a new reusable material, so its cost comes from materialUses and not from a
    // write-off.
    use: (object_id: string, cost: number) => {
      const material_id = material({name: 'Дрель', is_reusable: true});
      db.insert(materialUses)
        .values({...stamp(deps), object_id, material_id, use_date: '2026-03-10', cost})
        .run();
    },
    // A customer's payment unless the row says otherwise; the row is spread after these defaults
    // for that reason.
    cash: (object_id: string, row: Row<typeof cashOps>) => {
      const payment = {kind: 'in', category: 'customer_payment', amount: 0} as const;
      db.insert(cashOps)
        .values({...stamp(deps), object_id, op_date: '2026-03-10', ...payment, ...row})
        .run();
    },
    report: (
      object_id: string,
      row: Row<typeof reports>,
      held: {material?: Money; work?: Money} = {},
    ) => {
      const report = {...stamp(deps), object_id, total_fact: 0, total_billed: 0, ...row};
      // Covers all of March unless the row narrows it, because the given period is spread over
      // this one.
      const march = {period_from: '2026-03-01', period_to: '2026-03-31'};
      db.insert(reports)
        .values({...march, ...report})
        .run();
      // Each report gets one line of material and one of work, with the same price in fact and as
      // billed. They needn't add up to total_billed, which the row sets separately.
      for (const kind of ['material', 'work'] as const) {
        const price = {price_fact: held[kind] ?? 0, price_billed: held[kind] ?? 0};
        const line = {report_id: report.id, kind, name: '', unit: '', qty_fact: 1, qty_billed: 1};
        db.insert(reportLines)
          .values({...stamp(deps), ...line, ...price})
          .run();
      }
      return report.id;
    },
  };
}

test('an object earns what its reports bill and what none covers yet', () => {
  const {db, object, output, writeoff, use, cash, report} = openObjects();
  const site = object();
  const sent_at = '2026-03-20T10:00:00.000Z';
  // The lines hold 120,000 of the 130,000 billed. The other 10,000 shows up as work, which makes
  // 110,000 below.
  report(site, {total_billed: 130_000, sent_at}, {material: 20_000, work: 100_000});
  output(site, {total: 100_000});
  // Its work date is within the report's period, but it was entered a day after the report was
  // sent, so it is counted as not reported yet.
  output(site, {total: 7000, created_at: '2026-03-21T10:00:00.000Z'});
  const cancelled = output(site, {total: 50_000, deleted_at: sent_at});
  writeoff(site, 9000);
  // The write-off itself is live and only its output is deleted, so it must cost nothing, just
  // like the deleted one after it.
  writeoff(site, 100, {output_id: cancelled});
  writeoff(site, 200, {deleted_at: sent_at});
  use(site, 1500);
  cash(site, {amount: 90_000});
  // Neither this nor the fuel may count as received: only money in from the customer does.
  cash(site, {amount: 500, category: 'other'});
  cash(site, {amount: 800, kind: 'out', category: 'fuel'});
  db.insert(brigadeLabor)
    .values({
      request_id: 'r',
      object_id: site,
      labor_date: '2026-03-10',
      labor: 25_000,
      created_at: sent_at,
    })
    .run();

  // Billed is 130,000 sent and 7,000 not reported. The margin takes 10,500 of material (9,000 and
  // 1,500 of use) and 25,000 of labor from these 137,000, leaving 101,500. The debt is 130,000
  // less the 90,000 received, so the unreported work is not in it.
  expect(getObjectFinance(db, site)).toEqual({
    earned: 107_000,
    material: 10_500,
    labor: 25_000,
    received: 90_000,
    billed: 137_000,
    billedParts: {work: 110_000, material: 20_000, notReported: 7000, unrecorded: 0},
    unbilled: 7000,
    margin: 101_500,
    debt: 40_000,
  });
  expect(getObjectFinance(db, object('Пустой'))).toMatchObject({billed: 0, margin: 0, debt: 0});
});

function recordsOf(db: Database, id: string) {
  const outputRows = db
    .select()
    .from(outputs)
    .where(and(eq(outputs.object_id, id), isNull(outputs.deleted_at)))
    .all();
  // A write-off counts if it has no output or its output is among the live ones. This repeats in
  // plain code what the ledger does by subtracting a sum.
  const live = new Set(outputRows.map(output => output.id));
  const writtenOff = db
    .select()
    .from(writeoffs)
    .where(and(eq(writeoffs.object_id, id), isNull(writeoffs.deleted_at)))
    .all()
    .filter(({output_id}) => !output_id || live.has(output_id));
  return {outputRows, writtenOff};
}

/** The same figures from every single row. */
function financeByRows(db: Database, id: string) {
  const {outputRows, writtenOff} = recordsOf(db, id);
  const cash = db.select().from(cashOps).where(eq(cashOps.object_id, id)).all();
  return objectFinanceBilled(
    outputRows.map(row => ({total: row.total, date: row.work_date})),
    (billedReportsByObject(db, [id]).get(id) ?? []).map(report => {
      // Work billed beyond what is recorded in the report's period is unrecorded, unless the gap
      // is 100 kopecks or less. Billed 5,000 against 4,950 recorded gives 0, against 4,000 it
      // gives 1,000.
      const days = outputRows.filter(({work_date}) => isWithin(work_date, report));
      const lost = report.work.amount - sumKopecks(days.map(row => row.total));
      return {...report, unrecorded: lost > 100 ? lost : 0};
    }),
    writtenOff.map(writeoff => writeoff.cost),
    cash,
  );
}

test('many objects at once have the figures that each has by its rows', () => {
  const {db, object, output, writeoff, cash, report} = openObjects();
  // Rows go to the first three by n % 3, so «Г» stays empty and must still have its figures.
  const sites = ['А', 'Б', 'В', 'Г'].map(name => object(name));
  // Runs from 01 to 28 and starts again, so every result is a real day of March, padded so that
  // dates sort as text.
  const day = (n: number) => String((n % 28) + 1).padStart(2, '0');
  const moment = (n: number) => `2026-03-${day(n)}T12:00:00.000Z`;
  for (let n = 0; n < 240; n++) {
    const site = sites[n % 3]!;
    // Every seventh output is deleted, and its write-off stays live. For n = 7 the write-off hangs
    // on that output and must drop out; for n = 28 it has no output and must count.
    const deleted_at = n % 7 === 0 ? moment(n) : null;
    const output_id = output(site, {
      total: 1000 + n,
      work_date: `2026-03-${day(n * 5)}`,
      created_at: moment(n * 11),
      deleted_at,
    });
    writeoff(site, n, n % 4 === 0 ? {} : {output_id});
    if (n % 5 === 0) cash(site, {amount: 300 + n});
    if (n % 10 !== 0) continue;
    // Sorting is needed because days wrap round: for n = 110 they are 23 and 01, which would be a
    // period that ends before it starts.
    const [period_from, period_to] = [day(n * 3), day(n * 3 + 6)].sort().map(d => `2026-03-${d}`);
    // Reports come at every tenth n, so a multiple of 30 is always a report of «А»: its reports
    // are all unsent, those of «Б» and «В» all sent.
    const sent = n % 30 === 0 ? null : moment(n * 13);
    const edited_at = n % 20 === 0 ? moment(n * 17) : null;
    report(
      site,
      {period_from, period_to, total_billed: 9000 + n, sent_at: sent, edited_at},
      {material: 10 * n, work: 50 * n},
    );
  }
  const expected = new Map(sites.map(id => [id, financeByRows(db, id)]));
  expect(getObjectsFinance(db)).toEqual(expected);
  expect(new Map(sites.map(id => [id, getObjectFinance(db, id)]))).toEqual(expected);
  // An empty list means no objects and must not fall back to all live ones.
  expect(getObjectsFinance(db, [])).toEqual(new Map());
});

test('on an owner’s object a crew member bears only what the terms leave him', () => {
  const books = openObjects();
  const {db, deps, crewObject, output, writeoff, use, report} = books;
  // Stores the terms under which one record was booked, as a revision of its draft. Such terms go
  // before those of the object.
  const fixTerms = (record_entity: string, local_id: string, rev: number, material_terms: string) =>
    db
      .insert(teamDrafts)
      .values({
        ...stamp(deps),
        request_id: `${local_id} ${rev}`,
        account: 7,
        space: 'space',
        object_id: 'owner',
        kind: record_entity,
        body: JSON.stringify({srv: {material_terms}}),
        record_entity,
        local_id,
        rev,
      })
      .run();
  // Of these, 1,000 hangs on live work, 200 on deleted work and 30 on none, and 4 is for a
  // reusable material. The 200 must appear in no figure.
  const spend = (site: string) => {
    const output_id = output(site, {total: 100_000});
    writeoff(site, 1000, {output_id});
    writeoff(site, 200, {output_id: output(site, {total: 0, deleted_at: deps.now()})});
    writeoff(site, 30);
    use(site, 4);
    return output_id;
  };
  const [compensated, own, fixed] = [
    crewObject(),
    crewObject({material_terms: 'member'}),
    crewObject({material_terms: 'member'}),
  ];
  spend(compensated);
  const ownWork = spend(own);
  const output_id = spend(fixed);
  fixTerms('outputs', output_id, 1, 'member');
  // The later revision wins, so the 1,000 written off for this output is compensated although the
  // object's terms are the member's.
  fixTerms('outputs', output_id, 2, 'compensate');
  fixTerms('writeoffs', writeoff(fixed, 500), 1, 'given_only');
  const counted = {kind: 'purchase', counted: true, total: 60_000, material_terms: 'compensate'};
  const report_id = report(own, {
    total_billed: 160_000,
    sent_at: deps.now(),
    accepted_at: deps.now(),
  });
  // Only the first line may add its 60,000: the others are not counted, are work, or are on the
  // member's own terms.
  const lines = [
    counted,
    {...counted, counted: false},
    {...counted, kind: 'work'},
    {...counted, material_terms: 'member'},
  ];
  acceptAsOwner(books, {report_id, object_id: own}, [ownWork], lines);

  const finance = getObjectsFinance(db);
  // Compensated material leaves just the use of 4. On the member's own terms it is 1,000 + 30 + 4,
  // and 60,000 from the accepted report. With fixed terms it is 500 + 30 + 4, since the 1,000 is
  // compensated.
  expect(finance.get(compensated)).toMatchObject({material: 4, margin: 99_996});
  expect(finance.get(own)).toMatchObject({material: 61_034, billed: 160_000, margin: 98_966});
  expect(finance.get(fixed)).toMatchObject({material: 534, margin: 99_466});

  // Once the owner has returned the report, nothing of it passes through the crew member any more.
  db.update(brigadeReports).set({status: 'returned'}).run();
  expect(reportTransit(db, report_id)).toBe(0);
});
