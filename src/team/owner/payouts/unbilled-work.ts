import {and, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {teamInbox} from '#/db/schema/team';
import type {Money} from '#/domain';
import {sumKopecks} from '#/domain';
import {crewsShare} from '#/team/owner/apply/labor';
import {viewsWhere} from '#/team/owner/inbox/stored-requests';

const {status, view, member_id, object_id} = teamInbox;

/** Accepted, and in no report of the crew. */
const IS_UNBILLED = sql`case when ${status} in ('approved', 'applied') and json_valid(${view})
  then ${view} ->> 'report_id' is null end`;

/** What these crews have coming for accepted work on these objects that they have not reported. */
export function unbilledWork(
  db: Database,
  crews: readonly string[],
  objects: readonly string[],
): Money {
  const ofCrews = and(isOneOf(member_id, crews), isOneOf(object_id, objects));
  return sumKopecks(viewsWhere(db, and(ofCrews, IS_UNBILLED)).map(crewsShare));
}
