import {groupThousands, typedNumber} from './decimal-text';

/** A number kept rounded to thousandths: `roundQty` follows every operation. */
export type Quantity = number;

export function roundQty(value: number): Quantity {
  return (Math.round(value * 1000) + 0) / 1000; // −0 becomes 0
}

/** `what` begins the refusal, such as "Количество прихода". Not-a-number is refused as well. */
export function requirePositiveQty(what: string, qty: number): void {
  if (!(qty > 0)) throw new RangeError(`${what} должно быть > 0, получено ${qty}`);
}

export function formatQty(qty: number): string {
  const rounded = roundQty(qty);
  const [whole = '', fraction] = String(Math.abs(rounded)).split('.');
  const sign = rounded < 0 ? '\u2212' : '';
  return sign + groupThousands(whole) + (fraction === undefined ? '' : `,${fraction}`);
}

/** A number and its unit, if it has one; they don't part at a line's end. */
export function qtyWithUnit(qty: number, unit: string | null | undefined): string {
  return unit ? `${formatQty(qty)}\u00a0${unit}` : formatQty(qty);
}

/** Not rounded: the caller rounds what it stores. */
export function parseQty(text: string): number | null {
  const typed = typedNumber(text);
  if (!/^-?\d+(\.\d+)?$/.test(typed)) return null;
  const value = Number(typed);
  return Number.isFinite(value) ? value + 0 : null;
}
