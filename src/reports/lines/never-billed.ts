import type {Database} from '#/db/database';
import type {Money, Period, ReportLine} from '#/domain';
import {kopecks, reportsInForce, reportTotals, sumKopecks, workLeftOut} from '#/domain';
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

const recordedWork = (lines: readonly ReportLine[]): Money =>
  reportTotals(lines.filter(line => line.kind === 'work')).fact;

/** At the recorded prices, whatever the customer pays. */
const billedWork = (lines: readonly ReportLine[]): Money =>
  recordedWork(lines.map(line => ({...line, qty_fact: line.qty_billed})));

/** Late work that a new version would bill, and that counts as covered since other records became less. */
function hiddenWork(now: readonly ReportLine[], stored: readonly ReportLine[]): Money {
  const late = Math.max(0, recordedWork(now) - recordedWork(stored));
  return Math.max(0, billedWork(now) - billedWork(stored) - late);
}

/** What no report has charged the customer for; what a crew's owner owes is told by his answers. */
export function neverBilled(db: Database, objectId: string, today: string): NeverBilled {
  if (isBrigadeObject(db, objectId)) return {work: 0, material: 0, versions: [], isNext: false};
  const period = nextReportPeriod(db, objectId, today);
  const next = period ? startLines(db, objectId, period) : [];
  const changed = new Set(changedReports(db, objectId).map(({id}) => id));
  const sent = reportsInForce(countedReportsByObject(db, [objectId]).get(objectId) ?? []);
  const inSent = sent.map(({id, from, to}) => {
    const stored = storedLines(db, id);
    const isOpen = changed.has(id);
    // The record of what was taken out may have been corrected since.
    const now = isOpen || workLeftOut(stored) > 0 ? linesAnew(db, liveReport(db, id)) : stored;
    const material = isOpen ? Math.max(0, materialIn(now) - materialIn(stored)) : 0;
    // Work that was taken out counts as covered, and nothing else reminds of it.
    const work = kopecks(workLeftOut(now) + hiddenWork(now, stored));
    return {period: {from, to}, work, material, isOpen};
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
