/*
 * Collects what happened on objects and in the warehouse into feeds grouped by day, and answers
 * small questions about those days. The wanted kind becomes a predicate, which decides which
 * record sources are queried. Events carry their place alongside them until the end, when the
 * range is checked once more on each event's own day and groupByDay forms the result. The feed of
 * one object sees its moves from that object's side, while the journal over all places lists each
 * move once, as a route.
 */
import {and, eq, inArray, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {objects, outputs} from '#/db/schema/ledger';
import type {Money} from '#/domain';
import {groupBy, inRussian, isWithin, OBJECT_STATUSES, sumKopecks} from '#/domain';
import {crewInbox} from '#/ledger/crews/inbox';
import type {ObjectNames} from '#/ledger/stock/place-names';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import {handoverEvents, waitingRequests, withOrigins} from './crew-events';
import type {FeedDay, FeedEvent, FeedKind} from './events';
import {groupByDay} from './events';
import {movesAt, routes} from './move-events';
import type {FeedScope, Placed} from './record-events';
import {
  cashEvents,
  freeWriteoffEvents,
  outputEvents,
  outputWriteoffEvents,
  purchaseEvents,
  useEvents,
  warehouseEvents,
} from './record-events';
import {reportEvents} from './report-events';

export interface JournalQuery {
  /** Without one, all objects and the warehouse. */
  objectId?: string | null;
  kind: 'output' | 'material' | 'move' | 'all';
  from: string;
  to: string;
}

/** How many outputs, and how many purchases, an object's feed holds. */
const FEED_RECORDS = 500;

/**
 * Moves count as material here, so a material journal also holds the moves between places.
 */
const MATERIAL_KINDS: readonly FeedKind[] = ['purchase', 'writeoff', 'move', 'use'];

const KINDS: Record<JournalQuery['kind'], (kind: FeedKind) => boolean> = {
  output: kind => kind === 'output',
  material: kind => MATERIAL_KINDS.includes(kind),
  move: kind => kind === 'move',
  all: () => true,
};

/** What happened on objects, moves aside; reads only the kinds that are wanted. */
function objectEvents(
  db: Database,
  scope: FeedScope,
  wants: (kind: FeedKind) => boolean,
  newest?: number,
): Placed[] {
  // The limit reaches outputs and purchases alone; the other sources are read in full for the
  // scope. These three kinds pass through withOrigins before the rest are added.
  const records = [
    ...(wants('output') ? outputEvents(db, scope, newest) : []),
    ...(wants('purchase') ? purchaseEvents(db, scope, newest) : []),
    ...(wants('writeoff') ? freeWriteoffEvents(db, scope) : []),
  ];
  return [
    ...withOrigins(db, records),
    ...(wants('use') ? useEvents(db, scope) : []),
    ...(wants('cash') ? cashEvents(db, scope) : []),
    ...(wants('handover') ? handoverEvents(db, scope.place) : []),
    ...(wants('report') ? reportEvents(db, scope) : []),
    ...(wants('brigade') ? waitingRequests(db, scope) : []),
  ];
}

function feedOf(
  db: Database,
  scope: FeedScope & {place: string},
  wants: (kind: FeedKind) => boolean,
  newest?: number,
): FeedEvent[] {
  // handoverEvents receives a place but no range, so the closing filter is what holds its events
  // to the days asked for.
  return [
    ...(wants('move') ? movesAt(db, objectNames(db), scope.place, scope) : []),
    ...objectEvents(db, scope, wants, newest).map(({event}) => event),
  ].filter(event => isWithin(event.date, scope));
}

/** The history of one object. */
export function getObjectFeed(
  db: Database,
  objectId: string,
  from?: string | null,
  to?: string | null,
): FeedDay[] {
  return groupByDay(feedOf(db, {place: objectId, from, to}, KINDS.all, FEED_RECORDS));
}

/** Live objects only; the events of each stand together. */
function byObject(names: ObjectNames, events: readonly Placed[]): Placed[] {
  // Events whose place is not a key of names drop out, and with them those of the warehouse, whose
  // place is null. The order of objects is that of names.
  const ofObject = groupBy(events, ({place}) => place);
  return [...names.keys()].flatMap(id => ofObject.get(id) ?? []);
}

function withoutNote({place, event}: Placed): Placed {
  if (event.kind !== 'output') return {place, event};
  const {note: _, ...output} = event;
  return {place, event: output};
}

function journalEvents(db: Database, names: ObjectNames, query: JournalQuery): Placed[] {
  const {objectId, kind, from, to} = query;
  // Null has to become undefined: further down, isAt reads null as the warehouse and undefined as
  // all objects.
  const scope = {place: objectId || undefined, from, to};
  const wants = KINDS[kind];
  // Returns before moves and warehouse events are added, so a journal of outputs stays free of
  // both. An object that is not among the live names gives an empty list.
  if (kind === 'output') return byObject(names, objectEvents(db, scope, wants)).map(withoutNote);
  // Write-offs booked with an output are events of their own only in the material journal.
  const withOutputs = kind === 'material' ? byObject(names, outputWriteoffEvents(db, scope)) : [];
  if (scope.place) {
    const place = scope.place;
    return [...feedOf(db, {...scope, place}, wants).map(event => ({place, event})), ...withOutputs];
  }
  // routes needs no check of wants, because the kinds that get this far (material, move and all)
  // accept moves. Warehouse purchases and write-offs come together, under the one check for
  // purchases.
  return [
    ...byObject(names, objectEvents(db, scope, wants)),
    ...(wants('purchase') ? warehouseEvents(db, scope) : []),
    ...routes(db, names, scope),
    ...withOutputs,
  ];
}

/** The records of a period over all places, or of one object; both days included. */
export function getJournal(db: Database, query: JournalQuery): FeedDay[] {
  const names = objectNames(db, {live: true});
  const events = journalEvents(db, names, query)
    .filter(({event}) => isWithin(event.date, query))
    .map(({place, event}) => ({...event, at: {objectId: place, name: placeName(names, place)}}));
  return groupByDay(events);
}

/** The days on which any work was ever done, be it by a crew whose record still waits for the owner. */
export function workedDays(db: Database): Set<string> {
  const days = db
    .selectDistinct({date: outputs.work_date})
    .from(outputs)
    .where(isNull(outputs.deleted_at))
    .all();
  // Without a crew inbox there is nothing waiting, and the recorded outputs alone decide. Requests
  // that are not work, or have no date, become empty lists that flatMap drops.
  const waiting = crewInbox()?.pendingInbox(db, null, {}) ?? [];
  const ofCrews = waiting.flatMap(({request}) => (request.kind === 'work' && request.date) || []);
  return new Set([...days.map(({date}) => date), ...ofCrews]);
}

/** The object on which all work of the day was done; null where that was several. */
export function objectOfDay(db: Database, day: string): string | null {
  // Rows are distinct by object: two outputs on one object give one row and its id, outputs on two
  // objects give two rows and null. A day without work gives null as well.
  const isOfDay = and(eq(outputs.work_date, day), isNull(outputs.deleted_at));
  const [only, ...others] = db
    .selectDistinct({id: outputs.object_id})
    .from(outputs)
    .where(isOfDay)
    .all();
  return only && others.length === 0 ? only.id : null;
}

export function journalDays(days: readonly FeedDay[]): Set<string> {
  return new Set(days.map(({date}) => date));
}

/**
 * The sum takes outputs alone, the count takes every event: outputs of 100 and 250 beside one
 * purchase give work 350 and count 3.
 */
export function journalTotals(days: readonly FeedDay[]): {work: Money; count: number} {
  const events = days.flatMap(day => day.events);
  const totals = events.flatMap(event => (event.kind === 'output' ? event.total : []));
  return {work: sumKopecks(totals), count: events.length};
}

/** Objects in work first. */
export function journalObjects(db: Database): {id: string; name: string}[] {
  // An equal rank gives a difference of 0, which lets the comparison by name decide.
  const rank = (status: string) => (status === 'active' ? 0 : 1);
  return db
    .select({id: objects.id, name: objects.name, status: objects.status})
    .from(objects)
    .where(and(isNull(objects.deleted_at), inArray(objects.status, OBJECT_STATUSES)))
    .all()
    .sort((a, b) => rank(a.status) - rank(b.status) || inRussian(a.name, b.name))
    .map(({id, name}) => ({id, name}));
}
