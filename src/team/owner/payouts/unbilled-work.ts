import {sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {teamInbox} from '#/db/schema/team';
import type {Money} from '#/domain';
import {compensablePurchase} from '#/ledger/crews/potential';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {requestLabor} from '#/team/owner/apply/labor';
import {termsOf} from '#/team/owner/apply/request-terms';
import {viewsWhere} from '#/team/owner/inbox/stored-requests';

/** What a crew has coming on one object. */
export interface CrewWork {
  member_id: string;
  object_id: string;
  amount: Money;
}

const {status, view} = teamInbox;

/** Accepted, and in no report of the crew. */
const IS_UNBILLED = sql`case when ${status} in ('approved', 'applied') and json_valid(${view})
  then ${view} ->> 'report_id' is null end`;

export function unbilledWork(db: Database): CrewWork[] {
  return viewsWhere(db, IS_UNBILLED).flatMap(request => {
    const {member_id, object_id} = request;
    const amount = crewsShare(request);
    return object_id && amount > 0 ? {member_id, object_id, amount} : [];
  });
}

/** The part of a request that its crew bills. */
function crewsShare(request: OwnerRequest): Money {
  if (request.kind !== 'purchase') return requestLabor(request);
  const {paid_by, customer: is_customer_supplied, total} = request;
  const {terms, consent} = termsOf(request);
  const isRepaid = compensablePurchase({paid_by, is_customer_supplied}, terms, consent);
  return isRepaid ? (total ?? 0) : 0;
}
