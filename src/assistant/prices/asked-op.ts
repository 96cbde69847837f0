/*
 * Turns the typed figures of a bulk price change into an operation, or into the message to show
 * instead. It also supplies the sheet's rounding example and the units of the chosen works.
 */
import {formatRub, parseRubles} from '#/domain';
import type {BulkRow, PriceOp} from './price-ops';
import {applyOp, MAX_BULK_PRICE, pctOf} from './price-ops';

/** The operations that need a figure from the user. */
export type BulkAction = Exclude<PriceOp['kind'], 'base'>;

/** What the sheet's fields hold; each action reads its own. */
export interface AskedFigures {
  pct: string;
  step: string;
  price: string;
}

interface AskedOp {
  op: PriceOp | null;
  error: string | null;
}

/**
 * At most one of op and error is set; both are null only for a blank price.
 */
export function askedOp(action: BulkAction, figures: AskedFigures): AskedOp {
  if (action === 'round') return {op: {kind: 'round', step: Number(figures.step)}, error: null};
  if (action !== 'set') {
    // The action goes along because the limit depends on it: up to 500 for a rise, 99 for a cut.
    const pct = pctOf(figures.pct, action);
    if (pct !== null) return {op: {kind: action, pct}, error: null};
    return {op: null, error: `Процент - от 0,01 до ${action === 'up' ? 500 : 99}`};
  }
  // A blank field is not yet a mistake, so no message is given.
  if (!figures.price.trim()) return {op: null, error: null};
  const price = parseRubles(figures.price);
  if (price !== null && price > 0 && price <= MAX_BULK_PRICE) {
    return {op: {kind: 'set', price}, error: null};
  }
  return {op: null, error: 'Цена - рубли больше нуля, например 450 или 450,50'};
}

/**
 * In kopecks, so 437 ₽: not a multiple of 10, which lets the rounding show.
 */
const EXAMPLE_PRICE = 43_700;

export function roundingExample(step: number): string {
  const rounded = applyOp(EXAMPLE_PRICE, {kind: 'round', step}) ?? EXAMPLE_PRICE;
  return `Например, ${formatRub(EXAMPLE_PRICE)} → ${formatRub(rounded)}`;
}

/**
 * A Set keeps first-seen order, so «шт», «м», «шт» gives «шт», «м».
 */
export function distinctUnits(works: readonly Pick<BulkRow, 'unit'>[]): string[] {
  return [...new Set(works.map(work => work.unit))];
}
