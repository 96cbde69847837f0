import {DomainError} from '#/db/domain-error';
import type {Money, Quantity} from '#/domain';
import {isIsoDate, kopecks, nearestKopeck} from '#/domain';

// Every figure passes here on its way into the books. The readers add records up without a check,
// and a sum beyond 2^53 kopecks would break them for good: that takes nine thousand at the limit.

/** Ten billion rubles: the most that a price, a line or a record can be, with either sign. */
export const MAX_AMOUNT: Money = 10_000_000_000_00;
/** What costs nothing needs a limit of its own; a pasted barcode is above it. */
export const MAX_QTY: Quantity = 10_000_000_000;

export const TOO_MUCH = 'Слишком большая сумма или количество - проверьте цифры';

export function isWithinLimit(amount: number): boolean {
  return Math.abs(amount) <= MAX_AMOUNT;
}

export function amountToStore(amount: number): Money {
  if (!isWithinLimit(amount)) throw new DomainError(TOO_MUCH);
  return kopecks(amount);
}

export function qtyToStore(qty: number): Quantity {
  if (!(Math.abs(qty) <= MAX_QTY)) throw new DomainError(TOO_MUCH);
  return qty;
}

/** What a line comes to; its quantity and its price have to pass as well. */
export function lineAmountToStore(qty: Quantity, price: Money): Money {
  return amountToStore(nearestKopeck(qtyToStore(qty) * amountToStore(price)));
}

/** What a record comes to; each of its lines has to pass as well. */
export function totalToStore(lines: readonly {qty: Quantity; price: Money}[]): Money {
  return amountToStore(lines.reduce((sum, {qty, price}) => sum + lineAmountToStore(qty, price), 0));
}

export function dayToStore(date: string): string {
  if (!isIsoDate(date)) throw new DomainError('Некорректная дата');
  return date;
}
