import {and, eq, exists, gt, isNotNull, isNull, lt, max, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {cashOps, objects, writeoffs} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import type {Money, Period, ReportLine} from '#/domain';
import {
  dayFrom,
  isBilledPrice,
  isWithin,
  kopecks,
  reportTotals,
  sentTotal,
  sumKopecks,
  sumLeftOut,
  toIsoDate,
  wholeDue,
} from '#/domain';
import {unbilledParts} from '#/ledger/bills/billed-work';
import {billsInForce} from '#/ledger/bills/billing';
import {markupOnWork} from '#/ledger/bills/markup';
import {storedLines} from '#/ledger/bills/stored-lines';
import {isBrigadeObject} from '#/ledger/crews/links';
import {workToReport} from '#/ledger/crews/potential';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import type {SentPeriod} from '#/reports/records/records';
import {
  firstDayAhead,
  liveReport,
  nextReportPeriod,
  sentPeriods,
  skippedPeriods,
  withoutBegunDay,
} from '#/reports/records/records';
import type {LeftOut} from './draft-lines';
import {leftOutBefore, startLines} from './draft-lines';
import type {PerhapsOwed} from './not-owed';
import type {ReportChange} from './report-changes';
import {billsToMend, linesAnew} from './report-changes';

export interface NeverBilled {
  work: Money;
  /** What was taken out of bills: the customer has refused it, a charge stands for it, or it was forgotten. */
  perhaps: Money;
  /** As reports made today would charge it. */
  material: Money;
  /** What the customer owes in the end: the bills that he was sent, and what he was never billed. */
  due: Money;
  received: Money;
  /** The sent reports of which a new version would charge some of it. */
  versions: SentPeriod[];
  /** Those from which something was taken out that a new one can charge. */
  takenOut: SentPeriod[];
  /** Those that wait for a new version, whatever it would charge, or share days with another. */
  changes: ReportChange[];
  /** The days for which a new report would. */
  next: Period | null;
  /** The first day to come that has records, which no report takes until then. */
  ahead: string | null;
}

const LAST_DAY = '9999-12-31';

const billedIn = (lines: readonly ReportLine[], kind: ReportLine['kind']): Money =>
  reportTotals(lines.filter(line => line.kind === kind)).billed;

const materialIn = (lines: readonly ReportLine[]): Money => billedIn(lines, 'material');

const recordedWork = (lines: readonly ReportLine[]): Money =>
  reportTotals(lines.filter(line => line.kind === 'work')).fact;

/** At the recorded prices, whatever the customer pays. */
export const billedWork = (lines: readonly ReportLine[]): Money =>
  recordedWork(lines.map(line => ({...line, qty_fact: line.qty_billed})));

/** Late work that a new version would bill, and that counts as covered since other records became less. */
function hiddenWork(now: readonly ReportLine[], stored: readonly ReportLine[]): Money {
  const late = Math.max(0, recordedWork(now) - recordedWork(stored));
  return Math.max(0, billedWork(now) - billedWork(stored) - late);
}

/** What a new version would charge less for the work and more for the material, or the other way round. */
function setOff(now: readonly ReportLine[], stored: readonly ReportLine[]): Money {
  const work = billedIn(now, 'work') - billedIn(stored, 'work');
  const material = materialIn(now) - materialIn(stored);
  return work * material < 0 ? Math.min(Math.abs(work), Math.abs(material)) : 0;
}

/** From a day that no report has up to the next sent one. */
function skippedFrom(since: string | undefined, sent: readonly Period[]): Period | null {
  const later = since && sent.find(({from}) => from > since);
  return later ? {from: since, to: dayFrom(later.from, -1)} : null;
}

/** What a report of these days would begin with, if that bills anything. */
export function linesToBill(db: Database, objectId: string, days: Period | null): ReportLine[] {
  const lines = days ? startLines(db, objectId, days) : [];
  return lines.some(line => line.qty_billed > 0) ? lines : [];
}

/** The days of a crew's new report, where nothing was done since the last one: earlier ones that none has. */
export function forgottenDays(db: Database, objectId: string): Period | null {
  const sent = sentPeriods(db, objectId);
  const left = workToReport(db, objectId)
    .map(({date}) => date)
    .filter(date => !sent.some(period => isWithin(date, period)));
  const hasNew = left.some(date => sent.every(({to}) => to < date));
  return hasNew ? null : skippedFrom(left[0], sent);
}

/** What a report of the first days before these would bill, that none has. */
export function leftBefore(
  db: Database,
  objectId: string,
  {from}: Period,
): {since: string; amount: Money} | null {
  const earlier = sentPeriods(db, objectId).filter(sent => sent.from < from);
  const left = skippedPeriods(db, objectId, [...earlier, {from, to: from}]).map(days => {
    return {since: days.from, amount: reportTotals(linesToBill(db, objectId, days)).billed};
  });
  return left.find(({amount}) => amount > 0) ?? null;
}

/** The day to which a report could go on, where it would bill more then. */
export function moreUntil(db: Database, objectId: string, day: string, now: Date): string | null {
  const isLast = sentPeriods(db, objectId).every(sent => sent.to <= day);
  const days = {from: dayFrom(day, 1), to: toIsoDate(now)};
  const later = isLast && days.from <= days.to ? withoutBegunDay(db, objectId, days, now) : null;
  return linesToBill(db, objectId, later).length > 0 ? later!.to : null;
}

const NOTHING: NeverBilled = {
  ...{work: 0, perhaps: 0, material: 0, due: 0, received: 0},
  ...{versions: [], takenOut: [], changes: [], next: null, ahead: null},
};

/** It was taken out beside «Черновая отделка под ключ». */
const isInPrice = ({isInPrice: isKnown, isAgreed, ownLines}: LeftOut): boolean =>
  isKnown || (isAgreed && ownLines.some(isBilledPrice));

/** What was taken out of bills and belongs to no price that was billed. */
export const perhapsForgotten = (db: Database, objectId: string): PerhapsOwed[] =>
  leftOutBefore(db, objectId, {from: LAST_DAY}).filter(left => !isInPrice(left));

/** What no report has charged the customer for; what a crew's owner owes is told by his answers. */
export function neverBilled(db: Database, objectId: string, today: string): NeverBilled {
  if (isBrigadeObject(db, objectId)) return NOTHING;
  const {billedParts, unbilled, received} = getObjectFinance(db, objectId);
  const parts = unbilledParts(db, [objectId]).get(objectId) ?? [];
  const sent = billsInForce(db, objectId);
  const open = [nextReportPeriod(db, objectId, today), ...skippedPeriods(db, objectId, sent)]
    .map(days => ({days, lines: linesToBill(db, objectId, days)}))
    .filter(({lines}) => lines.length > 0);
  const ahead = firstDayAhead(db, objectId, today);
  const linesAhead = linesToBill(db, objectId, ahead === null ? null : {from: ahead, to: LAST_DAY});
  const changes = billsToMend(db, objectId);
  const leftOut = perhapsForgotten(db, objectId);
  const inSent = sent.map(({id, from, to}) => {
    const stored = storedLines(db, id);
    const isOpen = changes.some(change => change.id === id && !change.isSaved);
    const now = isOpen ? linesAnew(db, liveReport(db, id)) : stored;
    const material = isOpen ? Math.max(0, materialIn(now) - materialIn(stored)) : 0;
    const work = hiddenWork(now, stored);
    const isUnbilled = work + material > 0 || parts.some(({report}) => report?.id === id);
    const report = {id, from, to};
    const versions = isUnbilled ? [report] : [];
    return {work, material, setOff: isOpen ? setOff(now, stored) : 0, versions};
  });
  const work = sumKopecks([unbilled, ...inSent.map(report => report.work)]);
  const material = sumKopecks([
    materialIn([...open.flatMap(({lines}) => lines), ...linesAhead]),
    ...inSent.map(report => report.material),
  ]);
  const added = kopecks(material + markupOnWork(db, objectId, unbilled));
  const whole = wholeDue({sent: sentTotal(billedParts), work, added, received});
  return {
    work,
    perhaps: sumLeftOut(leftOut.map(({line}) => line)),
    material,
    due: kopecks(whole - sumKopecks(inSent.map(report => report.setOff))),
    received,
    versions: inSent.flatMap(report => report.versions),
    takenOut: [...new Set(leftOut.flatMap(({bill, isAgreed}) => (isAgreed ? [] : bill)))],
    changes,
    next: open[0]?.days ?? null,
    ahead,
  };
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
  const isSaved = isNotNull(reports.edited_at);
  // The expense or payment for which it stands may have become less.
  const wentSince = db
    .select({id: cashOps.id})
    .from(cashOps)
    .where(
      and(
        eq(cashOps.object_id, reports.object_id),
        gt(cashOps.deleted_at, sql`coalesce(${reports.edited_at}, ${reports.sent_at})`),
      ),
    );
  const isLowered = and(eq(kind, 'extra'), exists(wentSince));
  const withOpenLines = db
    .selectDistinct({id: reports.object_id})
    .from(reportLines)
    .innerJoin(reports, eq(reports.id, reportLines.report_id))
    .where(
      and(or(isTakenOut, isPriceless, isSaved, isLowered), isNull(reportLines.deleted_at), isSent),
    )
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
  const late = db
    .select({id: writeoffs.id})
    .from(writeoffs)
    .where(
      and(
        eq(writeoffs.object_id, objects.id),
        gt(writeoffs.updated_at, sql`coalesce(${billed.at}, '')`),
        or(isNull(writeoffs.deleted_at), isNotNull(billed.at)),
      ),
    );
  const withLateMaterial = db
    .select({id: objects.id, at: billed.at})
    .from(objects)
    .leftJoin(billed, eq(billed.id, objects.id))
    .where(exists(late))
    .all()
    .filter(({id, at}) => at !== null || isPaidAhead(id));
  return [...withOpenLines, ...withLateMaterial].map(({id}) => id);
}
