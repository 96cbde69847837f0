import {and, eq, gt, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {reportLines} from '#/db/schema/records';
import {groupBy} from '#/domain';
import type {Report} from '#/reports/records/records';
import {workRows} from './period-model';

interface Work {
  source_id?: string | null;
  name: string;
  unit: string;
  price: number;
}

const isListedTwice = (works: readonly Work[]) => {
  const keyOf = ({source_id, name, unit, price}: Work) =>
    [source_id ?? [name, unit].join('\0'), price].join('\0');
  return [...groupBy(works, keyOf).values()].some(alike => alike.length > 1);
};

/**
 * Whether a report is split by zones doesn't travel to the owner's other devices: there its lines tell. One
 * work at one price has several only in a report that is split. Where none could have, it is as a new one.
 */
export function withToldZones(db: Database, report: Report): Report {
  if (report.split_zones !== null) return report;
  const {source_id, name, unit, price_fact, created_at, report_id} = reportLines;
  const works = db
    .select({source_id, name, unit, price: price_fact, at: created_at})
    .from(reportLines)
    .where(
      and(
        eq(report_id, report.id),
        eq(reportLines.kind, 'work'),
        gt(reportLines.qty_fact, 0),
        isNull(reportLines.deleted_at),
      ),
    )
    .all();
  if (works.length === 0) return report;
  const period = {from: report.period_from, to: report.period_to};
  const recorded = () => workRows(db, report.object_id, period, {recordedBy: works[0]!.at});
  return {...report, split_zones: Number(isListedTwice(works) || !isListedTwice(recorded()))};
}
