import {and, between, eq, isNotNull, isNull, like, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isNonzero} from '#/db/nonzero';
import {isOneOf} from '#/db/one-of';
import {objectWorks, outputItems, outputs, workTypes} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import type {Money, Period, ReportLine} from '#/domain';
import {
  chargesOfRoom,
  customerZone,
  groupBy,
  isDelivery,
  isRoomPrice,
  isWithin,
  kopecks,
  listedRoom,
  roomKey,
  roomNamed,
  roomsOf,
  WHOLE,
} from '#/domain';
import {isOwnObject} from '#/ledger/crews/links';
import {roomsOn} from '#/ledger/output/same-room';
import type {CountedReport} from './billing';
import {billsInForce} from './billing';
import {tellsRoom} from './line-rooms';
import {billReader} from './stored-lines';

/** Few bills have lines that may be prices for rooms, as «Вынос мусора» is none: the others need not be read. */
export function withOwnPrices<Bill extends {id: string}>(
  db: Database,
  bills: readonly Bill[],
): Bill[] {
  const {id, report_id: bill, kind, name, zone, qty_billed, price_billed, deleted_at} = reportLines;
  const ids = bills.map(bill => bill.id);
  const isPrice = or(eq(kind, 'extra'), and(eq(kind, 'work'), like(name, `%${WHOLE}%`)));
  const isCharge = and(isPrice, sql`${qty_billed} * ${price_billed} > 0`);
  const charges = db
    .select({id, bill, name, zone, object: reports.object_id})
    .from(reportLines)
    .innerJoin(reports, eq(reports.id, bill))
    .where(and(isOneOf(bill, ids), isCharge, isNull(deleted_at)))
    .all()
    .filter(line => !isDelivery(line.name));
  const roomless = charges.filter(line => !line.zone);
  const rooms = roomsEver(db, [...new Set(roomless.map(({object}) => object))]);
  const isOfRoom = (line: (typeof charges)[number]) =>
    line.zone !== null ||
    rooms
      .get(line.object)
      ?.some(({room}) => tellsRoom(line.id, line.bill, room) || roomNamed(line.name, [room]));
  const own = new Set(charges.filter(isOfRoom).map(line => line.bill));
  return bills.filter(bill => own.has(bill.id));
}

/** Also those whose work was corrected or deleted since, by object. */
function roomsEver(db: Database, objectIds: readonly string[]) {
  const {object_id: object, note} = outputs;
  const worked = db
    .selectDistinct({object, note})
    .from(outputs)
    .where(and(isOneOf(object, objectIds), isNotNull(note)))
    .all()
    .flatMap(({object, note}) => {
      const room = customerZone(note);
      return room ? {object, room} : [];
    });
  return groupBy(worked, ({object}) => object);
}

/** What the bills of the object charge for whole rooms. */
export const pricesOfRooms = (
  db: Database,
  objectId: string,
  linesOf = billReader(db),
): ReportLine[] =>
  withOwnPrices(db, billsInForce(db, objectId)).flatMap(linesOf).filter(isRoomPrice);

/** The rooms of the object: of its work, the latest first, and those that were charged before any. */
export const roomsOfObject = (db: Database, objectId: string): string[] => {
  const charged = pricesOfRooms(db, objectId).flatMap(({zone}) => zone ?? []);
  return roomsOf([], [...roomsOn(db, objectId).values(), ...charged]);
};

/** What the records of these objects have of work that is a price for a room itself. */
function recordedPrices(db: Database, objectIds: readonly string[]): Map<string, Money> {
  const {output_id, object_work_id, amount, deleted_at} = outputItems;
  const rows = db
    .select({output_id, amount: sql<Money>`sum(${amount})`})
    .from(outputItems)
    .innerJoin(objectWorks, eq(objectWorks.id, object_work_id))
    .innerJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .where(
      and(
        ...[isOneOf(objectWorks.object_id, objectIds), isNull(deleted_at)],
        like(workTypes.name, `%${WHOLE}%`),
      ),
    )
    .groupBy(output_id)
    .all();
  return new Map(rows.map(row => [row.output_id, row.amount]));
}

interface WantedWork {
  objectIds?: readonly string[] | undefined;
  period?: Period | undefined;
  isAll?: boolean;
}

export interface PricedWork {
  id: string;
  /** The bill with the price. */
  reportId: string;
  /** That of its day, which has left it out. */
  passedBy?: string;
  object: string;
  date: string;
  work: Money;
}

/**
 * The work of days without a bill that belongs to the price of another one for its whole room, and on demand that of
 * days whose bill has left it out for that.
 */
export function workAtRoomPrices(
  db: Database,
  inForce: readonly CountedReport[],
  {objectIds, period, isAll = false}: WantedWork,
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
    .map(done => {
      return {...done, ofDay: ofObject.get(done.object)!.find(bill => isWithin(done.date, bill))};
    })
    .filter(({ofDay}) => isAll || !ofDay);
  const linesOf = billReader(db);
  const ownPrices = recordedPrices(db, [...priced.keys()]);
  return inRooms.flatMap(({note: room, ofDay, ...all}) => {
    const done = {...all, work: kopecks(all.work - (ownPrices.get(all.id) ?? 0))};
    if (done.work <= 0) return [];
    const at = {zone: customerZone(room)};
    const isPriced = (bill: CountedReport) => chargesOfRoom(linesOf(bill), at).length > 0;
    const price = priced.get(done.object)!.find(isPriced);
    if (!price) return [];
    if (!ofDay) return {...done, reportId: price.id};
    const listed = roomKey(listedRoom(linesOf(ofDay), room));
    const isCharged = linesOf(ofDay).some(
      line =>
        line.qty_billed > 0 &&
        (line.kind === 'work' || isRoomPrice(line)) &&
        roomKey(line.zone) === listed,
    );
    return isCharged ? [] : {...done, reportId: price.id, passedBy: ofDay.id};
  });
}
