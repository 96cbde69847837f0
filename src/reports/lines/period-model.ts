import type {SQL} from 'drizzle-orm';
import {and, asc, between, eq, inArray, isNull, lte} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {objectWorks, outputItems, outputPhotos, outputs, workTypes} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import type {Period, ReportLine, ReportModel, ReportRow} from '#/domain';
import {
  aggregateReportRows,
  buildReportModel,
  customerZone,
  groupBy,
  roomInBill,
  roomKey,
  zoneTitles,
} from '#/domain';
import {periodWriteoffs} from '#/ledger/bills/period-writeoffs';
import {sentByCrews} from '#/ledger/crews/inbox';
import {reportParties} from './sent-words';

const isWorkOf = (objectId: string, {from, to}: Period): SQL | undefined =>
  and(
    eq(outputs.object_id, objectId),
    isNull(outputs.deleted_at),
    between(outputs.work_date, from, to),
  );

/** Work by its days. What has left the price lists since then still has its name. */
export function worksDone(db: Database, isMeant: SQL | undefined, ...order: SQLiteColumn[]) {
  return db
    .select({
      id: outputs.id,
      date: outputs.work_date,
      recorded_at: outputs.created_at,
      source_id: workTypes.id,
      name: workTypes.name,
      unit: workTypes.unit,
      qty: outputItems.qty,
      price: outputItems.price,
      amount: outputItems.amount,
      zone: outputs.note,
    })
    .from(outputs)
    .innerJoin(outputItems, eq(outputItems.output_id, outputs.id))
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .innerJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .where(isMeant)
    .orderBy(outputs.work_date, ...order, storageOrder(outputItems))
    .all();
}

interface WorkOptions {
  zones?: boolean;
  /** Only what was recorded by a moment, with later corrections of it. */
  recordedBy?: string;
}

/** By day, then as recorded, be it by a crew: the report keeps this order. */
export function workOfPeriod(
  db: Database,
  objectId: string,
  period: Period,
  {recordedBy}: WorkOptions = {},
) {
  const isInTime = recordedBy === undefined ? undefined : lte(outputs.created_at, recordedBy);
  const isMeant = and(isWorkOf(objectId, period), isNull(outputItems.deleted_at), isInTime);
  const done = worksDone(db, isMeant, outputs.created_at);
  const sent = sentByCrews(db, [...new Set(done.map(({id}) => id))]);
  if (sent.size === 0) return done;
  const momentOf = ({id, recorded_at}: (typeof done)[number]) =>
    Date.parse(sent.get(id) ?? recorded_at);
  const days = groupBy(done, ({date}) => date);
  return [...days.values()].flatMap(day => day.sort((a, b) => momentOf(a) - momentOf(b)));
}

/** The last record on the object that this line of a bill is of. */
export function recordOf(
  db: Database,
  objectId: string,
  {source_id = '', zone}: ReportLine,
): string | undefined {
  const isMeant = and(
    ...[eq(outputs.object_id, objectId), eq(workTypes.id, source_id)],
    ...[isNull(outputs.deleted_at), isNull(outputItems.deleted_at)],
  );
  const room = roomKey(roomInBill(zone));
  return worksDone(db, isMeant)
    .filter(work => roomKey(roomInBill(work.zone)) === room)
    .at(-1)?.id;
}

/** As a report of these days lists it. */
export function workRows(
  db: Database,
  objectId: string,
  period: Period,
  options: WorkOptions = {},
): ReportRow[] {
  return aggregateReportRows(workOfPeriod(db, objectId, period, options), options);
}

function photosOfPeriod(db: Database, objectId: string, period: Period): string[] {
  return db
    .select({uri: outputPhotos.uri})
    .from(outputs)
    .innerJoin(outputPhotos, eq(outputPhotos.output_id, outputs.id))
    .where(and(isWorkOf(objectId, period), isNull(outputPhotos.deleted_at)))
    .orderBy(asc(outputs.work_date), storageOrder(outputPhotos))
    .all()
    .map(({uri}) => uri);
}

/** The days of the work that these photos show. */
export function daysOfPhotos(db: Database, uris: readonly string[]): string[] {
  return db
    .selectDistinct({day: outputs.work_date})
    .from(outputPhotos)
    .innerJoin(outputs, eq(outputs.id, outputPhotos.output_id))
    .where(and(inArray(outputPhotos.uri, [...uris]), isNull(outputPhotos.deleted_at)))
    .orderBy(asc(outputs.work_date))
    .all()
    .map(({day}) => day);
}

/** Everything a customer report of these days shows, as the books have it. */
export function getReportModel(
  db: Database,
  objectId: string,
  period: Period,
  generatedAt: string,
  intro: string | null = null,
  {zones}: {zones?: boolean} = {},
): ReportModel {
  return buildReportModel({
    ...reportParties(db, objectId),
    period,
    lines: workOfPeriod(db, objectId, period),
    photos: photosOfPeriod(db, objectId, period),
    intro: intro?.trim() || null,
    generatedAt,
    customerMaterials: periodWriteoffs(db, objectId, period)
      .filter(({customer_qty}) => customer_qty > 0)
      .map(({name, unit, customer_qty: qty}) => ({name, unit, qty})),
    zones,
  });
}

/** Under how many different zones the work of the period is recorded. */
export function periodZoneCount(db: Database, objectId: string, period: Period): number {
  const works = workOfPeriod(db, objectId, period);
  return zoneTitles(works.map(({zone}) => ({zone: customerZone(zone)}))).size;
}
