/*
 * Turns what passes between a crew and the owner into feed events, and ties ledger records to the
 * crew request behind them. Two of the functions build new events, paired with the object they
 * belong to; the third takes events that are already built and returns them in the same order,
 * some with an origin added. Where crewInbox() gives nothing, no requests wait and no asks are
 * found, yet origins are still attached.
 */
import type {Database} from '#/db/database';
import {localDay} from '#/domain';
import {crewInbox} from '#/ledger/crews/inbox';
import type {HandoverLine} from '#/ledger/crews/member-handovers';
import {
  HANDOVER_SOURCE,
  memberHandovers,
  memberReturns,
  RETURN_SOURCE,
} from '#/ledger/crews/member-handovers';
import {recordOrigins} from '#/ledger/crews/origins';
import type {FeedOrigin, HandoverEvent} from './events';
import type {FeedScope, Placed} from './record-events';

/** On a crew member's phone: material that came from the owner of the object, or went back to him. */
export function handoverEvents(
  db: Database,
  objectId?: string | null,
  materialId?: string,
): Placed<HandoverEvent>[] {
  // Makes one event per material line, so the id joins record and material: line m of handover in
  // becomes in:m.
  const eventsOf = (
    {id, object_id, parsed}: {id: string; object_id: string; parsed: HandoverLine[]},
    event: Pick<HandoverEvent, 'date' | 'direction' | 'label'>,
  ) =>
    parsed
      .filter(line => !materialId || line.material_id === materialId)
      .map(({material_id, name, unit, qty}) => ({
        place: object_id,
        event: {kind: 'handover' as const, id: `${id}:${material_id}`, name, unit, qty, ...event},
      }));

  const received = memberHandovers(db, objectId).flatMap(handover => {
    const {applied_at, received_at} = handover;
    // A handover that has not been applied yet leaves no event.
    if (!applied_at) return [];
    // The day of receipt wins over the day of applying: received on 8 March and applied on 9 March
    // shows as 8 March.
    const date = localDay(received_at || applied_at);
    return eventsOf(handover, {date, direction: 'in', label: HANDOVER_SOURCE});
  });
  // A refused return stays listed until restored_at is set; only then has the material come back.
  const returned = memberReturns(db, objectId)
    .filter(({status, restored_at}) => status !== 'rejected' || !restored_at)
    .flatMap(back => {
      const date = localDay(back.created_at);
      return eventsOf(back, {date, direction: 'out', label: RETURN_SOURCE});
    });
  return [...received, ...returned];
}

/** On the owner's phone: what crews have sent and he has yet to accept. */
export function waitingRequests(db: Database, scope: FeedScope): Placed[] {
  const waiting = crewInbox()?.pendingInbox(db, scope.place, scope) ?? [];
  return waiting.flatMap(({request, ...row}) => {
    const {id, object_id, date, brigade, member_id, note, kind: recordKind} = request;
    // An event without a date has no day to stand under.
    if (!date) return [];
    // The request's own kind travels as recordKind, since kind must stay 'brigade' for the event
    // to be recognised.
    const crew = {brigade, member_id, note, recordKind};
    const event = {kind: 'brigade' as const, id, date, ...crew, ...row};
    return [{place: object_id, event}];
  });
}

/** Marks records that were made from a crew's request. */
export function withOrigins(db: Database, records: Placed[]): Placed[] {
  const ids = records.map(({event}) => event.id);
  const origins = recordOrigins(db, ids);
  if (origins.size === 0) return records;
  // Several records may stem from one request, so its id is asked for once.
  const requestIds = new Set([...origins.values()].map(origin => origin.request_id));
  const asks = crewInbox()?.unacceptAsks(db, [...requestIds]);
  const originOf = (recordId: string): FeedOrigin | null => {
    const origin = origins.get(recordId);
    const ask = origin && asks?.get(origin.request_id);
    // The owner's own commands from the web leave records in the same journal.
    if (!origin || (!origin.member_id && !ask)) return null;
    return ask ? {...origin, ask: ask.chip, reason: ask.request.unaccept_reason || null} : origin;
  };
  return records.map(({place, event}) => {
    // Only these three kinds of event have a field for an origin.
    if (event.kind !== 'output' && event.kind !== 'purchase' && event.kind !== 'writeoff') {
      return {place, event};
    }
    const origin = originOf(event.id);
    return {place, event: origin ? {...event, origin} : event};
  });
}
