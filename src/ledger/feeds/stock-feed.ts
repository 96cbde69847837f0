/*
 * Builds histories of material movements, grouped by day, for three views: the warehouse, one
 * material, and all stock under a filter. Purchases, write-offs, moves, use and crew handovers are
 * turned into events, which groupByDay then joins into days. Material given to a crew may be tied
 * to a stock move; the move then takes the crew's label instead of a second event being listed.
 * That label also decides the filter, so labelMoves has to run before stockKindOf is asked about a
 * move.
 */
import {and, desc, eq, inArray, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {materials, outputs, purchaseItems, purchases, writeoffs} from '#/db/schema/ledger';
import {brigadeGiven, teamHandovers} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';
import type {Period} from '#/domain';
import {dayFrom, groupBy, isWithin, localDay, totalQty, writeoffDay} from '#/domain';
import {purchasePhotosOf} from '#/ledger/buying/purchases';
import type {ObjectNames} from '#/ledger/stock/place-names';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import {handoverEvents} from './crew-events';
import type {FeedDay, FeedEvent, HandoverEvent, PurchaseEvent, WriteoffEvent} from './events';
import {groupByDay} from './events';
import {getJournal, journalTotals} from './journal';
import {movesAt, movesOfMaterial} from './move-events';
import {purchaseFields, useEvents, warehouseEvents, writeoffFields} from './record-events';

/**
 * StockKind is derived from these values. A new one also needs a case in stockKindOf, since
 * getStockFeed compares the two and would otherwise show nothing under it.
 */
export const STOCK_KINDS = [
  {value: 'all', label: 'Все'},
  {value: 'in', label: 'Приход'},
  {value: 'out', label: 'Списание'},
  {value: 'move', label: 'Перемещение'},
  {value: 'brigade', label: 'Бригада'},
] as const;
export type StockKind = (typeof STOCK_KINDS)[number]['value'];

/** How many records of each kind a feed holds. */
const FEED_RECORDS = 300;

/**
 * The keys also select the rows in givenMovements: a source without a label here isn't read, so
 * the lookup there can't give undefined.
 */
const GIVEN_LABEL: Record<string, string> = {
  handover: 'Передано бригаде',
  cancel: 'Отмена передачи бригаде',
  return: 'Возврат от бригады',
};

/** What crews got and gave back: by the stock move that carried it, or as an event of its own. */
export function givenMovements(
  db: Database,
  materialId?: string | null,
): {labels: Map<string, string>; events: HandoverEvent[]} {
  const names = objectNames(db);
  // The left join keeps rows whose ref_id matches no handover; brigade is then null and the label
  // goes without a name. The limit covers both results together: 300 rows may give 200 tied to
  // moves and 100 events.
  const rows = db
    .select({
      id: brigadeGiven.id,
      created_at: brigadeGiven.created_at,
      object_id: brigadeGiven.object_id,
      move_id: brigadeGiven.move_id,
      source: brigadeGiven.source,
      qty: brigadeGiven.qty,
      name: materials.name,
      unit: materials.unit,
      brigade: teamHandovers.brigade,
    })
    .from(brigadeGiven)
    .innerJoin(materials, eq(materials.id, brigadeGiven.material_id))
    .leftJoin(teamHandovers, eq(teamHandovers.id, brigadeGiven.ref_id))
    .where(
      and(
        inArray(brigadeGiven.source, Object.keys(GIVEN_LABEL)),
        materialId ? eq(brigadeGiven.material_id, materialId) : undefined,
      ),
    )
    .orderBy(desc(brigadeGiven.created_at))
    .limit(FEED_RECORDS)
    .all();

  const labels = new Map<string, string>();
  const events: HandoverEvent[] = [];
  for (const {id, created_at, object_id, move_id, source, qty, name, unit, brigade} of rows) {
    const label = `${GIVEN_LABEL[source]}${brigade ? ` «${brigade}»` : ''}`;
    // Rows come newest first, so that the oldest one names a move.
    if (move_id) labels.set(move_id, label);
    else {
      // The sign of the quantity becomes the direction: -5 is shown as 5 going 'in', and 5 as 5
      // going 'out'.
      events.push({
        kind: 'handover',
        id,
        date: localDay(created_at),
        name,
        unit,
        qty: Math.abs(qty),
        direction: qty < 0 ? 'in' : 'out',
        label: `${label} · ${placeName(names, object_id)}`,
      });
    }
  }
  return {labels, events};
}

export function labelMoves(
  events: readonly FeedEvent[],
  labels: ReadonlyMap<string, string>,
): readonly FeedEvent[] {
  if (labels.size === 0) return events;
  // Labelled moves are copied, so the events passed in stay as they were. A move whose id has no
  // label passes through and counts as a plain move.
  return events.map(event => {
    const label = event.kind === 'move' ? labels.get(event.id) : undefined;
    return event.kind === 'move' && label ? {...event, label} : event;
  });
}

/** What came to the warehouse, left it and was written off there. */
export function getWarehouseFeed(
  db: Database,
  from?: string | null,
  to?: string | null,
): FeedDay[] {
  const range = {from, to};
  // Each source gets the limit for itself, so a busy one can't crowd out the records of the other.
  return groupByDay([
    ...warehouseEvents(db, range, FEED_RECORDS).map(({event}) => event),
    ...movesAt(db, objectNames(db), null, range, FEED_RECORDS),
  ]);
}

function purchasesOf(db: Database, names: ObjectNames, materialId: string): PurchaseEvent[] {
  // Only the newest are read whole: a common material has tens of thousands.
  const newest = db
    .select({id: purchaseItems.id})
    .from(purchaseItems)
    .innerJoin(purchases, eq(purchases.id, purchaseItems.purchase_id))
    .where(
      and(
        eq(purchaseItems.material_id, materialId),
        isNull(purchaseItems.deleted_at),
        isNull(purchases.deleted_at),
      ),
    )
    .orderBy(desc(purchases.doc_date))
    .limit(FEED_RECORDS);
  // `newest` is not run by itself but goes into this query as a subquery. Its order doesn't
  // survive inArray, hence the second sort.
  const lines = db
    .select({
      ...purchaseFields,
      name: materials.name,
      unit: materials.unit,
      qty: purchaseItems.qty,
    })
    .from(purchaseItems)
    .innerJoin(purchases, eq(purchases.id, purchaseItems.purchase_id))
    .innerJoin(materials, eq(materials.id, purchaseItems.material_id))
    .where(inArray(purchaseItems.id, newest))
    .orderBy(desc(purchases.doc_date))
    .all();
  // A purchase may hold the material on several lines, which become one event: lines of 3 and 2
  // give a single event with 5.
  const bought = [...groupBy(lines, line => line.id).values()];
  const photosOf = purchasePhotosOf(
    db,
    bought.map(([{id}]) => id),
  );
  return bought.map(ofPurchase => {
    // The fields common to the purchase come from its first line. That line's own quantity is
    // dropped in favour of the total, and the place moves into `line` as a name.
    const [{name, unit, qty: _, place, ...purchase}] = ofPurchase;
    const line = {name, unit, qty: totalQty(ofPurchase), place: placeName(names, place)};
    return {kind: 'purchase', ...purchase, photos: photosOf(purchase), line};
  });
}

function writeoffsOf(db: Database, names: ObjectNames, materialId: string): WriteoffEvent[] {
  const newest = db
    .select({id: writeoffs.id})
    .from(writeoffs)
    .where(and(eq(writeoffs.material_id, materialId), isNull(writeoffs.deleted_at)))
    // They are stored as they are made, and sorting all by their time would take far longer.
    .orderBy(desc(storageOrder(writeoffs)))
    .limit(FEED_RECORDS);
  return db
    .select({
      ...writeoffFields,
      output_id: writeoffs.output_id,
      work_date: outputs.work_date,
      for_date: writeoffs.for_date,
      created_at: writeoffs.created_at,
    })
    .from(writeoffs)
    .innerJoin(materials, eq(materials.id, writeoffs.material_id))
    .leftJoin(outputs, eq(outputs.id, writeoffs.output_id))
    .where(inArray(writeoffs.id, newest))
    .orderBy(desc(writeoffs.created_at))
    .all()
    .map(({place, work_date, for_date, created_at, ...row}) => {
      // The work day of the output comes first. Without an output the left join leaves work_date
      // null, and the day is worked out from the write-off's own dates.
      const date = work_date ?? writeoffDay({for_date, created_at});
      return {kind: 'writeoff', date, place: placeName(names, place), ...row};
    });
}

/** The history of one material at every place. */
export function getMaterialFeed(db: Database, materialId: string): FeedDay[] {
  const names = objectNames(db);
  const handedOver = handoverEvents(db, null, materialId).map(({place, event}) => {
    // The arrow reads as arriving at the place; for 'out' the place merely follows the label.
    const joint = event.direction === 'in' ? '→' : '·';
    return {...event, label: `${event.label} ${joint} ${placeName(names, place)}`};
  });
  const used = useEvents(db, {}, materialId).map(({place, event}) => {
    return {...event, name: `${event.name} · ${placeName(names, place)}`};
  });
  const given = givenMovements(db, materialId);
  const events = [
    ...purchasesOf(db, names, materialId),
    ...writeoffsOf(db, names, materialId),
    ...movesOfMaterial(db, names, materialId, FEED_RECORDS),
    ...used,
    ...handedOver,
    ...given.events,
  ];
  // Labels go on after all sources are joined; labelMoves looks only at moves, so the other events
  // can't be affected.
  return groupByDay(labelMoves(events, given.labels));
}

/** The filter that shows the event, if any does. */
export function stockKindOf(event: FeedEvent): Exclude<StockKind, 'all'> | null {
  switch (event.kind) {
    case 'purchase':
      return 'in';
    case 'writeoff':
    case 'use':
      return 'out';
    case 'move':
      // Only a label tells a crew's move from a plain one, so an unlabelled event would land under
      // 'move'.
      return event.label ? 'brigade' : 'move';
    case 'handover':
      return 'brigade';
    default:
      return null;
  }
}

/** Stretches of the past, the newest first, each as long as all after it. */
function stretches(today: string): Period[] {
  // With today 2026-03-31 the first start is 2026-03-01 and the second period ends on 2026-02-28,
  // so periods neither overlap nor leave gaps. There is one more end than there are starts: the
  // ninth period reaches back to the earliest date, and the first is open to the future for
  // records dated ahead.
  const starts = [30, 60, 120, 240, 480, 960, 1920, 3840].map(days => dayFrom(today, -days));
  const ends = ['9999-12-31', ...starts.map(start => dayFrom(start, -1))];
  return ends.map((to, i) => ({from: starts[i] ?? '0000-01-01', to}));
}

/** The newest movements of all materials, whole days of them: fewer than `wanted` if that is all. */
export function getStockFeed(
  db: Database,
  kind: StockKind,
  wanted: number,
  today: string,
): FeedDay[] {
  const names = objectNames(db, {live: true});
  const handedOver = handoverEvents(db).map(({place, event}) => ({
    ...event,
    at: {objectId: place, name: placeName(names, place)},
  }));
  const given = givenMovements(db);
  const ofCrews = [...given.events, ...handedOver];
  // The journal knows no crew filter: for 'brigade' its moves are read, and those without a crew
  // label are filtered out below.
  const recorded = kind === 'move' || kind === 'brigade' ? 'move' : 'material';
  const feed: FeedDay[] = [];
  for (const period of stretches(today)) {
    const journal = getJournal(db, {kind: recorded, ...period});
    // Crew events were read once before the loop. Cutting them to the period puts each into one
    // stretch only, beside the journal records of the same days.
    const events = [
      ...journal.flatMap(day => day.events),
      ...ofCrews.filter(event => isWithin(event.date, period)),
    ];
    const shown = labelMoves(events, given.labels).filter(
      event => kind === 'all' || stockKindOf(event) === kind,
    );
    // Grouping one stretch at a time is enough, because a day never falls into two of them.
    feed.push(...groupByDay(shown));
    // Checked after a full stretch, so the result may exceed `wanted` but no day is cut short.
    // Quiet books need a few more queries, each over a longer period.
    if (journalTotals(feed).count >= wanted) break;
  }
  return feed;
}
