import type {Money, Quantity} from '#/domain';
import {lineAmount, roundQty, sumKopecks} from '#/domain';
import {MAX_QTY} from '#/ledger/limits';
import {readAmount, readQty, totalOrNone} from '#/ui/numbers/typed-numbers';

/** The figures of a recognised line, as they stand in its fields. */
export interface TypedLine {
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
  return totalOrNone(() => sumKopecks(read.map(({qty, price}) => lineAmount(qty, price))));
}
