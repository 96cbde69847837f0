import {and, asc, between, eq, isNull, lt, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {objectWorks, outputItems, outputs, workTypes} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import {storageOrder} from '#/db/storage-order';
import type {LineFigures, Money, Quantity, ReportLine} from '#/domain';
import {
  asLeftOut,
  chargedOf,
  chargesOfRoom,
  coveredByOwnLines,
  customerZone,
  groupBy,
  isBargain,
  isForAll,
  isPriceOfWork,
  isRecordedWork,
  kopecks,
  lineAmount,
  listedRoom,
  roomInBill,
  roomKey,
  roundQty,
  sumKopecks,
  totalQty,
  waitingWorks,
  workIn,
} from '#/domain';
import {pricesAfter, pricesOfRooms} from './room-prices';
import type {BillOfDays, LinesOfBill} from './stored-lines';
import {billReader, linesAfter} from './stored-lines';

export type HeldLine = Pick<
  typeof reportLines.$inferSelect,
  | 'kind'
  | 'name'
  | 'source_id'
  | 'qty_fact'
  | 'price_fact'
  | 'qty_billed'
  | 'price_billed'
  | 'price_overridden'
  | 'zone'
> & {id: string; isListed: boolean; format: string | null};

/** What the lines of each report have from the books, by its id. */
export function recordedLines(db: Database, reportIds: readonly string[]): Map<string, HeldLine[]> {
  const {kind, name, source_id, qty_fact, price_fact, report_id} = reportLines;
  const {qty_billed, price_billed, price_overridden} = reportLines;
  const rows = db
    .select({
      ...{report_id, kind, name, source_id, qty_fact, price_fact},
      ...{id: reportLines.id, zone: reportLines.zone},
      ...{qty_billed, price_billed, price_overridden, format: reports.format},
      isListed: sql<boolean>`${workTypes.id} is not null`.mapWith(Boolean),
    })
    .from(reportLines)
    .innerJoin(reports, eq(reports.id, report_id))
    .leftJoin(workTypes, and(eq(workTypes.id, source_id), isNull(workTypes.deleted_at)))
    .where(and(isOneOf(report_id, reportIds), isNull(reportLines.deleted_at)))
    .orderBy(asc(storageOrder(reportLines)))
    .all();
  return groupBy(rows, row => row.report_id);
}

/** One work in one room. */
export interface RecordedWork {
  report_id: string;
  source_id: string;
  name: string;
  note: string | null;
  qty: Quantity;
  amount: Money;
  /** The lowest of them, and the highest. */
  price: Money;
  highest: Money;
  /** An edit enters all anew. */
  last_change: string;
}

const isOfReport = and(
  eq(outputs.object_id, reports.object_id),
  between(outputs.work_date, reports.period_from, reports.period_to),
  isNull(outputs.deleted_at),
);
const isLiveItem = and(eq(outputItems.output_id, outputs.id), isNull(outputItems.deleted_at));

/** What the books have by now of the days of each report, by its id. */
export function workOfDaysIn(
  db: Database,
  reportIds: readonly string[],
): Map<string, RecordedWork[]> {
  const rows = db
    .select({
      report_id: reports.id,
      source_id: objectWorks.work_type_id,
      name: workTypes.name,
      note: outputs.note,
      qty: sql<Quantity>`sum(${outputItems.qty})`,
      amount: sql<Money>`sum(${outputItems.amount})`,
      price: sql<Money>`min(${outputItems.price})`,
      highest: sql<Money>`max(${outputItems.price})`,
      last_change: sql<string>`max(${outputItems.created_at})`,
    })
    .from(reports)
    .innerJoin(outputs, isOfReport)
    .innerJoin(outputItems, isLiveItem)
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .innerJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .where(isOneOf(reports.id, reportIds))
    .groupBy(reports.id, objectWorks.work_type_id, outputs.note)
    .all();
  return groupBy(rows, row => row.report_id);
}

/** Whether this work was recorded in its room before that day, and every record of it is gone. */
export function isDeletedBefore(
  db: Database,
  objectId: string,
  day: string,
  {source_id = '', zone}: Pick<ReportLine, 'source_id' | 'zone'>,
): boolean {
  const {note, object_id, work_date, deleted_at} = outputs;
  const records = db
    .select({note, deleted_at})
    .from(outputs)
    .innerJoin(outputItems, eq(outputItems.output_id, outputs.id))
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .where(
      and(eq(object_id, objectId), lt(work_date, day), eq(objectWorks.work_type_id, source_id)),
    )
    .all()
    .filter(record => roomKey(roomInBill(record.note)) === roomKey(zone));
  return records.length > 0 && records.every(record => record.deleted_at !== null);
}

/** One work on a bill, and what the books have of it by now. */
interface BilledWork {
  lines: HeldLine[];
  /** The same at their prices of now, where the bill has typed ones: those hold whatever the recorded become. */
  current: HeldLine[];
  qty: Quantity;
  amount: Money;
}

function billedWorks(held: readonly HeldLine[], recorded: readonly RecordedWork[]): BilledWork[] {
  const lines = held.filter(isRecordedWork);
  // A work that was merged or deleted since can't be told from others, only its sum.
  const isTold = lines.every(line => line.isListed);
  const sourceOf = ({source_id}: HeldLine | RecordedWork) => (isTold ? source_id : null);
  const [billed, books] = [groupBy(lines, sourceOf), groupBy(recorded, sourceOf)];
  return [...new Set([...billed.keys(), ...books.keys()])].map(source => {
    const own = books.get(source) ?? [];
    const lines = billed.get(source) ?? [];
    const lowest = Math.min(...own.map(({price}) => price));
    const highest = Math.max(...own.map(one => one.highest));
    const priceNow = ({price_fact, price_overridden}: HeldLine) =>
      price_overridden && own.length > 0
        ? Math.min(highest, Math.max(lowest, price_fact))
        : price_fact;
    return {
      lines,
      current: lines.map(line => ({...line, price_fact: priceNow(line)})),
      qty: own.reduce((sum, {qty}) => sum + qty, 0),
      amount: sumKopecks(own.map(({amount}) => amount)),
    };
  });
}

type Figures = Omit<LineFigures, 'kind' | 'name'>;

const factOf = ({qty_fact}: Figures): Quantity => qty_fact;

const recordedSum = (lines: readonly Figures[], qtyOf = factOf): Money =>
  sumKopecks(lines.map(line => lineAmount(qtyOf(line), line.price_fact)));

const growthOf = ({amount, current}: BilledWork): Money => amount - recordedSum(current);

/** By how much its recorded price has risen, which no typed one follows. */
const risenApart = ({lines, current}: BilledWork): Money =>
  Math.max(0, recordedSum(current) - recordedSum(lines));

/** Of each work, by how much the books have more of it than the lines, or less. */
export function changesOfWork(
  held: readonly HeldLine[],
  recorded: readonly RecordedWork[],
): Money[] {
  return billedWorks(held, recorded).map(growthOf);
}

const billedOf = ({qty_fact, qty_billed}: Figures): Quantity =>
  Math.max(0, Math.min(qty_fact, qty_billed));

/**
 * What the bill asks for the part of a work that the books no longer have. What was taken out of the bill may
 * go from the books, too, and a typed price holds whatever the recorded one becomes: that changes nothing.
 */
function billedBeyondBooks({
  lines,
  qty,
  amount,
}: Pick<BilledWork, 'qty' | 'amount'> & {lines: readonly Figures[]}): Money {
  const gone = (now: number, before: number) => (now < before ? 1 - now / before : 0);
  const billedQty = lines.reduce((sum, line) => sum + billedOf(line), 0);
  const [ofQty, ofAmount] = [gone(qty, billedQty), gone(amount, recordedSum(lines, billedOf))];
  return sumKopecks(
    lines.map(line => {
      // What was billed beyond the record stays until all of it is gone.
      const billed = lineAmount(qty > 0 ? billedOf(line) : line.qty_billed, line.price_billed);
      return Math.round(billed * (line.price_overridden ? ofQty : ofAmount));
    }),
  );
}

/** The recorded work in the room under which the bill would list it. */
const placeIn = (bill: readonly ReportLine[], work: RecordedWork): string =>
  workIn({...work, zone: listedRoom(bill, work.note)});

interface ChangedWork {
  /** Billed, and no longer in the books there, other work in its place aside. */
  unrecorded: Money;
  /** By how much more is recorded, though the bill covers it: by typed prices, or by lines of the user's own. */
  covered: Money;
}

/**
 * Of each work that the bill has left out of a room, or that the user's own lines or a later price for its room stand
 * for: by how much it has grown, which no new version asks for, and what later ones ask for the part that is gone.
 */
function changesOfLeftOut(
  db: Database,
  bill: BillOfDays,
  done: readonly RecordedWork[],
  prices: readonly ReportLine[],
  linesOf: LinesOfBill,
): {grown: Money; gone: Money}[] {
  const lines = linesOf(bill);
  const isInSum = coveredByOwnLines(lines);
  const works = lines.filter(isRecordedWork);
  const recorded = groupBy(done, work => placeIn(lines, work));
  const held = groupBy(works, workIn);
  const leftOut = new Map<string, readonly ReportLine[]>(waitingWorks(works));
  const isCovered = ({name, note}: RecordedWork) => {
    const done = {kind: 'work', name, zone: customerZone(note)} as const;
    return isInSum(done) || chargesOfRoom(prices, done).length > 0;
  };
  const since = prices.length > 0 ? pricesAfter(db, bill, linesOf) : [];
  const isPricedSince = ({name, zone}: ReportLine) =>
    chargesOfRoom(since, {kind: 'work', name, zone}).length > 0;
  const gone = works.filter(line => !recorded.has(workIn(line)));
  for (const [work, items] of recorded) {
    const own = held.get(work) ?? [];
    const isOut = own.every(line => line.qty_billed === 0);
    if (isOut && items.every(isCovered)) leftOut.set(work, own);
    // It may have been charged in another room.
    const moved = gone.filter(({source_id}) => source_id === items[0].source_id);
    if (!isOut && own.some(isPricedSince)) leftOut.set(work, [...own, ...moved]);
  }
  if (leftOut.size === 0) return [];
  // A price for a room or for everything stays, however much was done.
  const later = linesAfter(db, bill.objectId, bill.to, linesOf).filter(
    line => line.kind === 'work' || !isPriceOfWork(line),
  );
  return Array.from(leftOut, ([work, left]) => {
    const now = recorded.get(work) ?? [];
    const amount = sumKopecks(now.map(item => item.amount));
    const {by} = chargedOf(left.map(asLeftOut), later);
    const lines = Array.from(by, ([line, qty_fact]) => {
      return {...line, qty_fact, qty_billed: roundQty(line.qty_billed - line.qty_fact)};
    });
    return {
      grown: Math.max(0, amount - recordedSum(left)),
      gone: billedBeyondBooks({lines, qty: totalQty(now), amount}),
    };
  });
}

/** One price was agreed on the doorstep for everything: it stays, whatever the records turn out to be. */
export function isPriceForAll(
  held: readonly HeldLine[],
  recorded: readonly RecordedWork[],
): boolean {
  const work = sumKopecks(recorded.map(({amount}) => amount));
  const billed = sumKopecks(held.map(line => lineAmount(line.qty_billed, line.price_billed)));
  const isAgreed = held.some(line => line.format === 'verbal' && isForAll(line));
  return isAgreed && work > 0 && isBargain(billed, work);
}

/** How the work of each of these reports stands to what the books have of it by now. */
export function changedWork(db: Database, bills: readonly BillOfDays[]): Map<string, ChangedWork> {
  if (bills.length === 0) return new Map();
  const ids = bills.map(({id}) => id);
  const lines = recordedLines(db, ids);
  const works = workOfDaysIn(db, ids);
  const linesOf = billReader(db);
  const objectIds = new Set(bills.map(({objectId}) => objectId));
  const prices = new Map(Array.from(objectIds, id => [id, pricesOfRooms(db, id, {linesOf})]));
  return new Map(
    bills.map(bill => {
      const recorded = works.get(bill.id) ?? [];
      const held = lines.get(bill.id) ?? [];
      const billed = billedWorks(held, recorded);
      const added = billed.map(work => Math.max(0, growthOf(work)));
      if (isPriceForAll(held, recorded)) {
        return [bill.id, {unrecorded: 0, covered: sumKopecks(added)}];
      }
      const left = changesOfLeftOut(db, bill, recorded, prices.get(bill.objectId)!, linesOf);
      // What the bill has left out of a room is there for no other.
      const inRooms = linesOf(bill);
      const out = new Set(waitingWorks(inRooms).map(([work]) => work));
      const inBill = recorded.filter(work => !out.has(placeIn(inRooms, work)));
      const ofBooks = billedWorks(held, inBill).map(work =>
        billedBeyondBooks({...work, lines: work.current}),
      );
      const gone = sumKopecks([...ofBooks, ...left.map(work => work.gone)]);
      const covered = sumKopecks([...billed.map(risenApart), ...left.map(work => work.grown)]);
      const unrecorded = Math.max(0, kopecks(gone - sumKopecks(added)));
      return [bill.id, {unrecorded, covered}];
    }),
  );
}
