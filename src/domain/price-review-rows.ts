import type {Money} from './money';
import {workKey} from './work-names';
import {normalizeUnit} from './work-units';

/** One of the prices that the sources gave for a row, and how often they gave it. */
export interface PriceVariant {
  price: Money;
  src: number[];
  count: number;
  /** What the source calls the columns with this price, where it has several. */
  columns?: string[];
}

/** A work with its price as a file, a photo or a dictation gave it. */
export interface IncomingRow {
  key: string;
  /** The known work that the source names. */
  id: string | null;
  name: string;
  /** The name as the source has it, where the row bears its heading as well. */
  written?: string;
  /** The heading under which the source lists the work. */
  section?: string | null;
  /** The heading over that one. */
  chapter?: string | null;
  /** The one of several price columns that the price stands in. */
  column?: string | null;
  unit: string;
  /** Where it has none: the one that all works of its kind have. */
  likelyUnit?: string;
  price: Money | null;
  confidence?: number;
  /** Numbers of the source files, from 1. */
  src?: number[];
  variants?: PriceVariant[];
  presetKey?: string;
  /** The lines of a price list that the row comes from, by `lineKey`; none for what was dictated. */
  lines?: string[];
  /** Such a line has come to mean the known work before. */
  isRecalled?: boolean;
}

/** Rows with one key name one work. */
export function rowKey({name, unit}: {name: string; unit: string}): string {
  return workKey({name, unit: normalizeUnit(unit) ?? unit.trim().toLowerCase()});
}

interface PriceSource {
  rows: readonly IncomingRow[];
  order: number;
}

/** The rows of several files as one list. */
export function mergeSources(sources: readonly PriceSource[]): IncomingRow[] {
  return [...sources]
    .sort((a, b) => a.order - b.order)
    .flatMap(({rows, order}) =>
      rows.map(row => ({
        ...row,
        key: `${order}:${row.key}`,
        src: [order],
        ...(row.variants && {variants: row.variants.map(own => ({...own, src: [order]}))}),
      })),
    );
}

/** One source gives the work two prices, so that no order of files can tell which of them holds. */
export function contradictsItself({variants = []}: IncomingRow): boolean {
  const sources = variants.flatMap(({src}) => (src.length > 0 ? src : [0]));
  return new Set(sources).size < sources.length;
}
