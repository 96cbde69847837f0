import {desc, eq} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {findRow} from '#/db/find-row';
import {brigadeReports} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';
import {ACTIVE_REPORT_STATUSES} from '#/ledger/crews/revisions';
import {saveReport} from '#/reports/records/records';
import type {brigadeReportWriter} from '#/reports/sending/sent-reports';

/** One submission of a local report: sent again, the report gets another. */
export type BrigadeReport = typeof brigadeReports.$inferSelect;

export type ReportWriter = typeof brigadeReportWriter;

export const BRIGADE_REPORT_LABEL = {
  queued: 'ждёт связи',
  submitted: 'отправлен заказчику',
  accepted: 'принят заказчиком',
  returned: 'возвращён',
  withdrawn: 'отозван',
  withdrawing: 'отзывается',
} as const;

export type BrigadeReportStatus = keyof typeof BRIGADE_REPORT_LABEL;

/** A report in one of these has something to tell the server. */
export const OUTGOING = ['queued', 'withdrawing'];

export function isActive(row: BrigadeReport | null): boolean {
  return row !== null && ACTIVE_REPORT_STATUSES.includes(row.status);
}

export function brigadeReportRow(db: Database, id: string): BrigadeReport | null {
  return findRow(db, brigadeReports, id) ?? null;
}

/** The last one first. */
export function submissionsOf(db: Database, reportId: string): BrigadeReport[] {
  return db
    .select()
    .from(brigadeReports)
    .where(eq(brigadeReports.report_id, reportId))
    .orderBy(desc(storageOrder(brigadeReports)))
    .all();
}

export function currentBrigadeReport(db: Database, reportId: string): BrigadeReport | null {
  const rows = submissionsOf(db, reportId);
  return rows.find(isActive) ?? rows[0] ?? null;
}

/** A new status ends the failure of the one before. */
export function moveTo(
  db: Database,
  row: BrigadeReport,
  values: Partial<BrigadeReport> & {status: BrigadeReportStatus},
  deps: ServiceDeps,
): void {
  changeRow(db, brigadeReports, row.id, {...values, error: null, updated_at: deps.now()});
}

/** The local report becomes a draft, unless another submission of it stands. */
export function releaseReport(db: Database, reportId: string, deps: ServiceDeps): void {
  if (isActive(currentBrigadeReport(db, reportId))) return;
  const unaccepted = {accepted_at: null, accepted_by: null};
  saveReport(db, reportId, {sent_at: null, edited_at: null, format: null, ...unaccepted}, deps);
}

/** For a submission that the server doesn't hold. */
export function dropSubmission(tx: Database, row: BrigadeReport, deps: ServiceDeps): void {
  moveTo(tx, row, {status: 'withdrawn'}, deps);
  releaseReport(tx, row.report_id, deps);
}
