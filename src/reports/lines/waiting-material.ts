import type {Database} from '#/db/database';
import type {Period, Quantity, ReportLine} from '#/domain';
import {
  chargesOfRoom,
  groupBy,
  isAboutSame,
  isRoomPrice,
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
import {liveNorms} from '#/ledger/prices/norms';
import {workOfPeriod} from './period-model';

/** Material that a record of work has used. */
interface Used {
  /** The line that bills it. */
  position: string;
  source_id: string;
  zone: string;
  qty: Quantity;
  /** The works that took it, as bills with rooms and without them list those. */
  works: readonly string[];
}

export function usedByRecords(db: Database, objectId: string, period: Period): Used[] {
  const records = groupBy(workOfPeriod(db, objectId, period), ({id}) => id);
  const {usedUp} = recordedMaterial(db, objectId, period);
  const positions = new Map(
    materialLines(usedUp).flatMap(({line, writeoff_ids}) =>
      writeoff_ids.map(id => [id, positionKey(line)]),
    ),
  );
  const norms = groupBy(liveNorms(db), ({material_id}) => material_id);
  return usedUp.flatMap(({id, output_id, source_id, qty, customer_qty}) => {
    const [position, done] = [positions.get(id), records.get(output_id ?? '')];
    if (!position || !done) return [];
    const zone = roomInBill(done[0].zone);
    const takers = norms.get(source_id)?.map(norm => norm.work_type_id);
    const byNorm = done.filter(work => takers?.includes(work.source_id));
    const works = (byNorm.length > 0 ? byNorm : done).flatMap(work =>
      [zone, null].map(room => workIn({...work, zone: room})),
    );
    return {position, source_id, zone, qty: qty - customer_qty, works};
  });
}

/** What the records have used of which none of the billed lines has any work. */
function usedByWaiting(billed: readonly ReportLine[], used: readonly Used[]): Used[] {
  const recorded = billed.filter(({kind, qty_fact}) => kind === 'work' && qty_fact > 0);
  const works = new Set(recorded.map(workIn));
  return used.filter(use => !use.works.some(work => works.has(work)));
}

/** What a bill has taken out, and of the material how much each room has used whose work is out of it, too. */
export function inWaitingRooms(
  taken: readonly ReportLine[],
  bill: readonly ReportLine[],
  used: readonly Used[],
): ReportLine[] {
  const works = taken.filter(({kind, zone}) => kind === 'work' && zone);
  const ofRooms = usedByWaiting(
    bill.filter(({qty_billed}) => qty_billed > 0),
    used,
  );
  const open = summedQty(ofRooms.map(use => [workIn(use), use.qty]));
  // Whoever asks one price for a room may bill its material all the same.
  const pricesOf = (work: ReportLine) => chargesOfRoom(bill, work).length;
  const rooms = [...works].sort((one, other) => pricesOf(one) - pricesOf(other));
  return taken.flatMap(line => {
    if (line.kind === 'work') return line;
    let rest = roundQty(line.qty_fact - line.qty_billed);
    const parts = rooms.flatMap(({zone}) => {
      const place = workIn({...line, zone});
      const qty_fact = Math.min(rest, open.get(place) ?? 0);
      open.set(place, roundQty((open.get(place) ?? 0) - qty_fact));
      rest = roundQty(rest - qty_fact);
      return qty_fact > 0 ? {...line, zone, qty_fact, qty_billed: 0} : [];
    });
    return rest > 0 ? [...parts, {...line, qty_fact: rest, qty_billed: 0}] : parts;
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
  const isWorkBilled = lines.some(
    line => isRoomPrice(line) || (line.kind === 'work' && line.qty_billed > 0),
  );
  // Who takes out all work bills the material first.
  if (!includeMaterials || !isWorkBilled) return null;
  const isBilled = (line: Line) => line.qty_billed > 0 || chargesOfRoom(lines, line).length > 0;
  const ofRooms = usedByWaiting(lines.filter(isBilled), used);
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
