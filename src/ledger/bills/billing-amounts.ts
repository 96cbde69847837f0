import type {SQL, SQLWrapper} from 'drizzle-orm';
import {and, eq, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {packed} from '#/db/packed';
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

interface ReportContents {
  /** What it bills for material. */
  material: Money;
  work: ReportedWork;
}

/** What the lines of each report say, by its id. One whose lines haven't arrived yet holds its total. */
export function reportContents(
  db: Database,
  reportIds: readonly string[],
): Map<string, ReportContents> {
  const {report_id, kind, qty_fact, price_fact, qty_billed, price_billed} = reportLines;
  const isWork = eq(kind, 'work');
  const work = sumOfLineAmounts(qty_fact, price_fact, isWork);
  const material = sumOfLineAmounts(qty_billed, price_billed, eq(kind, 'material'));
  const held = db
    .select({
      all: sql`json_array(count(*), count(*) filter (where ${isWork}), ${work}, ${material})`,
    })
    .from(reportLines)
    .where(and(sql`${report_id} = ids.value`, isNull(reportLines.deleted_at)));
  type Held = [all: number, lines: number, work: Money, material: Money];
  // Report by report: a join with them, or a row for each, would take half as long again.
  const [found] = db
    .select({all: packed<Held>(sql`json(${held})`)})
    .from(sql`json_each(${JSON.stringify(reportIds)}) as ids`)
    .all();
  const contents = new Map(
    found!.all.map(([, lines, work, material], i): [string, ReportContents] => [
      reportIds[i]!,
      {material: kopecks(material), work: {amount: kopecks(work), lines}},
    ]),
  );
  const withoutLines = reportIds.filter((_, i) => found!.all[i]![0] === 0);
  for (const {id, total} of totalsOf(db, withoutLines)) {
    contents.set(id, {material: 0, work: {amount: total, lines: 0}});
  }
  return contents;
}

function totalsOf(db: Database, reportIds: readonly string[]): {id: string; total: Money}[] {
  if (reportIds.length === 0) return [];
  return db
    .select({id: reports.id, total: reports.total_fact})
    .from(reports)
    .where(isOneOf(reports.id, reportIds))
    .all();
}
