import type {SQL, SQLWrapper} from 'drizzle-orm';
import {and, desc, eq, inArray, or, sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {jsonList} from '#/db/json-list';
import {brigadeLinks, brigadeReports, teamDrafts} from '#/db/schema/team';
import {storedJson} from '#/db/stored-json';
import type {CrewEntity} from './links';

export type RequestDraft = typeof teamDrafts.$inferSelect;

export const ACCEPTED_STATUSES = ['approved', 'applied'];

export function isAccepted({status}: {status: string}): boolean {
  return ACCEPTED_STATUSES.includes(status);
}

/** Whether the request may be on the server. Of a damaged body nobody can tell, so it may. */
export function isAttempted({body}: Pick<RequestDraft, 'body'>): boolean {
  const stored = storedJson(body) as {attempted?: unknown} | null;
  return stored === null || stored.attempted === true;
}

export function isUnsent(draft: Pick<RequestDraft, 'status' | 'body'>): boolean {
  return draft.status === 'draft' && !isAttempted(draft);
}

/** All that was prepared for the owner of this record, newest first: the rows follow it through its edits. */
export function recordRevisions(
  db: Database,
  entity: CrewEntity,
  recordId: string,
): RequestDraft[] {
  return db
    .select()
    .from(teamDrafts)
    .where(and(eq(teamDrafts.record_entity, entity), eq(teamDrafts.local_id, recordId)))
    .orderBy(desc(teamDrafts.rev))
    .all();
}

/**
 * Puts the revision that speaks for its record first: the newest, but a withdrawn one only where
 * there is no other. The owner's correction of an earlier one may have outlived it.
 */
export const LATEST_FIRST = sql`${teamDrafts.status} = 'cancelled', ${teamDrafts.rev} desc`;

export function latestDraft(
  db: Database,
  entity: CrewEntity,
  recordId: string,
): RequestDraft | null {
  const ofRecord = and(eq(teamDrafts.record_entity, entity), eq(teamDrafts.local_id, recordId));
  return db.select().from(teamDrafts).where(ofRecord).orderBy(LATEST_FIRST).limit(1).get() ?? null;
}

/** Whether the owner has accepted any revision of the record. */
export function isAcceptedRecord(db: Database, entity: CrewEntity, recordId: string): boolean {
  return recordRevisions(db, entity, recordId).some(isAccepted);
}

/** With its table, which queries over one alone leave out: the link has columns of the same name. */
const ofDraft = ({name}: SQLiteColumn) => sql`${teamDrafts}.${sql.identifier(name)}`;

/**
 * For queries over drafts: whether another account has the object by now. The owner knows another crew
 * by such a draft, owes for it to that one, and takes it in no report of the present one.
 */
export const OF_EARLIER_ACCOUNT = sql<number>`exists (
  select 1 from ${brigadeLinks}
  where ${brigadeLinks.space} = ${ofDraft(teamDrafts.space)}
    and ${brigadeLinks.owner_object_id} = ${ofDraft(teamDrafts.object_id)}
    and ${brigadeLinks.account} <> ${ofDraft(teamDrafts.account)})`;

export interface HoldingReport {
  id: string;
  status: string;
}

/** A report to the owner in one of these holds its records. */
export const ACTIVE_REPORT_STATUSES = ['queued', 'submitted', 'withdrawing', 'accepted'];

/** The member's report to the owner that holds the record; an accepted one goes first. */
export function recordReport(
  db: Database,
  entity: CrewEntity,
  recordId: string,
): HoldingReport | null {
  return reportHolding(db, recordRevisions(db, entity, recordId));
}

export function reportHolding(
  db: Database,
  revisions: readonly RequestDraft[],
): HoldingReport | null {
  if (revisions.length === 0) return null;
  const requests = revisions.map(revision => revision.request_id);
  const {id, status, request_ids} = brigadeReports;
  const mentioned = requests.map(request => sql`instr(${request_ids}, ${request}) > 0`);
  const holding = db
    .select({id, status, request_ids})
    .from(brigadeReports)
    .where(and(inArray(status, ACTIVE_REPORT_STATUSES), or(...mentioned)))
    .all()
    .filter(report => requests.some(request => jsonList(report.request_ids).includes(request)));
  const report = holding.find(report => report.status === 'accepted') ?? holding[0];
  return report ? {id: report.id, status: report.status} : null;
}

/** The requests that these of the reports to owners list. */
export function requestsIn(which: SQL | undefined): SQL {
  const ids = brigadeReports.request_ids;
  return sql`(select value
    from ${brigadeReports}, json_each(iif(json_valid(${ids}), ${ids}, '[]')) where ${which})`;
}

/** Whether one of `which` reports to the owner lists any revision of the record. They are read once. */
export function isListed(
  entity: SQLWrapper | CrewEntity,
  id: SQLWrapper,
  which: SQL | undefined,
): SQL {
  return sql`exists (
    select 1 from ${teamDrafts}
    where ${teamDrafts.record_entity} = ${entity} and ${teamDrafts.local_id} = ${id}
      and ${teamDrafts.request_id} in ${requestsIn(which)})`;
}
