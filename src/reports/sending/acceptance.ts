import type {Period} from '#/domain';
import {formatPeriod, formatRub, parseRuDate, reportTotals} from '#/domain';
import type {ReportEditState} from '#/reports/lines/edited-lines';
import {billedLines} from '#/reports/lines/edited-lines';
import type {Report} from '#/reports/records/records';

/** What the sheet says that asks for the day of an acceptance. */
export interface AcceptanceSheet {
  title: string;
  warning: string | null;
  text: string;
}

export function customerAcceptance({period_from: from, period_to: to}: Report): AcceptanceSheet {
  return {
    title: 'Заказчик принял работы?',
    warning: null,
    text: `${formatPeriod({from, to})}. Отметка согласия заказчика - долг уже считается с отправки.`,
  };
}

export function verbalAcceptance(
  session: ReportEditState,
  period: Period,
  warnings: readonly string[],
): AcceptanceSheet {
  const sum = formatRub(reportTotals(billedLines(session)).billed);
  return {
    title: 'Заказчик принял на словах?',
    warning: warnings.join('\n\n') || null,
    text: `${formatPeriod(period)}: ${sum}.\n\nОтчёт проведётся без файла - сразу в долг заказчика и отмечен принятым.`,
  };
}

/** The day typed into the sheet; null while it names none on which the customer can have accepted. */
export function acceptanceDate(text: string, today: string): string | null {
  const date = parseRuDate(text);
  return date && date <= today ? date : null;
}
