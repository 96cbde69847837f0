import {and, eq, ne, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {teamDrafts} from '#/db/schema/team';
import {unindexed} from '#/db/unindexed';
import type {TeamApi} from '#/server/client/team/team-api';
import type {MemberRequest} from '#/server/formats/team/requests';
import {memberAccount} from '#/team/member/membership';
import {takeRequest} from './answers';

export type RequestsApi = Pick<TeamApi, 'myRequests'>;

const PAGE = 100;
const MOST_READ = 1000;

/** Hands over page after page until `take` says that it has enough. */
export async function readRequests(
  api: RequestsApi,
  filter: {space?: string},
  take: (page: MemberRequest[]) => 'enough' | 'more',
): Promise<void> {
  for (let offset = 0; offset < MOST_READ; offset += PAGE) {
    const page = await api.myRequests({...filter, limit: PAGE, offset});
    if (take(page) === 'enough' || page.length < PAGE) return;
  }
}

const {body, status, request_id} = teamDrafts;
const mayBeOnServer = or(
  ne(status, 'draft'),
  sql`iif(json_valid(${body}), json_extract(${body}, '$.attempted'), 1)`,
);

/** Takes over what owners have done with the member's requests; gives the number of changes. */
export async function refreshDraftStatuses(
  db: Database,
  api: RequestsApi,
  now: ServiceDeps['now'],
  newId: ServiceDeps['newId'],
): Promise<number> {
  const candidate = and(eq(unindexed(teamDrafts.account), memberAccount(db)), mayBeOnServer);
  if (!hasAny(db, teamDrafts, candidate)) return 0;
  let changes = 0;
  await readRequests(api, {}, page => {
    const requests = new Map(page.map(request => [request.id, request]));
    const listed = and(isOneOf(request_id, [...requests.keys()]), candidate);
    for (const row of db.select().from(teamDrafts).where(listed).all()) {
      changes += takeRequest(db, row, requests.get(row.request_id)!, {now, newId});
    }
    return 'more';
  });
  return changes;
}
