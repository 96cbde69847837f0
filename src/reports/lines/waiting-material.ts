import type {Database} from '#/db/database';
import type {Period, Quantity, ReportLine} from '#/domain';
import {
  chargesOfRoom,
  isAboutSame,
  isUsedByWork,
  markAdjusted,
  positionKey,
  qtyWithUnit,
  roomInBill,
  roundQty,
  summedQty,
  workIn,
} from '#/domain';
import {materialLines, recordedMaterial} from '#/ledger/bills/material-lines';
import {workOfPeriod} from './period-model';

/** Material that a record of work has used. */
interface Used {
  /** The line that bills it. */
  position: string;
  qty: Quantity;
  /** What was done with it, as bills with rooms and without them list that. */
  works: readonly string[];
}

export function usedByRecords(db: Database, objectId: string, period: Period): Used[] {
  const works = new Map<string, string[]>();
  for (const {id, source_id, zone} of workOfPeriod(db, objectId, period)) {
    const own = [workIn({source_id, zone: roomInBill(zone)}), workIn({source_id})];
    works.set(id, [...(works.get(id) ?? []), ...own]);
  }
  const {usedUp} = recordedMaterial(db, objectId, period);
  const positions = new Map(
    materialLines(usedUp).flatMap(({line, writeoff_ids}) =>
      writeoff_ids.map(id => [id, positionKey(line)]),
    ),
  );
  return usedUp.flatMap(({id, output_id, qty, customer_qty}) => {
    const [position, done] = [positions.get(id), works.get(output_id ?? '')];
    return position && done ? {position, qty: qty - customer_qty, works: done} : [];
  });
}

/**
 * Takes out of the lines the material of records whose work is left out of them all, such as the paint of a room that
 * waits, also where its price is still to come. The next bill offers both.
 */
export function waitingMaterial<Line extends ReportLine>(
  {lines, includeMaterials}: {lines: readonly Line[]; includeMaterials: boolean},
  used: readonly Used[],
): {text: string; lines: Line[]} | null {
  const works = lines.filter(({kind, qty_fact}) => kind === 'work' && qty_fact > 0);
  const isBilled = (line: Line) => line.qty_billed > 0 || chargesOfRoom(lines, line).length > 0;
  const billed = new Set(works.filter(isBilled).map(workIn));
  // Who takes out all work bills the material first.
  if (!includeMaterials || billed.size === 0 || works.every(isBilled)) return null;
  const ofRooms = used.filter(use => !use.works.some(work => billed.has(work)));
  const waiting = summedQty(ofRooms.map(({position, qty}) => [position, qty]));
  const named: string[] = [];
  const without = lines.map(line => {
    const rest = roundQty(line.qty_fact - (waiting.get(positionKey(line)) ?? 0));
    // Less than a tenth would pass for rounded, and be offered by no bill.
    const isKept = !isUsedByWork(line) || isAboutSame(rest, line.qty_fact);
    if (isKept || line.qty_billed <= rest) return line;
    named.push(`${line.name}, ${qtyWithUnit(roundQty(line.qty_billed - rest), line.unit)}`);
    return markAdjusted({...line, qty_billed: rest});
  });
  if (named.length === 0) return null;
  return {
    lines: without,
    text: `Материал убранных работ остался в отчёте: ${named.join('; ')}. Если он тоже подождёт, уберите его: новый отчёт предложит и его.`,
  };
}
