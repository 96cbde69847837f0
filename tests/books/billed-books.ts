/*
 * Extends the books of `openBooks` with helpers that insert work, reports, payments and an
 * overdrawn material directly into the tables. Totals and balances are therefore just what the
 * caller passes or the defaults say. The exception is a report without work lines, whose line is
 * summed from the outputs already entered, so work has to be entered before such a report.
 */
import {stamp} from '#/db/deps';
import {and, between, eq, isNull, lte, sql} from 'drizzle-orm';
import {cashOps, materials, outputs, writeoffs} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import {openBooks} from './books';

export type ReportedLine = Partial<typeof reportLines.$inferInsert> & {qty: number; price: number};

/** Books with work, customer reports and payments written as plain rows. */
export function openBilledBooks(iso?: string) {
  const books = openBooks(iso);
  const {db, deps} = books;
  // Both ends of the period count, and so does work recorded at `moment` itself. Deleted outputs
  // don't. The sum always yields one row, 0 when nothing matches.
  const recordedBy = (object_id: string, [from, to]: [string, string], moment: string): number =>
    db
      .select({work: sql<number>`coalesce(sum(${outputs.total}), 0)`})
      .from(outputs)
      .where(
        and(
          eq(outputs.object_id, object_id),
          between(outputs.work_date, from, to),
          lte(outputs.created_at, moment),
          isNull(outputs.deleted_at),
        ),
      )
      .get()!.work;
  return {
    ...books,
    /** Work recorded on the day itself unless `values` say otherwise. */
    work: (
      object_id: string,
      work_date: string,
      total: number,
      values: Partial<typeof outputs.$inferInsert> = {},
    ): string => {
      // Set apart from the clock of `deps`: work of the 10th counts as recorded at 15:00 UTC, so a
      // report of that day made at noon leaves it out.
      const created_at = `${work_date}T15:00:00.000Z`;
      const row = {...stamp(deps), created_at, object_id, work_date, total, ...values};
      db.insert(outputs)
        .values({source: 'manual', ...row})
        .run();
      return row.id;
    },
    /** More than ever came in. */
    overdraw: (name: string, values: Partial<typeof writeoffs.$inferInsert> = {}) => {
      const material_id = books.material({name});
      // Only the card's total is set; the quantities by place stay untouched.
      db.update(materials).set({stock_qty: -1.5}).where(eq(materials.id, material_id)).run();
      const row = {...stamp(deps), material_id, qty: 1.5, cost: 0, ...values};
      db.insert(writeoffs).values(row).run();
      return material_id;
    },
    /** Without lines for work it holds all that was recorded of its days by then. */
    report: (
      object_id: string,
      [period_from, period_to]: [string, string],
      values: Partial<typeof reports.$inferInsert> = {},
      lines: ReportedLine[] = [],
    ): string => {
      const row = {...stamp(deps), object_id, period_from, period_to, ...values};
      db.insert(reports)
        .values({total_fact: 0, total_billed: 0, ...row})
        .run();
      // Work recorded after the report was sent, or created if it has no `sent_at`, is not held by
      // it.
      const work = recordedBy(
        object_id,
        [period_from, period_to],
        values.sent_at ?? row.created_at,
      );
      // A line without a kind counts as work. Given none, or only lines of other kinds, the report
      // gets one more: outputs of 300 and 200 become quantity 1 at price 500.
      const held = lines.some(({kind = 'work'}) => kind === 'work') ? [] : [{qty: 1, price: work}];
      for (const {qty, price, ...line} of [...lines, ...held]) {
        // Billed equals fact unless the line names its own `qty_billed` or `price_billed`, which
        // is spread later and wins.
        const fact = {qty_fact: qty, price_fact: price, qty_billed: qty, price_billed: price};
        db.insert(reportLines)
          .values({
            ...stamp(deps),
            report_id: row.id,
            kind: 'work',
            name: '',
            unit: '',
            ...fact,
            ...line,
          })
          .run();
      }
      return row.id;
    },
    // Without a `report_id` the payment belongs to the object but to no report.
    payment: (
      object_id: string,
      amount: number,
      report_id: string | null = null,
      op_date = '2026-03-10',
    ): void => {
      const row = {...stamp(deps), object_id, amount, report_id, op_date};
      db.insert(cashOps)
        .values({kind: 'in', category: 'customer_payment', ...row})
        .run();
    },
  };
}
