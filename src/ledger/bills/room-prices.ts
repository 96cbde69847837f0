import {and, between, eq, gt, isNotNull, isNull, lte, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isNonzero} from '#/db/nonzero';
import {isOneOf} from '#/db/one-of';
import {objectWorks, outputItems, outputs, workTypes} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import type {Money, Period, ReportLine} from '#/domain';
import {
  asRecorded,
  chargesOfRoom,
  customerZone,
  factLines,
  groupBy,
  isCalledForAll,
  isFlatPrice,
  isPriceOfWork,
  isRoomPrice,
  isService,
  isWithin,
  listedRoom,
  roomNamed,
  roomsOf,
  workIn,
} from '#/domain';
import {isOwnObject} from '#/ledger/crews/links';
import {roomsOn} from '#/ledger/output/same-room';
import {mayBeWhole} from '#/ledger/prices/whole-prices';
import type {CountedReport} from './billing';
import {billsInForce} from './billing';
import {tellsRoom} from './line-rooms';
import type {LinesOfBill} from './stored-lines';
import {billReader, linesAfter, linesStoredBy} from './stored-lines';

/** Few bills have lines that may be prices for rooms, as «Вынос мусора» is none: the others need not be read. */
export function withOwnPrices<Bill extends {id: string}>(
  db: Database,
  bills: readonly Bill[],
): Bill[] {
  const {id, report_id: bill, kind, name, zone, deleted_at} = reportLines;
  const {qty_fact, price_fact, qty_billed, price_billed, price_overridden} = reportLines;
  const ids = bills.map(bill => bill.id);
  const isPrice = or(eq(kind, 'extra'), and(eq(kind, 'work'), mayBeWhole(name)));
  // A bill may have put its price off.
  const isAsked = sql`max(${qty_billed} * ${price_billed}, ${qty_fact} * ${price_fact}) > 0`;
  const isCharge = and(isPrice, isAsked);
  const charges = db
    .select({
      ...{id, bill, kind, name, zone, object: reports.object_id},
      ...{qty_fact, price_fact, qty_billed, price_billed, price_overridden},
    })
    .from(reportLines)
    .innerJoin(reports, eq(reports.id, bill))
    .where(and(isOneOf(bill, ids), isCharge, isNull(deleted_at)))
    .all()
    .filter(line => !isService(line.name))
    .map(asRecorded);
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

/** Those with a sum that may stand for other work: it is called so, or work was taken out beside it. */
export function withPricesForMore<Bill extends {id: string}>(
  db: Database,
  bills: readonly Bill[],
): Bill[] {
  const {report_id: bill, kind, name, qty_fact, qty_billed, deleted_at} = reportLines;
  const ids = bills.map(({id}) => id);
  const isWork = and(eq(kind, 'work'), gt(qty_fact, 0));
  const isSumOrOut = and(or(isWork, eq(kind, 'extra')), lte(qty_billed, 1));
  const found = db
    .select({bill, name, qty_billed})
    .from(reportLines)
    .where(and(isOneOf(bill, ids), isSumOrOut, isNull(deleted_at)))
    .all()
    .filter(line => line.qty_billed === 0 || isCalledForAll(line.name));
  const own = new Set(found.map(line => line.bill));
  return bills.filter(({id}) => own.has(id));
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

/** Those of one object, today or as they stood at that moment. */
export const recordedPricesOn = (db: Database, objectId: string, at?: string): ReportLine[] =>
  recordedPrices(db, [objectId], at).get(objectId) ?? [];

interface WantedPrices {
  except?: string | undefined;
  at?: string | undefined;
  linesOf?: LinesOfBill;
}

/** What the bills of the object ask for whole rooms, but for this one. */
export function billedPricesOn(
  db: Database,
  objectId: string,
  {except, at, linesOf = at ? linesStoredBy(db, at) : billReader(db)}: WantedPrices,
): ReportLine[] {
  const bills = billsInForce(db, objectId).filter(({id}) => id !== except);
  return withOwnPrices(db, bills).flatMap(linesOf).filter(isPriceOfWork);
}

/** The same, and where it is recorded. What stood at a given moment is in the rooms of that time. */
export const pricesOfRooms = (
  db: Database,
  objectId: string,
  wanted: WantedPrices = {},
): ReportLine[] => [
  ...billedPricesOn(db, objectId, wanted),
  ...recordedPricesOn(db, objectId, wanted.at),
];

/** Those that later bills ask: what these days have more of by now belongs to them, also beside what was billed there. */
export const pricesAfter = (
  db: Database,
  {objectId, to}: Pick<CountedReport, 'objectId' | 'to'>,
  linesOf?: LinesOfBill,
): ReportLine[] => linesAfter(db, objectId, to, linesOf).filter(isPriceOfWork);

/** The rooms of the object: of its work, the latest first, and those that were charged before any. */
export const roomsOfObject = (db: Database, objectId: string): string[] => {
  const charged = pricesOfRooms(db, objectId).flatMap(({zone}) => zone ?? []);
  return roomsOf([], [...roomsOn(db, objectId).values(), ...charged]);
};

/** The prices for rooms that are recorded as work, by object: they hold also while a bill has put them off. */
function recordedPrices(
  db: Database,
  objectIds?: readonly string[],
  at?: string,
): Map<string, ReportLine[]> {
  const {object_id: object, note, deleted_at} = outputs;
  const {created_at: entered, deleted_at: gone} = outputItems;
  const stands = at
    ? and(lte(entered, at), or(isNull(gone), gt(gone, at)))
    : and(isNull(gone), isNull(deleted_at));
  // In this order few rows are read. «Электроточка под ключ» may be in all records: only what is unlike comes out.
  const prices = db
    .selectDistinct({object, note, name: workTypes.name})
    .from(workTypes)
    .crossJoin(objectWorks)
    .crossJoin(outputItems)
    .crossJoin(outputs)
    .where(
      and(
        ...[mayBeWhole(workTypes.name), eq(objectWorks.work_type_id, workTypes.id)],
        ...[eq(outputItems.object_work_id, objectWorks.id), eq(outputs.id, outputItems.output_id)],
        objectIds && isOneOf(objectWorks.object_id, objectIds),
        ...[gt(outputItems.amount, 0), stands, isOwnObject(object)],
      ),
    )
    .all()
    .flatMap(({object, note, name}) => {
      const lines = factLines([{name, unit: '', qty: 1, price: 1, zone: customerZone(note)}]);
      return lines.filter(isPriceOfWork).map(line => ({...line, object}));
    });
  return groupBy(prices, ({object}) => object);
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
  name: string;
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
  const recorded = recordedPrices(db, objectIds);
  const {object_id: object, work_date: date, note, deleted_at} = outputs;
  const isWanted = and(
    objectIds && isOneOf(object, objectIds),
    period && between(date, period.from, period.to),
    and(isOwnObject(object), isNull(deleted_at), isNonzero(outputs.total)),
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
    .flatMap(({note, source_id, ...row}) => {
      const done = {...row, name: row.name ?? ''};
      const ofDay = billOf(done);
      if (ofDay && !isAll) return [];
      const work = {kind: 'work', name: done.name, zone: customerZone(note)} as const;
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
