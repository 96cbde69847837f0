/*
 * Tells in one sentence where a sent report stands: its status, what is still owed, and whether
 * the customer holds the current version. The cases are tried in order and the first that fits
 * returns, so a paid report mentions neither link nor resending.
 */
import {formatMoment} from '#/domain';
import {paymentNote} from '#/ledger/bills/billing';
import type {ReportEvent} from '#/ledger/feeds/events';
import {resendAdvice} from '#/reports/records/status-texts';
import {isLinkLost} from '#/reports/sending/link-answers';

/** How far a sent report has come, on the phone's clock. */
export function reportStatusText(report: ReportEvent): string {
  const {status, total, paid, accepted_by, accepted_at, format, edited, unheard, crewsWait} =
    report;
  if (status === 'paid') return 'Оплачен - платежи покрыли отчёт';
  const owed = paymentNote({status, billed: total, paid, unheard});
  const advice = resendAdvice(total, 'отправьте новую', crewsWait);
  const payment = edited ? `${owed} · у заказчика прежняя версия, ${advice}` : owed;
  // Needs the moment as well as the status, because the text prints it.
  if (status === 'accepted' && accepted_at) {
    return `Принят: ${accepted_by ?? ''}, ${formatMoment(accepted_at)} · ${payment}`;
  }
  if (status === 'sent' && format === 'brigade') {
    return 'Отправлен · ждёт приёмки заказчиком - ещё не долг. Тап - открыть отчёт.';
  }
  return `Отправлен · ${payment}${linkNote(report)}. Тап - открыть отчёт.`;
}

function linkNote(report: ReportEvent): string {
  // A lost link is tested first and outweighs an active status. An edited report gets no
  // invitation to accept, since the customer still has the previous version.
  if (isLinkLost(report)) return ' · ответ по ссылке сюда не придёт, спросите заказчика';
  const isOpen = report.link_status === 'active' && !report.edited;
  return isOpen ? ' · заказчик может принять по ссылке' : '';
}
