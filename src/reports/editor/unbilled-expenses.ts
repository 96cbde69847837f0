import {and, between, eq, gt, gte, isNotNull, isNull, lt, lte, max, or} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {cashOps} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import type {Money, Period, ReportLine} from '#/domain';
import {
  capitalized,
  formatPeriod,
  formatRub,
  groupBy,
  inQuotes,
  isWorthReminding,
  kopecks,
  lineAmount,
  nameScore,
  reportTotals,
  sumKopecks,
} from '#/domain';
import {storedLines} from '#/ledger/bills/stored-lines';
import {getCashOp} from '#/ledger/money/cash';
import {isReturn} from '#/ledger/money/refunds';
import {ancestors} from '#/ledger/trash/versions';
import {isLiveReportOf, liveReport, periodOf, sentPeriods} from '#/reports/records/records';

/** Customers pay for these. All else may be a helper's pay, which is none of theirs, and is named at once. */
const OF_CUSTOMERS =
  /достав|подъ[её]м|погруз|разгруз|грузчик|манипулятор|мусор|контейнер|вывоз|аренд/iu;

const OTHER_EXPENSES = 'Прочие расходы';

const ALL_DAYS = {from: '', to: '~'};

/** What an expense is for, and under what a report names it. */
function calledFor(note: string | null) {
  const words = capitalized(note?.trim() ?? '');
  return {words, name: OF_CUSTOMERS.test(words) ? words : OTHER_EXPENSES};
}

interface Expense {
  /** Of a day before these. */
  isLate: boolean;
  enteredAt: string;
  words: string;
  /** Under which it is named. */
  name: string;
  amount: Money;
}

/**
 * What was spent on the object beside material in these days, and before them since the last report was begun: a new
 * version of an earlier one offers no expenses.
 */
function expensesFor(db: Database, objectId: string, {from, to}: Period, begun: string): Expense[] {
  const {id, op_date, note, created_at, deleted_at} = cashOps;
  const isLate = and(lt(op_date, from), gt(created_at, begun));
  const entered = db
    .select({id, op_date, note, created_at, amount: cashOps.amount})
    .from(cashOps)
    .where(
      and(
        ...[eq(cashOps.object_id, objectId), isNull(deleted_at)],
        ...[eq(cashOps.kind, 'out'), eq(cashOps.category, 'other')],
        or(between(op_date, from, to), isLate),
      ),
    )
    .all()
    .filter(op => !isReturn(op.note ?? ''));
  const late = entered.flatMap(op => (op.op_date < from ? op.id : []));
  const earlier = late.length > 0 ? ancestors(db, 'cash', late) : null;
  // A correction or the trash has made it anew: only what it has more since then is late.
  const amountThen = (version: string) => {
    const versions = [...(earlier?.get(version) ?? [])];
    if (versions.length === 0) return 0;
    const isHere = and(isOneOf(id, versions), eq(cashOps.object_id, objectId));
    const stoodThen = and(lte(created_at, begun), gt(deleted_at, begun));
    return db.select().from(cashOps).where(and(isHere, stoodThen)).get()?.amount ?? 0;
  };
  return entered.map(op => {
    const amount = kopecks(Math.max(0, op.amount - amountThen(op.id)));
    return {isLate: op.op_date < from, enteredAt: op.created_at, ...calledFor(op.note), amount};
  });
}

const extrasOf = (lines: readonly ReportLine[]) => lines.filter(({kind}) => kind === 'extra');

const chargedFor = (lines: readonly ReportLine[], names: readonly string[]): Money =>
  reportTotals(lines.filter(line => names.includes(line.name))).billed;

const costOf = (expenses: readonly Expense[]): Money =>
  sumKopecks(expenses.map(({amount}) => amount));

interface Sent {
  begun: string;
  sentAt: string;
  extras: ReportLine[];
}

/** The last begun first. */
const sentReports = (db: Database, objectId: string): Sent[] =>
  sentPeriods(db, objectId)
    .map(({id}) => {
      const {created_at: begun, edited_at, sent_at} = liveReport(db, id);
      return {begun, sentAt: edited_at ?? sent_at!, extras: extrasOf(storedLines(db, id))};
    })
    .sort((a, b) => (a.begun < b.begun ? 1 : -1));

/**
 * The expenses that the customer may pay for, by what it was spent on: delivery, a container for waste. Without what the
 * report charges: a line that bears the name of one expense stands for that alone, any other one for all that it speaks of.
 */
export function unbilledExpenses(
  db: Database,
  objectId: string,
  period: Period,
  lines: readonly ReportLine[],
): {name: string; words: string[]; amount: Money}[] {
  const isSent = and(isNotNull(reports.sent_at), isNull(reports.deleted_at));
  const last = db
    .select({begun: max(reports.created_at)})
    .from(reports)
    .where(and(eq(reports.object_id, objectId), isSent))
    .get();
  const spent = expensesFor(db, objectId, period, last?.begun ?? '~');
  // With each key that is typed in a report, few have any.
  const isAnyLate = spent.some(({isLate}) => isLate);
  const all = isAnyLate ? expensesFor(db, objectId, ALL_DAYS, '~') : [];
  const sent = isAnyLate ? sentReports(db, objectId) : [];
  const charged = extrasOf(lines);
  const ofAll = charged.filter(
    line => !spent.some(({name, words}) => [name, words].includes(line.name)),
  );
  const left = groupBy(
    spent.filter(({words}) => !ofAll.some(line => nameScore(words, line.name) > 0)),
    ({name}) => name,
  );
  return Array.from(left, ([name, expenses]) => {
    const words = [...new Set(expenses.flatMap(one => one.words || []))];
    const names = [name, ...words];
    const ofDays = expenses.filter(({isLate}) => !isLate);
    const late = expenses.filter(({isLate}) => isLate);
    const cost = costOf(all.filter(one => one.name === name));
    const open = Math.min(
      costOf(notInLast(late, names, sent[0])),
      cost - chargedInAll(sent, names),
    );
    const amount = kopecks(Math.max(0, open) + costOf(ofDays) - chargedFor(charged, names));
    return {name, words, amount};
  }).filter(({amount}) => isWorthReminding(amount));
}

/** What was deleted and entered anew was charged, too. */
const chargedInAll = (sent: readonly Sent[], names: readonly string[]): Money =>
  sumKopecks(sent.map(({extras}) => chargedFor(extras, names)));

/** Without what was entered, and charged as one sum, while the last report was a draft. */
function notInLast(late: readonly Expense[], names: readonly string[], last?: Sent) {
  const then = last ? late.filter(({enteredAt}) => enteredAt <= last.sentAt) : [];
  const isCharged = last?.extras.some(line => chargedFor([line], names) === costOf(then));
  return isCharged ? late.filter(one => !then.includes(one)) : late;
}

/** To be shown before an expense is changed that the customer may pay for: no report follows it. */
export function chargedExpenseWarning(db: Database, id: string): string | null {
  const {kind, category, object_id, op_date, note} = getCashOp(db, id);
  if (kind !== 'out' || category !== 'other' || !object_id) return null;
  const {words, name} = calledFor(note);
  const isNamed = (line: ReportLine) =>
    line.qty_billed > 0 && (line.name === name || nameScore(words, line.name) > 0);
  const charges = db
    .select()
    .from(reports)
    .where(and(isLiveReportOf(object_id), gte(reports.period_to, op_date)))
    .orderBy(reports.period_to)
    .all()
    .flatMap(report => {
      const line = extrasOf(storedLines(db, report.id)).find(isNamed);
      return line ? [{report, line}] : [];
    });
  const [charge] = charges;
  if (!charge) return null;
  const {report, line} = charge;
  const sum = formatRub(lineAmount(line.qty_billed, line.price_billed));
  const again = report.sent_at === null ? '' : ' и отправьте новую версию';
  return `В отчёте за ${formatPeriod(periodOf(report))} заказчику выставлено ${inQuotes(line.name)} на ${sum}. Если в этой сумме и этот расход, после правки исправьте её${again}.`;
}
