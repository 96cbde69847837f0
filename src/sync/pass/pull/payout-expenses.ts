import {inArray} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {teamPayouts} from '#/db/schema/team';
import type {WireRecord} from '#/server/formats/team-records';
import type {Slice} from './slices';

export function isPayoutExpense({entity, data}: WireRecord): boolean {
  return entity === 'cash_ops' && data.category === 'brigade_payout';
}

/**
 * The expense of a payout follows the payout, which each device exchanges with the server by itself. Of
 * one that the phone knows the pull has nothing to say: two devices that have heard of the same change
 * have both written it down.
 */
export function withoutKnownPayouts(db: Database, slice: Slice): Slice {
  const ids = slice.records.filter(isPayoutExpense).map(({id}) => id);
  if (ids.length === 0) return slice;
  const {cash_op_id} = teamPayouts;
  const known = db.select({cash_op_id}).from(teamPayouts).where(inArray(cash_op_id, ids)).all();
  const followed = new Set(known.map(payout => payout.cash_op_id));
  return {...slice, records: slice.records.filter(({id}) => !followed.has(id))};
}
