import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {jsonList} from '#/db/json-list';
import {saveReport} from '#/reports/records/records';
import type {MemberReport} from '#/server/formats/team/crew-reports';
import {acceptedLines} from './report-lines';
import type {BrigadeReport, ReportWriter} from './report-rows';
import {currentBrigadeReport, moveTo, releaseReport, submissionsOf} from './report-rows';

export const OWNER_ACCEPTED_BY = 'заказчик (владелец бригады)';

/**
 * The one way a report gets from the server into its row; true when something changed. Part of the
 * caller's transaction, in which `row` was read.
 */
export function applyReportView(
  tx: Database,
  row: BrigadeReport,
  view: MemberReport,
  writer: ReportWriter,
  deps: ServiceDeps,
): boolean {
  if (row.status === 'withdrawing' && view.status === 'submitted') return false;
  if (row.status === 'withdrawn' && view.status !== 'withdrawn') {
    takeLateArrival(tx, row, view, writer, deps);
    return true;
  }
  const {status, works_total, materials_total, total, return_reason, accepted_at} = view;
  const isAccepted = status === 'accepted';
  const isEdited = status === 'submitted' && view.lines.some(group => group.owner_edited === true);
  const lines = isAccepted || isEdited ? JSON.stringify(view.lines) : row.lines;
  const standing = {status, total, return_reason, accepted_at, lines};
  const columns = Object.keys(standing) as (keyof typeof standing)[];
  if (columns.every(column => standing[column] === row[column])) return false;

  const listed = isAccepted && {request_ids: withoutRefused(row, view)};
  moveTo(tx, row, {...standing, works_total, materials_total, ...listed}, deps);
  if (status === 'returned' || status === 'withdrawn') {
    releaseReport(tx, row.report_id, deps);
  } else if (currentBrigadeReport(tx, row.report_id)?.id === row.id) {
    // The owner reckons at his rates of the day, so that the sum can change before he accepts.
    if (isAccepted || lines !== row.lines || total !== row.total) {
      const present = acceptedLines(JSON.stringify(view.lines));
      writer.replaceLines(tx, row.report_id, present, deps, total);
    }
    if (isAccepted) {
      const acceptance = {accepted_at: accepted_at ?? deps.now(), accepted_by: OWNER_ACCEPTED_BY};
      saveReport(tx, row.report_id, acceptance, deps);
    }
  }
  return true;
}

/** What the owner has not accepted with the report is free to be corrected and billed again. */
function withoutRefused(row: BrigadeReport, {lines}: MemberReport): string {
  const refused = new Set<unknown>(
    lines
      .filter(({status}) => status === 'rejected' || status === 'cancelled')
      .map(group => group.request_id),
  );
  return JSON.stringify(jsonList(row.request_ids).filter(id => !refused.has(id)));
}

/** The phone had given the submission up for lost, and the server holds it after all. */
function takeLateArrival(
  tx: Database,
  row: BrigadeReport,
  view: MemberReport,
  writer: ReportWriter,
  deps: ServiceDeps,
): void {
  if (view.status === 'submitted') return moveTo(tx, row, {status: 'withdrawing'}, deps);
  if (view.status === 'returned') {
    return moveTo(tx, row, {status: 'returned', return_reason: view.return_reason}, deps);
  }
  for (const other of submissionsOf(tx, row.report_id)) {
    if (other.status === 'queued') moveTo(tx, other, {status: 'withdrawn'}, deps);
  }
  const {period_from, period_to, created_at: sent_at} = row;
  const sent = {sent_at, format: 'brigade', period_from, period_to, edited_at: null};
  // The owner owes it even if the member has deleted the draft since.
  saveReport(tx, row.report_id, {...sent, deleted_at: null}, deps);
  applyReportView(tx, {...row, status: 'submitted'}, view, writer, deps);
}
