import {and, asc, between, eq, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {objectWorks, outputItems, outputs, workTypes} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import {storageOrder} from '#/db/storage-order';
import type {Money, Quantity} from '#/domain';
import {groupBy, lineAmount, sumKopecks} from '#/domain';

export type HeldLine = Pick<
  typeof reportLines.$inferSelect,
  'kind' | 'source_id' | 'qty_fact' | 'price_fact' | 'qty_billed'
> & {isListed: boolean};

/** What the lines of each report have from the books, by its id. */
export function recordedLines(db: Database, reportIds: readonly string[]): Map<string, HeldLine[]> {
  const {kind, source_id, qty_fact, price_fact, qty_billed, report_id} = reportLines;
  const rows = db
    .select({
      ...{report_id, kind, source_id, qty_fact, price_fact, qty_billed},
      isListed: sql<boolean>`${workTypes.id} is not null`.mapWith(Boolean),
    })
    .from(reportLines)
    .leftJoin(workTypes, and(eq(workTypes.id, source_id), isNull(workTypes.deleted_at)))
    .where(and(isOneOf(report_id, reportIds), isNull(reportLines.deleted_at)))
    .orderBy(asc(storageOrder(reportLines)))
    .all();
  return groupBy(rows, row => row.report_id);
}

export interface RecordedWork {
  report_id: string;
  source_id: string;
  amount: Money;
  /** An edit enters all anew. */
  last_change: string;
}

/** What the books have by now of the days of each report, by its id. */
export function workOfDaysIn(
  db: Database,
  reportIds: readonly string[],
): Map<string, RecordedWork[]> {
  const rows = db
    .select({
      report_id: reports.id,
      source_id: objectWorks.work_type_id,
      amount: sql<Money>`sum(${outputItems.amount})`,
      last_change: sql<string>`max(${outputItems.created_at})`,
    })
    .from(reports)
    .innerJoin(
      outputs,
      and(
        eq(outputs.object_id, reports.object_id),
        between(outputs.work_date, reports.period_from, reports.period_to),
        isNull(outputs.deleted_at),
      ),
    )
    .innerJoin(
      outputItems,
      and(eq(outputItems.output_id, outputs.id), isNull(outputItems.deleted_at)),
    )
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .where(isOneOf(reports.id, reportIds))
    .groupBy(reports.id, objectWorks.work_type_id)
    .all();
  return groupBy(rows, row => row.report_id);
}

const factOf = ({qty_fact}: HeldLine): Quantity => qty_fact;

/** Of each work, by how much the books have more of it than the lines, or less. */
export function changesOfWork(
  held: readonly HeldLine[],
  recorded: readonly RecordedWork[],
  qtyOf: (line: HeldLine) => Quantity = factOf,
): Money[] {
  const lines = held.filter(line => line.kind === 'work' && line.qty_fact > 0);
  // A work that was merged or deleted since can't be told from others, only its sum.
  const isTold = lines.every(line => line.isListed);
  const sums = new Map<string, Money>();
  const add = (source: string | null, amount: Money) => {
    const key = isTold ? source! : '';
    sums.set(key, (sums.get(key) ?? 0) + amount);
  };
  for (const line of lines) add(line.source_id, -lineAmount(qtyOf(line), line.price_fact));
  for (const {source_id, amount} of recorded) add(source_id, amount);
  return [...sums.values()];
}

const billedOf = ({qty_fact, qty_billed}: HeldLine): Quantity =>
  Math.max(0, Math.min(qty_fact, qty_billed));

/**
 * What each of these reports bills of work that the books no longer have there. What was taken out of the
 * bill may go from the books, too: that changes nothing.
 */
export function unrecordedWork(db: Database, reportIds: readonly string[]): Map<string, Money> {
  if (reportIds.length === 0) return new Map();
  const lines = recordedLines(db, reportIds);
  const works = workOfDaysIn(db, reportIds);
  return new Map(
    reportIds.map(id => {
      const changes = changesOfWork(lines.get(id) ?? [], works.get(id) ?? [], billedOf);
      return [id, sumKopecks(changes.map(change => Math.max(0, -change)))];
    }),
  );
}
