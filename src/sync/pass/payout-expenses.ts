import {inArray} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {teamPayouts} from '#/db/schema/team';
import type {RemoteRecord} from '#/server/formats/team-records';
import type {Slice} from './intake';

/**
 * The expense of a payout follows the payout, which each device exchanges with the server by itself. Of
 * one that the phone knows the pull has nothing to say: two devices that have heard of the same change
 * have both written it down.
 */
export function withoutKnownPayouts(db: Database, slice: Slice): Slice {
  if (slice.entity !== 'cash_ops') return slice;
  const isExpense = ({data}: RemoteRecord) => data.category === 'brigade_payout';
  const ids = slice.records.filter(isExpense).map(({id}) => id);
  if (ids.length === 0) return slice;
  const {cash_op_id} = teamPayouts;
  const known = db.select({cash_op_id}).from(teamPayouts).where(inArray(cash_op_id, ids)).all();
  const followed = new Set(known.map(payout => payout.cash_op_id));
  return {...slice, records: slice.records.filter(({id}) => !followed.has(id))};
}
