import type {Money, ReportLine} from '#/domain';
import {kopecks, reportTotals, visibleLines} from '#/domain';

/** The line that brings a bill up to what was paid for everything. */
export const ROUNDING = 'Округление';

export const isRoundedUp = ({name, price_billed}: ReportLine): boolean =>
  name === ROUNDING && price_billed > 0;

/** What was forgotten in a bill comes out of the sum by which that was rounded up, and nothing is rounded without work. */
export function roundedWithin(
  total: Money,
  lines: ReportLine[],
  includeMaterials: boolean,
): ReportLine[] {
  const rounding = lines.find(isRoundedUp);
  if (!rounding) return lines;
  const others = lines.filter(line => line !== rounding);
  const {billed} = reportTotals(visibleLines(others, includeMaterials));
  const left = billed > 0 ? kopecks(total - billed) : 0;
  if (left <= 0) return others;
  const price_billed = Math.min(rounding.price_billed, left);
  return lines.map(line => (line === rounding ? {...line, price_billed} : line));
}
