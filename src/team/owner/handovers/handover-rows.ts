/*
 * Reads, changes and describes the stored handovers, both gives and returns. The lists share one
 * query, which sorts newest first and parses each row's JSON lines into `parsed`, so callers work
 * with lines and not with text. Each list differs only in its condition. The flag that tells
 * whether the server offers handovers is kept here too, in a single row of the team state.
 */
import type {SQL} from 'drizzle-orm';
import {and, desc, eq, inArray, ne, or} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {jsonList} from '#/db/json-list';
import {isOneOf} from '#/db/one-of';
import {teamHandovers, teamState} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';
import {qtyWithUnit} from '#/domain';
import type {NewHandover} from '#/server/client/team/handover-calls';

export type GiveLine = NewHandover['lines'][number];
export type HandoverRow = typeof teamHandovers.$inferSelect;
export type Handover = HandoverRow & {parsed: GiveLine[]};

const HANDOVER_STATUS_LABEL: Readonly<Record<string, string>> = {
  queued: 'ждёт связи',
  sent: 'в пути',
  received: 'получено',
  cancel_queued: 'отменяется',
  cancelled: 'отменено',
  failed: 'не отправлено',
  accepted: 'принято',
  rejected: 'не получено',
};

/**
 * Rows created at the same moment are told apart by storageOrder, so their order doesn't waver
 * between reads.
 */
function handoversWhere(db: Database, condition: SQL | undefined): Handover[] {
  return db
    .select()
    .from(teamHandovers)
    .where(condition)
    .orderBy(desc(teamHandovers.created_at), desc(storageOrder(teamHandovers)))
    .all()
    .map(row => ({...row, parsed: jsonList(row.lines) as GiveLine[]}));
}

/**
 * Without an id the condition is undefined, which `and` leaves out, so the list covers all
 * objects.
 */
const onObject = (id?: string | null) => (id ? eq(teamHandovers.object_id, id) : undefined);

export function findHandover(db: Database, id: string): Handover | undefined {
  return handoversWhere(db, eq(teamHandovers.id, id))[0];
}

export function changeHandover(
  db: Database,
  id: string,
  changes: Partial<HandoverRow>,
  now: string,
): void {
  // The time is spread last, so it wins over an `updated_at` among the changes.
  changeRow(db, teamHandovers, id, {...changes, updated_at: now});
}

/** Gives and returns, newest first. */
export function listHandovers(
  db: Database,
  {memberId, objectId}: {memberId?: string | readonly string[]; objectId?: string | null} = {},
): Handover[] {
  const ofMember = memberId ? isOneOf(teamHandovers.member_id, [memberId].flat()) : undefined;
  return handoversWhere(db, and(ofMember, onObject(objectId)));
}

/** Returns that a crew has sent, and material that it says it never got; newest first. */
export function handoversNeedingOwner(db: Database, objectId?: string | null): Handover[] {
  const {status, kind, member_note} = teamHandovers;
  // A missing note is NULL, and in SQL NULL compared with '' is not true. A give without a note
  // therefore drops out here with no separate null check.
  const isOpen = or(eq(kind, 'return'), ne(member_note, ''));
  return handoversWhere(db, and(onObject(objectId), eq(status, 'sent'), isOpen));
}

const outgoing = (space: string) =>
  and(eq(teamHandovers.space, space), inArray(teamHandovers.status, ['queued', 'cancel_queued']));

/** Gives and cancels that the server has yet to confirm, oldest first. */
export function outgoingHandovers(db: Database, space: string): Handover[] {
  // Reversing the shared newest-first list also reverses its tie-break, so gives go out in the
  // order they were made.
  return handoversWhere(db, outgoing(space)).reverse();
}

export function hasOutgoingHandovers(db: Database, space: string): boolean {
  return hasAny(db, teamHandovers, outgoing(space));
}

export function handoverText(
  handover: Pick<Handover, 'kind' | 'parsed' | 'status' | 'member_note' | 'error'>,
): string {
  const {kind, parsed, status, member_note, error} = handover;
  const lines = parsed.map(
    ({name, qty, unit, part}) =>
      `${name} ${qtyWithUnit(qty, unit)}${part === 'customer' ? ' (давальческое)' : ''}`,
  );
  // An unknown status is shown as it is, and an absent note or error leaves no empty piece between
  // the dots.
  return [
    `${kind === 'give' ? 'Передано' : 'Возврат'}: ${lines.join(', ')}`,
    HANDOVER_STATUS_LABEL[status] ?? status,
    member_note && `бригада: не получил - ${member_note}`,
    error,
  ]
    .filter(Boolean)
    .join(' · ');
}

/** Whether the server offers handovers. */
export function handoversEnabled(db: Database): boolean {
  return hasAny(db, teamState, and(eq(teamState.id, 1), eq(teamState.handovers, 1)));
}

export function setHandoversEnabled(db: Database, enabled?: boolean): void {
  // Undefined means that nothing was learnt, so the stored flag stays. An equal value isn't
  // written either, thanks to `setWhere`, so a repeated pass changes no table.
  if (enabled === undefined) return;
  const handovers = Number(enabled);
  db.insert(teamState)
    .values({id: 1, handovers})
    .onConflictDoUpdate({
      target: teamState.id,
      set: {handovers},
      setWhere: ne(teamState.handovers, handovers),
    })
    .run();
}
