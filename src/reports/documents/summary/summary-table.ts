/*
 * Defines the neutral table that the summary's builders fill and its two renderers read, with
 * helpers that turn stored values into cells.
 */
import type {Money} from '#/domain';
import {formatDate, localDay} from '#/domain';

/**
 * Each kind is also a key of `SUMMARY_STYLE`, so a new one needs a style there.
 */
export type ColumnKind = 'text' | 'qty' | 'money';

/** Money is in rubles; null is an empty cell. */
export type CellValue = string | number | null;

export interface SummaryTable {
  name: string;
  headers: string[];
  kinds: ColumnKind[];
  rows: CellValue[][];
}

/** `columns` gives what stands under each title. */
export function summaryTable(
  name: string,
  columns: Record<string, ColumnKind>,
  rows: CellValue[][],
): SummaryTable {
  // Titles and kinds pair up by place. A title that looks like a whole number would move to the
  // front.
  return {name, headers: Object.keys(columns), kinds: Object.values(columns), rows};
}

export function rubles(amount: Money): number {
  return amount / 100;
}

export function dayText(date: string | null): string {
  return formatDate(date ?? '');
}

export function momentDayText(timestamp: string | null): string {
  return timestamp ? formatDate(localDay(timestamp)) : '';
}
