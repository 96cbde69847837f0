import {and, eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasLive} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {outputs, purchaseItems} from '#/db/schema/ledger';
import {
  chargesOfRoom,
  coveredByOwnLines,
  dayFrom,
  formatDate,
  formatPeriod,
  isWithin,
  listedRoom,
} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import type {CountedReport} from './billing';
import {hasAgreedTo, readReportsInForce} from './billing';
import {isPriceForAll, recordedLines, workOfDaysIn} from './held-work';
import {pricesOfRooms} from './room-prices';
import {storedLines} from './stored-lines';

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

/** To be shown where work of that day is entered: a new version of the report may not ask for it. */
export function agreedSumNote(
  db: Database,
  objectId: string,
  day: string,
  note?: string,
): string | null {
  const report = sentReportOf(db, objectId, day);
  if (!report) return null;
  const lines = storedLines(db, report.id);
  const zone = listedRoom(lines, note);
  const days = formatPeriod(report);
  if (coveredByOwnLines(lines)({zone})) {
    return `В отчёте за ${days} вместо работ стоит ваша сумма, и эта работа в неё войдёт. Если она сверх неё, потом включите её в том отчёте.`;
  }
  if (hasPriceForAll(db, report)) {
    return `В отчёте за ${days} стоит цена за всё, и эта работа в неё войдёт. Если она сверх неё, потом добавьте её сумму в тот отчёт своей строкой.`;
  }
  const [price] = chargesOfRoom(pricesOfRooms(db, objectId), {zone});
  return price
    ? `Эта работа входит в цену «${price.name}». Если она сверх неё, потом проверьте, включена ли она в отчёте за ${days}.`
    : null;
}

/** Why the first work of a day may be that of a day beside it: whoever was paid at the door enters the rest next morning. */
export function paidOnDayBeside(db: Database, objectId: string, day: string): string | null {
  const isOfDay = and(eq(outputs.object_id, objectId), eq(outputs.work_date, day));
  if (sentReportOf(db, objectId, day) || hasLive(db, outputs, isOfDay)) return null;
  const beside = [-1, 1].map(by => dayFrom(day, by));
  const paid = beside.find(other => {
    const report = sentReportOf(db, objectId, other);
    return report && hasPriceForAll(db, report);
  });
  if (!paid) return null;
  const [is, was] = [formatDate(day), formatDate(paid)];
  return `Указано ${is}. Если это сделано ${was}, исправьте дату: за тот день заказчик заплатил за всё. Иначе он будет должен за эту работу отдельно.`;
}

export function hasPriceForAll(db: Database, {id}: CountedReport): boolean {
  const held = recordedLines(db, [id]).get(id) ?? [];
  return isPriceForAll(held, workOfDaysIn(db, [id]).get(id) ?? []);
}

/** Of a purchase, a report holds only what was used and billed. */
function isBilledIn(db: Database, {id}: CountedReport, purchaseId: string): boolean {
  const billed = storedLines(db, id).flatMap(({source_id}) => source_id ?? []);
  const {purchase_id, material_id} = purchaseItems;
  return hasLive(db, purchaseItems, and(eq(purchase_id, purchaseId), isOneOf(material_id, billed)));
}

/** To be shown before a record that the customer has been sent a report of is changed. */
export function sentReportWarning(
  db: Database,
  objectId: string | null | undefined,
  day: string,
  purchaseId?: string | false,
): string | null {
  const report = sentReportOf(db, objectId, day);
  if (!report || (purchaseId && !isBilledIn(db, report, purchaseId))) return null;
  const inReport = `Запись входит в отправленный отчёт за ${formatPeriod(report)}.`;
  if (coveredByOwnLines(storedLines(db, report.id))({kind: 'material'})) {
    return `${inReport} Вместо работ в нём стоит ваша сумма, и от правки она не изменится.`;
  }
  const hasAgreed = hasAgreedTo(db, report.objectId, report.id);
  // What was bought is in the report by its price alone.
  if (purchaseId && hasAgreed) return null;
  if (hasPriceForAll(db, report)) {
    return `В отчёте за ${formatPeriod(report)} стоит цена за всё: она не изменится, пока вы не уберёте все его работы. Если они с другого объекта, перенесите и платёж.`;
  }
  const advice = hasAgreed
    ? '. Заказчик его уже принял или оплатил. Если изменятся работы или сумма, откройте отчёт'
    : purchaseId
      ? '. Если изменится цена израсходованного, откройте отчёт'
      : ' - после неё откройте отчёт';
  return (
    `${inReport} Правка изменит учёт, но не отчёт и не долг${advice} и отправьте новую версию ` +
    '(на карточке объекта появится напоминание).'
  );
}
