import {and, asc, between, eq, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {
  materials,
  materialUses,
  objectWorks,
  outputItems,
  outputs,
  workTypes,
} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import {storageOrder} from '#/db/storage-order';
import type {Money, Period, Quantity} from '#/domain';
import {groupBy, isSumAgreed, isWithin, kopecks, lineAmount, sumKopecks} from '#/domain';
import type {CountedReport} from './billing';
import {hasAgreedTo} from './billing';
import {isUseOf, periodWriteoffs} from './period-writeoffs';

export type HeldLine = Pick<
  typeof reportLines.$inferSelect,
  | 'kind'
  | 'source_id'
  | 'qty_fact'
  | 'price_fact'
  | 'qty_billed'
  | 'price_billed'
  | 'price_overridden'
  | 'is_stock'
> & {isListed: boolean};

/** What the lines of each report have from the books, by its id. */
export function recordedLines(db: Database, reportIds: readonly string[]): Map<string, HeldLine[]> {
  const {kind, source_id, qty_fact, price_fact, report_id} = reportLines;
  const {qty_billed, price_billed, price_overridden, is_stock} = reportLines;
  const rows = db
    .select({
      ...{report_id, kind, source_id, qty_fact, price_fact},
      ...{qty_billed, price_billed, price_overridden, is_stock},
      isListed: sql<boolean>`coalesce(${workTypes.id}, ${materials.id}) is not null`.mapWith(
        Boolean,
      ),
    })
    .from(reportLines)
    .leftJoin(workTypes, and(eq(workTypes.id, source_id), isNull(workTypes.deleted_at)))
    .leftJoin(materials, and(eq(materials.id, source_id), isNull(materials.deleted_at)))
    .where(and(isOneOf(report_id, reportIds), isNull(reportLines.deleted_at)))
    .orderBy(asc(storageOrder(reportLines)))
    .all();
  return groupBy(rows, row => row.report_id);
}

/** A work or a material, as the books have it by now. */
export interface Recorded {
  source_id: string;
  qty: Quantity;
  amount: Money;
  /** Of material: taken from stock for the bill, or a tool. */
  is_stock?: boolean;
}

export interface RecordedWork extends Recorded {
  report_id: string;
  /** An edit enters all anew. */
  last_change: string;
}

/** What the books have by now of the days of each report, by its id. */
export function workOfDaysIn(
  db: Database,
  reportIds: readonly string[],
): Map<string, RecordedWork[]> {
  const rows = db
    .select({
      report_id: reports.id,
      source_id: objectWorks.work_type_id,
      qty: sql<Quantity>`sum(${outputItems.qty})`,
      amount: sql<Money>`sum(${outputItems.amount})`,
      last_change: sql<string>`max(${outputItems.created_at})`,
    })
    .from(reports)
    .innerJoin(
      outputs,
      and(
        eq(outputs.object_id, reports.object_id),
        between(outputs.work_date, reports.period_from, reports.period_to),
        isNull(outputs.deleted_at),
      ),
    )
    .innerJoin(
      outputItems,
      and(eq(outputItems.output_id, outputs.id), isNull(outputItems.deleted_at)),
    )
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .where(isOneOf(reports.id, reportIds))
    .groupBy(reports.id, objectWorks.work_type_id)
    .all();
  return groupBy(rows, row => row.report_id);
}

/** The user's own material that went into the object on the days of each of its reports, tools by their uses. */
export function materialOfDaysIn(
  db: Database,
  objectId: string,
  reports: readonly (Period & {id: string})[],
): Map<string, Recorded[]> {
  const from = reports.map(report => report.from).sort()[0]!;
  const to = reports
    .map(report => report.to)
    .sort()
    .at(-1)!;
  const writtenOff = periodWriteoffs(db, objectId, {from, to})
    .filter(({is_reusable, cost}) => !is_reusable || cost > 0)
    .map(({date, source_id, qty, customer_qty, cost, from_report}) => {
      return {date, source_id, qty: qty - customer_qty, amount: cost, is_stock: from_report};
    });
  const uses = db
    .select({
      date: materialUses.use_date,
      source_id: materialUses.material_id,
      amount: materialUses.cost,
    })
    .from(materialUses)
    .where(isUseOf(objectId, {from, to}))
    .all()
    .map(use => ({...use, qty: 1, is_stock: true}));
  const used = [...writtenOff, ...uses].filter(({qty}) => qty > 0);
  return new Map(
    reports.map(report => [report.id, used.filter(use => isWithin(use.date, report))]),
  );
}

/** One work or material on a bill, and what the books have of it by now. */
interface BilledRecord {
  lines: HeldLine[];
  qty: Quantity;
  amount: Money;
}

/** Of lines that are all for work, or all for material. */
function billedRecords(held: readonly HeldLine[], recorded: readonly Recorded[]): BilledRecord[] {
  const lines = held.filter(line => line.qty_fact > 0);
  // What was merged or deleted since can't be told from others, only its sum.
  const isTold = lines.every(line => line.isListed);
  const sourceOf = ({source_id, is_stock}: HeldLine | Recorded) =>
    isTold ? [source_id, is_stock ? 1 : 0].join('\0') : null;
  const [billed, books] = [groupBy(lines, sourceOf), groupBy(recorded, sourceOf)];
  return [...new Set([...billed.keys(), ...books.keys()])].map(source => {
    const own = books.get(source) ?? [];
    return {
      lines: billed.get(source) ?? [],
      qty: own.reduce((sum, {qty}) => sum + qty, 0),
      amount: sumKopecks(own.map(({amount}) => amount)),
    };
  });
}

const ofKind = (held: readonly HeldLine[], kind: HeldLine['kind']) =>
  held.filter(line => line.kind === kind);

const factOf = ({qty_fact}: HeldLine): Quantity => qty_fact;

const totalQty = (lines: readonly HeldLine[], qtyOf = factOf): Quantity =>
  lines.reduce((sum, line) => sum + qtyOf(line), 0);

const recordedSum = (lines: readonly HeldLine[], qtyOf = factOf): Money =>
  sumKopecks(lines.map(line => lineAmount(qtyOf(line), line.price_fact)));

/** Of each work, by how much the books have more of it than the lines, or less. */
export function changesOfWork(
  held: readonly HeldLine[],
  recorded: readonly RecordedWork[],
): Money[] {
  return billedRecords(ofKind(held, 'work'), recorded).map(
    ({lines, amount}) => amount - recordedSum(lines),
  );
}

const billedOf = ({qty_fact, qty_billed}: HeldLine): Quantity =>
  Math.max(0, Math.min(qty_fact, qty_billed));

/**
 * What the bill asks for the part of a record that the books no longer have. What was taken out of the bill may
 * go from the books, too, and a typed price holds whatever the recorded one becomes: that changes nothing.
 */
function billedBeyondRecord({lines, qty, amount}: BilledRecord): Money {
  const gone = (now: number, before: number) => (now < before ? 1 - now / before : 0);
  const ofQty = gone(qty, totalQty(lines, billedOf));
  const ofAmount = gone(amount, recordedSum(lines, billedOf));
  return sumKopecks(
    lines.map(line => {
      // What was billed beyond the record stays until all of it is gone.
      const billed = lineAmount(qty > 0 ? billedOf(line) : line.qty_billed, line.price_billed);
      const hasOwnPrice = line.price_overridden || line.price_fact === 0;
      return Math.round(billed * (hasOwnPrice ? ofQty : ofAmount));
    }),
  );
}

/** What a material costs changes with every receipt: for the bill only its quantity is news. */
function atCostOnBill(record: BilledRecord): BilledRecord {
  const {lines, qty} = record;
  const held = totalQty(lines);
  return held > 0 ? {...record, amount: Math.round((recordedSum(lines) * qty) / held)} : record;
}

/** How much more than its cost the bill asks for what has no price of its own. */
function markupOn(lines: readonly HeldLine[]): number {
  const marked = lines.filter(line => !line.price_overridden && !line.is_stock);
  const cost = recordedSum(marked);
  const billed = sumKopecks(marked.map(line => lineAmount(line.qty_fact, line.price_billed)));
  return cost > 0 ? billed / cost : 1;
}

/** What the bill asks for records that the books no longer have there, others in their place aside. */
function billedBeyondBooks(records: readonly BilledRecord[]): Money {
  const markup = markupOn(records.flatMap(({lines}) => lines));
  const gone = sumKopecks(records.map(billedBeyondRecord));
  const added = records.map(({lines, amount}) => Math.max(0, amount - recordedSum(lines)));
  return Math.max(0, kopecks(gone - Math.round(sumKopecks(added) * markup)));
}

export interface Unrecorded {
  work: Money;
  material: Money;
}

/** What each of these reports bills that the books no longer have there. */
export function unrecordedIn(
  db: Database,
  reports: readonly CountedReport[],
): Map<string, Unrecorded> {
  if (reports.length === 0) return new Map();
  const ids = reports.map(report => report.id);
  const lines = recordedLines(db, ids);
  const works = workOfDaysIn(db, ids);
  const ofObjects = [...groupBy(reports, report => report.objectId)];
  const used = new Map(ofObjects.flatMap(([id, own]) => [...materialOfDaysIn(db, id, own)]));
  return new Map(
    reports.map(report => {
      const held = lines.get(report.id) ?? [];
      const work = billedBeyondBooks(
        billedRecords(ofKind(held, 'work'), works.get(report.id) ?? []),
      );
      const material = billedBeyondBooks(
        billedRecords(ofKind(held, 'material'), used.get(report.id)!).map(atCostOnBill),
      );
      // The customer has agreed on the sum, and not on what makes it up.
      const isSettled =
        material > 0 && work === 0 && isSumAgreed(held) && hasAgreedTo(db, report.objectId, report);
      return [report.id, {work, material: isSettled ? 0 : material}];
    }),
  );
}
