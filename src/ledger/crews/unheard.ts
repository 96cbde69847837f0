import type {SQL} from 'drizzle-orm';
import {and, eq, inArray, isNotNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {brigadeLinks, brigadeReports, teamDrafts} from '#/db/schema/team';
import {worksFor} from './links';
import {requestsIn} from './revisions';

/** The server has such a report, and tells even a former member what became of it. */
export const HEARD_REPORT_STATUSES = ['submitted', 'withdrawing', 'accepted'];

const heardRequests = requestsIn(inArray(brigadeReports.status, HEARD_REPORT_STATUSES));

/** Requests that his ended access leaves open: the member hears of them only if the owner accepts them yet. */
export function unheardRequests(db: Database, which?: SQL): Set<string> {
  const {request_id, space, object_id, status} = teamDrafts;
  const link = and(eq(brigadeLinks.space, space), eq(brigadeLinks.owner_object_id, object_id));
  const isOpen = inArray(status, ['draft', 'pending']);
  const open = db
    .select({request_id, space, status})
    .from(teamDrafts)
    .innerJoin(brigadeLinks, link)
    .where(
      and(
        which,
        isNotNull(brigadeLinks.revoked_at),
        isOpen,
        sql`${request_id} not in ${heardRequests}`,
      ),
    )
    .all();
  // While another object is open to him, he still learns what becomes of those that have left.
  const unheard = open.filter(({space, status}) => status === 'draft' || !worksFor(db, space));
  return new Set(unheard.map(request => request.request_id));
}
