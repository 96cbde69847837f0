import type {SQL} from 'drizzle-orm';
import {and, eq, gt, inArray, isNull, or} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {immediately} from '#/db/immediately';
import {jsonList} from '#/db/json-list';
import {brigadeReports} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';
import {memberAccount} from '#/ledger/crews/joined-crews';
import type {TeamApi} from '#/server/client/team/team-api';
import type {MemberReport} from '#/server/formats/team/crew-reports';
import {errorStatus, errorText, isPermanentTeamError, isUnreadable} from '#/sync/pass/failures';
import {mergeEach, warnAs} from '#/sync/pass/merge-each';
import {readLatest} from '#/team/member/lists';
import {applyReportView} from './report-answers';
import type {BrigadeReport, ReportWriter} from './report-rows';
import {brigadeReportRow, dropSubmission, OUTGOING} from './report-rows';

type ReportsApi = Pick<TeamApi, 'submitReport' | 'withdrawReport' | 'myReports'>;

/** So long a submission without an answer may still be on its way to the server. */
export const LOST_GRACE_MS = 600_000;
/** So long a withdrawn report is looked for on the server all the same. */
export const WATCH_MS = 604_800_000;

const {status, error, attempted, updated_at} = brigadeReports;

/** Of the signed-in member only: to another one the server would deny that they exist. */
function idsWhere(db: Database, condition: SQL | undefined): string[] {
  const account = memberAccount(db);
  if (account === null) return [];
  return db
    .select({id: brigadeReports.id})
    .from(brigadeReports)
    .where(and(eq(brigadeReports.account, account), condition))
    .orderBy(storageOrder(brigadeReports))
    .all()
    .map(row => row.id);
}

export async function sendBrigadeReports(
  db: Database,
  api: ReportsApi,
  writer: ReportWriter,
  deps: ServiceDeps,
): Promise<{sent: number; failed: number}> {
  const counts = {sent: 0, failed: 0};
  for (const id of idsWhere(db, and(inArray(status, OUTGOING), isNull(error)))) {
    // The member may withdraw it while the reports before it are sent.
    const row = brigadeReportRow(db, id);
    if (!row || !OUTGOING.includes(row.status)) continue;
    try {
      const send = row.status === 'queued' ? submit : withdraw;
      if (await send(db, api, row, writer, deps)) counts.sent++;
    } catch (failure) {
      counts.failed++;
      if (isUnreadable(failure)) continue;
      if (!isPermanentTeamError(failure)) throw failure;
      // A refused submission must not hold up the withdrawal that was asked for meanwhile.
      if (brigadeReportRow(db, id)?.status === row.status) {
        changeRow(db, brigadeReports, id, {error: errorText(failure), updated_at: deps.now()});
      }
    }
  }
  return counts;
}

async function submit(
  db: Database,
  api: ReportsApi,
  row: BrigadeReport,
  writer: ReportWriter,
  deps: ServiceDeps,
): Promise<boolean> {
  const {id, space, owner_object_id: object_id, period_from, period_to} = row;
  // From here on a withdrawal goes through the server.
  if (!row.attempted) changeRow(db, brigadeReports, id, {attempted: 1});
  const requests = jsonList(row.request_ids) as string[];
  const view = await api.submitReport(space, {id, object_id, period_from, period_to, requests});
  takeView(db, id, view, writer, deps);
  return true;
}

/** False while a submission that the server doesn't know may yet arrive. */
async function withdraw(
  db: Database,
  api: ReportsApi,
  row: BrigadeReport,
  writer: ReportWriter,
  deps: ServiceDeps,
): Promise<boolean> {
  const view = await api.withdrawReport(row.space, row.id).catch((failure: unknown) => {
    if (errorStatus(failure) === 404 && errorText(failure).includes('Отчёт не найден')) return null;
    throw failure;
  });
  if (view) takeView(db, row.id, view, writer, deps);
  else if (Date.parse(deps.now()) - Date.parse(row.updated_at) < LOST_GRACE_MS) return false;
  else immediately(db, tx => dropSubmission(tx, row, deps));
  return true;
}

function takeView(
  db: Database,
  id: string,
  view: MemberReport,
  writer: ReportWriter,
  deps: ServiceDeps,
): boolean {
  return immediately(db, tx => {
    const row = brigadeReportRow(tx, id);
    return row !== null && applyReportView(tx, row, view, writer, deps);
  });
}

/** Takes over what owners have done with the member's reports; gives the number of changed rows. */
export async function refreshBrigadeReports(
  db: Database,
  api: ReportsApi,
  writer: ReportWriter,
  deps: ServiceDeps,
): Promise<number> {
  const watched = new Set(idsWhere(db, isWatched(deps.now())));
  if (watched.size === 0) return 0;
  let changes = 0;
  await readLatest(
    paging => api.myReports(paging),
    page => {
      const views = page.filter(view => watched.delete(view.id));
      changes += mergeEach(
        db,
        views,
        (tx, view) => takeView(tx, view.id, view, writer, deps),
        warnAs('crew report'),
      );
      return watched.size > 0 ? 'more' : 'enough';
    },
  );
  return changes;
}

function isWatched(now: string): SQL | undefined {
  const since = new Date(Date.parse(now) - WATCH_MS).toISOString();
  const isLatelyWithdrawn = and(eq(status, 'withdrawn'), gt(updated_at, since));
  return or(
    inArray(status, ['submitted', 'withdrawing']),
    and(eq(attempted, 1), or(eq(status, 'queued'), isLatelyWithdrawn)),
  );
}
