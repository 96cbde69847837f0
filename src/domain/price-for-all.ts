import {kopecks} from './money';
import type {Money} from './money';
import {isRounding} from './object-finance';
import {extraLine, FOR_ALL, isForAll, reportTotals, visibleLines} from './report-lines';
import type {ReportLine} from './report-lines';

// Who is paid on the doorstep agrees one price for everything, round and mostly above his list, or below it.

export function upTo(agreed: Money, billed: Money): ReportLine[] {
  const rest = kopecks(agreed - billed);
  return isRounding(rest) ? [] : [extraLine(FOR_ALL, 'усл', 1, rest)];
}

/** Nobody takes off more than half: the rest is still to be paid. */
export const isBargain = (agreed: Money, billed: Money): boolean => agreed * 2 >= billed;

interface Sent {
  total: Money;
  includeMaterials: boolean;
  /** Agreed by word of mouth: whatever is entered later was part of it. */
  isVerbal: boolean;
}

/** The lines of a sent bill with its price for everything, which stays though its records have changed. */
export function roundedWithin(
  lines: ReportLine[],
  {total, includeMaterials, isVerbal}: Sent,
): ReportLine[] {
  const rounding = lines.find(isForAll);
  if (!rounding) return lines;
  const others = lines.filter(line => line !== rounding);
  const {billed} = reportTotals(visibleLines(others, includeMaterials));
  const rest = kopecks(total - billed);
  const isKept = isVerbal && isBargain(total, billed);
  const price_billed = isKept ? rest : Math.max(rest, Math.min(rounding.price_billed, 0));
  if (billed <= 0 || price_billed === 0) return others;
  return lines.map(line => (line === rounding ? {...line, price_billed} : line));
}
