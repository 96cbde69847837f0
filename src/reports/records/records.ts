import type {SQLWrapper} from 'drizzle-orm';
import {and, asc, desc, eq, gt, isNotNull, isNull, lt, max, min, ne, sql} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {atOneMoment, stamp} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findLive} from '#/db/find-row';
import {cashOps, materialUses, outputs, purchases, writeoffs} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import type {Money, Period, ReportLine} from '#/domain';
import {
  billedRows,
  billsUsedMaterial,
  dayFrom,
  daysOutside,
  formatPeriod,
  isIsoDate,
  joinAlike,
  kopecks,
  localDay,
  roomKey,
  toIsoDate,
  visibleLines,
} from '#/domain';
import {sha256Hex} from '#/domain/sha256';
import {billedToCustomer, reportPayments} from '#/ledger/bills/billing';
import {IS_WAITING_DRAFT} from '#/ledger/bills/waiting-drafts';
import {repaidObjects} from '#/ledger/crews/terms';
import {amountToStore, totalToStore} from '#/ledger/limits';
import {timeOfTouch} from '#/ledger/trash/versions';
import {withExpenses} from '#/reports/lines/charged-expenses';
import {markOfHis, wordsToStore} from '#/reports/lines/sent-words';
import {lineId} from '#/ledger/bills/line-rooms';
import {isLiveLineOf, storedLines} from '#/ledger/bills/stored-lines';
import {withToldZones} from '#/reports/lines/told-zones';
import {storeHandedOver} from './handed-over';
import {NO_INTRO, storeIntro} from './intro';

export type Report = typeof reports.$inferSelect;

export interface ReportContent {
  period: Period;
  lines: readonly ReportLine[];
  /** When the lines were read from the books, if that was before they are written. */
  readAt?: string;
  /** What the text for the customer says that he has paid. */
  toldPaid?: Money | undefined;
}

const REPORT_GONE = 'Отчёт не найден - возможно, удалён';

/** One by one, the lines of a busy month take three times as long; SQLite has room for these. */
const ROWS_AT_ONCE = 500;

const dayAfter = (day: string) => dayFrom(day, 1);

export const periodOf = ({period_from, period_to}: Report): Period => ({
  from: period_from,
  to: period_to,
});

export const isLiveReportOf = (objectId: string) =>
  and(eq(reports.object_id, objectId), isNull(reports.deleted_at));

export function getReportHead(db: Database, id: string): Report | null {
  const report = findLive(db, reports, id);
  return report ? withToldZones(db, report) : null;
}

export function liveReport(db: Database, id: string): Report {
  const report = getReportHead(db, id);
  if (!report) throw new DomainError(REPORT_GONE);
  return report;
}

export function reportSplitZones(report: Pick<Report, 'split_zones'> | null): boolean {
  return report?.split_zones === 1;
}

/** On which the object has work or material, of all days or from one on. */
export function firstDay(db: Database, objectId: string, since = ''): string | undefined {
  const firstOf = (
    table: typeof outputs | typeof writeoffs | typeof materialUses | typeof purchases,
    day: SQLWrapper,
  ) =>
    sql`select min(${day}) as day from ${table}
      where ${table.object_id} = ${objectId} and ${table.deleted_at} is null and ${day} >= ${since}`;
  const {for_date, created_at, output_id} = writeoffs;
  // What a crew has bought for its owner is in its report.
  const isRepaid = repaidObjects(db).has(objectId);
  return db
    .all<{day: string | null}>(
      sql`
        ${firstOf(outputs, outputs.work_date)}
        union all ${firstOf(materialUses, materialUses.use_date)}
        union all ${firstOf(writeoffs, sql`coalesce(nullif(${for_date}, ''), ${created_at})`)}
        and ${output_id} is null
        ${isRepaid ? sql`union all ${firstOf(purchases, purchases.doc_date)}` : sql``}`,
    )
    .flatMap(({day}) => (day === null ? [] : isIsoDate(day) ? day : localDay(day)))
    .sort()[0];
}

/** The first day to come that has records already: no report takes them before. */
export function firstDayAhead(db: Database, objectId: string, today: string): string | null {
  // "~" comes after the hours of today.
  const day = firstDay(db, objectId, `${today}~`);
  return day !== undefined && day > today ? day : null;
}

/** From the day after the last sent report, else from the first work or material, up to today. */
export function nextReportPeriod(db: Database, objectId: string, today: string): Period | null {
  const last = sentPeriods(db, objectId)
    .map(report => report.to)
    .sort()
    .at(-1);
  if (last) {
    const from = dayAfter(last);
    return from > today ? null : {from, to: today};
  }
  // Until the first report nothing was billed: neither work nor the material that came before it.
  const first = firstDay(db, objectId) ?? today;
  return {from: first > today ? today : first, to: today};
}

const NOON = 12;

/** A day without records that has only begun is left to the next report: it is worked on until the evening. */
export function withoutBegunDay(db: Database, objectId: string, days: Period, now: Date): Period {
  const today = toIsoDate(now);
  const isBegun = days.to === today && days.from < today && now.getHours() < NOON;
  return isBegun && !firstDay(db, objectId, today) ? {...days, to: dayFrom(today, -1)} : days;
}

/** Days before one of these reports that none of them has, though there is work or material of them by now. */
export function skippedPeriods(
  db: Database,
  objectId: string,
  reports: readonly Period[],
): Period[] {
  return daysOutside(reports).flatMap(({from: since, to}) => {
    const from = reports.some(report => report.from > to) && firstDay(db, objectId, since);
    return from && from <= to ? {from, to} : [];
  });
}

/** The days of a sent report. */
export interface SentPeriod extends Period {
  id: string;
}

/** The earliest first, in one order on all devices. */
export function sentPeriods(db: Database, objectId: string, exceptId?: string): SentPeriod[] {
  return db
    .select({id: reports.id, from: reports.period_from, to: reports.period_to})
    .from(reports)
    .where(
      and(
        isLiveReportOf(objectId),
        isNotNull(reports.sent_at),
        exceptId === undefined ? undefined : ne(reports.id, exceptId),
      ),
    )
    .orderBy(asc(reports.period_from), asc(reports.id))
    .all();
}

/** The period of a sent report that shares a day with the given one. */
export function overlappingReport(
  db: Database,
  objectId: string,
  {from, to}: Period,
  exceptId?: string,
): SentPeriod | null {
  const sent = sentPeriods(db, objectId, exceptId);
  return sent.find(other => other.from <= to && other.to >= from) ?? null;
}

export function assertReportPeriod({from, to}: Period, deps: ServiceDeps): void {
  if (!isIsoDate(from) || !isIsoDate(to) || from > to) {
    throw new DomainError('Проверьте даты периода');
  }
  if (to > localDay(deps.now())) {
    throw new DomainError('Отчёт за будущее нельзя: период - не позже сегодняшнего дня.');
  }
}

export function assertNoOverlap(
  db: Database,
  objectId: string,
  period: Period,
  exceptId?: string,
): void {
  const other = overlappingReport(db, objectId, period, exceptId);
  if (!other) return;
  throw new DomainError(
    `Период пересекается с отчётом за ${formatPeriod(other)}. Отчёты идут подряд: выберите период после него.`,
  );
}

/** Refuses lines beyond the limit of the books. Hidden material is stored, but is no part of the bill. */
export function totalsToStore(
  lines: readonly ReportLine[],
): Pick<Report, 'total_fact' | 'total_billed'> {
  const shown = visibleLines(lines, billsUsedMaterial(lines));
  return {
    total_fact: totalToStore(shown.map(line => ({qty: line.qty_fact, price: line.price_fact}))),
    total_billed: totalToStore(
      lines.map(line => ({qty: line.qty_billed, price: line.price_billed})),
    ),
  };
}

/** The lines are always replaced as a whole. Part of the caller's transaction. */
export function writeLines(
  tx: Database,
  reportId: string,
  lines: readonly ReportLine[],
  deps: ServiceDeps,
): {total_fact: Money; total_billed: Money} {
  const totals = totalsToStore(lines);
  tx.update(reportLines).set({deleted_at: deps.now()}).where(isLiveLineOf(reportId)).run();
  const rows = lines.map((line, place) => {
    const made = stamp(deps);
    const id = lineId(made.id, reportId, {place, zone: line.zone});
    return {
      ...made,
      id,
      report_id: reportId,
      kind: line.kind,
      source_id: line.source_id ?? null,
      name: line.name,
      unit: line.unit,
      qty_fact: line.qty_fact,
      qty_billed: line.qty_billed,
      price_fact: line.price_fact,
      price_billed: line.price_billed,
      is_adjusted: line.is_adjusted,
      price_overridden: line.price_overridden ?? false,
      is_stock: line.stock ?? false,
      zone: line.zone ?? null,
    };
  });
  for (let next = 0; next < rows.length; next += ROWS_AT_ONCE) {
    tx.insert(reportLines)
      .values(rows.slice(next, next + ROWS_AT_ONCE))
      .run();
  }
  return totals;
}

export function saveReport(
  db: Database,
  id: string,
  values: Partial<Report>,
  deps: ServiceDeps,
): void {
  changeRow(db, reports, id, {...values, updated_at: deps.now()});
}

function insertDraft(
  tx: Database,
  objectId: string,
  {from, to}: Period,
  deps: ServiceDeps,
  values: Partial<Report> = {},
): string {
  const draft = {...stamp(deps), object_id: objectId, period_from: from, period_to: to};
  tx.insert(reports)
    .values({...draft, total_fact: 0, total_billed: 0, ...values})
    .run();
  return draft.id;
}

/** A draft that was left lying, and that could bill the days up to today as well. */
interface OpenDraft {
  id: string;
  period: Period;
  /** Since when there are days up to today that no draft bills yet. */
  openSince: string | null;
}

/** The last changed; a second report of the same days would lack all that was typed in it. */
export function openDraft(db: Database, objectId: string, today: string): OpenDraft | null {
  const drafts = db
    .select({id: reports.id, from: reports.period_from, to: reports.period_to})
    .from(reports)
    .where(and(isLiveReportOf(objectId), isNull(reports.sent_at)))
    .orderBy(desc(reports.updated_at), desc(reports.id))
    .all();
  const open = drafts.find(({from}) => !overlappingReport(db, objectId, {from, to: today}));
  if (!open) return null;
  const {id, ...period} = open;
  const isLast = openUntil(db, liveReport(db, id), today) === today;
  return {id, period, openSince: isLast && period.to < today ? dayAfter(period.to) : null};
}

/** To which day a draft goes on: the days of a later one stay with it, or what was typed there would be in no bill. */
function openUntil(db: Database, {object_id, period_to}: Report, today: string): string {
  const later = db
    .select({first: min(reports.period_from)})
    .from(reports)
    .where(
      and(eq(reports.object_id, object_id), IS_WAITING_DRAFT, gt(reports.period_from, period_to)),
    )
    .get();
  return later?.first && later.first <= today ? dayFrom(later.first, -1) : today;
}

/**
 * What was typed in it stays: its lines follow the books whenever they are read. Work of earlier days may
 * have been entered late, so it begins where a new report would, but for the days of another one.
 */
export function continueDraft(db: Database, id: string, deps: ServiceDeps): void {
  const report = liveReport(db, id);
  const {object_id, period_from: begun} = report;
  const earlier = db
    .select({last: max(reports.period_to)})
    .from(reports)
    .where(and(isLiveReportOf(object_id), ne(reports.id, id), lt(reports.period_from, begun)))
    .get();
  const open = earlier?.last ? dayAfter(earlier.last) : firstDay(db, object_id);
  const today = localDay(deps.now());
  // Before the first record there is nothing to bill, as once a mistyped month was put right.
  const isBegin = open && (open < begun || (!earlier?.last && open <= today));
  const days = {from: isBegin ? open : begun, to: openUntil(db, report, today)};
  const {from, to} = withoutBegunDay(db, object_id, days, new Date(deps.now()));
  saveReport(db, id, {period_from: from, period_to: to}, deps);
}

/**
 * A draft of everything since the last sent report, or of the given days. `linesOf` only reads; it
 * finds the new report already there, as the last changed one of its period.
 */
export function createReport(
  db: Database,
  objectId: string,
  linesOf: (period: Period) => readonly ReportLine[],
  deps: ServiceDeps,
  days?: Period,
): string {
  return db.transaction(tx => {
    const open = days ?? nextReportPeriod(tx, objectId, localDay(deps.now()));
    if (!open) {
      throw new DomainError(
        'Последний отчёт уже закрывает период по сегодня - новый можно с завтрашнего дня. Поправить отправленный - откройте его в списке.',
      );
    }
    const period = withoutBegunDay(tx, objectId, open, new Date(deps.now()));
    const id = insertDraft(tx, objectId, period, deps, {split_zones: 1});
    const totals = writeLines(tx, id, linesOf(period), deps);
    changeRow(tx, reports, id, totals);
    return id;
  });
}

/** The reports of exactly these days, the last changed first. */
export function reportsOfDays(db: Database, objectId: string, {from, to}: Period) {
  return db
    .select({id: reports.id, sent_at: reports.sent_at})
    .from(reports)
    .where(and(isLiveReportOf(objectId), eq(reports.period_from, from), eq(reports.period_to, to)))
    .orderBy(desc(reports.updated_at), desc(reports.id))
    .all();
}

/** That of exactly these days, a sent one before drafts. Part of the caller's transaction. */
export function reportForPeriod(
  tx: Database,
  objectId: string,
  period: Period,
  deps: ServiceDeps,
): string {
  const found = reportsOfDays(tx, objectId, period);
  const report = found.find(({sent_at}) => sent_at !== null) ?? found[0];
  return report?.id ?? insertDraft(tx, objectId, period, deps);
}

export function saveDraft(
  db: Database,
  id: string,
  {period, lines}: ReportContent,
  deps: ServiceDeps,
): void {
  db.transaction(tx => {
    if (liveReport(tx, id).sent_at !== null) {
      throw new DomainError(
        'Отчёт уже отправлен - правки сохраняются кнопкой «Сохранить изменения»',
      );
    }
    assertReportPeriod(period, deps);
    const totals = writeLines(tx, id, lines, deps);
    saveReport(tx, id, {period_from: period.from, period_to: period.to, ...totals}, deps);
  });
}

/** What the customer reads in the lines. */
const billedText = (lines: readonly ReportLine[]): string =>
  joinAlike(billedRows(lines))
    .map(({section, zone, name, unit, qty, price}) =>
      JSON.stringify([section, roomKey(zone), name, unit, qty, price]),
    )
    .sort()
    .join();

const storedText = (db: Database, id: string): string => billedText(storedLines(db, id));

/** Whether the customer would read the same in these lines as in the stored ones. */
export const readsAsStored = (db: Database, id: string, lines: readonly ReportLine[]): boolean =>
  billedText(lines) === storedText(db, id);

/** Whether these lines take a changed report back to the version that the customer has. */
export const readsAsBefore = (db: Database, id: string, lines: readonly ReportLine[]): boolean =>
  sha256Hex(billedText(lines)) === markOfHis(liveReport(db, id));

/** Whether the customer has it on paper or by an open link, as it stands. */
export const isHeld = ({sent_at, edited_at, format, link_id, link_status}: Report): boolean =>
  sent_at !== null &&
  edited_at === null &&
  format !== 'verbal' &&
  (link_id === null || link_status === 'active');

/** Whether these lines would give the customer but another copy of the document that he has. */
export function isCopy(db: Database, id: string, lines: readonly ReportLine[]): boolean {
  return isHeld(liveReport(db, id)) && readsAsStored(db, id, lines);
}

/**
 * The customer's debt follows at once; he still holds the version before, unless it reads the same. He knows that he was
 * `letOff` a part of it.
 */
export function saveSentEdits(
  db: Database,
  id: string,
  lines: readonly ReportLine[],
  deps: ServiceDeps,
  {readAt = deps.now(), letOff = 0}: {readAt?: string; letOff?: Money} = {},
): void {
  db.transaction(tx => {
    const report = liveReport(tx, id);
    const {sent_at} = report;
    if (sent_at === null) throw new DomainError('Это черновик - он сохраняется сам');
    const before = storedText(tx, id);
    const mark = report.edited_at === null ? sha256Hex(before) : markOfHis(report);
    const billed = billedToCustomer(tx, id);
    const known = withExpenses(tx, report, periodOf(report), lines, readAt);
    const totals = writeLines(tx, id, known, deps);
    const text = storedText(tx, id);
    const changed = () => {
      if (sha256Hex(text) === mark) return {edited_at: null};
      const {told: paid} = reportPayments(tx, report.object_id).get(id)!;
      const told = {paid, billed: billed && kopecks(billed - letOff), mark};
      return {edited_at: readAt, sent_words: wordsToStore(tx, report, sent_at, told)};
    };
    saveReport(tx, id, {...totals, ...(text !== before && changed())}, deps);
  });
}

/** Work, material and payments of the period stay in the books. */
export function deleteDraft(db: Database, id: string, deps: ServiceDeps): void {
  db.transaction(tx => {
    if (liveReport(tx, id).sent_at !== null) {
      throw new DomainError('Отчёт отправлен - сначала отмените отправку');
    }
    const moment = atOneMoment(deps);
    const deleted_at = moment.now();
    saveReport(tx, id, {deleted_at}, moment);
    tx.update(reportLines).set({deleted_at}).where(isLiveLineOf(id)).run();
    storeIntro(tx, id, NO_INTRO, deps);
    storeHandedOver(tx, id, null, deps);
    tx.update(cashOps)
      .set({report_id: null, updated_at: timeOfTouch(cashOps, deleted_at)})
      .where(eq(cashOps.report_id, id))
      .run();
  });
}

export function setReportSplitZones(
  db: Database,
  id: string,
  on: boolean,
  deps: ServiceDeps,
): void {
  saveReport(db, id, {split_zones: on ? 1 : 0}, deps);
}

/** Takes the lines as another decided them, with his total. Part of the caller's transaction. */
export function replaceReportLines(
  tx: Database,
  id: string,
  lines: readonly ReportLine[],
  deps: ServiceDeps,
  billedTotal?: Money,
): void {
  const totals = writeLines(tx, id, lines, deps);
  const total_billed = amountToStore(billedTotal ?? totals.total_billed);
  saveReport(tx, id, {...totals, total_billed}, deps);
}
