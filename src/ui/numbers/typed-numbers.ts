import type {Money, Quantity} from '#/domain';
import {parseQty, parseRubles, roundQty} from '#/domain';
import {evalSum} from './sum';

/** What a number field holds: nothing, something unreadable, or a value. */
export type TypedNumber =
  {kind: 'blank'; value: null} | {kind: 'bad'; value: null} | {kind: 'value'; value: number};

function read(text: string, parse: (text: string) => number | null): TypedNumber {
  if (!text.trim()) return {kind: 'blank', value: null};
  // The field may not have been left yet, so that its sum still stands there unworked.
  const value = parse(evalSum(text) ?? text);
  return value === null ? {kind: 'bad', value} : {kind: 'value', value};
}

/** An amount typed in rubles, as kopecks. */
export function readAmount(text: string): TypedNumber {
  return read(text, parseRubles);
}

export function readQty(text: string): TypedNumber {
  return read(text, parseQty);
}

/** As it is stored; 0 for what is no number. */
export const typedQty = (text: string): Quantity => roundQty(readQty(text).value ?? 0);

/** What is wrong with a text that `parse` can't read, in words for the label of its field. */
export function numberFault(text: string, parse: (text: string) => number | null): string | null {
  if (!text.trim() || parse(text) !== null) return null;
  if (parseQty(text) === null) return 'введите только число';
  return /[.,]\d{3}/.test(text) ? 'лишние цифры после запятой' : 'слишком большое число';
}

/** A stored quantity as the text of its field. */
export function qtyToInput(qty: number): string {
  return String(qty).replace('.', ',');
}

/** A total worked out while drawing: none once it outgrows what the app can hold. */
export function totalOrNone(total: () => Money): Money | null {
  try {
    return total();
  } catch (error) {
    if (error instanceof RangeError) return null;
    throw error;
  }
}
