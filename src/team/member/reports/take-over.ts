import {and, eq, gte, inArray, lte} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isOneOf} from '#/db/one-of';
import {brigadeReports, teamDrafts} from '#/db/schema/team';
import {isBrigadeObject} from '#/ledger/crews/links';
import {assertNoOverlap, reportForPeriod, saveReport} from '#/reports/records/records';
import {brigadeReportWriter} from '#/reports/sending/sent-reports';
import type {TeamApi} from '#/server/client/team/team-api';
import type {MemberReport} from '#/server/formats/team/crew-reports';
import type {MemberRequest} from '#/server/formats/team/requests';
import {idsUnder} from '#/sync/name-ids';
import {ifOffered} from '#/sync/pass/failures';
import {mergeEach, warnAs} from '#/sync/pass/merge-each';
import {allLatest} from '#/team/member/lists';
import {brigadeObjectId} from '#/team/member/mirror/materialize';
import {applyReportView} from './report-answers';
import {acceptedLines} from './report-lines';
import {brigadeReportRow, dropSubmission, OUTGOING} from './report-rows';

// Books from a copy lack the reports sent after it was made. Without them the member could not
// withdraw what holds his records, and would not see what he is owed.

export async function sentReports(api: Pick<TeamApi, 'myReports'>): Promise<MemberReport[]> {
  return (await ifOffered(allLatest(paging => api.myReports(paging)))) ?? [];
}

/** Whether one of the requests lies in a report that these books should have and don't. */
export function namesUnknownReport(
  db: Database,
  account: number,
  requests: readonly MemberRequest[],
): boolean {
  const named = new Map(requests.flatMap(one => (one.report_id ? [[one.report_id, one]] : [])));
  if (named.size === 0) return false;
  const isNamed = isOneOf(brigadeReports.id, [...named.keys()]);
  const known = db.select({id: brigadeReports.id}).from(brigadeReports).where(isNamed).all();
  for (const {id} of known) named.delete(id);
  return [...named.values()].some(
    ({space_id, object_id}) => object_id && isHisObject(db, account, space_id, object_id),
  );
}

/** A link passes to whoever signs in, but his reports must not take the days of another crew's work. */
function isHisObject(db: Database, account: number, space: string, ownerObjectId: string): boolean {
  if (!isBrigadeObject(db, brigadeObjectId(space, ownerObjectId))) return false;
  const senders = db
    .selectDistinct({account: teamDrafts.account})
    .from(teamDrafts)
    .where(and(eq(teamDrafts.space, space), eq(teamDrafts.object_id, ownerObjectId)))
    .all();
  return senders.length === 0 || senders.some(sender => sender.account === account);
}

/** `sent` is the server's whole list, the last changed first; gives the number of reports that were new or changed. */
export function takeOverReports(
  db: Database,
  account: number,
  sent: readonly MemberReport[],
  now: string,
): number {
  const onServer = new Set(sent.map(({id}) => id));
  // The known ones go first: one that was withdrawn frees its days for the one sent in its place.
  const known = sent.filter(view => brigadeReportRow(db, view.id));
  const unknown = sent.filter(
    view =>
      !known.includes(view) &&
      (isStanding(view) || isLastWord(view, sent)) &&
      isHisObject(db, account, view.space_id, view.object_id),
  );
  return mergeEach(
    db,
    [...known, ...unknown],
    (tx, view) => {
      const deps = {now: () => now, newId: idsUnder(view.id, now)};
      if (unknown.includes(view)) {
        dropOvertaken(tx, account, view, onServer, deps);
        addSubmission(tx, account, view, deps);
      }
      return applyReportView(tx, brigadeReportRow(tx, view.id)!, view, brigadeReportWriter, deps);
    },
    warnAs('crew report'),
  );
}

const siteOf = (view: MemberReport) => brigadeObjectId(view.space_id, view.object_id);

const isStanding = ({status}: MemberReport) => status === 'submitted' || status === 'accepted';

/** The owner has returned it, and says why; nothing was sent for its days since. */
function isLastWord(view: MemberReport, lastFirst: readonly MemberReport[]): boolean {
  const {object_id, period_from, period_to} = view;
  const since = lastFirst.slice(0, lastFirst.indexOf(view));
  const sharesDays = (other: MemberReport) =>
    other.object_id === object_id &&
    other.period_from <= period_to &&
    other.period_to >= period_from;
  return view.status === 'returned' && !since.some(sharesDays);
}

/** What never reached the server gives way to the report that it holds for the same days. */
function dropOvertaken(
  tx: Database,
  account: number,
  view: MemberReport,
  onServer: ReadonlySet<string>,
  deps: ServiceDeps,
): void {
  const {object_id, status, period_from, period_to} = brigadeReports;
  const sharesDays = and(lte(period_from, view.period_to), gte(period_to, view.period_from));
  const outgoing = tx
    .select()
    .from(brigadeReports)
    .where(and(eq(object_id, siteOf(view)), inArray(status, OUTGOING), sharesDays))
    .all();
  for (const row of outgoing) {
    if (row.account === account && !onServer.has(row.id)) dropSubmission(tx, row, deps);
  }
}

/** As if it had been queued here, and its answer were still to come. */
function addSubmission(tx: Database, account: number, view: MemberReport, deps: ServiceDeps): void {
  const {id, space_id: space, object_id: owner_object_id, period_from, period_to} = view;
  const object_id = siteOf(view);
  const period = {from: period_from, to: period_to};
  assertNoOverlap(tx, object_id, period);
  const report_id = reportForPeriod(tx, object_id, period, deps);
  const lines = acceptedLines(JSON.stringify(view.lines));
  brigadeReportWriter.send(tx, report_id, {period, lines, format: 'brigade'}, deps);
  const sent_at = new Date(view.submitted_at).toISOString();
  saveReport(tx, report_id, {sent_at}, deps);
  tx.insert(brigadeReports)
    .values({
      ...{id, report_id, object_id, account, space, owner_object_id, period_from, period_to},
      ...{request_ids: JSON.stringify(view.requests), status: 'queued', attempted: 1},
      ...{created_at: sent_at, updated_at: deps.now()},
    })
    .run();
}
