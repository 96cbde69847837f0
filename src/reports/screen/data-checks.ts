/*
 * Collects the Russian warnings about work, goods and money that a report may lack or charge
 * twice. reportChecks reads the sources for one object, then builds a list in which each entry is
 * a sentence or false, and drops the falses at the end. Some sources are narrowed to the period
 * here, others cover the whole object. enteredTwice and chargedBefore feed the same list.
 */
import type {Database} from '#/db/database';
import type {Period} from '#/domain';
import {
  chargedWithoutRecords,
  formatPeriod,
  formatRub,
  isFlatPrice,
  isWithin,
  qtyWithUnit,
  repeatedEntry,
  sumKopecks,
} from '#/domain';
import {crewInbox} from '#/ledger/crews/inbox';
import {isBrigadeObject} from '#/ledger/crews/links';
import {withoutAccepted} from '#/ledger/dismissed-findings';
import {unheardDays, waitingReceipts} from '#/ledger/jobs/jobs';
import {repeatedOn} from '#/ledger/money/repeated';
import {unpricedMaterial} from '#/ledger/money/used-material';
import {hasOtherDevice} from '#/ledger/stock/elsewhere';
import {outputDraftPool} from '#/ledger/output/draft-pool';
import {overdrawnOn} from '#/ledger/stock/overdrawn';
import {linesInRooms} from '#/ledger/bills/stored-lines';
import {leftBefore} from '#/reports/lines/never-billed';
import {periodWriteoffs} from '#/ledger/bills/period-writeoffs';
import {adviceOnLacking, whatThereWas} from '#/ledger/money/returned-goods';
import {otherVersionsNotes} from '#/reports/lines/report-changes';
import {toldOfCustomer} from '#/reports/lines/told-of-customer';
import {firstDayAhead, overlappingReport, sentPeriods} from '#/reports/records/records';
import {aheadNote, leftBeforeNote} from '#/reports/records/status-texts';

/** What may be missing from the customer's report on the object for these days. */
export function reportChecks(
  db: Database,
  objectId: string,
  period: Period,
  today: string,
  billsWork = true,
): string[] {
  const ahead = firstDayAhead(db, objectId, today);
  const left = leftBefore(db, objectId, period);
  const receipts = waitingReceipts(db, objectId).length;
  // overdrawnOn is asked about the object without any days, so its goods are matched by id against
  // what was written off in the period. Goods that were not written off in these days raise no
  // warning here.
  const used = new Set(periodWriteoffs(db, objectId, period).map(({source_id}) => source_id));
  const overdrawn = overdrawnOn(db, objectId).filter(({id}) => used.has(id));
  const names = overdrawn.map(({name}) => name).join(', ');
  const {found} = adviceOnLacking(db, overdrawn);
  const unpriced = isBrigadeObject(db, objectId) ? [] : unpricedMaterial(db, objectId, period);
  // What is lacking is named already.
  const withoutPrice = unpriced.flatMap(({material_id, name, qty, unit}) =>
    qty === null || overdrawn.some(({id}) => id === material_id)
      ? []
      : `${name} ${qtyWithUnit(qty, unit)}`,
  );
  // A draft without a day can't be placed outside the period, so it counts for whichever period is
  // asked.
  const begun = outputDraftPool(db, objectId).filter(
    ({day}) => day === null || isWithin(day, period),
  );
  // Drafts with a left text get a sentence of their own below; the rest are told of together, by
  // count and sum.
  const drafts = begun.filter(({left}) => !left);
  const unheard = unheardDays(db, objectId).length;
  // A draft without a total adds nothing to the sum but still counts: one of 100 ₽ and one without
  // a total read as 2 на 100 ₽. When the sum is 0 the amount is omitted.
  const unposted = sumKopecks(drafts.map(({total}) => total ?? 0));
  const sent = crewInbox()?.pendingInbox(db, objectId, period) ?? [];
  const waiting = sent.filter(({awaited}) => awaited);
  // The order here is the order of the returned lines. A condition that fails has to leave false,
  // not an empty string, since the filter at the end removes false alone.
  return [
    ...otherVersionsNotes(db, objectId, period),
    ...(billsWork ? chargedBefore(db, objectId, period) : []),
    ...enteredTwice(db, objectId, period),
    ...(overlappingReport(db, objectId, period)
      ? []
      : toldOfCustomer(db, objectId, [undefined]).flat()),
    left !== null && leftBeforeNote(left.since, left.amount),
    ahead !== null && aheadNote(ahead),
    drafts.length > 0 &&
      `Непроведённых выработок: ${drafts.length}${unposted > 0 ? ` на ${formatRub(unposted)}` : ''} - в отчёт не вошли. Проведите или удалите в «Требует внимания».`,
    ...begun.map(({left}) => left !== undefined && `${left}. Откройте это в «Требует внимания».`),
    waiting.length > 0 &&
      `Записи бригад ждут приёмки: ${waiting.length} на ${formatRub(sumKopecks(waiting.map(({amount}) => amount)))} - в отчёт не вошли. Примите или отклоните их на объекте, «От бригад».`,
    unheard > 0 &&
      `Неразобранных записей голоса: ${unheard} - работы по ним не в отчёте. Разберите в «Требует внимания».`,
    receipts > 0 &&
      `Неразобранных чеков: ${receipts} - материал по ним не в отчёте. Разберите в «Требует внимания».`,
    names !== '' &&
      `Списано больше, чем ${whatThereWas(db, overdrawn)}: ${names}${found ? `. ${found}` : ' - возможно, не внесён чек, списан не тот материал или его привёз заказчик'}.`,
    withoutPrice.length > 0 &&
      `Материал ещё без цены: ${withoutPrice.join(', ')}. ${hasOtherDevice(db) ? 'Если закупка внесена на другом вашем устройстве, откройте его: цена придёт с ним' : 'Внесите чек'}.`,
  ].filter(line => line !== false);
}

/** With two devices of which one had no network, nobody was asked when it was entered. */
function enteredTwice(db: Database, objectId: string, period: Period): string[] {
  // A repeated payment is told of whatever its date; other entries have to fall within the period.
  return withoutAccepted(db, repeatedOn(db, objectId))
    .filter(({date, target}) => target.screen === 'payment' || isWithin(date, period))
    .map(entry => repeatedEntry({...entry, object_name: ''}))
    .map(({title, detail}) => `${title}. ${detail}`);
}

/** Where the bill before this one was for a price agreed beforehand, this one lists the same work again. */
function chargedBefore(db: Database, objectId: string, {from}: Period): string[] {
  if (isBrigadeObject(db, objectId)) return [];
  // Strictly before: a period ending on 31 March precedes one that starts on 1 April, while one
  // ending on 1 April does not. Taking the last match relies on sentPeriods listing the oldest
  // first.
  const last = sentPeriods(db, objectId)
    .filter(({to}) => to < from)
    .at(-1);
  const lines = last ? linesInRooms(db, objectId, last) : [];
  // Beside a price for the flat the draft offers to take the work out.
  const charged = lines.some(isFlatPrice) ? 0 : chargedWithoutRecords(lines);
  if (!last || charged === 0) return [];
  return [
    `В отчёте за ${formatPeriod(last)} ${formatRub(charged)} выставлены вашей строкой. Если это предоплата за работы отсюда, вычтите её скидкой - иначе заказчик заплатит дважды.`,
  ];
}
