/*
 * Takes a submitted report to accepted, returned or withdrawn. Each step gives back a report
 * already in its target state unchanged, updates the requests, and closes the report last. Closing
 * freezes the figures, so they must be counted after the requests have reached their final state.
 */
import {Refusal} from '../frame/refusal';
import type {Services} from '../frame/services';
import type {Store} from '../frame/store';
import {approval} from './decisions';
import {figuresOf} from './report-views';
import type {CrewReport} from './reports';
import {requestsOf, saveReport} from './reports';
import type {RatesOf} from './requests';
import {changeRequest} from './requests';

export function acceptReport(services: Services, report: CrewReport, rates?: RatesOf): CrewReport {
  const {store, clock} = services;
  if (report.status === 'accepted') return report;
  assertSubmitted(report);
  // Checked before any request changes. Once approved, a line without a rate no longer counts as
  // unpriced, so this can't be asked later.
  if (figuresOf(store, report).unpriced > 0) {
    throw new Refusal(409, 'В отчёте есть работы без ставки бригады - сначала задайте ставки');
  }
  for (const request of requestsOf(store, report)) {
    if (request.unaccept_phase === 'requested') {
      throw new Refusal(409, 'У записи в отчёте отменяется приёмка - дождитесь конца отмены');
    }
    // Requests already decided give false, and spreading false adds nothing, so they just get the
    // flag.
    const approved = request.status === 'pending' && approval(services, request, rates);
    changeRequest(store, request, {...approved, in_accepted_report: true});
  }
  return close(store, {...report, status: 'accepted', decided_at: clock.now()});
}

export function returnReport(
  {store, clock}: Services,
  report: CrewReport,
  return_reason: string,
): CrewReport {
  if (report.status === 'returned') return report;
  assertSubmitted(report);
  freeRequests(store, report);
  return close(store, {...report, status: 'returned', decided_at: clock.now(), return_reason});
}

/** One that the owner has decided stays as it is: the answer tells the member how. */
export function withdrawReport({store, clock}: Services, report: CrewReport): CrewReport {
  if (report.status !== 'submitted') return report;
  freeRequests(store, report);
  return close(store, {...report, status: 'withdrawn', withdrawn_at: clock.now()});
}

function close(store: Store, report: CrewReport): CrewReport {
  // From here on figuresOf returns this snapshot, so later changes to rates or requests don't
  // alter the report's figures.
  return saveReport(store, {...report, frozen: figuresOf(store, report)});
}

/**
 * Clears the link from the request's side only. The report's own `listed` stays, which is how
 * `close` can still count the figures afterwards.
 */
function freeRequests(store: Store, report: CrewReport): void {
  for (const request of requestsOf(store, report)) changeRequest(store, request, {report_id: null});
}

/**
 * Has a message for each status except `submitted`, the one that assertSubmitted lets through.
 */
const STANDING = {
  accepted: 'Отчёт уже принят',
  returned: 'Отчёт уже возвращён бригаде',
  withdrawn: 'Бригада отозвала этот отчёт',
};

function assertSubmitted({status}: CrewReport): void {
  if (status !== 'submitted') throw new Refusal(409, STANDING[status]);
}
