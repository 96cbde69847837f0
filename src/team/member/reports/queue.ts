/*
 * Handles what the member does with a report on the phone: keeping the draft's days, sending,
 * withdrawing and retrying. Sending composes the report anew, checks it, freezes its lines and
 * totals, and adds a `brigadeReports` row with the status 'queued'. No function here talks to the
 * server; they leave a status for the member's next pass to act on.
 */
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {stamp} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {immediately} from '#/db/immediately';
import {brigadeReports} from '#/db/schema/team';
import type {Money, Period} from '#/domain';
import {formatRub} from '#/domain';
import {assertBrigadeWritable} from '#/ledger/crews/guards';
import {brigadeLink} from '#/ledger/crews/links';
import {getReportHead, saveDraft} from '#/reports/records/records';
import type {Composition} from './compose';
import {composeBrigadeReport} from './compose';
import {memberLines} from './report-lines';
import type {BrigadeReportStatus, ReportWriter} from './report-rows';
import {currentBrigadeReport, dropSubmission, isActive, moveTo} from './report-rows';

const MOST_REQUESTS = 500;

/** So that a draft lists for these days wherever drafts stand. */
export function keepReportDraft(
  db: Database,
  reportId: string,
  period: Period,
  deps: ServiceDeps,
): void {
  const report = getReportHead(db, reportId);
  // A sent report keeps the days and lines it went out with.
  if (!report || report.sent_at) return;
  const {object_id, period_from, period_to} = report;
  // Opening a draft without changing its days must write nothing.
  if (period_from === period.from && period_to === period.to) return;
  const lines = memberLines(db, composeBrigadeReport(db, object_id, period).entries);
  saveDraft(db, reportId, {period, lines}, deps);
}

/**
 * Marks the draft as sent; the member's next pass takes it to the owner. `seen` is the total that the
 * member has agreed to send.
 */
export function queueBrigadeReport(
  db: Database,
  reportId: string,
  writer: ReportWriter,
  deps: ServiceDeps,
  seen?: Money,
): Composition {
  // Composing, checking and both writes share one `tx`, and every check comes before the first
  // write.
  return immediately(db, tx => {
    const {report, link} = sendableDraft(tx, reportId);
    const {object_id, period_from, period_to} = report;
    const period = {from: period_from, to: period_to};
    const composed = composeBrigadeReport(tx, object_id, period);
    assertComplete(composed);
    // Without `seen` there is nothing to compare. With 500 ₽ seen and 540 ₽ composed, the member
    // has to agree again.
    if (seen !== undefined && seen !== composed.total) {
      throw new DomainError(
        `Записи изменились: теперь в отчёте ${formatRub(composed.total)}. Проверьте его и отправьте ещё раз.`,
      );
    }
    const lines = memberLines(tx, composed.entries);
    writer.send(tx, reportId, {period, lines, format: 'brigade'}, deps);
    // The totals and request ids are stored as composed now, so later changes to the records don't
    // alter what was sent.
    tx.insert(brigadeReports)
      .values({
        ...stamp(deps),
        report_id: reportId,
        object_id,
        account: link.account,
        space: link.space,
        owner_object_id: link.owner_object_id,
        period_from,
        period_to,
        request_ids: JSON.stringify(composed.requestIds),
        status: 'queued',
        works_total: composed.works,
        materials_total: composed.materials,
        total: composed.total,
      })
      .run();
    return composed;
  });
}

function sendableDraft(db: Database, reportId: string) {
  const report = getReportHead(db, reportId);
  if (!report) throw new DomainError('Отчёт не найден');
  const link = brigadeLink(db, report.object_id);
  if (!link) throw new DomainError('Это не объект бригады');
  assertBrigadeWritable(db, link);
  // Asked before `sent_at`, which a report queued for the owner has as well, so that the member
  // gets the message that fits.
  if (isActive(currentBrigadeReport(db, reportId))) {
    throw new DomainError('Отчёт уже отправлен заказчику');
  }
  if (report.sent_at) throw new DomainError('Отчёт уже отправлен');
  return {report, link};
}

function assertComplete({unsynced, refusal, requestIds}: Composition): void {
  // The order decides which message he sees. A refusal comes first, since waiting won't cure it.
  // Unsynced records come before the empty check: three of them give no request ids, yet the
  // period isn't empty.
  if (refusal) throw new DomainError(refusal);
  if (unsynced > 0) {
    throw new DomainError(
      `Сначала дождитесь, пока записи дойдут до заказчика: не отправлено ${unsynced}. Нужна связь.`,
    );
  }
  if (requestIds.length === 0) {
    throw new DomainError('За период нет записей, которые ещё не в отчёте заказчику');
  }
  // Exactly 500 still pass; 501 do not.
  if (requestIds.length > MOST_REQUESTS) {
    throw new DomainError(`В одном отчёте до ${MOST_REQUESTS} записей - разделите период`);
  }
}

/** At once when the report cannot have left the phone; otherwise through the server. */
export function withdrawBrigadeReport(
  db: Database,
  reportId: string,
  deps: ServiceDeps,
): BrigadeReportStatus {
  return immediately(db, tx => {
    const row = currentBrigadeReport(tx, reportId);
    if (!row) throw new DomainError('Отчёт не отправлялся заказчику');
    const status = row.status as BrigadeReportStatus;
    if (status === 'accepted') throw new DomainError('Заказчик уже принял отчёт');
    // Any other status is given back unchanged, so asking twice to withdraw does nothing more.
    if (status !== 'queued' && status !== 'submitted') return status;
    // After an attempt the server may have the report even if no answer came, so dropping it here
    // could leave the owner with a report that the phone no longer knows.
    if (status === 'queued' && !row.attempted) {
      dropSubmission(tx, row, deps);
      return 'withdrawn';
    }
    moveTo(tx, row, {status: 'withdrawing'}, deps);
    return 'withdrawing';
  });
}

export function retryBrigadeReport(db: Database, reportId: string): void {
  const row = currentBrigadeReport(db, reportId);
  // Only the error is cleared; the status stays, and without a submission nothing happens.
  if (row) changeRow(db, brigadeReports, row.id, {error: null});
}
