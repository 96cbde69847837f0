import {and, count, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {cashOps} from '#/db/schema/ledger';
import type {CashInput} from './cash';

/** Two helpers get the same day by day: an earlier day has an expense more often than this one does yet. */
export function isDailyExpense(
  db: Database,
  {kind, category, amount, op_date, object_id = null}: CashInput,
): boolean {
  const {op_date: day, object_id: place, purchase_id, deleted_at} = cashOps;
  const isOut = and(eq(cashOps.kind, 'out'), isNull(purchase_id), isNull(deleted_at));
  const isSame = and(eq(cashOps.category, category), eq(cashOps.amount, amount));
  const days = db
    .select({day, place, times: count()})
    .from(cashOps)
    .where(and(isOut, isSame))
    .groupBy(day, place)
    .all();
  const today = days.find(one => one.day === op_date && one.place === object_id)?.times ?? 0;
  return kind === 'out' && days.some(one => one.day < op_date && one.times > today);
}
