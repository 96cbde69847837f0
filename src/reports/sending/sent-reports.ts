import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {extraLine, formatDate, isIsoDate, kopecks, localDay, localNoon} from '#/domain';
import {reportPayments} from '#/ledger/bills/billing';
import {storedLines} from '#/ledger/bills/stored-lines';
import {isBrigadeObject} from '#/ledger/crews/links';
import {withExpenses} from '#/reports/lines/charged-expenses';
import {wordsToStore} from '#/reports/lines/sent-words';
import {storeHandedOver} from '#/reports/records/handed-over';
import type {Report, ReportContent} from '#/reports/records/records';
import {
  assertNoOverlap,
  assertReportPeriod,
  getReportHead,
  liveReport,
  periodOf,
  replaceReportLines,
  reportForPeriod,
  saveReport,
  saveSentEdits,
  writeLines,
} from '#/reports/records/records';
import {queueLinkRevocation} from './link-revocations';

/** How a version of a report went out; "brigade" to the owner of a crew object. */
export type ReportFormat = 'pdf' | 'excel' | 'template' | 'link' | 'verbal' | 'brigade';

export interface SentVersion extends ReportContent {
  format: ReportFormat;
  /** Whether an accepted report stays accepted with the new version. */
  keepAccepted?: boolean;
}

interface PeriodVersion extends SentVersion {
  objectId: string;
}

/** How an acceptance is signed that the user recorded himself. */
export const MANUAL_ACCEPT = 'отмечено вручную';
export const VERBAL_ACCEPT = 'на словах';

export function acceptedByHand(acceptedBy: string | null): boolean {
  return acceptedBy === MANUAL_ACCEPT || acceptedBy === VERBAL_ACCEPT;
}

const NOT_ACCEPTED = {accepted_at: null, accepted_by: null};
const NO_LINK = {link_id: null, link_url: null, link_status: null, comments_json: null};

function retireLink(tx: Database, report: Report, deps: ServiceDeps): number | null {
  if (report.link_status !== 'active') return null;
  queueLinkRevocation(tx, report.link_id, report.id, deps);
  return report.link_id;
}

/**
 * From here on the customer owes what the lines bill. A new version keeps the days of the first.
 * It counts as sent when its lines were read, for work recorded since isn't in it.
 * Part of the caller's transaction.
 */
export function sendInTx(
  tx: Database,
  id: string,
  {period: chosen, lines, readAt, toldPaid, format, keepAccepted = false}: SentVersion,
  deps: ServiceDeps,
): void {
  const report = liveReport(tx, id);
  const toOwner = format === 'brigade';
  if (toOwner !== isBrigadeObject(tx, report.object_id)) {
    throw new DomainError(
      toOwner
        ? 'Это не объект бригады'
        : 'На объекте бригады отчёт отправляется заказчику: «Отправить заказчику»',
    );
  }
  const period = report.sent_at ? periodOf(report) : chosen;
  assertReportPeriod(period, deps);
  assertNoOverlap(tx, report.object_id, period, id);

  retireLink(tx, report, deps);
  const sent_at = readAt ?? deps.now();
  const known = withExpenses(tx, report, period, lines, sent_at);
  // A workbook goes out without the text.
  const told = format === 'excel' || format === 'verbal' ? undefined : toldPaid;
  const totals = writeLines(tx, id, known, deps);
  const isStillAccepted = keepAccepted && report.accepted_at !== null;
  const version = {
    period_from: period.from,
    period_to: period.to,
    ...totals,
    sent_at,
    // The owner of a crew object gets its records, and no bill.
    sent_words: toOwner ? null : wordsToStore(tx, report, sent_at, {paid: told}),
    edited_at: null,
    format,
    ...(!isStillAccepted && NOT_ACCEPTED),
    ...(format !== 'link' && NO_LINK),
  };
  saveReport(tx, id, version, deps);
  storeHandedOver(tx, id, null, deps);
}

export function sendReport(
  db: Database,
  id: string,
  version: SentVersion,
  deps: ServiceDeps,
): void {
  db.transaction(tx => sendInTx(tx, id, version, deps));
}

/** Neither happens without the other. */
export function sendAndAccept(
  db: Database,
  id: string,
  version: Omit<SentVersion, 'keepAccepted'>,
  deps: ServiceDeps,
  acceptedBy: string = MANUAL_ACCEPT,
  date?: string,
): void {
  db.transaction(tx => {
    sendInTx(tx, id, {...version, keepAccepted: false}, deps);
    acceptReport(tx, id, deps, acceptedBy, date);
  });
}

export function saveSentReport(
  db: Database,
  {objectId, ...version}: PeriodVersion,
  deps: ServiceDeps,
): string {
  return db.transaction(tx => {
    const id = reportForPeriod(tx, objectId, version.period, deps);
    sendInTx(tx, id, version, deps);
    return id;
  });
}

export function sendAccepted(
  db: Database,
  {objectId, ...version}: PeriodVersion,
  deps: ServiceDeps,
  acceptedBy: string = MANUAL_ACCEPT,
  date?: string,
): string {
  return db.transaction(tx => {
    const id = reportForPeriod(tx, objectId, version.period, deps);
    sendAndAccept(tx, id, version, deps, acceptedBy, date);
    return id;
  });
}

export function acceptVerbally(
  db: Database,
  input: Omit<PeriodVersion, 'format' | 'keepAccepted'>,
  deps: ServiceDeps,
  date?: string,
): string {
  return sendAccepted(db, {...input, format: 'verbal'}, deps, VERBAL_ACCEPT, date);
}

function acceptanceMoment(report: Report, date: string | undefined, deps: ServiceDeps): string {
  const now = deps.now();
  const today = localDay(now);
  if (date === undefined || date === today) return now;
  if (!isIsoDate(date)) throw new DomainError('Проверьте дату приёмки: ДД.ММ.ГГГГ');
  if (date > today) throw new DomainError('Дата приёмки - не позже сегодня');
  if (date < report.period_to) {
    throw new DomainError(
      `Дата приёмки - не раньше конца периода (${formatDate(report.period_to)})`,
    );
  }
  return localNoon(date).toISOString();
}

/** Without a date the customer accepts now; an accepted report stays as it is. */
export function acceptReport(
  db: Database,
  id: string,
  deps: ServiceDeps,
  acceptedBy: string = MANUAL_ACCEPT,
  date?: string,
): void {
  const report = getReportHead(db, id);
  if (!report?.sent_at) throw new DomainError('Принять можно только отправленный отчёт');
  if (report.accepted_at) return;
  if (report.format === 'brigade') throw new DomainError('Отчёт принимает заказчик');
  const accepted_at = acceptanceMoment(report, date, deps);
  saveReport(db, id, {accepted_at, accepted_by: report.accepted_by ?? acceptedBy}, deps);
}

export function unacceptReport(db: Database, id: string, deps: ServiceDeps): void {
  const report = getReportHead(db, id);
  if (!report) return;
  if (report.format === 'brigade') {
    throw new DomainError('Приёмку отчёта бригады снимает только заказчик');
  }
  if (report.link_id !== null && !acceptedByHand(report.accepted_by)) {
    throw new DomainError('Заказчик принял по ссылке - снять можно, только отменив отправку');
  }
  saveReport(db, id, NOT_ACCEPTED, deps);
}

/** What the customer has accepted stays his, unless nothing is left of it: by a link he can't take it back. */
export const staysAccepted = ({accepted_at, total_billed}: Report): boolean =>
  accepted_at !== null && total_billed !== 0;

function reportToWithdraw(db: Database, id: string): Report {
  const report = liveReport(db, id);
  if (!report.sent_at) throw new DomainError('Отчёт ещё не отправлен');
  if (report.format === 'brigade') {
    throw new DomainError('Отчёт у заказчика - отзовите его кнопкой «Отозвать отчёт»');
  }
  if (staysAccepted(report)) throw new DomainError('Отчёт принят - сначала снимите приёмку.');
  return report;
}

/**
 * The user takes the report back. While its link is open the customer may have accepted it unheard:
 * such a report is withdrawn when the server closes the link.
 */
export function requestWithdrawal(db: Database, id: string, deps: ServiceDeps): void {
  db.transaction(tx => {
    const isOpen = retireLink(tx, reportToWithdraw(tx, id), deps) !== null;
    if (!isOpen) withdrawReport(tx, id, deps);
  });
}

/** Makes it a draft again, lines and all; returns its link when the customer could still open it. */
export function withdrawReport(db: Database, id: string, deps: ServiceDeps): number | null {
  return db.transaction(tx => {
    const report = reportToWithdraw(tx, id);
    const link = retireLink(tx, report, deps);
    const unsent = {sent_at: null, edited_at: null, format: null, ...NOT_ACCEPTED, ...NO_LINK};
    saveReport(tx, id, unsent, deps);
    return link;
  });
}

/** What the customer was let off a bill is a discount on it. */
export function forgiveRest(db: Database, id: string, deps: ServiceDeps): void {
  const {billed, paid} = reportPayments(db, liveReport(db, id).object_id).get(id)!;
  const letOff = kopecks(billed - paid);
  const discount = extraLine('Скидка', 'усл', 1, -letOff);
  if (letOff > 0) saveSentEdits(db, id, [...storedLines(db, id), discount], deps, {letOff});
}

/** For reports to the owner of a crew object, which the crew's engine sends and he answers. */
export const brigadeReportWriter = {send: sendInTx, replaceLines: replaceReportLines};
