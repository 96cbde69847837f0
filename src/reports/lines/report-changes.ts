import {and, isNotNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {materialUses} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import {storageOrder} from '#/db/storage-order';
import type {Money, Period, ReportLine} from '#/domain';
import {
  capitalized,
  formatPeriod,
  formatRub,
  groupBy,
  isPriceOfWork,
  isRecordedWork,
  isWithin,
  isWorthReminding,
  kopecks,
  lineAmount,
  reportTotals,
  roundQty,
  sumKopecks,
  linesToStore,
  visibleLines,
} from '#/domain';
import type {HeldLine, RecordedWork} from '#/ledger/bills/held-work';
import {changesOfWork, isPriceForAll, recordedLines, workOfDaysIn} from '#/ledger/bills/held-work';
import type {AskedRest} from '#/ledger/bills/billing';
import {holdsEarlierVersion, reportPayments} from '#/ledger/bills/billing';
import {storedLines} from '#/ledger/bills/stored-lines';
import {waitsForOwner} from '#/ledger/crews/inbox';
import {isBrigadeObject} from '#/ledger/crews/links';
import type {Report, SentPeriod} from '#/reports/records/records';
import {
  isCopy,
  isLiveReportOf,
  liveReport,
  periodOf,
  reportsOfDays,
  reportSplitZones,
  sentPeriods,
} from '#/reports/records/records';
import {askedText, resendAdvice} from '#/reports/records/status-texts';
import {withoutLateWork} from './as-sent';
import {changedLines} from './changed-lines';
import {reportDraft} from './draft-lines';
import type {Charge} from './charged-expenses';
import {settledCharges} from './charged-expenses';
import {loweredCharges} from './expenses';
import {workRows} from './period-model';
import {isUseOf, periodWriteoffs} from '#/ledger/bills/period-writeoffs';
import {withToldZones} from './told-zones';

/** A sent report that the books would make otherwise today, or of which the customer has an earlier version. */
export interface ReportChange {
  id: string;
  period: Period;
  /** What the report bills, and what it would bill now; equal where it would hold other work instead. */
  inReport: Money;
  now: Money;
  /** In which lines, in words. */
  lines?: string;
  /** It follows the books again, and has yet to go out. */
  isSaved?: boolean;
  /** What the customer's copy asks for, and what is left to pay, where only that has changed. */
  due?: {asked: AskedRest; rest: Money};
  /** Records of crews wait on its days, by which it may change again. */
  crewsWait?: boolean;
  /** The days of another bill, which has some of them in common. */
  sentBeside?: Period;
}

/** Less is only rounding. */
const ROUNDING: Money = 100;

/** The lines of the report if it were made anew, and whether material is among them. */
function draftAnew(db: Database, report: Report) {
  const {id, object_id} = report;
  const period = periodOf(report);
  const rows = workRows(db, object_id, period, {
    zones: reportSplitZones(withToldZones(db, report)),
  });
  return reportDraft(db, object_id, period, rows, id);
}

/** What it would bill then. */
export function linesAnew(db: Database, report: Report): ReportLine[] {
  const {lines, includeMaterials} = draftAnew(db, report);
  return visibleLines(lines, includeMaterials);
}

/** A draft as it would be sent now. */
export function draftToStore(db: Database, report: Report): ReportLine[] {
  const {lines, includeMaterials} = draftAnew(db, report);
  return linesToStore(lines, includeMaterials);
}

export function billedAnew(db: Database, report: Report): Money {
  return reportTotals(linesAnew(db, report)).billed;
}

/** The sent reports of the object that wait for a new version. */
export function changedReports(db: Database, objectId: string, reportId?: string): ReportChange[] {
  const all = db
    .select()
    .from(reports)
    .where(and(isLiveReportOf(objectId), isNotNull(reports.sent_at)))
    .orderBy(reports.period_from, storageOrder(reports))
    .all();
  const sent = all.filter(({id}) => reportId === undefined || id === reportId);
  if (sent.length === 0 || isBrigadeObject(db, objectId)) return [];
  const ids = all.map(report => report.id);
  const lines = recordedLines(db, ids);
  const works = workOfDaysIn(db, ids);
  const material = recordedMaterial(db, objectId, all);
  let charges: Charge[] | undefined;
  const readCharges = () => (charges ??= settledCharges(db, objectId).charges);
  const compared = all.map(report => {
    const held = lines.get(report.id) ?? [];
    const recorded = works.get(report.id) ?? [];
    const isOtherWork = holdsOtherWork(held, recorded);
    const isCorrected = recorded.some(work => work.last_change > readAt(report));
    const used = material.filter(({date}) => isWithin(date, periodOf(report)));
    const bill = {id: report.id, objectId, period: periodOf(report)};
    const isLowered = loweredCharges(db, bill, held, readAt(report), readCharges).size > 0;
    const isChanged = isOtherWork || isCorrected || isLowered || hasOtherMaterial(held, used);
    return {report, held, isOtherWork, isChanged, isSettled: isPriceForAll(held, recorded)};
  });
  const open = compared.filter(({report, isSettled}) => sent.includes(report) && !isSettled);
  const payments = reportPayments(db, objectId);
  const changes = open.flatMap(({report, held, isOtherWork, isChanged}): ReportChange[] => {
    // Its lines are still to come from another device.
    if (held.length === 0 && report.total_fact > 0) return [];
    const {id, total_billed: inReport} = report;
    const same = {id, period: periodOf(report), inReport, now: inReport};
    const payment = payments.get(id)!;
    const {asked, billed, paid} = payment;
    const due = asked !== undefined && {due: {asked, rest: kopecks(billed - paid)}};
    const saved = holdsEarlierVersion(report, payment) ? [{...same, isSaved: true, ...due}] : [];
    // What it charges of earlier days follows their records and their bills, too.
    const isOtherBefore =
      held.some(({kind, qty_fact}) => kind !== 'extra' && qty_fact === 0) &&
      compared.some(
        ({report: other, isChanged}) =>
          other.period_to < report.period_from && (isChanged || readAt(other) > readAt(report)),
      );
    // Making the report anew takes a hundred times as long as these sums.
    if (!isChanged && !isOtherBefore) return saved;
    const anew = linesAnew(db, report);
    const now = reportTotals(anew).billed;
    const isOtherBill = Math.abs(now - inReport) >= ROUNDING + held.length;
    const told = storedLines(db, id);
    const isOther = isOtherBill || (isOtherWork && !isCorrectedToBill(told, anew));
    if (!isOther) return saved;
    return [{...same, ...(isOtherBill && {now}), lines: changedLines(told, anew)}];
  });
  return changes.map(change =>
    waitsForOwner(db, objectId, change.period) ? {...change, crewsWait: true} : change,
  );
}

/** The same, and first those bills that share days: two devices have sent one each before they heard of the other. */
export function billsToMend(db: Database, objectId: string): ReportChange[] {
  const changes = changedReports(db, objectId);
  const sent = sentPeriods(db, objectId);
  const isOwners = sent.length > 1 && isBrigadeObject(db, objectId);
  const isAccepted = ({id}: SentPeriod) => liveReport(db, id).accepted_at !== null;
  const doubled = (isOwners ? [] : sent).flatMap((bill, i): ReportChange[] => {
    const other = sent.slice(i + 1).find(({from}) => from <= bill.to);
    if (!other) return [];
    // What the customer has accepted stays.
    const [{id, ...period}, sentBeside] = isAccepted(bill) ? [other, bill] : [bill, other];
    return [{id, period, inReport: 0, now: 0, sentBeside}];
  });
  return [...doubled, ...changes.filter(({id}) => !doubled.some(bill => bill.id === id))];
}

/** Whether nothing but another copy would go out: what waits for a new version counts as billed only with one. */
export function isOnlyCopy(db: Database, id: string, lines: readonly ReportLine[]): boolean {
  return isCopy(db, id, lines) && changedReports(db, liveReport(db, id).object_id, id).length === 0;
}

const readAt = ({edited_at, sent_at}: Report): string => edited_at ?? sent_at!;

/** What a new version would charge beyond the one that went out. */
export const lateSum = ({inReport, now}: ReportChange): Money => kopecks(now - inReport);

export const billsMore = (change: ReportChange): boolean => isWorthReminding(lateSum(change));

/** Whether the customer would pay for what the books no longer have there: another bill may charge it, too. */
export const billsTooMuch = (change: ReportChange): boolean =>
  lateSum(change) < 0 && !change.crewsWait;

/** What a bill of these days has to say of the others that wait for a new version: both may charge the same. */
export function otherVersionsNotes(
  db: Database,
  objectId: string,
  days: Period,
  isMeant: (change: ReportChange) => boolean = () => true,
): string[] {
  const prices = storedLines(db, reportsOfDays(db, objectId, days)[0]?.id).filter(isPriceOfWork);
  return changedReports(db, objectId)
    .filter(({period}) => period.to < days.from || period.from > days.to)
    .flatMap(change => (change.period.to < days.from ? oncePriced(db, change, prices) : change))
    .filter(isMeant)
    .map(otherVersionNote);
}

/** What a new version would charge once these prices have gone out, which stand for late work in their rooms. */
function oncePriced(
  db: Database,
  change: ReportChange,
  prices: readonly ReportLine[],
): ReportChange[] {
  if (prices.length === 0 || !billsMore(change)) return [change];
  const anew = linesAnew(db, liveReport(db, change.id));
  const lines = withoutLateWork(anew, storedLines(db, change.id), prices);
  const priced = {...change, now: reportTotals(lines).billed};
  return isWorthReminding(Math.abs(lateSum(priced))) ? [priced] : [];
}

function otherVersionNote(change: ReportChange): string {
  const days = formatPeriod(change.period);
  if (billsMore(change)) {
    return `К отправленному отчёту за ${days} записано ещё на ${formatRub(lateSum(change))}. Своей строкой сюда не вписывайте: отправьте новую версию того отчёта.`;
  }
  if (change.isSaved) return Object.values(changeTexts(change)).join('. ');
  const [inReport, now] = changeSides(change);
  const otherwise = billsTooMuch(change) ? ', иначе заказчик заплатит лишнее' : '';
  const advice = capitalized(resendAdvice(change.now, 'отправьте её', change.crewsWait));
  return `Отчёт за ${days} ждёт новой версии: в нём ${inReport}, сейчас по учёту ${now}. ${advice}${otherwise}.`;
}

const isWork = ({kind}: ReportLine): boolean => kind === 'work';

const sourceOf = ({source_id}: ReportLine) => source_id;
const nameOf = ({name, unit}: ReportLine): string => [name, unit].join('\0');

/** Whether both bill as much of each work, told apart as `keyOf` does; a favour is none. */
function isBilledAlike(
  told: readonly ReportLine[],
  anew: readonly ReportLine[],
  keyOf: (line: ReportLine) => string | null | undefined,
): boolean {
  const [one, other] = [told, anew].map(lines => {
    const works = groupBy(
      lines.filter(line => isWork(line) && lineAmount(line.qty_billed, line.price_billed) > 0),
      line => keyOf(line) ?? '',
    );
    return [...works]
      .map(([key, own]) => [key, roundQty(own.reduce((sum, line) => sum + line.qty_billed, 0))])
      .sort()
      .join();
  });
  return one === other;
}

/** Whether the recorded work is no longer the same. */
function holdsOtherWork(held: readonly HeldLine[], recorded: readonly RecordedWork[]): boolean {
  const works = held.filter(isRecordedWork);
  return changesOfWork(works, recorded).some(sum => Math.abs(sum) >= ROUNDING + works.length);
}

/**
 * Whether the books have come down to what the bill had already: it reads the same, and covers them. A work that was
 * joined to another and parted again has a card of its own since.
 */
function isCorrectedToBill(told: readonly ReportLine[], anew: readonly ReportLine[]): boolean {
  // What was left out is billed later, however much it has become.
  const recorded = (lines: readonly ReportLine[]) =>
    sumKopecks(
      lines
        .filter(isWork)
        .map(line => lineAmount(Math.min(line.qty_fact, line.qty_billed), line.price_fact)),
    );
  const isAlike = [sourceOf, nameOf].some(keyOf => isBilledAlike(told, anew, keyOf));
  return isAlike && recorded(anew) <= recorded(told);
}

interface UsedMaterial {
  date: string;
  qty: number;
  cost: Money;
}

/** The user's own material that went into the object during these reports, tools by their uses. */
function recordedMaterial(db: Database, objectId: string, sent: readonly Report[]): UsedMaterial[] {
  const span = {
    from: sent[0]!.period_from,
    to: sent
      .map(report => report.period_to)
      .sort()
      .at(-1)!,
  };
  const writtenOff = periodWriteoffs(db, objectId, span)
    .filter(({is_reusable, cost}) => !is_reusable || cost > 0)
    .map(({date, qty, customer_qty, cost}) => ({date, qty: qty - customer_qty, cost}));
  const uses = db
    .select({date: materialUses.use_date, cost: materialUses.cost})
    .from(materialUses)
    .where(isUseOf(objectId, span))
    .all();
  return [...writtenOff, ...uses.map(use => ({...use, qty: 1}))].filter(({qty}) => qty > 0);
}

/** Whether the report could bill its material otherwise. What has no cost is billed at today's average. */
function hasOtherMaterial(held: readonly HeldLine[], used: readonly UsedMaterial[]): boolean {
  const recorded = held.filter(line => line.qty_fact > 0);
  const lines = recorded.filter(line => line.kind === 'material');
  // Older versions kept no trace of material that they left out.
  if (lines.length === 0 && recorded.some(line => line.source_id === null)) return false;
  const sum = (amounts: readonly number[]) => amounts.reduce((total, amount) => total + amount, 0);
  const qty = sum(lines.map(line => line.qty_fact));
  const cost = sum(lines.map(line => line.qty_fact * line.price_fact));
  return (
    used.some(use => use.cost === 0) ||
    Math.abs(qty - sum(used.map(use => use.qty))) > 1e-6 ||
    // The price of a line is rounded, and so half a kopeck off for each metre.
    Math.abs(cost - sum(used.map(use => use.cost))) > qty / 2 + used.length
  );
}

/** What has happened to the bill, and what to do about it. */
export function changeTexts(change: ReportChange): {title: string; note: string} {
  if (change.sentBeside) {
    return {
      title: `За ${formatPeriod(change.period)} отправлено два отчёта`,
      note: `Второй - за ${formatPeriod(change.sentBeside)}. Общие дни заказчик оплачивает один раз: отмените отправку лишнего. До этого долг посчитан только по последнему и может быть неверным.`,
    };
  }
  if (change.due) {
    const {asked, rest} = change.due;
    return {
      title: `В отчёте за ${formatPeriod(change.period)} прежняя сумма к оплате`,
      note: `У заказчика указано ${askedText(asked)}, а осталось ${formatRub(rest)} - ${resendAdvice(change.now, 'отправьте новую версию', change.crewsWait)}.`,
    };
  }
  if (change.isSaved) {
    return {
      title: `Отчёт за ${formatPeriod(change.period)} изменён после отправки`,
      note: `У заказчика прежняя версия - ${resendAdvice(change.now, 'отправьте новую', change.crewsWait)}.`,
    };
  }
  const [inReport, now] = changeSides(change);
  const advice = resendAdvice(change.now, 'пришлите заказчику новую версию', change.crewsWait);
  return {
    title: `Учёт за ${formatPeriod(change.period)} изменился после отправки отчёта`,
    note: `В отчёте ${inReport}, сейчас по учёту ${now}. Долг считается по отчёту - ${advice}.`,
  };
}

/** The two sides of the change, as they follow "в отчёте" and "по учёту". */
export function changeSides({inReport, now}: ReportChange): [inReport: string, now: string] {
  return inReport === now
    ? ['одни работы', 'другие на ту же сумму']
    : [formatRub(inReport), formatRub(now)];
}
