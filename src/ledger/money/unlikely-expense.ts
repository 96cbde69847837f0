import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {cashOps} from '#/db/schema/ledger';
import {formatRub} from '#/domain';
import {cashCategoryLabel} from '#/ledger/labels';
import type {CashInput} from './cash';

/** A repair costs more than a visit to the petrol station, but not so many times the dearest: there is a digit too many. */
const MOST_TIMES = 5;
/** Fewer expenses don't tell what is usual. */
const KNOWN_EXPENSES = 3;

/** What to ask before a new expense is booked that is far above all others of its category. */
export function unlikelyExpense(
  db: Database,
  {kind, category, amount}: Pick<CashInput, 'kind' | 'category' | 'amount'>,
): string | null {
  if (kind !== 'out') return null;
  const isSame = and(eq(cashOps.kind, kind), eq(cashOps.category, category));
  const known = db
    .select({amount: cashOps.amount})
    .from(cashOps)
    .where(and(isSame, isNull(cashOps.deleted_at)))
    .all()
    .map(op => op.amount);
  const most = Math.max(...known);
  if (known.length < KNOWN_EXPENSES || amount <= MOST_TIMES * most) return null;
  return `«${cashCategoryLabel(category)}»: ${formatRub(amount)}, а больше ${formatRub(most)} за раз ещё не было.`;
}
