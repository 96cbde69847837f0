import {roundQty} from '#/domain';
import type {BuyItemInput, BuyRow, BuySide} from '#/ledger/buying/buy-list';
import type {DateState} from '#/ui/dates/useRuDate';
import {readQty} from '#/ui/numbers/typed-numbers';

export interface BuyEntry {
  who: BuySide;
  /** The object, null for the warehouse. */
  place: string | null;
  material_id: string | null;
  /** What to buy when it is no known material. */
  name: string;
  unit: string;
  /** As typed. */
  qty: string;
  note: string;
}

/** A customer brings things to an object only. */
export function placeTexts(who: BuySide): {label: string; none?: string} {
  return who === 'customer'
    ? {label: 'Объект (обязательно)'}
    : {label: 'Для объекта', none: 'Склад'};
}

/** Null while something is missing. A quantity that can't be read is none. */
export function readBuy(
  {place, qty: typed, unit, name, ...entry}: BuyEntry,
  due: Pick<DateState, 'text' | 'iso'>,
): BuyItemInput | null {
  const isNamed = entry.material_id !== null || name.trim() !== '';
  const isDateWrong = due.text.trim() !== '' && !due.iso;
  if (!isNamed || isDateWrong) return null;
  const qty = readQty(typed).value;
  return {
    ...entry,
    name,
    unit: unit || null,
    object_id: place,
    qty: qty === null ? null : roundQty(qty),
    due_date: due.iso,
  };
}

/** How an item gets off the list: a known material comes with its purchase, and so does what was ticked off before. */
export function closingTexts({
  who,
  material_id,
  done_at,
}: Pick<BuyRow, 'who' | 'material_id' | 'done_at'>) {
  const isOwn = who === 'self';
  return {
    question: isOwn ? 'Купили?' : 'Заказчик привёз?',
    purchase: (material_id ?? done_at) && `${isOwn ? 'Купил' : 'Привезли'} - оформить приход`,
  };
}
