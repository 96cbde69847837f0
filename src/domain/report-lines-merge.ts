/*
 * Joins an added line to the recorded line with the same `positionKey`, or appends it through
 * `makeLine`; the input array and its lines are left unchanged.
 */
import {roundQty} from './quantity';
import {markAdjusted} from './report-lines';
import type {ReportLine} from './report-lines';
import {positionKey} from './report-lines-typed';

/** Adds a line made in the editor; more of what the ledger already has joins its line. */
export function mergeAddedLine<Line extends ReportLine>(
  lines: readonly Line[],
  added: ReportLine,
  makeLine: (added: ReportLine) => Line,
): Line[] {
  const key = positionKey(added);
  const target = lines.find(line => line.qty_fact > 0 && positionKey(line) === key);
  if (!target) return [...lines, makeLine(added)];

  // Everything not summed or joined here, such as the billed price, comes from the target; `added`
  // loses its own.
  const merged = markAdjusted({
    ...target,
    qty_fact: roundQty(target.qty_fact + added.qty_fact),
    qty_billed: roundQty(target.qty_billed + added.qty_billed),
    output_ids: [...(target.output_ids ?? []), ...(added.output_ids ?? [])],
    writeoff_ids: [...(target.writeoff_ids ?? []), ...(added.writeoff_ids ?? [])],
  });
  return lines.map(line => (line === target ? merged : line));
}
