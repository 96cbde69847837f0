import {and, eq, gte, lte, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {teamApplied, teamInbox} from '#/db/schema/team';
import type {DayRange, Money} from '#/domain';
import {sumKopecks} from '#/domain';
import {hasOpenUndo} from '#/ledger/crews/chips';
import type {CrewInbox} from '#/ledger/crews/inbox';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {appliedRecords} from '#/team/owner/apply/journal';
import {lostRequestIds} from '#/team/owner/apply/outcomes';
import {materialFirst, nextOf} from '#/team/owner/apply/request-terms';
import {standingRecords} from '#/team/owner/apply/standing-records';
import type {InboxRow} from './inbox-row';
import {inboxRow} from './inbox-row';
import {IS_IN_OPEN_REPORT, IS_OPEN_UNACCEPT, viewsWhere} from './stored-requests';

const JOURNALED = sql`(select ${teamApplied.records} from ${teamApplied}
  where ${teamApplied.request_id} = ${teamInbox.request_id})`;

const isLost = () =>
  and(eq(teamInbox.status, 'applied'), isOneOf(teamInbox.request_id, lostRequestIds()));

/** Not in the books yet, or asked back. */
const mayWait = () => sql`case
  when ${IS_OPEN_UNACCEPT} and json_valid(${JOURNALED}) then 1
  when ${teamInbox.status} in ('pending', 'approved') or ${isLost()} then ${JOURNALED} is null
  end`;

/** A use carries no mark in the feed, and a record that the owner has deleted is not there. */
function showsInFeed(db: Database, request: OwnerRequest): boolean {
  const records = appliedRecords(db, request.id) ?? [];
  return standingRecords(db, records, nextOf(request)).some(
    ({entity}) => entity !== 'material_uses',
  );
}

/** Requests that wait for the owner, of one object or of all. */
export function pendingInbox(
  db: Database,
  objectId?: string | null,
  {from, to}: DayRange = {},
): InboxRow[] {
  const {object_id, date} = teamInbox;
  const wanted = and(
    objectId ? eq(object_id, objectId) : undefined,
    from ? gte(date, from) : undefined,
    to ? lte(date, to) : undefined,
    mayWait(),
  );
  const shown = viewsWhere(db, wanted).filter(
    request => !hasOpenUndo(request) || !showsInFeed(db, request),
  );
  return materialFirst(shown).map(inboxRow);
}

/** Of all objects: what is to be accepted, booked or given back. */
function forOwner(db: Database): InboxRow[] {
  return viewsWhere(db, mayWait())
    .map(inboxRow)
    .filter(row => row.attention);
}

function openReports(db: Database): Map<string | null, number> {
  const {object_id, view} = teamInbox;
  const reports = sql<number>`count(DISTINCT ${view} ->> 'report_id')`;
  const rows = db.select({object_id, reports}).from(teamInbox).where(IS_IN_OPEN_REPORT);
  return new Map(
    rows
      .groupBy(object_id)
      .all()
      .map(row => [row.object_id, row.reports]),
  );
}

/** The object's acceptances that the server takes for booked, and that these books lack. */
export function lostAcceptances(db: Database, objectId: string): OwnerRequest[] {
  return viewsWhere(
    db,
    and(eq(teamInbox.object_id, objectId), isLost(), sql`${JOURNALED} is null`),
  );
}

/** The object's acceptances of which the crew wants an undo, or an undo has failed: it is the owner's turn. */
export function askedBack(db: Database, objectId: string): OwnerRequest[] {
  const onObject = viewsWhere(db, and(eq(teamInbox.object_id, objectId), IS_OPEN_UNACCEPT));
  return onObject.filter(request => inboxRow(request).attention);
}

export function pendingTotal(rows: readonly InboxRow[]): Money {
  return sumKopecks(rows.map(row => row.amount));
}

/** Those of the requests that have an open undo, by their ids. */
export function unacceptAsks(db: Database, requestIds: readonly string[]): Map<string, InboxRow> {
  const asked = viewsWhere(db, and(isOneOf(teamInbox.request_id, requestIds), IS_OPEN_UNACCEPT));
  return new Map(asked.map(request => [request.id, inboxRow(request)]));
}

export const storedInbox: CrewInbox = {pendingInbox, forOwner, openReports, unacceptAsks};
