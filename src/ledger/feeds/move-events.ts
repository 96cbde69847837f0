/*
 * Reads stock moves with the name and unit of their material and turns them into feed events. One
 * query serves three views: from one end of the move, as a route over all places, and along one
 * material. Each view adds its own condition to that query and words the ends through placeName. A
 * null end stands for the warehouse.
 */
import type {SQL} from 'drizzle-orm';
import {and, desc, eq, isNull, or} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {materials, stockMoves} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import type {DayRange} from '#/domain';
import type {ObjectNames} from '#/ledger/stock/place-names';
import {placeName} from '#/ledger/stock/place-names';
import {samePlace} from '#/ledger/stock/places';
import type {MoveEvent} from './events';
import type {Placed} from './record-events';
import {isDayWithin} from './record-events';

/** Newest days first. */
function movesOf(db: Database, which: SQL | undefined, range: DayRange, newest?: number) {
  // A limit of -1 means no limit in SQLite. An undefined condition is skipped by and(), so routes
  // can pass none.
  return db
    .select({
      id: stockMoves.id,
      date: stockMoves.move_date,
      from: stockMoves.from_object_id,
      to: stockMoves.to_object_id,
      name: materials.name,
      unit: materials.unit,
      qty: stockMoves.qty,
      elsewhere: stockMoves.elsewhere,
    })
    .from(stockMoves)
    .innerJoin(materials, eq(materials.id, stockMoves.material_id))
    .where(and(isNull(stockMoves.deleted_at), isDayWithin(stockMoves.move_date, range), which))
    .orderBy(desc(stockMoves.move_date), storageOrder(stockMoves))
    .limit(newest ?? -1)
    .all();
}

/** Moves as seen from one of their ends: an object, or null for the warehouse. */
export function movesAt(
  db: Database,
  names: ObjectNames,
  place: string | null,
  range: DayRange,
  newest?: number,
): MoveEvent[] {
  const [from, to] = [stockMoves.from_object_id, stockMoves.to_object_id];
  // In SQL a comparison with null never matches, so the warehouse needs isNull.
  const touches = place ? or(eq(from, place), eq(to, place)) : or(isNull(from), isNull(to));
  return movesOf(db, touches, range, newest).map(({from, to, elsewhere, ...move}) => {
    // A move from the warehouse to «Дом», seen from «Дом», is 'in' with the warehouse as its other
    // end; seen from the warehouse it is 'out' with «Дом».
    const arrives = samePlace(to, place);
    return {
      kind: 'move',
      ...move,
      direction: arrives ? 'in' : 'out',
      other: placeName(names, arrives ? from : to, elsewhere),
    };
  });
}

/** Each move once, at the place it started from. */
export function routes(db: Database, names: ObjectNames, range: DayRange): Placed[] {
  return movesOf(db, undefined, range).map(({from, to, elsewhere, ...move}) => {
    const [source, other] = [placeName(names, from, elsewhere), placeName(names, to, elsewhere)];
    const route = `${move.name}: ${source} → ${other}`;
    // The place is the raw id of the start, null for the warehouse, while the route holds readable
    // names, as in «Кабель: склад → Дом».
    return {place: from, event: {kind: 'move', ...move, direction: 'out', other, route}};
  });
}

export function movesOfMaterial(
  db: Database,
  names: ObjectNames,
  materialId: string,
  newest: number,
): MoveEvent[] {
  const ofMaterial = eq(stockMoves.material_id, materialId);
  return movesOf(db, ofMaterial, {}, newest).map(({from, to, elsewhere, ...move}) => {
    // With no place to look from, the direction is fixed as 'in' and the other end is the source.
    // The route leaves out the material, which is the same for the whole feed.
    const other = placeName(names, from, elsewhere);
    const route = `${other} → ${placeName(names, to, elsewhere)}`;
    return {kind: 'move', ...move, direction: 'in', other, route};
  });
}
