import type {SQL} from 'drizzle-orm';
import {and, eq, gt, isNotNull, isNull, lt, lte, max, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {cashOps} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import type {CashCategory, LineFigures, Money, Period, ReportLine} from '#/domain';
import {
  asCustomerReads,
  capitalized,
  dayFrom,
  formatPeriod,
  groupBy,
  isForAll,
  isRounding,
  isWorthReminding,
  kopecks,
  localDay,
  nameScore,
  namesSame,
  percentOfMaterial,
  reportTotals,
  roundMoney,
  speaksOfService,
  sumKopecks,
} from '#/domain';
import {linesStoredAt, storedLines} from '#/ledger/bills/stored-lines';
import type {CashOp} from '#/ledger/money/cash';
import {isReturn} from '#/ledger/money/refunds';
import {ancestors, standing} from '#/ledger/trash/versions';
import {liveReport, sentPeriods} from '#/reports/records/records';

const WITHOUT_WORDS = 'Прочие расходы';

/** Delivery is entered as fuel, too, and what was rented as a tool. */
const PERHAPS_CHARGED: CashCategory[] = ['other', 'fuel', 'tools', 'consumables'];

interface Expense {
  id: string;
  /** What it was for, as a line of a bill says it. */
  name: string;
  isOfCustomers: boolean;
  date: string;
  enteredAt: string;
  amount: Money;
}

/** The operations on the object up to this day, as they stand in the books or stood in them at a moment. */
function cashOn(db: Database, objectId: string, to: string, which?: SQL, at?: string): CashOp[] {
  const {object_id, op_date, created_at, deleted_at} = cashOps;
  const stood =
    at === undefined
      ? isNull(deleted_at)
      : and(lte(created_at, at), or(isNull(deleted_at), gt(deleted_at, at)));
  return db
    .select()
    .from(cashOps)
    .where(and(eq(object_id, objectId), which, lte(op_date, to), stood))
    .all();
}

/** What was spent on it beside material. */
function expensesOn(db: Database, objectId: string, to: string, at?: string): Expense[] {
  const {kind, category, purchase_id} = cashOps;
  const isSpent = and(eq(kind, 'out'), isOneOf(category, PERHAPS_CHARGED), isNull(purchase_id));
  return cashOn(db, objectId, to, isSpent, at).flatMap(op => {
    const words = capitalized(op.note?.trim() ?? '');
    const isOfCustomers = speaksOfService(words);
    if (isReturn(words) || !(isOfCustomers || op.category === 'other')) return [];
    const {id, op_date: date, created_at: enteredAt, amount} = op;
    const name = asCustomerReads(words) || WITHOUT_WORDS;
    return {id, name, isOfCustomers, date, enteredAt, amount};
  });
}

const costOf = (ops: readonly Pick<CashOp, 'amount'>[]): Money =>
  sumKopecks(ops.map(({amount}) => amount));

const isExtra = ({kind}: Pick<ReportLine, 'kind'>) => kind === 'extra';

/** He may have charged it in the very words of its comment. */
const isNamed = (line: LineFigures, name: string) => asCustomerReads(line.name) === name;

const chargedFor = (lines: readonly ReportLine[], name: string): Money =>
  reportTotals(lines.filter(line => isExtra(line) && isNamed(line, name))).billed;

const LAST_DAY = '~';

/** When the last report was begun, and one last went out, of those before a day. */
function lastSent(db: Database, objectId: string, day = LAST_DAY) {
  const {created_at, edited_at, sent_at, period_to} = reports;
  const isSent = and(isNotNull(sent_at), isNull(reports.deleted_at), lt(period_to, day));
  return db
    .select({begun: max(created_at), sent: max(sql<string>`coalesce(${edited_at}, ${sent_at})`)})
    .from(reports)
    .where(and(eq(reports.object_id, objectId), isSent))
    .get()!;
}

/**
 * Those on the object at a moment. An expense that is given its object takes its earlier versions along: where a correction
 * changed nothing else, the old one had stood elsewhere.
 */
function stoodOn(db: Database, objectId: string, moment: string): Expense[] {
  const then = expensesOn(db, objectId, LAST_DAY, moment);
  const ids = then.map(({id}) => id);
  const elsewhere = db
    .values<[string]>(
      sql`SELECT old.id FROM cash_ops old
        JOIN cash_ops next ON next.created_at = old.deleted_at AND next.purchase_id IS NULL
        WHERE ${isOneOf(sql`old.id`, ids)}
        AND (next.object_id, next.category, next.amount, next.op_date, next.note)
        IS (old.object_id, old.category, old.amount, old.op_date, old.note)`,
    )
    .flat();
  return then.filter(({id}) => !elsewhere.includes(id));
}

/**
 * Those of the report's days, and of earlier ones what was entered since the last report was begun: a new version of an
 * earlier one offers no expenses. What a correction or the trash has made anew is new by what it has more.
 */
function newExpenses(db: Database, objectId: string, {from, to}: Period): Expense[] {
  const {begun, sent} = lastSent(db, objectId);
  const entered = expensesOn(db, objectId, to).filter(
    ({date, enteredAt}) => date >= from || enteredAt > (begun ?? ''),
  );
  const late = entered.flatMap(({id, date}) => (date < from ? id : []));
  if (late.length === 0 || !begun || !sent) return entered;
  const earlier = ancestors(db, 'cash', late);
  // A new version may have gone out while it was deleted by mistake.
  const stood = [begun, sent].map(moment => stoodOn(db, objectId, moment));
  return entered.map(one => {
    // It may have been corrected while that report was a draft.
    const isSame = ({id}: Expense) => id === one.id || earlier.get(one.id)?.has(id);
    const before = stood.map(then => costOf(then.filter(isSame)));
    return {...one, amount: kopecks(Math.max(0, one.amount - Math.min(...before)))};
  });
}

export interface Charge {
  name: string;
  amount: Money;
  isOfCustomers: boolean;
}

/**
 * How much of what was spent up to a day under a name the sent reports have yet to charge, whatever he has added to it.
 * Below zero they charge what was deleted since.
 */
function openUpTo(db: Database, objectId: string, to: string): (name: string) => Money {
  const all = expensesOn(db, objectId, to);
  const bills = sentPeriods(db, objectId)
    .filter(({from}) => from <= to)
    .map(({id}) => {
      const {edited_at, sent_at} = liveReport(db, id);
      const at = edited_at ?? sent_at!;
      return {at, lines: storedLines(db, id), spent: expensesOn(db, objectId, LAST_DAY, at)};
    })
    .sort((a, b) => (a.at < b.at ? -1 : 1));
  return name => {
    const costIn = (expenses: readonly Expense[]) =>
      costOf(expenses.filter(one => one.name === name));
    const charged = bills.reduce(
      (sum, {lines, spent}) =>
        Math.max(sum, Math.min(kopecks(sum + chargedFor(lines, name)), costIn(spent))),
      0,
    );
    return kopecks(costIn(all) - charged);
  };
}

/** A helper is paid day by day: who has left that out of the last report won't charge it in the next. */
function withoutLeftOut(
  db: Database,
  objectId: string,
  {from}: Period,
  charges: readonly Charge[],
): Charge[] {
  if (charges.length === 0) return [];
  const {begun} = lastSent(db, objectId);
  const passed = expensesOn(db, objectId, dayFrom(from, -1)).filter(
    ({name, enteredAt}) => name !== WITHOUT_WORDS && enteredAt <= (begun ?? ''),
  );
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
): Charge[][] {
  const spent = newExpenses(db, objectId, period);
  const ofAll = lines.filter(line => isExtra(line) && !spent.some(({name}) => isNamed(line, name)));
  const left = groupBy(
    spent.filter(({name}) => !ofAll.some(line => nameScore(name, line.name) > 0)),
    ({name}) => name,
  );
  // With each key that is typed in a report, few have any.
  const isLate = ({date}: Expense) => date < period.from;
  const open = spent.some(isLate) ? openUpTo(db, objectId, dayFrom(period.from, -1)) : () => 0;
  const charges = Array.from(left, ([name, expenses]) => {
    // What was deleted and entered anew was charged, too.
    const late = Math.max(0, Math.min(costOf(expenses.filter(isLate)), open(name)));
    const ofDays = costOf(expenses.filter(one => !isLate(one)));
    const amount = kopecks(late + ofDays - chargedFor(lines, name));
    return {name, amount, isOfCustomers: expenses.some(one => one.isOfCustomers)};
  }).filter(({amount}) => isWorthReminding(amount));
  const others = withoutLeftOut(
    db,
    objectId,
    period,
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
  const isPayment = eq(cashOps.category, 'customer_payment');
  const paid = (moment?: string) => costOf(cashOn(db, objectId, localDay(at), isPayment, moment));
  const then = paid(at);
  const less = kopecks(then - paid());
  if (less <= 0) return 0;
  const earlier = sentPeriods(db, objectId).filter(({to}) => to < from);
  const billed = sumKopecks([
    reportTotals(lines).billed,
    ...earlier.map(({id}) => liveReport(db, id).total_billed),
  ]);
  return isRounding(Math.max(0, billed - then)) ? less : 0;
}

/** The expenses for which a sum under their name was charged with these days at a moment, as they were then. */
function chargedBy(
  db: Database,
  objectId: string,
  {from, to}: Period,
  at: string,
): (name: string, billed: Money) => Expense[] {
  const then = expensesOn(db, objectId, to, at);
  const {begun} = lastSent(db, objectId, from);
  return (name, billed) => {
    const called = then.filter(one => one.name === name);
    const ofDays = called.filter(({date}) => date >= from);
    // Late ones were charged with them where it comes to more.
    if (billed <= costOf(ofDays)) return ofDays;
    const offered = called.filter(one => one.date >= from || one.enteredAt > (begun ?? ''));
    return offered.length > 0 ? offered : called;
  };
}

const standingOf = (db: Database, expenses: readonly Expense[]): string[] =>
  standing(
    db,
    'cash',
    expenses.map(({id}) => id),
  );

/**
 * A charge that bears the name of an expense follows it from this moment on when that becomes less or leaves the
 * object: the customer would pay for it on. What it becomes more is offered to him. So does a price for everything follow
 * what was paid. Gives the charges with their prices.
 */
export function loweredCharges<Line extends LineFigures>(
  db: Database,
  objectId: string,
  period: Period,
  lines: readonly Line[],
  at: string | undefined,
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
  const now = expensesOn(db, objectId, period.to);
  const expensesOf = chargedBy(db, objectId, period, at);
  const lastDay = sentPeriods(db, objectId).at(-1)?.to ?? period.to;
  for (const [name, lines] of groupBy(charges, line => asCustomerReads(line.name))) {
    const {billed} = reportTotals(lines);
    const charged = expensesOf(name, billed);
    const heirs = standingOf(db, charged);
    const before = costOf(charged);
    const kept = costOf(now.filter(({id}) => heirs.includes(id)));
    if (kept >= before) continue;
    // It may have been deleted and entered anew, unless another report has charged that.
    const isAnew = (one: Expense) =>
      one.name === name && one.enteredAt > at && !heirs.includes(one.id);
    const anew = costOf(now.filter(isAnew));
    const open = anew > 0 ? openUpTo(db, objectId, lastDay)(name) : 0;
    const cost = Math.max(kept, Math.min(kept + anew, before + Math.min(0, open)));
    let tooMuch = billed - roundMoney((billed * cost) / before);
    // What was charged when it became more is the last line, and goes first.
    for (const line of [...lines].reverse()) {
      const own = reportTotals([line]).billed;
      const less = Math.min(own, tooMuch);
      if (less <= 0) continue;
      lowered.set(line, roundMoney((line.price_billed * (own - less)) / own));
      tooMuch -= less;
    }
  }
  return lowered;
}

/** To be shown before an expense is changed that the customer was sent a bill for. */
export function chargedExpenseWarning(
  db: Database,
  {id, object_id, op_date}: CashOp,
): string | null {
  if (!object_id) return null;
  const expense = expensesOn(db, object_id, op_date).find(one => one.id === id);
  if (!expense) return null;
  const bills = sentPeriods(db, object_id)
    .filter(({to}) => to >= op_date)
    .map(days => ({...days, charged: chargedFor(storedLines(db, days.id), expense.name)}))
    .filter(({charged}) => charged > 0);
  // A late one went out with a later report than that of its day.
  const holdsIt = ({charged, ...days}: (typeof bills)[number]) => {
    const expensesOf = chargedBy(db, object_id, days, linesStoredAt(db, days.id)!);
    return standingOf(db, expensesOf(expense.name, charged)).includes(id);
  };
  const bill = bills.find(holdsIt) ?? bills[0];
  return bill
    ? `Расход выставлен заказчику в отчёте за ${formatPeriod(bill)}. Если он станет меньше или уйдёт с объекта, отправьте новую версию (на карточке объекта появится напоминание).`
    : null;
}
