import {and, eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {teamInbox} from '#/db/schema/team';
import type {DayRange, Money} from '#/domain';
import {readBrigadeMap} from './brigade-map';
import type {RequestChip} from './chips';
import {recordOrigins} from './origins';

/** What a feed shows of a crew's request. */
export interface ShownRequest {
  request: {
    id: string;
    object_id: string | null;
    date: string | null;
    brigade: string | null;
    member_id: string;
    kind: string;
    note?: string | null;
    unaccept_reason?: string | null;
  };
  title: string;
  lines: string[];
  /** What it comes to in the owner's books. */
  amount: Money;
  chip: RequestChip;
  /** Whether the owner has to act. */
  attention: boolean;
  /** An acceptance will enter it in the owner's books. */
  awaited: boolean;
}

/** Requests are stored as the server sends them, and the team knows how to read that. */
export interface CrewInbox {
  pendingInbox(db: Database, objectId: string | null | undefined, days: DayRange): ShownRequest[];
  /** Those on which the owner has to act. */
  forOwner(db: Database): ShownRequest[];
  /** How many reports of crews wait for his answer, by object. */
  openReports(db: Database): ReadonlyMap<string | null, number>;
  /** By the id of the request. */
  unacceptAsks(db: Database, requestIds: readonly string[]): ReadonlyMap<string, ShownRequest>;
}

let inbox: CrewInbox | null = null;

export function setCrewInbox(reader: CrewInbox | null): void {
  inbox = reader;
}

export function crewInbox(): CrewInbox | null {
  return inbox;
}

export function hasInbox(db: Database): boolean {
  return hasAny(db, teamInbox);
}

/** Whether the owner has or had crews, whom he may have to pay. */
export function worksWithCrews(db: Database): boolean {
  return hasInbox(db) || readBrigadeMap(db).size > 0;
}

/** Whether crews have sent records for the object, of these days, that are not in the books yet. */
export function waitsForOwner(db: Database, objectId: string, days: DayRange = {}): boolean {
  return (crewInbox()?.pendingInbox(db, objectId, days) ?? []).length > 0;
}

/** Whether the purchase came from a request that says that the crew has paid. */
export function isPaidByCrew(db: Database, purchaseId: string): boolean {
  const origin = recordOrigins(db, [purchaseId]).get(purchaseId);
  if (!origin) return false;
  const {request_id, view} = teamInbox;
  const crewPaid = sql`iif(json_valid(${view}), ${view} ->> 'paid_by', null) = 'member'`;
  return hasAny(db, teamInbox, and(eq(request_id, origin.request_id), crewPaid));
}

/** When crews sent these records, by id: in the owner's books they only stand since he accepted them. */
export function sentByCrews(db: Database, recordIds: readonly string[]): Map<string, string> {
  const origins = recordOrigins(db, recordIds);
  const {request_id, view} = teamInbox;
  const ids = Array.from(origins.values(), origin => origin.request_id);
  const requests = db
    .select({id: request_id, at: sql<string>`${view} ->> 'created_at'`})
    .from(teamInbox)
    .where(and(isOneOf(request_id, ids), sql`json_valid(${view})`))
    .all();
  const sent = new Map(requests.map(({id, at}) => [id, at]));
  return new Map(
    [...origins].flatMap(([id, origin]) => {
      const at = sent.get(origin.request_id);
      return at ? [[id, at]] : [];
    }),
  );
}
