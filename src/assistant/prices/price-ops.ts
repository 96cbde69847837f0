import type {Money} from '#/domain';
import {
  kopecks,
  likelyPrice,
  normalizeWorkName,
  parsePercent,
  priceDoubt,
  qtyWithUnit,
} from '#/domain';

/** A work of the price list being edited: an object's, or the default one. */
export interface BulkRow {
  /** The object's price line, or the work on the default price list. */
  key: string;
  workTypeId: string;
  objectWorkId: string | null;
  name: string;
  unit: string;
  price: Money;
  /** The default price; on the default price list what it was before the last change of many, if that still stands. */
  base: Money | null;
}

export type PriceOp =
  | {kind: 'up' | 'down'; pct: number}
  /** To the nearest so many rubles. */
  | {kind: 'round'; step: number}
  | {kind: 'set'; price: Money}
  /** Back to the base of each. */
  | {kind: 'base'};

/** A proposed change of one price. */
export interface BulkLine extends Omit<BulkRow, 'price'> {
  from: Money;
  to: Money;
  /** Whether it is to be written. */
  on: boolean;
}

export const MAX_BULK_PRICE: Money = 1_000_000_000;
export const PCT_CHIPS = [5, 10, 15, 20] as const;
export const ROUND_STEPS = [10, 50, 100] as const;

function result(price: Money, op: PriceOp, base: Money | null): number | null {
  if (op.kind === 'set') return op.price;
  if (op.kind === 'base') return base;
  if (price <= 0) return null;
  if (op.kind === 'round') return rounded(price, op.step);
  const share = op.kind === 'up' ? 100 + op.pct : 100 - op.pct;
  return Math.round((price * share) / 100);
}

/** Never down to nothing: the least price is one step. */
function rounded(price: Money, rubles: number): Money | null {
  if (rubles < 1) return null;
  const step = Math.round(rubles) * 100;
  return Math.max(step, Math.round(price / step) * step);
}

/** Null when the operation doesn't apply, or gives a price that no work can have. */
export function applyOp(price: Money, op: PriceOp, base: Money | null = null): Money | null {
  const next = result(price, op, base);
  return next !== null && Number.isSafeInteger(next) && next > 0 && next <= MAX_BULK_PRICE
    ? next
    : null;
}

export function applyOps(
  price: Money,
  ops: readonly PriceOp[],
  base: Money | null = null,
): Money | null {
  return ops.reduce<Money | null>(
    (current, op) => (current === null ? null : applyOp(current, op, base)),
    price,
  );
}

/** The selected works whose price would change, all of them ticked. */
export function bulkLines(
  rows: readonly BulkRow[],
  selected: ReadonlySet<string>,
  ops: PriceOp | readonly PriceOp[],
): BulkLine[] {
  const inOrder = 'kind' in ops ? [ops] : ops;
  return rows.flatMap(({price, ...work}) => {
    const to = selected.has(work.key) ? applyOps(price, inOrder, work.base) : null;
    return to === null || to === price ? [] : {...work, from: price, to: kopecks(to), on: true};
  });
}

/** What to ask before the ticked prices are written. One that comes near the base puts a slip right. */
export function bulkDoubts(lines: readonly BulkLine[]): string[] {
  const isNear = ({base, to}: BulkLine) => base !== null && likelyPrice(to, [base]) === null;
  return lines
    .filter(line => line.on && !isNear(line))
    .flatMap(({from: price, to, ...work}) => priceDoubt({...work, price}, to) ?? []);
}

/** A typed percent, when prices can go up or down by so much. */
export function pctOf(text: string, direction: 'up' | 'down'): number | null {
  const pct = (parsePercent(text) ?? 0) / 100;
  const isPossible = pct > 0 && (direction === 'up' ? pct <= 500 : pct < 100);
  return isPossible ? pct : null;
}

export function opLabel(op: PriceOp): string {
  switch (op.kind) {
    case 'up':
      return `+ ${qtyWithUnit(op.pct, '%')}`;
    case 'down':
      return `\u2212 ${qtyWithUnit(op.pct, '%')}`;
    case 'round':
      return `Округлить до ${op.step} ₽`;
    case 'set':
      return 'Одна цена';
    case 'base':
      return 'Как в основном';
  }
}

function plainText(text: string): string {
  return text
    .toLowerCase()
    .replaceAll('ё', 'е')
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
}

const wordsOf = (text: string) => text.split(' ').filter(Boolean);

/** Finds a work by parts of its words, and by what their abbreviations stand for. */
export function filterRows<Row extends {name: string}>(
  rows: readonly Row[],
  query: string,
): readonly Row[] {
  const written = wordsOf(plainText(query));
  const meant = wordsOf(normalizeWorkName(query));
  if (written.length === 0) return rows;
  const holds = (name: string, words: readonly string[]) =>
    words.length > 0 && words.every(word => name.includes(word));
  return rows.filter(
    ({name}) => holds(plainText(name), written) || holds(normalizeWorkName(name), meant),
  );
}
