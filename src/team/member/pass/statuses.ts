/*
 * Asks the server for the member's requests and carries their state over to the drafts on this
 * phone, page by page. The whole list then serves to find records that the books lack or hold in
 * an older state, to drop what was withdrawn, and to tell whether a report is missing. Handovers
 * and reports are fetched just when that list shows a need for them.
 */
import {and, eq, ne, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasAny} from '#/db/has-rows';
import {immediately} from '#/db/immediately';
import {isOneOf} from '#/db/one-of';
import {teamDrafts} from '#/db/schema/team';
import {unindexed} from '#/db/unindexed';
import {mapById} from '#/domain';
import {memberAccount} from '#/ledger/crews/joined-crews';
import type {TeamApi} from '#/server/client/team/team-api';
import type {MemberRequest} from '#/server/formats/team/requests';
import {allHandovers, takeHandovers} from '#/team/member/handovers/sync-handovers';
import {readLatest} from '#/team/member/lists';
import {followRates} from '#/team/member/mirror/prices';
import {keepAcceptedLines} from '#/team/member/reports/accepted-version';
import {namesUnknownReport, sentReports, takeOverReports} from '#/team/member/reports/take-over';
import {takeRequest} from './answers';
import {catchUp, recordsBehind} from './catch-up';
import type {SentWorkApi} from './new-phone';
import {enterSentWork, lackingRecords} from './new-phone';
import {dropWithdrawn} from './withdrawn';

export type ListsApi = SentWorkApi & Pick<TeamApi, 'myReports'>;

const {body, status, request_id} = teamDrafts;
/**
 * A draft counts once its post was attempted, since the answer may have been lost. A body without
 * that mark gives NULL and is left out; one that isn't valid JSON gives 1 and is kept in, and
 * json_extract, which would fail on it, isn't reached.
 */
const mayBeOnServer = or(
  ne(status, 'draft'),
  sql`iif(json_valid(${body}), json_extract(${body}, '$.attempted'), 1)`,
);

/** Takes over what owners have done with the member's requests; gives the number of changes. */
export async function refreshDraftStatuses(
  db: Database,
  api: ListsApi,
  now: ServiceDeps['now'],
  newId: ServiceDeps['newId'],
): Promise<number> {
  const account = memberAccount(db);
  const candidate = and(eq(unindexed(teamDrafts.account), account), mayBeOnServer);
  // Without such a row the server isn't asked at all.
  if (account === null || !hasAny(db, teamDrafts, candidate)) return 0;
  let changes = 0;
  const listed: MemberRequest[] = [];
  const known = new Set<string>();
  await readLatest(
    paging => api.myRequests(paging),
    page => {
      listed.push(...page);
      const requests = mapById(page);
      const onPage = and(isOneOf(request_id, [...requests.keys()]), candidate);
      for (const row of db.select().from(teamDrafts).where(onPage).all()) {
        // Requests whose row isn't a candidate stay out of this set, and so count as unknown
        // below.
        known.add(row.request_id);
        changes += takeRequest(db, row, requests.get(row.request_id)!, {now, newId});
      }
      followRates(db, requests, now());
      changes += keepAcceptedLines(db, requests, now());
      return 'more';
    },
  );

  // What was on its way when the books were restored arrives after they have caught up, and some was made on
  // another phone meanwhile, or was not to be entered until now.
  const unknown = listed.filter(({id, record_id}) => record_id && !known.has(id));
  // Tested before the handovers are fetched, to spare that call when nothing is lacking.
  if ([recordsBehind, lackingRecords].some(of => of(db, account, unknown).length > 0)) {
    const handovers = await allHandovers(api);
    // Entering gets the whole list, as a record is built from all its revisions; it looks up
    // again, inside the transaction, which records the drafts already name.
    changes += immediately(db, tx => {
      takeHandovers(tx, handovers, now());
      return catchUp(tx, account, unknown, now()) + enterSentWork(tx, account, listed, now());
    });
  }
  changes += dropWithdrawn(db, account, listed, {now, newId});
  if (!namesUnknownReport(db, account, listed)) return changes;
  return changes + takeOverReports(db, account, await sentReports(api), now());
}
