import {and, between, eq, exists, gt, isNotNull, isNull, like, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isNonzero} from '#/db/nonzero';
import {isOneOf} from '#/db/one-of';
import {objectWorks, outputItems, outputs, workTypes} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import type {Money, Period, ReportLine} from '#/domain';
import {
  chargesOfRoom,
  customerZone,
  daysOutside,
  factLines,
  groupBy,
  isDelivery,
  isFlatPrice,
  isRoomPrice,
  isWithin,
  listedRoom,
  otherRoomNamed,
  roomNamed,
  roomsOf,
  WHOLE,
  workIn,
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
  const {id, report_id: bill, kind, name, zone, deleted_at} = reportLines;
  const {qty_fact, price_fact, qty_billed, price_billed, price_overridden} = reportLines;
  const ids = bills.map(bill => bill.id);
  const isPrice = or(eq(kind, 'extra'), and(eq(kind, 'work'), like(name, `%${WHOLE}%`)));
  const isCharge = and(isPrice, sql`${qty_billed} * ${price_billed} > 0`);
  const charges = db
    .select({
      ...{id, bill, kind, name, zone, object: reports.object_id},
      ...{qty_fact, price_fact, qty_billed, price_billed, price_overridden},
    })
    .from(reportLines)
    .innerJoin(reports, eq(reports.id, bill))
    .where(and(isOneOf(bill, ids), isCharge, isNull(deleted_at)))
    .all()
    .filter(line => !isDelivery(line.name));
  // Its room may have been corrected since.
  const unclear = charges.filter(line => !isRoomPrice(line));
  const rooms = roomsEver(db, [...new Set(unclear.map(({object}) => object))]);
  const isOfRoom = (line: (typeof charges)[number]) =>
    isFlatPrice(line) ||
    isRoomPrice(line) ||
    rooms
      .get(line.object)
      ?.some(
        ({room}) =>
          roomNamed(line.name, [room]) ||
          (tellsRoom(line.id, line.bill, room) && isRoomPrice({...line, zone: room})),
      );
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

/** The prices for rooms that are recorded as work on days without a bill, by object. */
function recordedPrices(
  db: Database,
  objectIds: readonly string[] | undefined,
  ofObject: ReadonlyMap<string, readonly CountedReport[]>,
) {
  const {object_id: object, note, work_date, deleted_at} = outputs;
  const isCalledSo = like(workTypes.name, `%${WHOLE}%`);
  const done = db
    .select({id: outputItems.id})
    .from(outputItems)
    .where(eq(outputItems.object_work_id, objectWorks.id));
  const days = db
    .selectDistinct({id: objectWorks.object_id})
    .from(workTypes)
    .innerJoin(objectWorks, eq(objectWorks.work_type_id, workTypes.id))
    .where(and(isCalledSo, objectIds && isOneOf(objectWorks.object_id, objectIds), exists(done)))
    .all()
    .flatMap(({id}) => daysOutside(ofObject.get(id) ?? []).map(({from, to}) => [id, from, to]));
  if (days.length === 0) return new Map<string, ReportLine[]>();
  const part = (i: number) => sql.raw(`json_extract(days.value, '$[${i}]')`);
  // «Электроточка под ключ» may be in all records of ten years: only what is unlike comes out of the database.
  const prices = db
    .selectDistinct({object, note, name: workTypes.name})
    .from(sql`json_each(${JSON.stringify(days)}) as days`)
    .crossJoin(outputs)
    .crossJoin(outputItems)
    .crossJoin(objectWorks)
    .crossJoin(workTypes)
    .where(
      and(
        ...[eq(object, part(0)), between(work_date, part(1), part(2))],
        ...[eq(outputItems.output_id, outputs.id), eq(objectWorks.id, outputItems.object_work_id)],
        ...[eq(workTypes.id, objectWorks.work_type_id), isCalledSo, gt(outputItems.amount, 0)],
        ...[isOwnObject(object), isNull(deleted_at), isNull(outputItems.deleted_at)],
      ),
    )
    .all()
    .flatMap(({object, note, name}) => {
      const lines = factLines([{name, unit: '', qty: 1, price: 1, zone: customerZone(note)}]);
      return lines.map(line => ({...line, object}));
    });
  const rooms = roomsEver(db, [...new Set(prices.map(({object}) => object))]);
  const otherRoomOf = new Map(
    Array.from(rooms, ([object, ever]) => {
      const named = ever.map(({room}) => room);
      return [object, otherRoomNamed(roomsOf([], named))];
    }),
  );
  const inRooms = prices.map(price => {
    return {...price, priced_room: otherRoomOf.get(price.object)?.(price)};
  });
  return groupBy(inRooms.filter(isRoomPrice), ({object}) => object);
}

interface DayOfObject {
  object: string;
  date: string;
}

interface WantedWork {
  objectIds?: readonly string[] | undefined;
  period?: Period | undefined;
  isAll?: boolean;
}

export interface PricedWork extends DayOfObject {
  /** The record, and its line of the price list. */
  id: string;
  line: string | null;
  /** The bill with the price; none while that is only recorded. */
  reportId?: string | undefined;
  /** That of its day, which has left it out. */
  passedBy?: string;
  work: Money;
}

/**
 * The work of days without a bill that belongs to a price for its whole room, which another bill charges or a new one
 * will, and on demand that of days whose bill has left it out for that.
 */
export function workAtRoomPrices(
  db: Database,
  inForce: readonly CountedReport[],
  {objectIds, period, isAll = false}: WantedWork,
): PricedWork[] {
  const ofObject = groupBy(inForce, ({objectId}) => objectId);
  const billOf = ({object, date}: DayOfObject) =>
    ofObject.get(object)?.find(bill => isWithin(date, bill));
  const recorded = recordedPrices(db, objectIds, ofObject);
  const {object_id: object, work_date: date, note, deleted_at} = outputs;
  const isWanted = and(
    objectIds && isOneOf(object, objectIds),
    period && between(date, period.from, period.to),
    and(isOwnObject(object), isNull(deleted_at), isNonzero(outputs.total), isNotNull(note)),
  );
  const worked = db.selectDistinct({object}).from(outputs).where(isWanted).all();
  const bills = worked.flatMap(done => ofObject.get(done.object) ?? []);
  const priced = groupBy(withOwnPrices(db, bills), bill => bill.objectId);
  if (priced.size + recorded.size === 0) return [];
  const linesOf = billReader(db);
  return db
    .select({
      ...{id: outputs.id, line: objectWorks.id, object, date, note},
      ...{source_id: workTypes.id, name: workTypes.name},
      // Its lines may still be on their way from another device.
      work: sql<Money>`coalesce(${outputItems.amount}, ${outputs.total})`,
    })
    .from(outputs)
    .leftJoin(
      outputItems,
      and(eq(outputItems.output_id, outputs.id), isNull(outputItems.deleted_at)),
    )
    .leftJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .leftJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .where(and(isWanted, isOneOf(object, [...priced.keys(), ...recorded.keys()])))
    .all()
    .flatMap(({note, source_id, name, ...done}) => {
      const ofDay = billOf(done);
      if (ofDay && !isAll) return [];
      const work = {kind: 'work', name: name ?? '', zone: customerZone(note)} as const;
      const isIn = (lines: readonly ReportLine[]) => chargesOfRoom(lines, work).length > 0;
      const reportId = priced.get(done.object)?.find(bill => isIn(linesOf(bill)))?.id;
      if (!reportId && !isIn(recorded.get(done.object) ?? [])) return [];
      if (!ofDay) return {...done, reportId};
      const place = workIn({
        source_id: source_id ?? undefined,
        zone: listedRoom(linesOf(ofDay), note),
      });
      const isCharged = linesOf(ofDay).some(
        own => own.kind === 'work' && own.qty_billed > 0 && workIn(own) === place,
      );
      return isCharged ? [] : {...done, reportId, passedBy: ofDay.id};
    });
}
