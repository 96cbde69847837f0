import type {Money} from '#/domain';
import {formatDate, formatRub, localDay} from '#/domain';
import type {AskedRest, ReportPayment} from '#/ledger/bills/billing';
import {paymentNote} from '#/ledger/bills/billing';
import type {ReportListItem} from '#/reports/list/object-reports';
import type {ReportFormat} from '#/reports/sending/sent-reports';

export const REPORT_STATUS: Record<ReportPayment['status'], string> = {
  draft: 'черновик',
  sent: 'отправлен',
  accepted: 'принят',
  paid: 'оплачен',
};

export function statusOf({status, returned}: Pick<ReportListItem, 'status' | 'returned'>): string {
  return returned ? 'возвращён' : REPORT_STATUS[status];
}

/** How it went out, as it follows the word "отправлен". */
export const REPORT_HOW: Record<ReportFormat, string> = {
  pdf: 'PDF',
  excel: 'Excel',
  template: 'бланком',
  link: 'ссылкой',
  verbal: 'на словах',
  brigade: 'заказчику',
};

const momentDate = (timestamp: string) => formatDate(localDay(timestamp));

/** A newer version of the app may have sent it in a way that this one doesn't know. */
function formatLabel(format: string): string {
  return Object.hasOwn(REPORT_HOW, format) ? REPORT_HOW[format as ReportFormat] : format;
}

export function sentNote(sentAt: string, format: string | null): string {
  const date = `отправлен ${momentDate(sentAt)}`;
  return format ? `${date} ${formatLabel(format)}` : date;
}

export function acceptedNote(acceptedBy: string | null): string | null {
  return acceptedBy ? `принят: ${acceptedBy}` : null;
}

/** Of records that are dated `day`, which is still to come. */
export function aheadNote(day: string): string {
  return `На ${formatDate(day)} уже есть записи: в отчёт они войдут, когда этот день наступит. Если дата ошибочна, исправьте её.`;
}

/** Of records that no report has, though a later one is begun: it never takes them by itself. */
export function leftBeforeNote(since: string, amount: Money): string {
  return `Раньше, с ${formatDate(since)}, есть записи без отчёта: ${formatRub(amount)}. Сделайте отчёт и за те дни, а если дата ошибочна, исправьте её.`;
}

/**
 * What makes the customer's copy right: a bill of nothing can't be sent again. While records of crews wait on its days,
 * nobody knows yet what it will come to.
 */
export function resendAdvice(billed: Money, resend: string, crewsWait = false): string {
  if (crewsWait) return 'новую версию отправьте, когда разберёте записи бригад за эти дни';
  return billed === 0 ? 'отмените отправку' : resend;
}

const RESEND = 'отправьте новую версию';

/** What his text asks for. A payment since then is no reason for a new version, and is told apart. */
export const askedText = ({sum, paidSince}: AskedRest): string =>
  paidSince > 0 ? `${formatRub(sum)} (с тех пор оплачено ${formatRub(paidSince)})` : formatRub(sum);

/** What is wrong with the version that the customer has. */
const earlierVersionNote = ({asked}: Pick<ReportPayment, 'asked'>): string =>
  asked === undefined
    ? 'изменён после отправки'
    : `у заказчика указано к оплате ${askedText(asked)}`;

/** A report in one line, for lists. */
export function reportNote(report: ReportListItem): string {
  const {status, format, billed, at, edited, anew, crewsWait} = report;
  if (status === 'draft') return `сохранён ${momentDate(at)}`;
  return [
    sentNote(at, format),
    acceptedNote(report.accepted_by),
    format === 'brigade' && status === 'sent'
      ? 'ждёт приёмки владельцем - ещё не долг'
      : owedNote(report, billed),
    edited && `${earlierVersionNote(report)} - ${resendAdvice(billed, RESEND, crewsWait)}`,
    !edited && anew !== undefined && `учёт изменился - ${resendAdvice(anew, RESEND, crewsWait)}`,
  ]
    .filter(Boolean)
    .join(' · ');
}

function owedNote(payment: ReportPayment, billed: Money): string | null {
  return payment.status !== 'paid' && billed > 0 ? paymentNote(payment) : null;
}
