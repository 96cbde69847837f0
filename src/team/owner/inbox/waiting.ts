import {and, eq, gte, lte, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {teamApplied, teamInbox} from '#/db/schema/team';
import type {Money} from '#/domain';
import {sumKopecks} from '#/domain';
import type {CrewInbox, Days} from '#/ledger/crews/inbox';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {appliedRecords} from '#/team/owner/apply/journal';
import {lostRequestIds} from '#/team/owner/apply/outcomes';
import type {InboxRow} from './inbox-row';
import {inboxRow} from './inbox-row';
import {IS_OPEN_UNACCEPT, viewsWhere} from './stored-requests';

const JOURNALED = sql`(select ${teamApplied.records} from ${teamApplied}
  where ${teamApplied.request_id} = ${teamInbox.request_id})`;

/** A use carries no mark in the feed, and a record that the owner has deleted is not there. */
const SHOWS_IN_FEED = sql`exists (select 1 from json_each(${JOURNALED}) record where ${sql.raw(
  ['outputs', 'purchases', 'writeoffs']
    .map(
      table =>
        `exists (select 1 from ${table} where id = record.value ->> 'id' and deleted_at is null)`,
    )
    .join(' or '),
)})`;

const isLost = () =>
  and(eq(teamInbox.status, 'applied'), isOneOf(teamInbox.request_id, lostRequestIds()));

/** Not in the books yet; or asked back, with no record in the feed that could show it. */
const waits = () => sql`case
  when ${IS_OPEN_UNACCEPT} and json_valid(${JOURNALED}) then not ${SHOWS_IN_FEED}
  when ${teamInbox.status} in ('pending', 'approved') or ${isLost()} then ${JOURNALED} is null
  end`;

/** Requests that wait for the owner, of one object or of all. */
export function pendingInbox(
  db: Database,
  objectId?: string | null,
  {from, to}: Days = {},
): InboxRow[] {
  const {object_id, date} = teamInbox;
  const wanted = and(
    objectId ? eq(object_id, objectId) : undefined,
    from ? gte(date, from) : undefined,
    to ? lte(date, to) : undefined,
    waits(),
  );
  return viewsWhere(db, wanted).map(inboxRow);
}

/** The object's acceptances that the server takes for booked, and that these books lack. */
export function lostAcceptances(db: Database, objectId: string): OwnerRequest[] {
  return viewsWhere(
    db,
    and(eq(teamInbox.object_id, objectId), isLost(), sql`${JOURNALED} is null`),
  );
}

export function totalOf(rows: readonly InboxRow[]): Money {
  return sumKopecks(rows.map(row => row.amount));
}

export function pendingTotal(db: Database, objectId: string): Money {
  return totalOf(pendingInbox(db, objectId));
}

/** Requests with an open undo, of all or of these, by the id of each record made from them. */
export function unacceptAsks(db: Database, requestIds?: readonly string[]): Map<string, InboxRow> {
  const wanted = and(requestIds && isOneOf(teamInbox.request_id, requestIds), IS_OPEN_UNACCEPT);
  const asks = new Map<string, InboxRow>();
  for (const row of viewsWhere(db, wanted).map(inboxRow)) {
    for (const {id} of appliedRecords(db, row.request.id) ?? []) asks.set(id, row);
  }
  return asks;
}

export const storedInbox: CrewInbox = {pendingInbox, unacceptAsks};
