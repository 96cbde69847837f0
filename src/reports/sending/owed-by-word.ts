import {and, between, eq, gte, lte, ne, not} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasAny, hasLive} from '#/db/has-rows';
import {outputs} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import type {Money, Period} from '#/domain';
import {
  dayFrom,
  formatPeriod,
  formatRub,
  isWithin,
  kopecks,
  localDay,
  reportTotals,
} from '#/domain';
import {billedOn} from '#/ledger/bills/billed-on';
import type {CountedReport} from '#/ledger/bills/billing';
import {reportPayments} from '#/ledger/bills/billing';
import {DAYS_APART} from '#/ledger/buying/booked-before';
import {hasPriceForAll, sentReportOf} from '#/ledger/bills/sent-report-warning';
import {storedLines} from '#/ledger/bills/stored-lines';
import {workTypes} from '#/ledger/output/norm-material';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import type {Output, OutputInput} from '#/ledger/output/outputs';
import {createOutput} from '#/ledger/output/outputs';
import {recordNow} from '#/ledger/trash/versions';
import {changedReports, draftToStore} from '#/reports/lines/report-changes';
import type {SentPeriod} from '#/reports/records/records';
import {
  firstDay,
  isLiveReportOf,
  liveReport,
  saveReport,
  saveSentEdits,
  sentPeriods,
} from '#/reports/records/records';
import {dropGoneWork} from './price-for-all';

interface OwedByWord {
  bill: SentPeriod;
  owed: Money;
  /** It stays, whatever is recorded, until all of its work is gone. */
  isForAll: boolean;
}

/** The bill of this work that follows its records down by itself: nothing of it went out, and it isn't paid. */
function owedByWord(db: Database, outputId: string): OwedByWord | null {
  const objectId = getOutputForEdit(db, outputId)?.output.object_id;
  const bill = sentReportOf(db, objectId, billedOn(db, outputId) ?? '');
  if (!bill || liveReport(db, bill.id).format !== 'verbal') return null;
  const {status, billed, paid} = reportPayments(db, bill.objectId).get(bill.id)!;
  // What else has changed is charged only once the user says so.
  const isOther = changedReports(db, bill.objectId, bill.id).length > 0;
  if (status === 'paid' || isOther) return null;
  return {bill, owed: kopecks(billed - paid), isForAll: hasPriceForAll(db, bill)};
}

/** To be shown before such work is changed or deleted. */
export function owedByWordWarning(db: Database, outputId: string): string | null {
  const found = owedByWord(db, outputId);
  if (!found) return null;
  const {bill, owed, isForAll} = found;
  const [ifLess, other] = isForAll
    ? ['Если уберёте всё, за что заказчик ещё должен', 'От другой правки цена за всё не изменится']
    : [
        `Заказчик должен за него ещё ${formatRub(owed)}: если убавите не больше`,
        'После другой правки откройте отчёт и отправьте новую версию',
      ];
  return (
    `Запись входит в отчёт за ${formatPeriod(bill)}, принятый на словах. ` +
    `${ifLess}, отчёт и долг уменьшатся сами. ${other}.`
  );
}

/** Changes a record of work or deletes it. Its bill goes along to another day, and what is owed by word is lowered. */
export function changeWork(
  db: Database,
  outputId: string,
  change: (tx: Database) => void,
  deps: ServiceDeps,
): void {
  db.transaction(tx => {
    const before = getOutputForEdit(tx, outputId)?.output;
    const objectId = before?.object_id;
    const found = owedByWord(tx, outputId);
    change(tx);
    const now = getOutputForEdit(tx, recordNow(tx, 'output', outputId))?.output;
    if (before && now) takeBillAlong(tx, before, now, deps);
    if (objectId && !(found && lowerBill(tx, found, deps))) dropGoneWork(tx, objectId, deps);
  });
}

/** Enters work. What was deleted, to be entered anew for its right day, has left its bill to it. */
export function enterWork(tx: Database, input: OutputInput, deps: ServiceDeps): string {
  const entered = createOutput(tx, input, deps);
  const {output, items} = getOutputForEdit(tx, entered)!;
  const {object_id, work_date, deleted_at} = outputs;
  const types = new Set(workTypes(tx, items).values());
  const left = sentPeriods(tx, output.object_id).find(({id, from, to}) => {
    const isOfBill = and(eq(object_id, output.object_id), between(work_date, from, to));
    const isNear = isWithin(output.work_date, {
      from: dayFrom(from, -DAYS_APART),
      to: dayFrom(to, DAYS_APART),
    });
    // What was done only after that is another job.
    const isGone = and(isOfBill, gte(deleted_at, output.work_date));
    return (
      isNear &&
      !hasLive(tx, outputs, isOfBill) &&
      hasAny(tx, outputs, isGone) &&
      storedLines(tx, id).some(({source_id}) => source_id && types.has(source_id))
    );
  });
  if (left) takeBillAlong(tx, {...output, work_date: left.from}, output, deps);
  return entered;
}

/** Left behind, it would hold nothing, and its work be billed once more. What the customer has may name the old days. */
function takeBillAlong(tx: Database, before: Output, now: Output, deps: ServiceDeps): void {
  const {object_id: objectId, work_date: was} = before;
  const bill = sentReportOf(tx, objectId, was);
  if (now.object_id !== objectId || now.work_date === was || !bill) return;
  const day = now.work_date;
  // What is done later on the days that it has left is another job, as it is between them and its day: rooms go one by
  // one, and a mistyped month is put right.
  const worked = recordedDays(tx, objectId, bill);
  const isLeft = !worked.includes(was);
  const from = isLeft && was === bill.from ? (worked[0] ?? dayFrom(was, 1)) : bill.from;
  const to = isLeft && was === bill.to ? (worked.at(-1) ?? dayFrom(was, -1)) : bill.to;
  const days = from > to ? [day] : [from, day, to].sort();
  const period = {from: days[0]!, to: days.at(-1)!};
  // A mistyped month would leave nothing to bill until then.
  if (day > localDay(deps.now()) || !isFree(tx, bill, period, now)) return;
  saveReport(tx, bill.id, {period_from: period.from, period_to: period.to}, deps);
}

/** The days on which the object has work or material. */
function recordedDays(tx: Database, objectId: string, {from, to}: Period): string[] {
  const day = firstDay(tx, objectId, from);
  if (!day || day > to) return [];
  return [day, ...recordedDays(tx, objectId, {from: dayFrom(day, 1), to})];
}

/** Whether the bill can have these days with the work: no other has them, and nothing else of theirs has yet to be billed. */
function isFree(tx: Database, bill: CountedReport, days: Period, work: Output): boolean {
  const {from, to} = days;
  const {object_id, work_date, id} = outputs;
  const isAdded = and(between(work_date, from, to), not(between(work_date, bill.from, bill.to)));
  const {period_from, period_to} = reports;
  const isShared = and(lte(period_from, to), gte(period_to, from), ne(reports.id, bill.id));
  return (
    !hasLive(tx, outputs, and(eq(object_id, bill.objectId), isAdded, ne(id, work.id))) &&
    // Material of its own day may be its.
    recordedDays(tx, bill.objectId, days).every(
      day => day === work.work_date || isWithin(day, bill),
    ) &&
    !hasAny(tx, reports, and(isLiveReportOf(bill.objectId), isShared))
  );
}

/** Tells whether anything is left of it that costs less. */
function lowerBill(tx: Database, {bill, owed, isForAll}: OwedByWord, deps: ServiceDeps): boolean {
  if (isForAll) return false;
  const report = liveReport(tx, bill.id);
  const lines = draftToStore(tx, report);
  const {billed} = reportTotals(lines);
  const less = kopecks(report.total_billed - billed);
  if (billed <= 0 || less <= 0 || less > owed) return false;
  saveSentEdits(tx, bill.id, lines, deps);
  return true;
}
