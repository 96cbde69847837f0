import {and, eq, gt, isNotNull, isNull, lte, max, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {cashOps} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import type {LineFigures, Money, Period, ReportLine} from '#/domain';
import {
  asCustomerReads,
  formatPeriod,
  groupBy,
  isForAll,
  isRounding,
  isServiceName,
  isWorthReminding,
  kopecks,
  localDay,
  nameScore,
  namesSame,
  percentOfMaterial,
  reportTotals,
  roundMoney,
  sumKopecks,
} from '#/domain';
import {storedLines} from '#/ledger/bills/stored-lines';
import type {CashOp} from '#/ledger/money/cash';
import {liveReport, sentPeriods} from '#/reports/records/records';
import type {Expense} from './charged-expenses';
import {costOf, isExtra, settledCharges, WITHOUT_WORDS} from './charged-expenses';

/** What the customer has paid up to this day, as it stands in the books or stood in them at a moment. */
function paidUpTo(db: Database, objectId: string, to: string, at?: string): Money {
  const {object_id, category, op_date, created_at, deleted_at} = cashOps;
  const stood =
    at === undefined
      ? isNull(deleted_at)
      : and(lte(created_at, at), or(isNull(deleted_at), gt(deleted_at, at)));
  const isPayment = and(eq(object_id, objectId), eq(category, 'customer_payment'));
  const payments = db
    .select({amount: cashOps.amount})
    .from(cashOps)
    .where(and(isPayment, lte(op_date, to), stood))
    .all();
  return costOf(payments);
}

/** He may have charged it in the very words of its comment. */
const isNamed = (line: LineFigures, name: string) => asCustomerReads(line.name) === name;

const chargedFor = (lines: readonly ReportLine[], name: string): Money =>
  reportTotals(lines.filter(line => isExtra(line) && isNamed(line, name))).billed;

/** When the last report was begun, and one last went out. */
function lastSent(db: Database, objectId: string) {
  const {created_at, edited_at, sent_at} = reports;
  const isSent = and(isNotNull(sent_at), isNull(reports.deleted_at));
  return db
    .select({begun: max(created_at), sent: max(sql<string>`coalesce(${edited_at}, ${sent_at})`)})
    .from(reports)
    .where(and(eq(reports.object_id, objectId), isSent))
    .get()!;
}

/**
 * Those up to the last day of a report, each with what the sent ones have yet to charge of it. What they have left out is
 * offered no more, but for what it has become more since: a new version of an earlier one offers no expenses.
 */
export function openExpenses(db: Database, objectId: string, {from, to}: Period): Expense[] {
  const {spent, open} = settledCharges(db, objectId);
  const isLate = ({id, date}: Expense) => date < from && open.get(id)! > 0;
  const {begun, sent} = lastSent(db, objectId);
  // A new version may have gone out while it was deleted by mistake.
  const moments = begun && sent && spent.some(isLate) ? [begun, sent] : [];
  const before = moments.map(at => settledCharges(db, objectId, {at}).open);
  return spent
    .filter(({date}) => date <= to)
    .map(one => {
      const leftOut = isLate(one) ? before.map(then => then.get(one.id) ?? 0) : [];
      const passed = leftOut.length > 0 ? Math.min(...leftOut) : 0;
      return {...one, amount: kopecks(Math.max(0, open.get(one.id)! - passed))};
    });
}

export interface Charge {
  name: string;
  amount: Money;
  isOfCustomers: boolean;
  /** The one expense whose comment the customer would read. */
  commentOf?: string | undefined;
}

/** A helper is paid day by day: who has left that out of the last report won't charge it in the next. */
function withoutLeftOut(
  db: Database,
  objectId: string,
  passed: readonly Expense[],
  charges: readonly Charge[],
): Charge[] {
  if (charges.length === 0) return [];
  const bills = sentPeriods(db, objectId);
  return charges.filter(({name}) => {
    const days = passed.flatMap(one => (namesSame(one.name, name) ? one.date : []));
    const last = days.sort().at(-1);
    const isHis = (line: ReportLine) => isExtra(line) && namesSame(line.name, name);
    return !last || bills.some(({id, to}) => to >= last && storedLines(db, id).some(isHis));
  });
}

/**
 * The expenses that the customer may pay for, together those that are to be offered with one press. Without what the report
 * charges: a line that bears the name of one expense stands for that alone, any other one for all that it speaks of.
 */
export function unbilledExpenses(
  db: Database,
  objectId: string,
  period: Period,
  lines: readonly ReportLine[],
  spent: readonly Expense[] = openExpenses(db, objectId, period),
): Charge[][] {
  const ofAll = lines.filter(line => isExtra(line) && !spent.some(({name}) => isNamed(line, name)));
  const left = groupBy(
    spent.filter(
      ({name, amount}) => amount > 0 && !ofAll.some(line => nameScore(name, line.name) > 0),
    ),
    ({name}) => name,
  );
  const charges = Array.from(left, ([name, expenses]) => {
    const amount = kopecks(costOf(expenses) - chargedFor(lines, name));
    const isOfCustomers = expenses.some(one => one.isOfCustomers);
    const [one, ...others] = expenses;
    const isNoted = others.length === 0 && !isServiceName(name);
    return {name, amount, isOfCustomers, commentOf: isNoted ? one.id : undefined};
  }).filter(({amount}) => isWorthReminding(amount));
  const others = withoutLeftOut(
    db,
    objectId,
    spent.filter(
      ({name, date, amount}) => date < period.from && amount === 0 && name !== WITHOUT_WORDS,
    ),
    charges.filter(one => !one.isOfCustomers),
  );
  return [
    ...charges.filter(one => one.isOfCustomers).map(one => [one]),
    ...(others.length > 0 ? [others] : []),
  ];
}

/**
 * How much of what the customer had paid by this moment is gone, where that had covered these lines and all earlier
 * bills: nobody has agreed to a price by paying a part of it.
 */
function paidLess(
  db: Database,
  objectId: string,
  {from}: Period,
  lines: readonly LineFigures[],
  at: string,
): Money {
  const then = paidUpTo(db, objectId, localDay(at), at);
  const less = kopecks(then - paidUpTo(db, objectId, localDay(at)));
  if (less <= 0) return 0;
  const earlier = sentPeriods(db, objectId).filter(({to}) => to < from);
  const billed = sumKopecks([
    reportTotals(lines).billed,
    ...earlier.map(({id}) => liveReport(db, id).total_billed),
  ]);
  return isRounding(Math.max(0, billed - then)) ? less : 0;
}

/**
 * A charge that bears the name of an expense follows it from this moment on when that becomes less or leaves the
 * object: the customer would pay for it on. What it becomes more is offered to him. So does a price for everything follow
 * what was paid. Gives the charges with their prices.
 */
export function loweredCharges<Line extends LineFigures>(
  db: Database,
  {id, objectId, period}: {id: string | undefined; objectId: string; period: Period},
  lines: readonly Line[],
  at: string | undefined,
  readCharges = () => settledCharges(db, objectId, {draftId: id}).charges,
): Map<Line, Money> {
  const lowered = new Map<Line, Money>();
  const charges = lines.filter(line => isExtra(line) && percentOfMaterial(line) === null);
  if (!at || charges.length === 0) return lowered;
  // A correction makes a new operation, too. Mostly there was none, and home asks for every bill.
  const {object_id, deleted_at} = cashOps;
  if (!hasAny(db, cashOps, and(eq(object_id, objectId), gt(deleted_at, at)))) return lowered;
  const rounding = charges.find(line => isForAll(line) && line.price_billed > 0);
  const less = rounding ? paidLess(db, objectId, period, lines, at) : 0;
  if (rounding && less > 0) {
    lowered.set(rounding, kopecks(Math.max(0, rounding.price_billed - less)));
  }
  const byName = groupBy(charges, line => asCustomerReads(line.name));
  for (const {name, parts, kept} of readCharges().filter(({reportId}) => reportId === id)) {
    const own = byName.get(name) ?? [];
    const {billed} = reportTotals(own);
    const [before, left] = [costOf(parts), costOf(kept)];
    if (left >= before) continue;
    let tooMuch = billed - roundMoney((billed * left) / before);
    // What was charged when it became more is the last line, and goes first.
    for (const line of [...own].reverse()) {
      const sum = reportTotals([line]).billed;
      const less = Math.min(sum, tooMuch);
      if (less <= 0) continue;
      lowered.set(line, roundMoney((line.price_billed * (sum - less)) / sum));
      tooMuch -= less;
    }
  }
  return lowered;
}

/** To be shown before an expense is changed that the customer was sent a bill for. */
export function chargedExpenseWarning(db: Database, {id, object_id}: CashOp): string | null {
  if (!object_id) return null;
  const bills = settledCharges(db, object_id).charges.filter(({kept}) =>
    kept.some(part => part.id === id),
  );
  return bills.length > 0
    ? `Расход выставлен заказчику в отчёте за ${bills.map(formatPeriod).join(' и за ')}. Если он станет меньше или уйдёт с объекта, отправьте новую версию (на карточке объекта появится напоминание).`
    : null;
}
