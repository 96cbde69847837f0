import {and, eq, gte, isNotNull, isNull, lte} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {reports} from '#/db/schema/records';
import {storageOrder} from '#/db/storage-order';
import type {Period} from '#/domain';
import {formatPeriod} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {hasAgreedTo} from './billing';

export interface SentReport extends Period {
  id: string;
  object_id: string;
}

/** The report by which the customer was billed for that day. */
export function sentReportOf(
  db: Database,
  objectId: string | null | undefined,
  day: string,
): SentReport | null {
  // A report to a crew's owner holds its records, and they can't be changed meanwhile.
  if (!objectId || isBrigadeObject(db, objectId)) return null;
  const report = db
    .select({
      id: reports.id,
      object_id: reports.object_id,
      from: reports.period_from,
      to: reports.period_to,
    })
    .from(reports)
    .where(
      and(
        eq(reports.object_id, objectId),
        isNull(reports.deleted_at),
        isNotNull(reports.sent_at),
        lte(reports.period_from, day),
        gte(reports.period_to, day),
      ),
    )
    .orderBy(storageOrder(reports))
    .get();
  return report ?? null;
}

/** To be shown before a record that the customer has been sent a report of is changed. */
export function sentReportWarning(
  db: Database,
  objectId: string | null | undefined,
  day: string,
): string | null {
  const report = sentReportOf(db, objectId, day);
  if (!report) return null;
  const advice = hasAgreedTo(db, report.object_id, report.id)
    ? '. Заказчик его уже принял или оплатил, и цены материала в нём останутся. Если изменятся работы или ' +
      'количество, откройте отчёт'
    : ' - после неё откройте отчёт';
  return (
    `Запись входит в отправленный отчёт за ${formatPeriod(report)}. ` +
    `Правка изменит учёт, но не отчёт и не долг${advice} и отправьте новую версию ` +
    '(на карточке объекта появится напоминание).'
  );
}
