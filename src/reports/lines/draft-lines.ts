import {and, asc, between, desc, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {materials, materialUses} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import {storageOrder} from '#/db/storage-order';
import type {FactRow, Period, ReportLine} from '#/domain';
import {
  aggregateReportRows,
  applySectionMarkup,
  billedMarkup,
  carryAdjustments,
  customerZone,
  droppedQuantities,
  factLines,
  groupBy,
  roundQty,
  visibleLines,
} from '#/domain';
import {isWithinLimit} from '#/ledger/limits';
import type {ObjectMarkup} from '#/reports/records/markup';
import {objectMarkup} from '#/reports/records/markup';
import {getReportHead} from '#/reports/records/records';
import {withCommonPrices} from './common-prices';
import {getReportModel} from './period-model';
import type {PeriodWriteoff} from './period-writeoffs';
import {periodWriteoffs} from './period-writeoffs';

export interface DraftLines {
  lines: ReportLine[];
  markup: ObjectMarkup;
  /** Whether the customer pays for the material that the work used. */
  includeMaterials: boolean;
  /** Stored lines whose typed quantity the new ones can't take over. */
  dropped: readonly ReportLine[];
}

/** What is changed on an open report and not stored yet. */
export interface UnsavedEdits {
  change: (stored: ReportLine[]) => ReportLine[];
  markup?: ObjectMarkup;
}

/**
 * The lines of a report as the books have them today, with the changes made by hand laid over them.
 * They come from the report of this id, whatever its days, else from the last changed of these days.
 */
export function reportDraft(
  db: Database,
  objectId: string,
  period: Period,
  workRows: readonly FactRow[],
  reportId?: string,
  unsaved?: UnsavedEdits,
): DraftLines {
  const id = reportId ?? lastChangedReport(db, objectId, period);
  const stored = storedLines(db, id);
  const isSent = id !== undefined && !!getReportHead(db, id)?.sent_at;
  const writtenOff = periodWriteoffs(db, objectId, period);
  const byFact = materialLines(writtenOff.filter(writeoff => !writeoff.from_report));
  const fromReport = materialLines(writtenOff.filter(writeoff => writeoff.from_report));
  const fact = [
    ...factLines(workRows),
    ...byFact.map(({line}) => line),
    ...fromReport.map(({line, writeoff_ids}) => ({...line, stock: true, writeoff_ids})),
    ...reusableLines(db, objectId, period),
  ];
  const current = objectMarkup(db, objectId);
  const markup = unsaved?.markup ?? (isSent ? sentMarkup(stored, current) : current);
  const previous = unsaved?.change(stored) ?? stored;
  const following = carryAdjustments(fact, previous);
  const carried = isSent ? following.map(withoutAverage) : following;
  const lines = applySectionMarkup(carried, 'work', markup.work);
  return {
    lines: applySectionMarkup(lines, 'material', markup.material),
    markup,
    dropped: droppedQuantities(previous, carried),
    includeMaterials:
      stored.length > 0
        ? stored.some(isBilledMaterialByFact)
        : byFact.length > 0 && !byFact.some(({line}) => wasLeftOut(db, id, line)),
  };
}

/** A bill of material alone keeps no line once that is switched off, only those that it had before. */
function wasLeftOut(db: Database, reportId: string | undefined, {name, unit}: ReportLine): boolean {
  if (reportId === undefined) return false;
  const billed = and(eq(reportLines.kind, 'material'), eq(reportLines.is_stock, false));
  const ofMaterial = and(eq(reportLines.name, name), eq(reportLines.unit, unit));
  return hasAny(db, reportLines, and(eq(reportLines.report_id, reportId), billed, ofMaterial));
}

/** A draft follows the markup of its object; a sent report keeps the one that its customer was billed with. */
function sentMarkup(stored: readonly ReportLine[], {work, material}: ObjectMarkup): ObjectMarkup {
  return {
    work: billedMarkup(stored, 'work', work) ?? work,
    material: billedMarkup(stored, 'material', material) ?? material,
  };
}

/** What was billed at the average price of its day stays at that, wherever the average goes. */
function withoutAverage({price_base, ...line}: ReportLine): ReportLine {
  const isBilled = line.price_fact === 0 && line.price_billed > 0;
  return isBilled || price_base === undefined ? line : {...line, price_base};
}

/** The lines that a new report begins with. */
export function startLines(
  db: Database,
  objectId: string,
  period: Period,
  generatedAt: string,
): ReportLine[] {
  const {rows} = getReportModel(db, objectId, period, generatedAt);
  const {lines, includeMaterials} = reportDraft(db, objectId, period, rows);
  return visibleLines(lines, includeMaterials);
}

function isBilledMaterialByFact(line: ReportLine): boolean {
  return line.kind === 'material' && !line.stock && line.qty_fact > 0 && line.qty_billed > 0;
}

function lastChangedReport(db: Database, objectId: string, {from, to}: Period): string | undefined {
  return db
    .select({id: reports.id})
    .from(reports)
    .where(
      and(
        eq(reports.object_id, objectId),
        isNull(reports.deleted_at),
        eq(reports.period_from, from),
        eq(reports.period_to, to),
      ),
    )
    .orderBy(desc(reports.updated_at), desc(reports.id))
    .get()?.id;
}

export function storedLines(db: Database, reportId: string | undefined): ReportLine[] {
  if (reportId === undefined) return [];
  return db
    .select()
    .from(reportLines)
    .where(and(eq(reportLines.report_id, reportId), isNull(reportLines.deleted_at)))
    .orderBy(asc(storageOrder(reportLines)))
    .all()
    .map(line => {
      const zone = customerZone(line.zone);
      return {
        kind: line.kind,
        ...(line.is_stock && {stock: true}),
        ...(zone && {zone}),
        name: line.name,
        unit: line.unit,
        qty_fact: line.qty_fact,
        price_fact: line.price_fact,
        qty_billed: line.qty_billed,
        price_billed: line.price_billed,
        is_adjusted: line.is_adjusted,
        price_overridden: line.price_overridden,
      };
    });
}

const positionKey = ({name, unit, price}: FactRow) => [name, unit, price].join('\0');

/** One line for each material and price, without what the customer supplied. */
function materialLines(
  writtenOff: readonly PeriodWriteoff[],
): {line: ReportLine; writeoff_ids: string[]}[] {
  const own = withCommonPrices(
    writtenOff
      .map(({customer_qty, ...use}) => ({...use, qty: roundQty(use.qty - customer_qty)}))
      .filter(({qty}) => qty > 0),
  );
  const byPosition = groupBy(own, positionKey);
  return aggregateReportRows(own).flatMap(row => {
    const merged = byPosition.get(positionKey(row)) ?? [];
    // Written off at no cost, it can still be billed at what it costs on average.
    const average = merged.find(({avg_price}) => avg_price > 0)?.avg_price ?? 0;
    const priceBase = row.price === 0 && isWithinLimit(row.qty * average) && average;
    return factLines([row], 'material').map(line => ({
      line: {...line, ...(priceBase && {price_base: priceBase})},
      writeoff_ids: merged.map(({id}) => id),
    }));
  });
}

/** A drill used on the object is billed at its own price, whatever the markup. */
function reusableLines(db: Database, objectId: string, {from, to}: Period): ReportLine[] {
  return db
    .select({
      name: materials.name,
      unit: materials.unit,
      cost: materialUses.cost,
      bill_price: materials.bill_price,
      avg_price: materials.avg_price,
    })
    .from(materialUses)
    .innerJoin(materials, eq(materials.id, materialUses.material_id))
    .where(
      and(
        eq(materialUses.object_id, objectId),
        isNull(materialUses.deleted_at),
        between(materialUses.use_date, from, to),
      ),
    )
    .orderBy(storageOrder(materialUses))
    .all()
    .map(({name, unit, cost, bill_price, avg_price}) => ({
      kind: 'material',
      stock: true,
      reusable: true,
      name,
      unit,
      qty_fact: 1,
      price_fact: cost,
      qty_billed: 1,
      price_billed: bill_price ?? avg_price,
      is_adjusted: true,
      price_overridden: true,
    }));
}
