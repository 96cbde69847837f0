import {and, eq, exists, gt, isNotNull, isNull, lt, max, notExists, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {objects, writeoffs} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import type {Money, Period, ReportLine} from '#/domain';
import {
  dayFrom,
  hasOwnCharges,
  kopecks,
  reportsInForce,
  reportTotals,
  sentTotal,
  sumKopecks,
  workTakenOut,
} from '#/domain';
import {unbilledParts} from '#/ledger/bills/billed-work';
import {countedReportsByObject} from '#/ledger/bills/billing';
import {isBrigadeObject} from '#/ledger/crews/links';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import type {SentPeriod} from '#/reports/records/records';
import {firstDayAhead, liveReport, nextReportPeriod, sentPeriods} from '#/reports/records/records';
import {startLines, storedLines} from './draft-lines';
import {changedReports, linesAnew} from './report-changes';

export interface NeverBilled {
  work: Money;
  /** Work that was taken out of bills, and that a charge of theirs or of a later one may stand for. */
  perhaps: Money;
  /** As reports made today would charge it. */
  material: Money;
  /** The sent reports of which a new version would charge some of it. */
  versions: SentPeriod[];
  /** The days for which a new report would. */
  next: Period | null;
  /** The first day to come that has records, which no report takes until then. */
  ahead: string | null;
}

const LAST_DAY = '9999-12-31';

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

/** Days before a sent report that none has, though work was entered for them later. */
function skippedDays(db: Database, objectId: string): Period | null {
  const open = unbilledParts(db, objectId).find(({report}) => !report);
  const later = open && sentPeriods(db, objectId).find(({from}) => from > open.since);
  return later ? {from: open.since, to: dayFrom(later.from, -1)} : null;
}

/** What a report of these days would begin with, if that bills anything. */
export function linesToBill(db: Database, objectId: string, days: Period | null): ReportLine[] {
  const lines = days ? startLines(db, objectId, days) : [];
  return lines.some(line => line.qty_billed > 0) ? lines : [];
}

/** What a new report has to bill: of the days since the last one, or else of earlier ones. */
function nextBill(db: Database, objectId: string, today: string) {
  for (const daysOf of [
    () => nextReportPeriod(db, objectId, today),
    () => skippedDays(db, objectId),
  ]) {
    const days = daysOf();
    const lines = linesToBill(db, objectId, days);
    if (lines.length > 0) return {days, lines};
  }
  return {days: null, lines: []};
}

/** What no report has charged the customer for; what a crew's owner owes is told by his answers. */
export function neverBilled(db: Database, objectId: string, today: string): NeverBilled {
  if (isBrigadeObject(db, objectId))
    return {work: 0, perhaps: 0, material: 0, versions: [], next: null, ahead: null};
  const next = nextBill(db, objectId, today);
  const ahead = firstDayAhead(db, objectId, today);
  const linesAhead = linesToBill(db, objectId, ahead === null ? null : {from: ahead, to: LAST_DAY});
  const isLate = new Set(unbilledParts(db, objectId).map(({report}) => report?.id));
  const changed = new Set(changedReports(db, objectId).map(({id}) => id));
  const sent = reportsInForce(countedReportsByObject(db, [objectId]).get(objectId) ?? []);
  const linesOf = new Map(sent.map(({id}) => [id, storedLines(db, id)]));
  const lastCharged = sent
    .filter(({id}) => hasOwnCharges(linesOf.get(id)!))
    .map(({to}) => to)
    .sort()
    .at(-1);
  const inSent = sent.map(({id, from, to}) => {
    const stored = linesOf.get(id)!;
    const isOpen = changed.has(id);
    // The record of what was taken out may have been corrected since.
    const now = isOpen || workTakenOut(stored) > 0 ? linesAnew(db, liveReport(db, id)) : stored;
    const material = isOpen ? Math.max(0, materialIn(now) - materialIn(stored)) : 0;
    // It counts as covered, and nothing else reminds of it.
    const taken = workTakenOut(now);
    const isPerhapsCharged = lastCharged !== undefined && lastCharged >= to;
    const work = kopecks((isPerhapsCharged ? 0 : taken) + hiddenWork(now, stored));
    return {
      period: {id, from, to},
      work,
      perhaps: isPerhapsCharged ? taken : 0,
      material,
      isUnbilled: work + material > 0 || isLate.has(id),
    };
  });
  const work = sumKopecks(inSent.map(report => report.work));
  const material = sumKopecks(inSent.map(report => report.material));
  return {
    work: kopecks(getObjectFinance(db, objectId).unbilled + work),
    perhaps: sumKopecks(inSent.map(report => report.perhaps)),
    material: kopecks(materialIn(next.lines) + materialIn(linesAhead) + material),
    versions: inSent
      .filter(report => report.isUnbilled)
      .map(report => report.period)
      .sort((a, b) => (a.from < b.from ? -1 : 1)),
    next: next.days,
    ahead,
  };
}

/** What the customer owes in the end: the bills that he was sent, and what he was never billed. */
export function dueInTheEnd(
  db: Database,
  objectId: string,
  {work, material}: NeverBilled,
): {due: Money; received: Money} {
  const {billedParts, received} = getObjectFinance(db, objectId);
  return {due: kopecks(sentTotal(billedParts) + work + material), received};
}

/**
 * Where `neverBilled` may find something though all recorded work is covered. Whoever has paid for the work
 * and never saw a bill has settled the job; what he paid beyond it may be for material.
 */
export function objectsWithOpenLines(
  db: Database,
  isPaidAhead: (objectId: string) => boolean,
): string[] {
  const {kind, qty_fact, qty_billed, price_fact, price_billed} = reportLines;
  const isTakenOut = and(eq(kind, 'work'), lt(qty_billed, qty_fact));
  // Its receipt may have come since.
  const isPriceless = and(eq(kind, 'material'), eq(price_fact, 0), eq(price_billed, 0));
  const isSent = and(isNotNull(reports.sent_at), isNull(reports.deleted_at));
  const isSavedOnly = isNotNull(reports.edited_at);
  const withOpenLines = db
    .selectDistinct({id: reports.object_id})
    .from(reportLines)
    .innerJoin(reports, eq(reports.id, reportLines.report_id))
    .where(and(or(isTakenOut, isPriceless, isSavedOnly), isNull(reportLines.deleted_at), isSent))
    .all();
  const billed = db
    .select({
      id: reports.object_id,
      // Later days are in no bill, whenever this one went out.
      at: max(
        sql`min(coalesce(${reports.edited_at}, ${reports.sent_at}), ${reports.period_to} || '~')`,
      ).as('at'),
    })
    .from(reports)
    .where(isSent)
    .groupBy(reports.object_id)
    .as('billed');
  const withLateMaterial = db
    .selectDistinct({id: billed.id})
    .from(billed)
    .innerJoin(writeoffs, eq(writeoffs.object_id, billed.id))
    .where(gt(writeoffs.updated_at, billed.at))
    .all();
  return [
    ...[...withOpenLines, ...withLateMaterial].map(({id}) => id),
    ...objectsWithoutBill(db).filter(isPaidAhead),
  ];
}

/** Where material was used, and no bill ever went out. */
function objectsWithoutBill(db: Database): string[] {
  const isThere = (table: typeof reports | typeof writeoffs) =>
    and(eq(table.object_id, objects.id), isNull(table.deleted_at));
  const used = db.select({id: writeoffs.id}).from(writeoffs).where(isThere(writeoffs));
  const sent = db
    .select({id: reports.id})
    .from(reports)
    .where(and(isThere(reports), isNotNull(reports.sent_at)));
  return db
    .select({id: objects.id})
    .from(objects)
    .where(and(exists(used), notExists(sent)))
    .all()
    .map(({id}) => id);
}
