import {and, between, desc, eq, gte, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {cashOps, purchases} from '#/db/schema/ledger';
import type {Money} from '#/domain';
import {aboutSum, dayFrom, kopecks} from '#/domain';
import {DAYS_APART} from '#/ledger/buying/booked-before';
import type {Purchase} from '#/ledger/buying/purchases';
import type {CashInput, CashOp} from './cash';

// Money back from a shop lowers the purchase. Entered as an income, too, it would count twice.

/** The purchase that was lowered by the sum of this income, or deleted, shortly before it came or since. */
export function loweredBy(
  db: Database,
  {kind, category, amount, op_date}: CashInput,
): Purchase | undefined {
  if (kind !== 'in' || category !== 'other') return undefined;
  const {created_at, deleted_at, doc_date, total} = purchases;
  // All versions and parts of a purchase were made when it was.
  const left = sql`(SELECT total(now.total) FROM purchases now
    WHERE now.created_at = ${created_at} AND now.deleted_at IS NULL)`;
  return db
    .select()
    .from(purchases)
    .where(
      and(
        gte(deleted_at, dayFrom(op_date, -DAYS_APART)),
        sql`${doc_date} <= ${op_date}`,
        between(sql`${total} - ${left}`, ...aboutSum(amount)),
      ),
    )
    .orderBy(desc(deleted_at))
    .limit(1)
    .all()[0];
}

/** The income that may be what the shop gave back, once the purchase costs only so much. */
export function incomeFor(
  db: Database,
  {total, doc_date}: Pick<Purchase, 'total' | 'doc_date'>,
  now: Money = 0,
): CashOp | undefined {
  const back = kopecks(total - now);
  if (back <= 0) return undefined;
  const {amount, category, deleted_at, kind, op_date} = cashOps;
  const isOther = and(eq(kind, 'in'), eq(category, 'other'), isNull(deleted_at));
  return db
    .select()
    .from(cashOps)
    .where(and(isOther, gte(op_date, doc_date), between(amount, ...aboutSum(back))))
    .orderBy(desc(op_date))
    .limit(1)
    .all()[0];
}
