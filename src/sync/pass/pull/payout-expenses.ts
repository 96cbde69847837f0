import type {SQL} from 'drizzle-orm';
import {and, eq, inArray, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {cashOps} from '#/db/schema/ledger';
import {teamPayouts} from '#/db/schema/team';
import {deletePayoutCash} from '#/ledger/money/payout-cash';
import type {WireRecord} from '#/server/formats/team-records';
import type {Slice} from './slices';

export function isPayoutExpense({entity, data}: WireRecord): boolean {
  return entity === 'cash_ops' && data.category === 'brigade_payout';
}

/** Those payouts' expenses that the books have, deleted ones too. */
function expensesOf(db: Database, payouts: SQL | undefined): string[] {
  return db
    .select({id: cashOps.id})
    .from(teamPayouts)
    .innerJoin(cashOps, eq(cashOps.id, teamPayouts.cash_op_id))
    .where(payouts)
    .all()
    .map(({id}) => id);
}

/**
 * The expense of a payout follows the payout, which each device exchanges with the server by itself. Of
 * one that the phone knows the pull has nothing to say: two devices that have heard of the same change
 * have both written it down. Only a restored copy may lack the expense of a payout that the phone kept.
 */
export function withoutKnownPayouts(db: Database, slice: Slice): Slice {
  const ids = slice.records.filter(isPayoutExpense).map(({id}) => id);
  if (ids.length === 0) return slice;
  const followed = new Set(expensesOf(db, inArray(teamPayouts.cash_op_id, ids)));
  return {...slice, records: slice.records.filter(({id}) => !followed.has(id))};
}

/**
 * What a pull has brought to such a copy may belong to a payout that was cancelled since. Capture must be
 * on, since the server has it as standing.
 */
export function deleteCancelledExpenses(db: Database, deps: ServiceDeps): void {
  const isCancelled = inArray(teamPayouts.status, ['cancelled', 'cancel_queued']);
  for (const id of expensesOf(db, and(isCancelled, isNull(cashOps.deleted_at)))) {
    deletePayoutCash(db, id, deps.now());
  }
}
