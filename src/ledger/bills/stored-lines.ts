/*
 * Reads the lines of bills from the database and turns them into domain lines with their names,
 * rooms and marks. storedLines gives them as stored, and linesInRooms passes them through two
 * steps that place them by today's rooms. The readers at the end wrap these two as interchangeable
 * functions from a bill to its lines, so callers can choose between today's rooms and those of an
 * earlier moment.
 */
import {and, asc, eq, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {materials, workTypes} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import {storageOrder} from '#/db/storage-order';
import type {Period, ReportLine} from '#/domain';
import {customerZone} from '#/domain';
import type {CountedReport} from './billing';
import {billsInForce} from './billing';
import {zonesByIds} from './line-rooms';
import {inRoomsBegunSince, inRoomsOfToday} from './moved-rooms';

/**
 * Deleted lines stay in the table with a mark. The moment of storing and the lines themselves are
 * both read through this condition, so that they speak of the same rows.
 */
export const isLiveLineOf = (reportId: string) =>
  and(eq(reportLines.report_id, reportId), isNull(reportLines.deleted_at));

/**
 * The created_at of a single live line stands for the whole report. It is undefined when no live
 * line is found, and linesInRooms then has nothing to move.
 */
export function linesStoredAt(db: Database, reportId = ''): string | undefined {
  return db
    .select({at: reportLines.created_at})
    .from(reportLines)
    .where(isLiveLineOf(reportId))
    .get()?.at;
}

/** A draft calls its works and materials as they are called today, a report that went out as it did then. */
const calledIn = (column: 'name' | 'unit') => {
  // A line whose source is neither a work type nor a material falls back to its own stored text.
  // If a work type is renamed, a draft shows the new name at once, while a sent report keeps the
  // one stored in its line.
  const today = sql`coalesce(${workTypes[column]}, ${materials[column]}, ${reportLines[column]})`;
  return sql<string>`iif(${reports.sent_at} is null, ${today}, ${reportLines[column]})`;
};

/** An id that these books don't know tells nothing. */
export function storedLines(db: Database, reportId: string | undefined): ReportLine[] {
  if (reportId === undefined) return [];
  const rows = db
    .select({
      line: reportLines,
      object_id: reports.object_id,
      source_id: sql<string | null>`coalesce(${workTypes.id}, ${materials.id})`,
      name: calledIn('name'),
      unit: calledIn('unit'),
      is_tool: materials.is_reusable,
      retired_at: sql<string | null>`coalesce(${workTypes.deleted_at}, ${materials.deleted_at})`,
    })
    .from(reportLines)
    .innerJoin(reports, eq(reports.id, reportLines.report_id))
    .leftJoin(workTypes, eq(workTypes.id, reportLines.source_id))
    .leftJoin(materials, eq(materials.id, reportLines.source_id))
    .where(isLiveLineOf(reportId))
    .orderBy(asc(storageOrder(reportLines)))
    .all();
  // Rooms are looked up by line id only if no line has a zone of its own: a single stored zone
  // turns this off for the whole report. An empty report passes the check on every row too, so the
  // first row must also exist; it supplies the object, which all rows share.
  const [first] = rows;
  const isFromElsewhere = rows.every(({line}) => line.zone === null);
  const zoneOf = first && isFromElsewhere && zonesByIds(db, {...first, id: reportId});
  return rows.map(({line, source_id, name, unit, retired_at, is_tool}): ReportLine => {
    const zone = customerZone(line.zone) ?? (zoneOf && zoneOf(line.id));
    return {
      kind: line.kind,
      ...(line.is_stock && {stock: true}),
      ...(is_tool && line.is_stock && line.qty_fact > 0 && {reusable: true}),
      ...(zone && {zone}),
      ...(source_id && {source_id}),
      ...(retired_at && {retired: true}),
      name,
      unit,
      qty_fact: line.qty_fact,
      price_fact: line.price_fact,
      qty_billed: line.qty_billed,
      price_billed: line.price_billed,
      is_adjusted: line.is_adjusted,
      price_overridden: line.price_overridden,
    };
  });
}

/** The same, each in the room in which its work stands today. */
export function linesInRooms(
  db: Database,
  objectId: string,
  {id, ...period}: Period & {id?: string | undefined},
  at = linesStoredAt(db, id),
  lines = storedLines(db, id),
): readonly ReportLine[] {
  // The order matters: the second step works on lines that the first has already placed, and both
  // compare with the moment of storing.
  if (!at) return lines;
  const inRooms = inRoomsOfToday(db, lines, {objectId, period, at});
  return inRoomsBegunSince(db, inRooms, {objectId, at});
}

/**
 * The period is needed besides the id, because linesInRooms hands it on when it places the lines.
 */
export type BillOfDays = Pick<CountedReport, 'id' | 'objectId' | keyof Period>;

export type LinesOfBill = (bill: BillOfDays) => readonly ReportLine[];

/** The same of several bills, each of which is read once. */
export function billReader(db: Database): LinesOfBill {
  // Kept for as long as the reader lives, so a bill changed after its first reading still comes
  // back as it was: take a new reader after writing. Empty bills are remembered as well.
  const read = new Map<string, readonly ReportLine[]>();
  return bill => {
    const lines = read.get(bill.id) ?? linesInRooms(db, bill.objectId, bill);
    read.set(bill.id, lines);
    return lines;
  };
}

/** Those that were stored by this moment, each in the room that it had then. */
export const linesStoredBy =
  (db: Database, moment: string): LinesOfBill =>
  ({id}) =>
    (linesStoredAt(db, id) ?? '') <= moment ? storedLines(db, id) : [];

/** Those of the bills that begin after this day. */
export const linesAfter = (
  db: Database,
  objectId: string,
  day: string,
  linesOf = billReader(db),
): ReportLine[] =>
  billsInForce(db, objectId)
    .filter(({from}) => from > day)
    .flatMap(linesOf);
