/*
 * Gathers report ids from two queries, one over deleted write-offs and one over deleted tool uses,
 * and merges them into one set. The first pairs each write-off deleted since with the reports of
 * its object, and two subqueries tied to that pair compare what the report bills of the material
 * with what still stands for its days. The second compares no quantities: a deleted use within the
 * period is enough.
 */
import type {SQL} from 'drizzle-orm';
import {and, between, eq, gt, isNull, sql} from 'drizzle-orm';
import {alias} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {materialUses, outputs, writeoffs} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import {unindexed} from '#/db/unindexed';
import type {CountedReport} from './billing';
import {lastSent} from './billing';
import {dayOfUse} from './period-writeoffs';

/**
 * The ids of those reports that bill more of a material than the books have by now. To add up all that was ever used
 * would take too long, and every correction deletes what it writes anew: so it begins with what was deleted since.
 */
export function withLostMaterial(db: Database, sent: readonly CountedReport[]): Set<string> {
  const [oldest] = sent.map(report => report.sentAt).sort();
  if (oldest === undefined) return new Set();
  const {id, object_id, period_from, period_to} = reports;
  const isSent = isOneOf(
    id,
    sent.map(report => report.id),
  );
  // A write-off without a day counts as of the first day of whichever period is asked about, so it
  // falls into each of them.
  const isOfDays = (day: SQL) =>
    between(sql`coalesce(${day}, ${period_from})`, period_from, period_to);

  // Quantity billed beyond the fact is no loss: 10 used and 12 billed counts as 10. Without a
  // matching line the sum is null, and the comparison below doesn't hold.
  const billed = db
    .select({qty: sql`sum(min(${reportLines.qty_fact}, ${reportLines.qty_billed}))`})
    .from(reportLines)
    .where(
      and(
        eq(reportLines.report_id, id),
        eq(reportLines.source_id, writeoffs.material_id),
        isNull(reportLines.deleted_at),
      ),
    );
  // The outer query already reads both tables, so the subquery needs its own names for them.
  const [left, work] = [alias(writeoffs, 'left_there'), alias(outputs, 'work_there')];
  const recorded = db
    .select({qty: sql`coalesce(sum(${left.qty} - ${left.customer_qty}), 0)`})
    .from(left)
    .leftJoin(work, eq(work.id, left.output_id))
    .where(
      and(
        eq(left.object_id, object_id),
        eq(unindexed(left.material_id), writeoffs.material_id),
        isNull(left.deleted_at),
        isOfDays(dayOfUse(left, work)),
      ),
    );
  // SQLite keeps the order of a cross join, so the few deleted write-offs are gone through first
  // and not the reports. The 1e-6 absorbs rounding in sums of fractions, such as 0.1 + 0.2 against
  // 0.3.
  const shrunk = db
    .selectDistinct({id})
    .from(writeoffs)
    .leftJoin(outputs, eq(outputs.id, writeoffs.output_id))
    .crossJoin(reports)
    .where(
      and(
        gt(writeoffs.deleted_at, oldest),
        eq(object_id, writeoffs.object_id),
        gt(writeoffs.deleted_at, lastSent),
        isOfDays(dayOfUse(writeoffs, outputs)),
        isSent,
        sql`${billed} > ${recorded} + 1e-6`,
      ),
    )
    .all();
  const withoutTool = db
    .selectDistinct({id})
    .from(materialUses)
    .innerJoin(reports, eq(object_id, materialUses.object_id))
    .where(
      and(
        gt(materialUses.deleted_at, lastSent),
        between(materialUses.use_date, period_from, period_to),
        isSent,
      ),
    )
    .all();
  return new Set([...shrunk, ...withoutTool].map(report => report.id));
}
