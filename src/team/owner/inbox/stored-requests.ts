import type {SQL} from 'drizzle-orm';
import {and, eq, notInArray, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {immediately} from '#/db/immediately';
import {teamInbox} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';
import {storedJson} from '#/db/stored-json';
import type {TeamApi} from '#/server/client/team/team-api';
import {OwnerRequest} from '#/server/formats/team/requests';
import {sentLength} from '#/server/formats/team/rows';
import {errorStatus, ifOffered} from '#/sync/pass/failures';
import {readPages} from '#/sync/pass/pages';
import {atPricesOfDay} from '#/team/owner/apply/prices-of-day';

type Feed = Pick<TeamApi, 'ownerFeed' | 'requests' | 'toApply' | 'allMemberReports'>;

/** Replaces the phone's copy of what crews have sent, whole or not at all; gives the length of the list. */
export async function refreshInbox(
  db: Database,
  api: Feed,
  space: string,
  fetched_at: string,
): Promise<number> {
  const requests = await readFeed(api, space);
  const open = await openReports(api, space, requests);
  const rows = new Map<string, typeof teamInbox.$inferInsert>();
  for (const request of requests) {
    const {id: request_id, member_id, object_id, kind, date} = request;
    const row = {request_id, space, member_id, object_id, kind, date, fetched_at};
    if (!rows.has(request_id)) rows.set(request_id, {...row, ...standing(request, open)});
  }
  immediately(db, tx => {
    if (isStored(tx, [...rows.values()])) return;
    // Those of a lost space go too: nothing else would ever take them out of the feed.
    tx.delete(teamInbox)
      .where(sql`1`)
      .run();
    for (const row of rows.values()) tx.insert(teamInbox).values(row).run();
  });
  return requests.length;
}

async function readFeed(api: Feed, space: string): Promise<OwnerRequest[]> {
  try {
    const requests: OwnerRequest[] = [];
    await readPages(async ({offset}) => {
      const page = await api.ownerFeed(space, offset);
      requests.push(...page);
      return sentLength(page);
    });
    return requests;
  } catch (error) {
    if (errorStatus(error) !== 404) throw error;
    return [...(await api.requests(space, {status: 'pending'})), ...(await api.toApply(space))];
  }
}

/** The crews' reports that wait for the owner. */
async function openReports(api: Feed, space: string, requests: readonly OwnerRequest[]) {
  if (!requests.some(({report_id}) => report_id)) return [];
  const reports = await ifOffered(api.allMemberReports(space, 'submitted'));
  return reports?.map(({id}) => id) ?? [];
}

const standing = (request: OwnerRequest, open: readonly string[] = []) => ({
  status: request.status,
  view: JSON.stringify({
    ...request,
    in_open_report: open.includes(request.report_id ?? '') || undefined,
  }),
});

function isStored(db: Database, rows: readonly {space: string; view: string}[]): boolean {
  const {space, view} = teamInbox;
  const stored = db.select({space, view}).from(teamInbox).orderBy(storageOrder(teamInbox)).all();
  return (
    stored.length === rows.length &&
    rows.every(
      (row, index) => row.view === stored[index]?.view && row.space === stored[index].space,
    )
  );
}

/** Keeps the server's answer about one request until the next refresh, unless it brings nothing new. */
export function storeAnswer(db: Database, request: OwnerRequest): void {
  const {id, report_id} = request;
  const asKnown = [standing(request).view, standing(request, [report_id ?? '']).view];
  db.update(teamInbox)
    .set(standing(request))
    .where(and(eq(teamInbox.request_id, id), notInArray(teamInbox.view, asKnown)))
    .run();
}

export function inboxViews(
  db: Database,
  {requestId, objectId}: {requestId?: string | null; objectId?: string | null} = {},
): OwnerRequest[] {
  if (requestId) return viewsWhere(db, eq(teamInbox.request_id, requestId));
  return viewsWhere(db, objectId ? eq(teamInbox.object_id, objectId) : undefined);
}

/** Checking a view is what costs, so the database chooses first. One that fails the check is left out. */
export function viewsWhere(db: Database, condition: SQL | undefined): OwnerRequest[] {
  const requests = db
    .select({view: teamInbox.view})
    .from(teamInbox)
    .where(condition)
    .orderBy(storageOrder(teamInbox))
    .all()
    .flatMap(({view}) => OwnerRequest.safeParse(storedJson(view)).data ?? []);
  return atPricesOfDay(db, requests);
}

const acceptedWhere = (condition: SQL) => sql`case
  when ${teamInbox.status} in ('approved', 'applied') and json_valid(${teamInbox.view})
  then ${condition} end`;

/** In a report of the crew, or in none. */
export const IS_BILLED = acceptedWhere(sql`${teamInbox.view} ->> 'report_id' is not null`);
export const IS_IN_OPEN_REPORT = acceptedWhere(sql`${teamInbox.view} ->> 'in_open_report'`);
export const IS_UNBILLED = acceptedWhere(sql`${teamInbox.view} ->> 'report_id' is null`);

/** The crew's wish to undo the acceptance is unanswered, or an undo has begun. */
export const IS_OPEN_UNACCEPT = acceptedWhere(sql`${teamInbox.view} ->> 'unaccept_phase' is not null
  or (${teamInbox.view} ->> 'unaccept_requested_at' is not null
    and ${teamInbox.view} ->> 'unaccept_answer' is null)`);
