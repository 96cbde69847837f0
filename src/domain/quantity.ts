import {groupThousands, typedNumber} from './decimal-text';
import type {Money} from './money';
import {formatRub} from './money';
import {plural} from './plural';

/** A number kept rounded to thousandths: `roundQty` follows every operation. */
export type Quantity = number;

export function roundQty(value: number): Quantity {
  return (Math.round(value * 1000) + 0) / 1000; // −0 becomes 0
}

export const totalQty = (lines: readonly {qty: Quantity}[]): Quantity =>
  roundQty(lines.reduce((sum, {qty}) => sum + qty, 0));

/** One for all lists that have the same in the same quantities, in whatever order and parts. */
export const volumesKey = (lines: readonly (readonly [id: string, qty: Quantity])[]): string =>
  [...summedQty(lines)].sort().join();

/** The quantities of several lines, by what they are of. */
export function summedQty(lines: readonly (readonly [id: string, qty: Quantity])[]) {
  const sums = new Map<string, Quantity>();
  for (const [id, qty] of lines) sums.set(id, roundQty((sums.get(id) ?? 0) + qty));
  return sums;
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

/** The units that are words, not signs: one of them, after 2 and after 5. */
const UNIT_WORDS = new Map<string, readonly [one: string, few: string, many: string]>([
  ['точка', ['точку', 'точки', 'точек']],
  ['смена', ['смену', 'смены', 'смен']],
  ['рейс', ['рейс', 'рейса', 'рейсов']],
  ['мешок', ['мешок', 'мешка', 'мешков']],
  ['рулон', ['рулон', 'рулона', 'рулонов']],
  ['лист', ['лист', 'листа', 'листов']],
  ['бухта', ['бухту', 'бухты', 'бухт']],
  ['пачка', ['пачку', 'пачки', 'пачек']],
  ['упаковка', ['упаковку', 'упаковки', 'упаковок']],
  ['коробка', ['коробку', 'коробки', 'коробок']],
  ['ведро', ['ведро', 'ведра', 'вёдер']],
  ['канистра', ['канистру', 'канистры', 'канистр']],
  ['банка', ['банку', 'банки', 'банок']],
  ['баллон', ['баллон', 'баллона', 'баллонов']],
  ['штука', ['штуку', 'штуки', 'штук']],
  ['комплект', ['комплект', 'комплекта', 'комплектов']],
]);

/** A number and its unit, if it has one; they don't part at a line's end. */
export function qtyWithUnit(qty: number, unit: string | null | undefined): string {
  return unit ? `${formatQty(qty)}\u00a0${unitAfter(roundQty(qty), unit)}` : formatQty(qty);
}

function unitAfter(qty: Quantity, unit: string, one = unit): string {
  const [, few, many] = UNIT_WORDS.get(unit) ?? [unit, unit, unit];
  return Number.isInteger(qty) ? plural(qty, one, few, many) : few;
}

/** By how much something has changed: "на 1 точку". */
export const byQty = (qty: number, unit: string): string =>
  `на ${formatQty(qty)}\u00a0${unitAfter(roundQty(qty), unit, UNIT_WORDS.get(unit)?.[0])}`;

/** What a price is for: "за шт", "за точку". */
export function perUnit(unit: string): string {
  return `за ${UNIT_WORDS.get(unit)?.[0] ?? unit}`;
}

/** What a work costs: "90 ₽ за м"; a crew's may have no price. */
export function pricePerUnit({price, unit}: {price: Money; unit: string}): string {
  return price > 0 ? `${formatRub(price)} ${perUnit(unit)}` : `без цены, ${unit}`;
}

/** Not rounded: the caller rounds what it stores. */
export function parseQty(text: string): number | null {
  const typed = typedNumber(text);
  if (!/^-?\d+(\.\d+)?$/.test(typed)) return null;
  const value = Number(typed);
  return Number.isFinite(value) ? value + 0 : null;
}

/** What is told is rounded, by less than a tenth: so up to ten pieces have to be the very number. */
export function isAboutSame(one: number, other: number): boolean {
  return Math.abs(one - other) * 10 < Math.max(one, other);
}

/** No work has so many times the volume or the price that it ever had: there is a digit too many. */
export const MOST_TIMES = 4;
/** A larger object takes more material and money at once. */
export const MOST_BOUGHT = 5;

/** The most that there ever was; a few don't tell what is usual. */
export const mostEver = (known: readonly number[]): number =>
  known.length < 3 ? Infinity : Math.max(...known);

/** No discount takes half: one of the two was misread. */
export function isFarOff(one: number, other: number): boolean {
  return Math.min(one, other) * 2 < Math.max(one, other);
}
