import {and} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {teamInbox} from '#/db/schema/team';
import type {Money} from '#/domain';
import {sumKopecks} from '#/domain';
import {crewsShare} from '#/team/owner/apply/labor';
import {IS_UNBILLED, viewsWhere} from '#/team/owner/inbox/stored-requests';

/** What these crews have coming for accepted work on these objects that they have not reported. */
export function unbilledWork(
  db: Database,
  crews: readonly string[],
  objects: readonly string[],
): Money {
  const {member_id, object_id} = teamInbox;
  const ofCrews = and(isOneOf(member_id, crews), isOneOf(object_id, objects));
  return sumKopecks(viewsWhere(db, and(ofCrews, IS_UNBILLED)).map(crewsShare));
}
