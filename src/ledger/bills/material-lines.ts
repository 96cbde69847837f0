import {eq} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {materials, materialUses} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import type {FactRow, Money, Period, ReportLine} from '#/domain';
import {
  aggregateReportRows,
  applySectionMarkup,
  daysOutside,
  factLines,
  groupBy,
  isUsedByWork,
  kopecks,
  lineAmount,
  markAdjusted,
  reportTotals,
  reusablePrice,
  roundQty,
  summedQty,
} from '#/domain';
import {isWithinLimit} from '#/ledger/limits';
import {includedMaterial} from './included-material';
import {markupOnWork, objectMarkup} from './markup';
import type {PeriodWriteoff} from './period-writeoffs';
import {isUseOf, periodWriteoffs} from './period-writeoffs';

interface RecordedMaterial {
  lines: ReportLine[];
  /** What the work used, as written off. */
  usedUp: PeriodWriteoff[];
}

/** The material of a bill for the period, before markup. `agreed` is what a sent one bills already. */
export function recordedMaterial(
  db: Database,
  objectId: string,
  period: Period,
  agreed: ReadonlySet<string | undefined> = new Set(),
): RecordedMaterial {
  const writtenOff = periodWriteoffs(db, objectId, period);
  const usedUp = writtenOff.filter(writeoff => isUsedUp(writeoff, agreed));
  const fromReport = materialLines(writtenOff.filter(writeoff => writeoff.from_report));
  const lines = [
    ...materialLines(usedUp).map(({line}) => line),
    ...fromReport.map(({line, writeoff_ids}) => ({...line, stock: true, writeoff_ids})),
    ...reusableLines(db, objectId, period),
  ];
  return {lines, usedUp};
}

/** What is part of the prices for its rooms begins switched off; what a report had by a moment stays as it is there. */
export function withoutIncluded(
  db: Database,
  objectId: string,
  lines: ReportLine[],
  usedUp: readonly PeriodWriteoff[],
  storedAt = '',
): ReportLine[] {
  const late = usedUp.filter(({recorded_at}) => recorded_at > storedAt);
  const included = new Set(includedMaterial(db, objectId, late).map(({id}) => id));
  if (included.size === 0) return lines;
  const qtyOf = new Map(usedUp.map(use => [use.id, use.qty - use.customer_qty]));
  const out = summedQty(
    materialLines(usedUp).flatMap(({line, writeoff_ids}) =>
      writeoff_ids
        .filter(id => included.has(id))
        .map(id => [positionKey({...line, price: line.price_fact}), qtyOf.get(id)!] as const),
    ),
  );
  return lines.map(line => {
    const qty = isUsedByWork(line) && out.get(positionKey({...line, price: line.price_fact}));
    if (!qty) return line;
    return markAdjusted({...line, qty_billed: Math.max(0, roundQty(line.qty_billed - qty))});
  });
}

/** What new bills would charge for material: that of the days that those in force don't have. */
export function unbilledMaterial(
  db: Database,
  objectId: string,
  inForce: readonly Period[],
): Money {
  const lines = daysOutside(inForce).flatMap(period => {
    const {lines, usedUp} = recordedMaterial(db, objectId, period);
    return withoutIncluded(db, objectId, lines, usedUp);
  });
  if (lines.length === 0) return 0;
  const {material} = objectMarkup(db, objectId);
  return reportTotals(applySectionMarkup(lines, 'material', material)).billed;
}

/** What new bills would charge beyond the recorded sum of their work. */
export const addedByBills = (
  db: Database,
  objectId: string,
  inForce: readonly Period[],
  unbilled: Money,
): Money => kopecks(unbilledMaterial(db, objectId, inForce) + markupOnWork(db, objectId, unbilled));

const positionKey = ({source_id, price}: Pick<FactRow, 'source_id' | 'price'>) =>
  [source_id, price].join('\0');

/** One line for each material and price, without what the customer supplied. */
export function materialLines(
  writtenOff: readonly PeriodWriteoff[],
): {line: ReportLine; writeoff_ids: string[]}[] {
  const own = withPrices(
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

/** A tool is billed with its uses, and not once more when it is worn out; but what went out so stays. */
function isUsedUp(
  {from_report, is_reusable, cost, source_id}: PeriodWriteoff,
  agreed: ReadonlySet<string | undefined>,
): boolean {
  return !from_report && (!is_reusable || cost > 0 || agreed.has(source_id));
}

/** A price worked out from a rounded cost is kopecks off, so uses that one price explains share it. */
function withPrices<Use extends Pick<PeriodWriteoff, 'source_id' | 'qty' | 'cost'>>(
  uses: readonly Use[],
): (Use & {price: Money})[] {
  const prices = new Map<Use, Money>();
  for (const ofMaterial of groupBy(uses, use => use.source_id).values()) {
    const known = new Set<Money>();
    // The price of the largest use is the most exact.
    for (const use of ofMaterial.sort((a, b) => b.qty - a.qty)) {
      const {qty, cost} = use;
      const common = [...known].find(price => lineAmount(qty, price) === cost);
      const price = common ?? kopecks(Math.round(cost / qty));
      known.add(price);
      prices.set(use, price);
    }
  }
  return uses.map(use => ({...use, price: prices.get(use)!}));
}

/** A drill used on the object is billed at its own price, whatever the markup. */
function reusableLines(db: Database, objectId: string, period: Period): ReportLine[] {
  return db
    .select({
      source_id: materials.id,
      name: materials.name,
      unit: materials.unit,
      cost: materialUses.cost,
      bill_price: materials.bill_price,
      avg_price: materials.avg_price,
      resource: materials.resource_objects,
    })
    .from(materialUses)
    .innerJoin(materials, eq(materials.id, materialUses.material_id))
    .where(isUseOf(objectId, period))
    .orderBy(storageOrder(materialUses))
    .all()
    .map(({source_id, name, unit, cost, bill_price, avg_price, resource}) => ({
      kind: 'material',
      stock: true,
      reusable: true,
      source_id,
      name,
      unit,
      qty_fact: 1,
      price_fact: cost,
      qty_billed: 1,
      // Bought to the warehouse of another device, it has no price here.
      price_billed: bill_price ?? (avg_price || reusablePrice(cost, resource)),
      is_adjusted: true,
    }));
}
