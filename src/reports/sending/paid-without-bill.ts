import {and, between, desc, eq, isNull} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {cashOps, outputs} from '#/db/schema/ledger';
import type {Money, Period, ReportLine} from '#/domain';
import {
  dayFrom,
  formatDate,
  formatRub,
  isBargain,
  isWorthReminding,
  kopecks,
  reportTotals,
  sumKopecks,
  upTo,
  wholeDue,
} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {isToldAsAdvance} from '#/ledger/money/refunds';
import {isJobOver, paidAsPrice, paidBeyondBills, paymentsIn} from '#/reports/editor/extras';
import {billedWork, linesToBill} from '#/reports/lines/never-billed';
import {billsTooMuch, changedReports, otherVersionsNotes} from '#/reports/lines/report-changes';
import type {Report} from '#/reports/records/records';
import {liveReport, overlappingReport, saveReport} from '#/reports/records/records';
import {acceptVerbally} from './sent-reports';

/** Whoever has work again after so many days has called for another job. */
const NEXT_JOB_AFTER = 14;

interface PaidJob {
  /** Its last day. */
  until: string;
  paid: Money;
  paidOn: string;
  /** By how much that is more than was recorded, or less where the price was agreed on the doorstep. */
  beyond: Money;
  /** As a bill of what was agreed on for it. */
  lines: ReportLine[];
}

/** An earlier job in the days of a new bill that the customer has paid for on the doorstep. */
export function paidWithoutBill(db: Database, objectId: string, period: Period): PaidJob | null {
  if (isBrigadeObject(db, objectId) || overlappingReport(db, objectId, period)) return null;
  const {from, to} = period;
  const {work_date: day, object_id, deleted_at} = outputs;
  const days = db
    .selectDistinct({day})
    .from(outputs)
    .where(and(eq(object_id, objectId), isNull(deleted_at), between(day, from, to)))
    .orderBy(desc(day))
    .all()
    .map(worked => worked.day);
  const at = days.findIndex((last, i) => i > 0 && dayFrom(last, NEXT_JOB_AFTER) <= days[i - 1]!);
  if (at < 0) return null;
  const [until, next] = [days[at]!, days[at - 1]!];
  const lines = linesToBill(db, objectId, {from, to: until});
  const {billed} = reportTotals(lines);
  const since = paymentsIn(db, objectId, {from: until, to: dayFrom(next, -1)});
  const aheadBy = (day: string) =>
    sumKopecks(since.flatMap(op => (op.op_date <= day && isToldAsAdvance(op) ? op.amount : [])));
  // What he has paid later may be ahead on the next job.
  const [closest] = [until, ...since.map(({op_date}) => op_date)]
    .map(paidOn => {
      return {paidOn, paid: kopecks(paidBeyondBills(db, objectId, paidOn) - aheadBy(paidOn))};
    })
    .sort((a, b) => Math.abs(a.paid - billed) - Math.abs(b.paid - billed));
  const {paid, paidOn} = closest!;
  const work = billedWork(lines);
  // He may have paid for the work alone.
  const due = wholeDue({sent: 0, work, added: kopecks(billed - work), received: paid});
  const isOver = isJobOver(db, objectId, {from, to: until});
  const isLess = isWorthReminding(due - paid);
  const beyond = isLess
    ? kopecks(paid - billed)
    : paidAsPrice(db, objectId, {paid, billed, isOver, paidOn});
  const isAhead = isWorthReminding(paid - billed) && beyond === 0;
  const isOpen = isLess && !(isOver && isBargain(paid, billed));
  if (!isWorthReminding(paid) || isOpen || isAhead) return null;
  // The rest may have come with the next job.
  if (isLess && !isWorthReminding(owedFor(db, objectId, period))) return null;
  return {until, paid, paidOn, beyond, lines: [...lines, ...upTo(paid, billed)]};
}

/** What is still to be paid of all that a bill of these days would charge. */
const owedFor = (db: Database, objectId: string, period: Period): Money =>
  kopecks(reportTotals(linesToBill(db, objectId, period)).billed - paidBeyondBills(db, objectId));

export function paidJobNote({until, paid, beyond}: PaidJob): string {
  const [day, sum] = [formatDate(until), formatRub(paid)];
  if (beyond < 0) {
    return `За работы по ${day} заказчик заплатил ${sum}, на ${formatRub(-beyond)} меньше, чем записано. Если столько и договорились, нажмите «Провести отдельно», иначе разница останется его долгом.`;
  }
  return beyond > 0
    ? `За работы по ${day} заказчик заплатил ${sum}, на ${formatRub(beyond)} больше, чем записано. Если это цена за всё, нажмите «Провести отдельно», иначе лишнее зачтётся за новую работу.`
    : `Работы по ${day} заказчик уже оплатил без отчёта: ${sum}. Нажмите «Провести отдельно»: если просто убрать их отсюда, эти деньги зачтутся за новую работу.`;
}

/** What a bill of these days may charge once more: it was paid on the doorstep, or another bill still has it. */
export function chargedAlready(db: Database, {id, object_id}: Report, days: Period): string[] {
  const job = paidWithoutBill(db, object_id, days);
  // Of several that become less, any can go out first.
  const isLess = changedReports(db, object_id, id).some(billsTooMuch);
  const others = isLess ? [] : otherVersionsNotes(db, object_id, days, billsTooMuch);
  return [...(job ? [paidJobNote(job)] : []), ...others];
}

/** Gives that job a bill of its own, paid by what was paid for it; a draft of its days goes on from the next one. */
export function billPaidJob(
  db: Database,
  objectId: string,
  period: Period,
  deps: ServiceDeps,
  draftId?: string,
): void {
  db.transaction(tx => {
    const job = paidWithoutBill(tx, objectId, period);
    if (!job) return;
    const {until, paid, paidOn, lines} = job;
    const days = {from: period.from, to: until};
    const report_id = acceptVerbally(tx, {objectId, period: days, lines}, deps);
    // The draft was made first, and would be paid first.
    const payments = paymentsIn(tx, objectId, {from: '0001-01-01', to: paidOn}).filter(
      op =>
        (op.report_id === null || op.report_id === draftId) &&
        !(op.op_date >= until && isToldAsAdvance(op)),
    );
    let left = paid;
    for (const {id, amount} of payments) {
      if (left <= 0) break;
      changeRow(tx, cashOps, id, {report_id, updated_at: deps.now()});
      left -= amount;
    }
    const goesOn = draftId && liveReport(tx, draftId).period_to > until;
    if (goesOn) saveReport(tx, draftId, {period_from: dayFrom(until, 1)}, deps);
  });
}
