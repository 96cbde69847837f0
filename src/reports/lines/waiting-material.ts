import type {Database} from '#/db/database';
import type {Period, ReportLine} from '#/domain';
import {isAboutSame, isUsedByWork, markAdjusted, positionKey, roundQty, totalQty} from '#/domain';
import {materialLines, recordedMaterial} from '#/ledger/bills/material-lines';
import {roomOf, workIn} from './moved-rooms';
import {workOfPeriod} from './period-model';

/**
 * The lines without the material of records whose work is left out of them all: the paint of a room that waits. The
 * next bill offers both.
 */
export function withoutWaiting<Line extends ReportLine>(
  db: Database,
  objectId: string,
  period: Period,
  lines: readonly Line[],
): readonly Line[] {
  const works = lines.filter(({kind, qty_fact}) => kind === 'work' && qty_fact > 0);
  const billed = new Set(works.filter(line => line.qty_billed > 0).map(workIn));
  // Who takes out all work bills the material first.
  if (billed.size === 0 || works.every(line => line.qty_billed > 0)) return lines;
  const isByRoom = works.some(line => line.zone !== undefined);
  const inBill = workOfPeriod(db, objectId, period).filter(({source_id, zone}) =>
    billed.has(workIn({source_id, zone: isByRoom ? roomOf(zone) : undefined})),
  );
  const records = new Set(inBill.map(({id}) => id));
  const {usedUp} = recordedMaterial(db, objectId, period);
  const waiting = usedUp.filter(({output_id: id}) => id !== null && !records.has(id));
  const left = new Map(
    materialLines(usedUp).map(({line, writeoff_ids}) => {
      const uses = waiting.filter(({id}) => writeoff_ids.includes(id));
      const own = uses.map(({qty, customer_qty}) => ({qty: qty - customer_qty}));
      return [positionKey(line), roundQty(line.qty_fact - totalQty(own))];
    }),
  );
  return lines.map(line => {
    const rest = isUsedByWork(line) ? left.get(positionKey(line)) : undefined;
    // Less than a tenth would pass for rounded, and be offered by no bill.
    const isKept = rest === undefined || isAboutSame(rest, line.qty_fact);
    return isKept || line.qty_billed <= rest ? line : markAdjusted({...line, qty_billed: rest});
  });
}
