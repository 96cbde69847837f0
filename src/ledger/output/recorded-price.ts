import {and, eq, gt, isNull, lt, lte, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasLive} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {objectWorks, outputItems, outputs, workTypes} from '#/db/schema/ledger';
import {reportLines} from '#/db/schema/records';
import type {Money, Quantity} from '#/domain';
import {
  groupBy,
  isWithin,
  lineAmount,
  localDay,
  mapById,
  roundQty,
  sumKopecks,
  totalQty,
} from '#/domain';
import type {CountedReport} from '#/ledger/bills/billing';
import {readReportsInForce} from '#/ledger/bills/billing';
import {billedOn} from '#/ledger/bills/billed-on';
import {workAtRoomPrices} from '#/ledger/bills/room-prices';
import {isBrigadeObject} from '#/ledger/crews/links';
import type {PriceUpdate} from '#/ledger/prices/work-types';
import {asSaved, getOutputForEdit, updateOutput} from './output-edits';

type PriceChange = Pick<PriceUpdate, 'old_price' | 'price'>;

/** Work that was recorded at a price that its list has no more. */
export interface WorkAtOldPrice {
  qty: Quantity;
  unit: string;
  amount: Money;
  /** What it comes to at the new price. */
  corrected: Money;
}

/** Work that the customer was sent a bill of: it stays as he knows it until he gets a new version. */
interface BilledAtOldPrice extends WorkAtOldPrice {
  reports: CountedReport[];
}

function linesAtOldPrice(db: Database, lineIds: readonly string[], price: Money) {
  const lines = db
    .select({
      output_id: outputItems.output_id,
      object_work_id: outputItems.object_work_id,
      object_id: outputs.object_id,
      work_type_id: workTypes.id,
      work_date: outputs.work_date,
      recorded_at: outputs.created_at,
      qty: outputItems.qty,
      amount: outputItems.amount,
      unit: workTypes.unit,
    })
    .from(outputItems)
    .innerJoin(outputs, eq(outputs.id, outputItems.output_id))
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .innerJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .where(
      and(
        isOneOf(outputItems.object_work_id, lineIds),
        eq(outputItems.price, price),
        isNull(outputItems.deleted_at),
        isNull(outputs.deleted_at),
      ),
    )
    .all();
  // Read once for all: a new price list asks about each day of a year.
  const objectIds = [...new Set(lines.map(line => line.object_id))];
  const sent = readReportsInForce(
    db,
    objectIds.filter(id => !isBrigadeObject(db, id)),
  );
  // What a price for its room stands for is billed at no other.
  const priced = groupBy(workAtRoomPrices(db, sent, {objectIds, isAll: true}), ({id}) => id);
  const atOwnPrice = lines.filter(
    ({output_id, object_work_id}) =>
      !priced.get(output_id)?.some(({line}) => line === object_work_id),
  );
  return atOwnPrice.map(line => {
    const {output_id, object_id, work_date, recorded_at, work_type_id} = line;
    const reportOf = (day: string | null) =>
      sent.find(one => day && one.objectId === object_id && isWithin(day, one));
    const ofDay = reportOf(work_date);
    // To tell in which bill a room is takes longer than all else here.
    const report =
      ofDay && leavesOut(db, ofDay.id, work_type_id)
        ? reportOf(billedOn(db, output_id, work_type_id))
        : ofDay;
    // What was recorded since for its days isn't in it.
    const isIn = report && recorded_at <= report.sentAt;
    return {...line, report: isIn && billsAt(db, report.id, work_type_id, price) ? report : null};
  });
}

const isOfWork = (reportId: string, workTypeId: string) =>
  and(
    eq(reportLines.report_id, reportId),
    eq(reportLines.kind, 'work'),
    or(isNull(reportLines.source_id), eq(reportLines.source_id, workTypeId)),
  );

const leavesOut = (db: Database, reportId: string, workTypeId: string): boolean =>
  hasLive(db, reportLines, and(isOfWork(reportId, workTypeId), eq(reportLines.qty_billed, 0)));

/**
 * A record that was corrected since says nothing of its bill, and a price typed there holds whatever becomes of
 * this one. A bill whose lines are still to come may hold it.
 */
function billsAt(db: Database, reportId: string, workTypeId: string, price: Money): boolean {
  const {report_id, kind, price_fact, price_overridden} = reportLines;
  const isAtPrice = and(eq(price_fact, price), eq(price_overridden, false));
  return (
    hasLive(db, reportLines, and(isOfWork(reportId, workTypeId), isAtPrice)) ||
    !hasLive(db, reportLines, and(eq(report_id, reportId), eq(kind, 'work')))
  );
}

/** Half of a room's price, or 20 m² of 40: how much the bill charges of the work that it has from its days. */
function billedPart(db: Database, reportId: string, workTypeId: string): number {
  const {report_id, source_id, qty_fact, qty_billed, deleted_at} = reportLines;
  const isOfBill = and(eq(report_id, reportId), eq(source_id, workTypeId), isNull(deleted_at));
  const [billed] = db
    .select({part: sql<number | null>`sum(${qty_billed}) / sum(${qty_fact})`})
    .from(reportLines)
    .where(and(isOfBill, gt(qty_fact, 0), gt(qty_billed, 0)))
    .all();
  return billed?.part ?? 1;
}

/** One work, by its lines in the price lists of objects; null for none. */
export function workAtOldPrice(
  db: Database,
  lineIds: readonly string[],
  change: PriceChange,
): WorkAtOldPrice | null {
  const lines = linesAtOldPrice(db, lineIds, change.old_price);
  return inTotal(
    lines.filter(({report}) => !report),
    change,
  );
}

export function billedAtOldPrice(
  db: Database,
  lineIds: readonly string[],
  change: PriceChange,
): BilledAtOldPrice | null {
  const lines = linesAtOldPrice(db, lineIds, change.old_price).filter(({report}) => report);
  const ofBills = groupBy(lines, ({report, work_type_id}) => `${report!.id} ${work_type_id}`);
  const billed = [...ofBills.values()].flatMap(same => {
    const [{report, work_type_id}] = same;
    const part = billedPart(db, report!.id, work_type_id);
    if (part === 1) return same;
    return same.map(line => {
      const qty = roundQty(line.qty * part);
      return {...line, qty, amount: lineAmount(qty, change.old_price)};
    });
  });
  const total = inTotal(billed, change);
  const reports = new Map(lines.map(({report}) => [report!.id, report!]));
  return total && {...total, reports: [...reports.values()]};
}

function inTotal(
  lines: readonly Omit<WorkAtOldPrice, 'corrected'>[],
  {price}: PriceChange,
): WorkAtOldPrice | null {
  const [line] = lines;
  if (!line) return null;
  return {
    unit: line.unit,
    qty: totalQty(lines),
    amount: sumKopecks(lines.map(line => line.amount)),
    corrected: sumKopecks(lines.map(line => lineAmount(line.qty, price))),
  };
}

/** A price that was changed, by the lines that it has in the price lists of objects. */
type ChangedLines = PriceChange & {
  lineIds: readonly string[];
  /** The records that are meant, if not all. */
  outputIds?: readonly string[];
};

/**
 * Each record becomes what an edit that takes the list's prices would make of it; billed works only if asked. `next`
 * gives the moment of each edit.
 */
export function correctRecordedPrices(
  db: Database,
  changes: readonly ChangedLines[],
  next: () => ServiceDeps,
  {withBilled = false} = {},
): void {
  db.transaction(tx => {
    const meant = changes.flatMap(({lineIds, outputIds, old_price, price}) =>
      linesAtOldPrice(tx, lineIds, old_price)
        .filter(({report}) => withBilled || !report)
        .filter(({output_id}) => outputIds?.includes(output_id) ?? true)
        .map(({output_id, object_work_id}) => ({output_id, object_work_id, old_price, price})),
    );
    for (const [id, corrected] of groupBy(meant, line => line.output_id)) {
      const recorded = asSaved(getOutputForEdit(tx, id)!);
      const items = recorded.items.map(line => {
        const isIt = ({object_work_id, old_price}: (typeof meant)[number]) =>
          object_work_id === line.object_work_id && old_price === line.price;
        return {...line, price: corrected.find(isIt)?.price ?? line.price};
      });
      updateOutput(tx, id, {...recorded, items}, next());
    }
  });
}

/**
 * What works cost on the object on a day before its price list had today's prices, as the last record till then has
 * them: December's work is entered after New Year.
 */
export function pricesBefore(db: Database, objectId: string, day: string): Map<string, Money> {
  const {object_work_id: id, price} = outputItems;
  const rows = db
    .select({id, price, listed: objectWorks.price, changedAt: objectWorks.updated_at})
    .from(outputItems)
    .innerJoin(outputs, eq(outputs.id, outputItems.output_id))
    .innerJoin(objectWorks, eq(objectWorks.id, id))
    .where(
      and(
        eq(outputs.object_id, objectId),
        lte(outputs.work_date, day),
        gt(objectWorks.updated_at, day),
        // What was entered late since then has today's price.
        lt(outputs.created_at, objectWorks.updated_at),
        isNull(outputItems.deleted_at),
      ),
    )
    .orderBy(outputs.work_date, outputs.created_at)
    .all();
  const last = mapById(rows);
  return new Map(
    [...last].flatMap(([id, {price, listed, changedAt}]) =>
      price !== listed && localDay(changedAt) > day ? [[id, price]] : [],
    ),
  );
}
