import {and, between, eq, gt, isNotNull, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isNonzero} from '#/db/nonzero';
import {isOneOf} from '#/db/one-of';
import {outputs} from '#/db/schema/ledger';
import {reportLines} from '#/db/schema/records';
import type {Money, Period} from '#/domain';
import {
  chargesOfRoom,
  customerZone,
  groupBy,
  isDelivery,
  isRoomPrice,
  isWithin,
  roomsOf,
} from '#/domain';
import {isOwnObject} from '#/ledger/crews/links';
import {roomsOn} from '#/ledger/output/same-room';
import type {CountedReport} from './billing';
import {billsInForce} from './billing';
import {linesInRooms} from './stored-lines';

/** Few bills have lines that may be prices for rooms, as no discount and no delivery is: the others need not be read. */
export function withOwnPrices<Bill extends {id: string}>(
  db: Database,
  bills: readonly Bill[],
): Bill[] {
  const {report_id: id, kind, name, price_billed, deleted_at} = reportLines;
  const ids = bills.map(bill => bill.id);
  const found = db
    .selectDistinct({id, name})
    .from(reportLines)
    .where(and(isOneOf(id, ids), eq(kind, 'extra'), gt(price_billed, 0), isNull(deleted_at)))
    .all();
  const own = new Set(found.flatMap(line => (isDelivery(line.name) ? [] : line.id)));
  return bills.filter(bill => own.has(bill.id));
}

/** The rooms of the object: of its work, the latest first, and those that were charged before any. */
export function roomsOfObject(db: Database, objectId: string): string[] {
  const charged = withOwnPrices(db, billsInForce(db, objectId)).flatMap(bill =>
    linesInRooms(db, objectId, bill).filter(isRoomPrice),
  );
  return roomsOf(
    [],
    [...roomsOn(db, objectId).values(), ...charged.flatMap(({zone}) => zone ?? [])],
  );
}

export interface PricedWork {
  id: string;
  /** The bill with the price. */
  reportId: string;
  object: string;
  date: string;
  work: Money;
}

/** The work of days without a bill that belongs to the price of another one for its whole room. */
export function workAtRoomPrices(
  db: Database,
  inForce: readonly CountedReport[],
  {objectIds, period}: {objectIds?: readonly string[] | undefined; period?: Period | undefined},
): PricedWork[] {
  const {id: output, object_id: object, work_date: date, total: work, note, deleted_at} = outputs;
  const isWanted = and(
    objectIds && isOneOf(object, objectIds),
    period && between(date, period.from, period.to),
    and(isOwnObject(object), isNull(deleted_at), isNonzero(work), isNotNull(note)),
  );
  const worked = db.selectDistinct({object}).from(outputs).where(isWanted).all();
  const withWork = new Set(worked.map(done => done.object));
  const ofObject = groupBy(
    inForce.filter(({objectId}) => withWork.has(objectId)),
    ({objectId}) => objectId,
  );
  const priced = groupBy(withOwnPrices(db, [...ofObject.values()].flat()), bill => bill.objectId);
  if (priced.size === 0) return [];
  const inRooms = db
    .select({id: output, object, date, work, note})
    .from(outputs)
    .where(and(isWanted, isOneOf(object, [...priced.keys()])))
    .all()
    .filter(done => !ofObject.get(done.object)!.some(bill => isWithin(done.date, bill)));
  return [...groupBy(inRooms, done => done.object)].flatMap(([id, works]) => {
    const charged = priced.get(id)!.map(bill => ({bill, lines: linesInRooms(db, id, bill)}));
    return works.flatMap(({note: room, ...done}) => {
      const zone = customerZone(room);
      const price = charged.find(({lines}) => chargesOfRoom(lines, {zone}).length > 0);
      return price ? {...done, reportId: price.bill.id} : [];
    });
  });
}
