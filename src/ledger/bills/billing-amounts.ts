import type {SQL, SQLWrapper} from 'drizzle-orm';
import {and, count, eq, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {reportLines, reports} from '#/db/schema/records';
import type {Money, ReportedWork} from '#/domain';
import {kopecks} from '#/domain';

/**
 * The sum of `lineAmount` over the rows of a group, worked out by the database: reading every line
 * of ten years takes five times as long. Each product is rounded as `lineAmount` does it, to
 * fifteen digits and then with halves up, also below zero, where a cast would cut towards zero.
 */
export function sumOfLineAmounts(qty: SQLWrapper, price: SQLWrapper, only?: SQL): SQL<number> {
  const product = sql`${qty} * ${price}`;
  const raised = sql`(cast(printf('%.15g', ${product}) as real) + 0.5)`;
  const cut = sql`cast(${raised} as integer)`;
  const rounded = sql`case
    when ${qty} = cast(${qty} as integer) then cast(${product} as integer)
    when ${product} >= 0 then ${cut}
    else ${cut} - (${cut} > ${raised}) end`;
  return sql<number>`coalesce(sum(${rounded}) ${only && sql`filter (where ${only})`}, 0)`;
}

export interface ReportContents {
  /** What it bills for material. */
  material: Money;
  work: ReportedWork;
}

/** What the lines of each report say, by its id. One whose lines haven't arrived yet holds its total. */
export function reportContents(
  db: Database,
  reportIds: readonly string[],
): Map<string, ReportContents> {
  const {kind, qty_fact, price_fact, qty_billed, price_billed} = reportLines;
  const isWork = eq(kind, 'work');
  const rows = db
    .select({
      id: reports.id,
      total: reports.total_fact,
      lines: count(reportLines.id),
      workLines: sql<number>`count(*) filter (where ${isWork})`,
      work: sumOfLineAmounts(qty_fact, price_fact, isWork),
      material: sumOfLineAmounts(qty_billed, price_billed, eq(kind, 'material')),
    })
    .from(reports)
    .leftJoin(
      reportLines,
      and(eq(reportLines.report_id, reports.id), isNull(reportLines.deleted_at)),
    )
    .where(isOneOf(reports.id, reportIds))
    .groupBy(reports.id)
    .all();
  return new Map(
    rows.map(({id, total, lines, workLines, work, material}) => {
      const amount = kopecks(lines > 0 ? work : total);
      return [id, {material: kopecks(material), work: {amount, lines: workLines}}];
    }),
  );
}
