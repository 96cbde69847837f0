import {and, desc, eq, gt, gte, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputs} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import {chargesOfRoom, customerZone, groupBy, isPriceOfWork, isWithin, summedQty} from '#/domain';
import type {PeriodWriteoff} from './period-writeoffs';
import {periodWriteoffs} from './period-writeoffs';
import {withOwnPrices} from './room-prices';
import type {BillOfDays} from './stored-lines';
import {billReader} from './stored-lines';

/** What of this material is part of the prices for its rooms, as it was the last time. */
export function includedMaterial(
  db: Database,
  objectId: string,
  used: readonly PeriodWriteoff[],
): PeriodWriteoff[] {
  if (used.length === 0) return [];
  const linesOf = billReader(db);
  const bills = withOwnPrices(db, billsFor(db, objectId, used)).filter(bill =>
    linesOf(bill).some(isPriceOfWork),
  );
  const [first] = bills;
  if (!first) return [];
  const inPricedRooms = usedInRooms(db, objectId, bills.flatMap(linesOf));
  const found = inPricedRooms(used);
  return found.length > 0 && wasLeftOut(db, objectId, first.from, inPricedRooms) ? found : [];
}

/** The earliest first. What a draft of other days asks for a room isn't settled yet. */
const billsFor = (db: Database, objectId: string, used: readonly PeriodWriteoff[]): BillOfDays[] =>
  db
    .select({
      ...{id: reports.id, objectId: reports.object_id, sentAt: reports.sent_at},
      ...{from: reports.period_from, to: reports.period_to},
    })
    .from(reports)
    .where(and(eq(reports.object_id, objectId), isNull(reports.deleted_at)))
    .orderBy(reports.period_from)
    .all()
    .filter(bill => bill.sentAt !== null || used.some(({date}) => isWithin(date, bill)));

type Choice = (used: readonly PeriodWriteoff[]) => PeriodWriteoff[];

/** What was written off without its work went there only if all work did. */
function usedInRooms(
  db: Database,
  objectId: string,
  prices: Parameters<typeof chargesOfRoom>[0],
): Choice {
  const {id, note, object_id, deleted_at} = outputs;
  const works = db
    .select({id, note})
    .from(outputs)
    .where(and(eq(object_id, objectId), isNull(deleted_at)))
    .all();
  const isPriced = ({note: room}: {note: string | null}) =>
    chargesOfRoom(prices, {zone: customerZone(room)}).length > 0;
  const priced = new Set(works.filter(isPriced).map(work => work.id));
  const isWhole = works.length > 0 && priced.size === works.length;
  return used => used.filter(({output_id}) => (output_id ? priced.has(output_id) : isWhole));
}

/**
 * Whether the last report since the first price that could charge such material has none of it. A flat that has all its
 * prices may leave nothing else to bill, and so that report may never have been sent, or be deleted.
 */
function wasLeftOut(db: Database, objectId: string, since: string, inRooms: Choice): boolean {
  const {report_id, kind, is_stock, source_id, qty_fact, qty_billed} = reportLines;
  const lines = db
    .select({
      ...{report_id, source_id, from: reports.period_from, to: reports.period_to},
      out: sql<number>`sum(${qty_fact} - ${qty_billed})`,
      at: sql<string>`max(${reportLines.created_at})`,
    })
    .from(reportLines)
    .innerJoin(reports, eq(reports.id, report_id))
    .where(
      and(
        ...[eq(reports.object_id, objectId), gte(reports.period_from, since)],
        ...[eq(kind, 'material'), eq(is_stock, false), gt(qty_fact, 0)],
        sql`${reportLines.deleted_at} is ${reports.deleted_at}`,
      ),
    )
    .groupBy(report_id, source_id)
    .orderBy(desc(reports.period_to), desc(reports.updated_at))
    .all();
  for (const own of groupBy(lines, line => line.report_id).values()) {
    const [{at}] = own;
    const used = inRooms(periodWriteoffs(db, objectId, own[0]));
    const then = used.filter(({recorded_at}) => recorded_at <= at);
    const qtyIn = summedQty(then.map(use => [use.source_id, use.qty - use.customer_qty]));
    const decided = own.filter(line => qtyIn.get(line.source_id!));
    // A record may have been corrected since.
    if (decided.length > 0) {
      return decided.every(({source_id: id, out}) => out * 2 >= qtyIn.get(id!)!);
    }
  }
  return false;
}
