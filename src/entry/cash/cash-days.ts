import type {Database} from '#/db/database';
import type {Money} from '#/domain';
import {
  formatMonth,
  formatRub,
  groupBy,
  inLine,
  kopecks,
  OBJECT_STATUSES,
  sumKopecks,
} from '#/domain';
import {cashCategoryLabel} from '#/ledger/labels';
import type {CashOp} from '#/ledger/money/cash';
import {cashDates, listCashOps} from '#/ledger/money/cash';
import {listObjects} from '#/ledger/objects/objects';
import type {MonthView} from '#/ui/dates/calendar-month';
import {laterMonths, monthRange, monthsAround} from '#/ui/dates/calendar-month';

export type CashMonth = ReturnType<typeof readCashMonth>;

/** To the query builder: no limit. */
const ALL = -1;

/** Every operation of the month is listed: an older one could be reached nowhere else. */
export function readCashMonth(db: Database, view: MonthView, now: Date) {
  return {
    title: `ДДС · ${formatMonth(new Date(view.year, view.month, 1))}`,
    around: monthsAround(view, now, cashDates(db, laterMonths(now))),
    ops: listCashOps(db, {period: monthRange(view)}, ALL),
    names: new Map(listObjects(db, OBJECT_STATUSES).map(({id, name}) => [id, name])),
  };
}

interface CashDay {
  date: string;
  /** What came in less what went out, with its sign. */
  balance: string;
  ops: CashOp[];
}

/** An operation that is about to be deleted under this key goes at once, also the payment of a purchase. */
export function withoutDeleted(ops: readonly CashOp[], deletingKey: string | undefined): CashOp[] {
  return ops.filter(
    ({id, purchase_id}) =>
      deletingKey !== `cash-${id}` && !(purchase_id && deletingKey === `purchase-${purchase_id}`),
  );
}

export function cashTotal(ops: readonly CashOp[], kind: CashOp['kind']): Money {
  return sumKopecks(ops.filter(op => op.kind === kind).map(op => op.amount));
}

/** The operations by day, in their own order. */
export function cashDays(ops: readonly CashOp[]): CashDay[] {
  return [...groupBy(ops, op => op.op_date)].map(([date, ofDay]) => ({
    date,
    balance: signed(kopecks(cashTotal(ofDay, 'in') - cashTotal(ofDay, 'out'))),
    ops: ofDay,
  }));
}

function signed(amount: Money): string {
  return (amount > 0 ? '+' : '') + formatRub(amount);
}

export function cashLine(
  {kind, category, amount, object_id, note}: CashOp,
  names: ReadonlyMap<string, string>,
) {
  return {
    title: cashCategoryLabel(category),
    subtitle: inLine(names.get(object_id ?? ''), note) || null,
    right: signed(kind === 'in' ? amount : -amount),
  };
}
