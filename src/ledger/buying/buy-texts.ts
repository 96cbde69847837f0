import {formatDate, qtyWithUnit} from '#/domain';
import type {BuyRow} from './buy-list';

function itemLine({name, qty, unit, note}: BuyRow): string {
  const amount = qty === null ? '' : ` - ${qtyWithUnit(qty, unit)}`;
  return `- ${name}${amount}${note ? ` (${note})` : ''}`;
}

/** What to ask the customer of an object for: its items, the next due first. Nobody can bring them by a past day. */
export function customerRequestText(items: readonly [BuyRow, ...BuyRow[]], today: string): string {
  const [{object_name, due_date}] = items;
  const due = due_date && due_date >= today ? ` к ${formatDate(due_date)}` : '';
  return [
    `Для объекта «${object_name}» нужно привезти${due}:`,
    ...items.map(itemLine),
    '',
    'Спасибо!',
  ].join('\n');
}

/** The user's own shopping list. */
export function selfListText(items: readonly BuyRow[]): string {
  const lines = items.map(item => {
    const destination = item.object_name ? ` → ${item.object_name}` : '';
    return itemLine(item) + destination;
  });
  return ['Купить:', ...lines].join('\n');
}
