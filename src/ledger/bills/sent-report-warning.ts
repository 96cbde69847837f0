import type {Database} from '#/db/database';
import {coveredByOwnLines, formatPeriod, isWithin} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import type {CountedReport} from './billing';
import {hasAgreedTo, readReportsInForce} from './billing';
import {recordedLines} from './held-work';

/** The report by which the customer was billed for that day. */
export function sentReportOf(
  db: Database,
  objectId: string | null | undefined,
  day: string,
): CountedReport | null {
  // A report to a crew's owner holds its records, and they can't be changed meanwhile.
  if (!objectId || isBrigadeObject(db, objectId)) return null;
  return readReportsInForce(db, [objectId]).find(report => isWithin(day, report)) ?? null;
}

/** To be shown before a record that the customer has been sent a report of is changed. */
export function sentReportWarning(
  db: Database,
  objectId: string | null | undefined,
  day: string,
): string | null {
  const report = sentReportOf(db, objectId, day);
  if (!report) return null;
  const inReport = `Запись входит в отправленный отчёт за ${formatPeriod(report)}.`;
  const lines = recordedLines(db, [report.id]).get(report.id) ?? [];
  if (coveredByOwnLines(lines).includes('material')) {
    return `${inReport} Вместо работ в нём стоит ваша сумма, и от правки она не изменится.`;
  }
  const advice = hasAgreedTo(db, report.objectId, report.id)
    ? '. Заказчик его уже принял или оплатил, и цены материала в нём останутся. Если изменятся работы или ' +
      'количество, откройте отчёт'
    : ' - после неё откройте отчёт';
  return (
    `${inReport} Правка изменит учёт, но не отчёт и не долг${advice} и отправьте новую версию ` +
    '(на карточке объекта появится напоминание).'
  );
}
