import {and, between, desc, eq, gt, isNotNull, isNull, lt, lte, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {cashOps} from '#/db/schema/ledger';
import {reports} from '#/db/schema/records';
import type {Money, Period, ReportLine} from '#/domain';
import {
  capitalized,
  groupBy,
  isWorthReminding,
  kopecks,
  nameScore,
  reportTotals,
  sumKopecks,
} from '#/domain';
import {storedLines} from '#/ledger/bills/stored-lines';
import {isReturn} from '#/ledger/money/refunds';
import {ancestors} from '#/ledger/trash/versions';

/** Customers pay for these. All else may be a helper's pay, which is none of theirs, and is named at once. */
const OF_CUSTOMERS =
  /достав|подъ[её]м|погруз|разгруз|грузчик|манипулятор|мусор|контейнер|вывоз|аренд/iu;

const OTHER_EXPENSES = 'Прочие расходы';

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
  const amountThen = (version: string) =>
    db
      .select({amount: cashOps.amount})
      .from(cashOps)
      .where(
        and(
          isOneOf(id, [...(earlier?.get(version) ?? [])]),
          ...[lte(created_at, begun), gt(deleted_at, begun), eq(cashOps.object_id, objectId)],
        ),
      )
      .get()?.amount ?? 0;
  return entered.map(op => {
    const words = capitalized(op.note?.trim() ?? '');
    const name = OF_CUSTOMERS.test(words) ? words : OTHER_EXPENSES;
    const amount = kopecks(Math.max(0, op.amount - amountThen(op.id)));
    return {isLate: op.op_date < from, enteredAt: op.created_at, words, name, amount};
  });
}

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
  const [last] = db
    .select({
      id: reports.id,
      begun: reports.created_at,
      sentAt: sql<string>`coalesce(${reports.edited_at}, ${reports.sent_at})`,
    })
    .from(reports)
    .where(and(eq(reports.object_id, objectId), isSent))
    .orderBy(desc(reports.created_at))
    .limit(1)
    .all();
  const spent = expensesFor(db, objectId, period, last?.begun ?? '~');
  const extrasOf = (some: readonly ReportLine[]) => some.filter(({kind}) => kind === 'extra');
  const sumOf = (some: readonly ReportLine[]) => reportTotals(some).billed;
  const charged = extrasOf(lines);
  const ofOne = (line: ReportLine) =>
    spent.some(({name, words}) => [name, words].includes(line.name));
  const ofAll = charged.filter(line => !ofOne(line));
  // It may have been entered and charged while the last report was a draft.
  const before = last ? extrasOf(storedLines(db, last.id)) : [];
  const isChargedBefore = ({isLate, enteredAt, name, words, amount}: Expense) =>
    isLate &&
    enteredAt <= last!.sentAt &&
    before.some(line => [name, words].includes(line.name) && sumOf([line]) === amount);
  const left = groupBy(
    spent.filter(
      one => !ofAll.some(line => nameScore(one.words, line.name) > 0) && !isChargedBefore(one),
    ),
    ({name}) => name,
  );
  return Array.from(left, ([name, ops]) => {
    const words = [...new Set(ops.flatMap(op => op.words || []))];
    const own = charged.filter(line => [name, ...words].includes(line.name));
    return {name, words, amount: kopecks(sumKopecks(ops.map(op => op.amount)) - sumOf(own))};
  }).filter(({amount}) => isWorthReminding(amount));
}
