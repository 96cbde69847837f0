import {and, count, desc, eq, isNull, lte} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {cashOps} from '#/db/schema/ledger';
import {repeatedId} from '#/domain';
import {readDismissed} from '#/ledger/dismissed-findings';
import type {CashInput} from './cash';

/**
 * Two helpers get the same day by day: when it was last paid, the user has said that it was really paid more often than
 * this day has it yet. What the day has only about so, or as a receipt or a payout, is this one told anew.
 */
export function isDailyExpense(
  db: Database,
  {kind, category, amount, op_date, object_id: place = null}: CashInput,
): boolean {
  const {op_date: date, object_id, purchase_id, deleted_at} = cashOps;
  const isOut = and(eq(cashOps.kind, 'out'), isNull(purchase_id), isNull(deleted_at));
  const isSame = and(eq(cashOps.category, category), eq(cashOps.amount, amount));
  const days = db
    .select({date, object_id, times: count()})
    .from(cashOps)
    .where(and(isOut, isSame, lte(date, op_date)))
    .groupBy(date, object_id)
    .orderBy(desc(date))
    .all();
  const today = days.find(one => one.date === op_date && one.object_id === place);
  const last = days.find(one => one.date < op_date)?.date;
  if (kind !== 'out' || !today) return false;
  const said = readDismissed(db);
  const target = {screen: 'payment', id: ''} as const;
  return days.some(
    one =>
      one.date === last &&
      one.times > today.times &&
      said.includes(repeatedId({...one, target, amount, name: category})),
  );
}
