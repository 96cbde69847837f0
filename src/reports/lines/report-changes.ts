import {and, asc, between, eq, isNotNull, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {materialUses, objectWorks, outputItems, outputs, workTypes} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import {storageOrder} from '#/db/storage-order';
import type {Money, Period, ReportLine} from '#/domain';
import {
  formatRub,
  groupBy,
  isWithin,
  lineAmount,
  reportTotals,
  roundQty,
  sumKopecks,
  visibleLines,
  zoneKey,
} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import type {Report} from '#/reports/records/records';
import {reportSplitZones} from '#/reports/records/records';
import {reportDraft, storedLines} from './draft-lines';
import {workRows} from './period-model';
import {isUseOf, periodWriteoffs} from './period-writeoffs';
import {withToldZones} from './told-zones';

/** A sent report that the books would make otherwise today. */
export interface ReportChange {
  id: string;
  period: Period;
  /** What the report bills, and what it would bill now; equal where it would hold other work instead. */
  inReport: Money;
  now: Money;
  /** The same work by now stands in other rooms. */
  isInOtherRooms?: boolean;
}

type Line = Pick<
  typeof reportLines.$inferSelect,
  'kind' | 'source_id' | 'qty_fact' | 'price_fact' | 'qty_billed'
> & {isListed: boolean};

/** Less is only rounding. */
const ROUNDING: Money = 100;

const periodOf = ({period_from, period_to}: Report): Period => ({from: period_from, to: period_to});

/** The lines that the report would bill if it were made anew. */
export function linesAnew(db: Database, report: Report): ReportLine[] {
  const {id, object_id} = report;
  const period = periodOf(report);
  const rows = workRows(db, object_id, period, {
    zones: reportSplitZones(withToldZones(db, report)),
  });
  const {lines, includeMaterials} = reportDraft(db, object_id, period, rows, id);
  return visibleLines(lines, includeMaterials);
}

export function billedAnew(db: Database, report: Report): Money {
  return reportTotals(linesAnew(db, report)).billed;
}

/** The sent reports of the object that a new version would bill otherwise or find other work in. */
export function changedReports(db: Database, objectId: string, reportId?: string): ReportChange[] {
  if (isBrigadeObject(db, objectId)) return [];
  const sent = db
    .select()
    .from(reports)
    .where(
      and(
        eq(reports.object_id, objectId),
        isNull(reports.deleted_at),
        isNotNull(reports.sent_at),
        reportId === undefined ? undefined : eq(reports.id, reportId),
      ),
    )
    .orderBy(reports.period_from, storageOrder(reports))
    .all();
  if (sent.length === 0) return [];
  const lines = recordedLines(db, sent);
  const works = recordedWork(db, sent);
  const material = recordedMaterial(db, objectId, sent);
  return sent.flatMap((report): ReportChange[] => {
    const held = lines.get(report.id) ?? [];
    // Its lines are still to come from another device.
    if (held.length === 0 && report.total_fact > 0) return [];
    const period = periodOf(report);
    const recorded = works.get(report.id) ?? [];
    const isOtherWork = holdsOtherWork(held, recorded);
    const readAt = report.edited_at ?? report.sent_at!;
    const isCorrected = recorded.some(work => work.last_change > readAt);
    const used = material.filter(({date}) => isWithin(date, period));
    // Making the report anew takes a hundred times as long as these sums.
    if (!isOtherWork && !isCorrected && !hasOtherMaterial(held, used)) return [];
    const inReport = report.total_billed;
    const anew = linesAnew(db, report);
    const now = reportTotals(anew).billed;
    const isOtherBill = Math.abs(now - inReport) >= ROUNDING + held.length;
    const change = {id: report.id, period, inReport, now: isOtherBill ? now : inReport};
    if (isOtherBill || (isOtherWork && !isCorrectedToBill(held, anew))) return [change];
    const told = storedLines(db, report.id);
    const isInOtherRooms = told.some(({zone}) => zone) && billedByRoom(told) !== billedByRoom(anew);
    return isInOtherRooms ? [{...change, isInOtherRooms}] : [];
  });
}

/** What the lines of each report have from the books. */
function recordedLines(db: Database, sent: readonly Report[]): Map<string, Line[]> {
  const {kind, source_id, qty_fact, price_fact, qty_billed, report_id} = reportLines;
  const rows = db
    .select({
      ...{report_id, kind, source_id, qty_fact, price_fact, qty_billed},
      isListed: sql<boolean>`${workTypes.id} is not null`.mapWith(Boolean),
    })
    .from(reportLines)
    .leftJoin(workTypes, and(eq(workTypes.id, source_id), isNull(workTypes.deleted_at)))
    .where(
      and(
        isOneOf(
          report_id,
          sent.map(report => report.id),
        ),
        isNull(reportLines.deleted_at),
      ),
    )
    .orderBy(asc(storageOrder(reportLines)))
    .all();
  return groupBy(rows, row => row.report_id);
}

/** How much of each work the bill has in each room. */
function billedByRoom(lines: readonly ReportLine[]): string {
  const works = lines.filter(line => line.kind === 'work' && line.qty_billed > 0);
  const places = groupBy(works, ({zone, name, unit}) => [zoneKey(zone), name, unit].join('\0'));
  return [...places]
    .map(([place, own]) => [place, roundQty(own.reduce((sum, line) => sum + line.qty_billed, 0))])
    .sort()
    .join();
}

interface RecordedWork {
  report_id: string;
  source_id: string;
  amount: Money;
  /** An edit enters all anew. */
  last_change: string;
}

function recordedWork(db: Database, sent: readonly Report[]): Map<string, RecordedWork[]> {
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
    .where(
      isOneOf(
        reports.id,
        sent.map(report => report.id),
      ),
    )
    .groupBy(reports.id, objectWorks.work_type_id)
    .all();
  return groupBy(rows, row => row.report_id);
}

/** Whether the recorded work is no longer the same. */
function holdsOtherWork(held: readonly Line[], recorded: readonly RecordedWork[]): boolean {
  const lines = held.filter(line => line.kind === 'work' && line.qty_fact > 0);
  // A work that was merged or deleted since can't be told from others, only its sum.
  const isTold = lines.every(line => line.isListed);
  const sums = new Map<string, Money>();
  const add = (source: string | null, amount: Money) => {
    const key = isTold ? source! : '';
    sums.set(key, (sums.get(key) ?? 0) + amount);
  };
  for (const line of lines) add(line.source_id, -lineAmount(line.qty_fact, line.price_fact));
  for (const {source_id, amount} of recorded) add(source_id, amount);
  return [...sums.values()].some(sum => Math.abs(sum) >= ROUNDING + lines.length);
}

/** Whether the books have come down to what the bill had already: it reads the same, and covers them. */
function isCorrectedToBill(held: readonly Line[], anew: readonly ReportLine[]): boolean {
  const left = new Map<string | null, number>();
  const add = (source: string | null, qty: number) =>
    left.set(source, roundQty((left.get(source) ?? 0) + qty));
  const isWork = ({kind}: Pick<Line, 'kind'>) => kind === 'work';
  for (const line of held.filter(isWork)) add(line.source_id, -line.qty_billed);
  for (const line of anew.filter(isWork)) add(line.source_id ?? null, line.qty_billed);
  const recorded = (lines: readonly Pick<Line, 'kind' | 'qty_fact' | 'price_fact'>[]) =>
    sumKopecks(lines.filter(isWork).map(line => lineAmount(line.qty_fact, line.price_fact)));
  return [...left.values()].every(qty => qty === 0) && recorded(anew) <= recorded(held);
}

interface UsedMaterial {
  date: string;
  qty: number;
  cost: Money;
}

/** The user's own material that went into the object during these reports, tools by their uses. */
function recordedMaterial(db: Database, objectId: string, sent: readonly Report[]): UsedMaterial[] {
  const span = {
    from: sent[0]!.period_from,
    to: sent
      .map(report => report.period_to)
      .sort()
      .at(-1)!,
  };
  const writtenOff = periodWriteoffs(db, objectId, span)
    .filter(({is_reusable, cost}) => !is_reusable || cost > 0)
    .map(({date, qty, customer_qty, cost}) => ({date, qty: qty - customer_qty, cost}));
  const uses = db
    .select({date: materialUses.use_date, cost: materialUses.cost})
    .from(materialUses)
    .where(isUseOf(objectId, span))
    .all();
  return [...writtenOff, ...uses.map(use => ({...use, qty: 1}))].filter(({qty}) => qty > 0);
}

/** Whether the report could bill its material otherwise. What has no cost is billed at today's average. */
function hasOtherMaterial(held: readonly Line[], used: readonly UsedMaterial[]): boolean {
  const recorded = held.filter(line => line.qty_fact > 0);
  const lines = recorded.filter(line => line.kind === 'material');
  // Older versions kept no trace of material that they left out.
  if (lines.length === 0 && recorded.some(line => line.source_id === null)) return false;
  const sum = (amounts: readonly number[]) => amounts.reduce((total, amount) => total + amount, 0);
  const qty = sum(lines.map(line => line.qty_fact));
  const cost = sum(lines.map(line => line.qty_fact * line.price_fact));
  return (
    used.some(use => use.cost === 0) ||
    Math.abs(qty - sum(used.map(use => use.qty))) > 1e-6 ||
    // The price of a line is rounded, and so half a kopeck off for each metre.
    Math.abs(cost - sum(used.map(use => use.cost))) > qty / 2 + used.length
  );
}

/** The two sides of the change, as they follow "в отчёте" and "по учёту". */
export function changeSides({
  inReport,
  now,
  isInOtherRooms,
}: ReportChange): [inReport: string, now: string] {
  if (isInOtherRooms) return ['одни зоны работ', 'другие'];
  return inReport === now
    ? ['одни работы', 'другие на ту же сумму']
    : [formatRub(inReport), formatRub(now)];
}
