/*
 * Reads outputs, purchases, write-offs, uses and cash operations and shapes each row into an event
 * paired with its place. The queries share one idea of scope, a place and a range of days, which
 * isAt and isDayWithin translate into SQL conditions; deleted records are left out throughout.
 * Place is split from the row before the event is built, so that callers can group or label by it.
 * Where the day of a record cannot be settled in SQL, the range is applied again after reading.
 */
import type {SQL, SQLWrapper} from 'drizzle-orm';
import {and, desc, eq, gte, isNotNull, isNull, lte, or} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import type {RecordTable} from '#/db/has-rows';
import {cashOps, materials, materialUses, outputs, purchases, writeoffs} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import {unindexed} from '#/db/unindexed';
import type {DayRange} from '#/domain';
import {isWithin, writeoffDay} from '#/domain';
import {purchasePhotosOf} from '#/ledger/buying/purchases';
import {outputDetails} from '#/ledger/output/outputs';
import {WAREHOUSE} from '#/ledger/stock/place-names';
import type {FeedEvent, UseEvent, WriteoffEvent} from './events';
import {purchasePreviews} from './events';

/**
 * The place has three meanings that must not be mixed up: an id is that object, null is the
 * warehouse, undefined is every object without the warehouse.
 */
export interface FeedScope extends DayRange {
  /** An object, or null for the warehouse; when left out, all objects. */
  place?: string | null;
}

/** An event and where it belongs, for feeds that span several places. */
export interface Placed<Event = FeedEvent> {
  place: string | null;
  event: Event;
}

/**
 * A missing bound adds no condition. With both missing the result is undefined, which an enclosing
 * and() skips; freeWriteoffEvents relies on that too.
 */
export const isDayWithin = (day: SQLWrapper, {from, to}: DayRange) =>
  and(from ? gte(day, from) : undefined, to ? lte(day, to) : undefined);

/** To the query builder: no limit. */
const ALL = -1;

/**
 * The strict test for null keeps the warehouse apart from an unset place. Testing for a falsy
 * value alone would turn a feed over all objects into one of the warehouse.
 */
function isAt(column: SQLWrapper, {place}: FeedScope): SQL {
  if (place) return eq(column, place);
  return place === null ? isNull(column) : isNotNull(column);
}

/** What stands there on the days that are asked for. */
const isInScope = (
  table: RecordTable & {object_id: SQLiteColumn},
  day: SQLWrapper,
  scope: FeedScope,
) => and(isNull(table.deleted_at), isAt(table.object_id, scope), isDayWithin(day, scope));

export function outputEvents(db: Database, scope: FeedScope, newest?: number): Placed[] {
  const rows = db
    .select({
      place: outputs.object_id,
      id: outputs.id,
      date: outputs.work_date,
      total: outputs.total,
      note: outputs.note,
    })
    .from(outputs)
    .where(isInScope(outputs, outputs.work_date, scope))
    .orderBy(desc(outputs.work_date), desc(outputs.created_at))
    .limit(newest ?? ALL)
    .all();
  // Details are looked up once for the whole list of ids and then picked per row, instead of one
  // query for each output.
  const ids = rows.map(row => row.id);
  const detailsOf = outputDetails(db, ids);
  return rows.map(({place, ...row}) => ({
    place,
    event: {kind: 'output', ...row, ...detailsOf(row.id)},
  }));
}

/**
 * The place is selected under this name so that it can be split off the row; everything else goes
 * into the event as it is.
 */
export const purchaseFields = {
  place: purchases.object_id,
  id: purchases.id,
  date: purchases.doc_date,
  supplier: purchases.supplier,
  total: purchases.total,
  photo_uri: purchases.photo_uri,
  customer: purchases.is_customer_supplied,
};

export function purchaseEvents(db: Database, scope: FeedScope, newest?: number): Placed[] {
  const rows = db
    .select({...purchaseFields, no_document: purchases.no_document})
    .from(purchases)
    .where(
      and(
        isNull(purchases.deleted_at),
        isAt(scope.place ? purchases.object_id : unindexed(purchases.object_id), scope),
        isDayWithin(purchases.doc_date, scope),
      ),
    )
    .orderBy(desc(purchases.doc_date), desc(purchases.created_at))
    .limit(newest ?? ALL)
    .all();
  // Previews and photos are likewise prepared for all rows at once. previewOf takes an id, but
  // photosOf takes the whole row.
  const ids = rows.map(row => row.id);
  const previewOf = purchasePreviews(db, ids);
  const photosOf = purchasePhotosOf(db, ids);
  return rows.map(({place, ...row}) => ({
    place,
    event: {kind: 'purchase', ...row, photos: photosOf(row), items: previewOf(row.id)},
  }));
}

/**
 * Name and unit come from materials, so a query that spreads these fields has to join that table.
 */
export const writeoffFields = {
  place: writeoffs.object_id,
  id: writeoffs.id,
  name: materials.name,
  unit: materials.unit,
  qty: writeoffs.qty,
  cost: writeoffs.cost,
  customer_qty: writeoffs.customer_qty,
};

/** Material written off by itself, not with an output. */
export function freeWriteoffEvents(
  db: Database,
  scope: FeedScope,
  order = storageOrder(writeoffs),
): Placed<WriteoffEvent>[] {
  // Undefined for a range open at both ends, and then the day condition falls away. Otherwise rows
  // without for_date pass for whatever range was asked, and the filter after the query removes
  // those whose day lies outside it.
  const isOnDay = isDayWithin(writeoffs.for_date, scope);
  return db
    .select({...writeoffFields, for_date: writeoffs.for_date, created_at: writeoffs.created_at})
    .from(writeoffs)
    .innerJoin(materials, eq(materials.id, writeoffs.material_id))
    .where(
      and(
        isNull(writeoffs.deleted_at),
        isNull(scope.place === undefined ? writeoffs.output_id : unindexed(writeoffs.output_id)),
        isAt(writeoffs.object_id, scope),
        // Without a day of its own it counts on a local day, which only the script knows.
        isOnDay && or(isNull(writeoffs.for_date), isOnDay),
      ),
    )
    .orderBy(order)
    .all()
    .map(({place, for_date, created_at, ...row}) => {
      const date = writeoffDay({for_date, created_at});
      return {place, event: {kind: 'writeoff' as const, date, ...row}};
    })
    .filter(({event}) => isWithin(event.date, scope));
}

/** What was bought for the warehouse and written off there. */
export function warehouseEvents(db: Database, range: DayRange, newest?: number): Placed[] {
  // The limit holds for purchases and write-offs separately, so newest = 300 can give up to 600
  // events. Write-offs are cut with slice after their day filter, since a limit in SQL would also
  // count rows which that filter still removes. They are read latest created first so that the cut
  // keeps the newest; an undefined limit keeps them all.
  const scope = {...range, place: null};
  const writtenOff = freeWriteoffEvents(db, scope, desc(writeoffs.created_at))
    .slice(0, newest)
    .map(({place, event}) => ({place, event: {...event, place: WAREHOUSE}}));
  return [...purchaseEvents(db, scope, newest), ...writtenOff];
}

/** Material written off with an output, on the day of the work. */
export function outputWriteoffEvents(db: Database, scope: FeedScope): Placed[] {
  // Place and date are those of the output. The place has to follow the spread, or the write-off's
  // own object would stay in its stead. A write-off disappears when either it or its output is
  // deleted.
  return db
    .select({
      ...writeoffFields,
      place: outputs.object_id,
      output_id: outputs.id,
      date: outputs.work_date,
    })
    .from(outputs)
    .innerJoin(writeoffs, eq(writeoffs.output_id, outputs.id))
    .innerJoin(materials, eq(materials.id, writeoffs.material_id))
    .where(and(isNull(writeoffs.deleted_at), isInScope(outputs, outputs.work_date, scope)))
    .orderBy(storageOrder(writeoffs))
    .all()
    .map(({place, ...row}) => ({place, event: {kind: 'writeoff', ...row}}));
}

/** Of all materials, or of one. */
export function useEvents(db: Database, scope: FeedScope, materialId?: string): Placed<UseEvent>[] {
  // An omitted materialId adds no condition. The price in the event is the material's average as
  // it stands now, while the cost is the one stored with the use.
  return db
    .select({
      place: materialUses.object_id,
      id: materialUses.id,
      date: materialUses.use_date,
      name: materials.name,
      cost: materialUses.cost,
      avg_price: materials.avg_price,
    })
    .from(materialUses)
    .innerJoin(materials, eq(materials.id, materialUses.material_id))
    .where(
      and(
        isInScope(materialUses, materialUses.use_date, scope),
        materialId ? eq(materialUses.material_id, materialId) : undefined,
      ),
    )
    .orderBy(storageOrder(materialUses))
    .all()
    .map(({place, ...row}) => ({place, event: {kind: 'use' as const, ...row}}));
}

/** A purchase shows its own payment. */
export function cashEvents(db: Database, scope: FeedScope): Placed[] {
  // The column kind is read as cashKind because the row is spread after kind: 'cash' and would
  // overwrite it. With the place left out, operations that belong to no object are not included.
  return db
    .select({
      place: cashOps.object_id,
      id: cashOps.id,
      date: cashOps.op_date,
      cashKind: cashOps.kind,
      category: cashOps.category,
      amount: cashOps.amount,
      note: cashOps.note,
    })
    .from(cashOps)
    .where(and(isInScope(cashOps, cashOps.op_date, scope), isNull(unindexed(cashOps.purchase_id))))
    .orderBy(storageOrder(cashOps))
    .all()
    .map(({place, ...row}) => ({place, event: {kind: 'cash', ...row}}));
}
