import type {Money, Quantity} from '#/domain';
import {amountOf, countsAs, lineAmount, roundQty, unitsAgree} from '#/domain';
import {MAX_QTY} from '#/ledger/limits';
import {readAmount, readQty, totalOrNone} from '#/ui/numbers/typed-numbers';

/** The figures of a recognised line, as they stand in its fields. */
interface TypedLine {
  qty: string;
  price: string;
}

/** Rounded as it will be booked; null for a line that doesn't read or that money can't hold. */
export function readLine(line: TypedLine): {qty: Quantity; price: Money} | null {
  const typedQty = readQty(line.qty).value;
  const price = readAmount(line.price).value;
  if (typedQty === null || price === null || Math.abs(typedQty) > MAX_QTY) return null;
  const qty = roundQty(typedQty);
  return totalOrNone(() => lineAmount(qty, price)) === null ? null : {qty, price};
}

/** Of the lines that read; null once it outgrows what the app can hold. */
export function linesTotal(lines: readonly TypedLine[]): Money | null {
  const read = lines.flatMap(line => readLine(line) ?? []);
  return totalOrNone(() => amountOf(read));
}

export type Source = 'вы сказали' | 'в чеке' | 'в закупке';
type List = 'на складе' | 'в прайсе';

/** Two sacks are not two kilos: says so where the books count in another unit than was said or printed. */
export function unitDoubt(
  written: string,
  counted: string,
  source: Source = 'вы сказали',
  list: List = 'на складе',
): string | null {
  // Of plaster and tiles people say «метров», too.
  const isSquare =
    source === 'вы сказали' && /^(метр|м\.?$)/i.test(written.trim()) && unitsAgree('м²', counted);
  if (isSquare || countsAs(written, counted)) return null;
  return `${source} «${written.trim()}», ${list} «${counted}» - пересчитайте количество в ${counted}`;
}

interface CountedLine {
  name: string;
  qty: string;
  /** In which the quantity was said or printed. */
  written: string;
  counted: string;
}

/** The same as a question, for a line that is booked as it stands. */
export function countDoubt(
  {name, qty, written, counted}: CountedLine,
  source?: Source,
  list?: List,
): string | null {
  const doubt = unitDoubt(written, counted, source, list);
  return doubt && `«${name}», ${qty} ${counted}: ${doubt}.`;
}
