import {and, desc, eq, exists, gt, isNotNull, isNull, ne} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasAny} from '#/db/has-rows';
import {objects} from '#/db/schema/ledger';
import {reportLines, reports} from '#/db/schema/records';
import type {Period, ReportLine} from '#/domain';
import {
  carryAdjustments,
  formatRub,
  groupBy,
  isPartOfPrice,
  overrideLinePrice,
  pricePerUnit,
} from '#/domain';
import {storedLines} from '#/ledger/bills/stored-lines';
import {isOwnObject} from '#/ledger/crews/links';
import {sentPeriods} from '#/reports/records/records';

/** Each work as the customer last paid for it before these days: what was given away once was no price. */
export function lastBilledWork(db: Database, objectId: string, {from}: Period): ReportLine[] {
  const earlier = sentPeriods(db, objectId).filter(({to}) => to < from);
  const works = earlier.flatMap(({id}) => {
    const lines = storedLines(db, id);
    const billed = lines.filter(
      line =>
        line.kind === 'work' &&
        line.qty_fact > 0 &&
        line.qty_billed > 0 &&
        line.price_billed > 0 &&
        !isPartOfPrice(line, lines),
    );
    return [...groupBy(billed, line => line.source_id)];
  });
  return [...new Map(works).values()].flat();
}

/** What the last customer was charged on top of his material; each object begins without, and nobody thinks of it. */
export function usualMarkup(
  db: Database,
  objectId: string,
): {name: string; percent: number} | null {
  const {report_id, kind, qty_billed, deleted_at} = reportLines;
  const isMaterial = and(eq(kind, 'material'), gt(qty_billed, 0), isNull(deleted_at));
  const material = db
    .select()
    .from(reportLines)
    .where(and(eq(report_id, reports.id), isMaterial));
  const {format, sent_at} = reports;
  // A price that was told at the door says nothing of his material.
  const isSent = and(isNotNull(sent_at), isNull(reports.deleted_at), ne(format, 'verbal'));
  // The first bill may have been for work alone.
  const [last] = db
    .select({name: objects.name, percent: objects.markup_materials_pct})
    .from(reports)
    .innerJoin(objects, eq(objects.id, reports.object_id))
    .where(and(isOwnObject(objects.id), isSent, exists(material)))
    .orderBy(desc(sent_at))
    .limit(1)
    .all();
  const isFirst = !sentPeriods(db, objectId).some(({id}) =>
    hasAny(db, reportLines, and(eq(report_id, id), isMaterial)),
  );
  return isFirst && last && last.percent > 0 ? last : null;
}

/**
 * A price that was typed in an earlier bill was agreed, and the next bill would fall back to the list's. Where the
 * list has changed since, it is the newer word.
 */
export function atLastPrices<Line extends ReportLine>(
  lines: readonly Line[],
  last: readonly ReportLine[],
): {lines: Line[]; text: string} | null {
  const changes = new Set<string>();
  const priced = lines.map(line => {
    if (line.kind !== 'work' || line.qty_billed === 0 || line.price_overridden) return line;
    const before = last.filter(
      ({source_id, price_fact, qty_fact, qty_billed}) =>
        source_id === line.source_id &&
        price_fact === line.price_fact &&
        // «1 × 15 000 ₽» was agreed for all that was done then.
        qty_billed === qty_fact,
    );
    const {price_billed: price} = carryAdjustments<ReportLine>([line], before)[0]!;
    if (price === line.price_billed) return line;
    const now = formatRub(line.price_billed);
    changes.add(`«${line.name}» - ${pricePerUnit({...line, price})}, здесь ${now}`);
    return overrideLinePrice(line, price);
  });
  if (changes.size === 0) return null;
  return {
    lines: priced,
    text: `В прошлом отчёте была другая цена: ${[...changes].join('; ')}.`,
  };
}
