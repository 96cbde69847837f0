import type {Database} from '#/db/database';
import type {Money, Period, ReportLine} from '#/domain';
import {isWorkLeftOut, kopecks, reportsInForce, reportTotals, sumKopecks} from '#/domain';
import {countedReportsByObject} from '#/ledger/bills/billing';
import {isBrigadeObject} from '#/ledger/crews/links';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {liveReport, nextReportPeriod} from '#/reports/records/records';
import {startLines, storedLines} from './draft-lines';
import {changedReports, linesAnew} from './report-changes';

export interface NeverBilled {
  work: Money;
  /** As reports made today would charge it. */
  material: Money;
  /** The sent reports of which a new version would charge some of it. */
  versions: Period[];
  /** Whether a new report would. */
  isNext: boolean;
}

const materialIn = (lines: readonly ReportLine[]): Money =>
  reportTotals(lines.filter(line => line.kind === 'material')).billed;

/** What no report has charged the customer for; what a crew's owner owes is told by his answers. */
export function neverBilled(db: Database, objectId: string, today: string): NeverBilled {
  if (isBrigadeObject(db, objectId)) return {work: 0, material: 0, versions: [], isNext: false};
  const period = nextReportPeriod(db, objectId, today);
  const next = period ? startLines(db, objectId, period) : [];
  const changed = new Set(changedReports(db, objectId).map(({id}) => id));
  const sent = reportsInForce(countedReportsByObject(db, [objectId]).get(objectId) ?? []);
  const inSent = sent.map(({id, from, to}) => {
    const stored = storedLines(db, id);
    const late = changed.has(id)
      ? materialIn(linesAnew(db, liveReport(db, id))) - materialIn(stored)
      : 0;
    // Work that was taken out counts as covered, and nothing else reminds of it.
    const work = reportTotals(stored.filter(isWorkLeftOut)).fact;
    return {period: {from, to}, work, material: Math.max(0, late), isOpen: changed.has(id)};
  });
  const work = sumKopecks(inSent.map(report => report.work));
  const material = sumKopecks(inSent.map(report => report.material));
  return {
    work: kopecks(getObjectFinance(db, objectId).unbilled + work),
    material: kopecks(materialIn(next) + material),
    versions: inSent
      .filter(report => report.isOpen || report.work > 0)
      .map(report => report.period)
      .sort((a, b) => (a.from < b.from ? -1 : 1)),
    isNext: reportTotals(next).billed > 0,
  };
}
