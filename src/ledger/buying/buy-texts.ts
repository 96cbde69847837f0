import {formatDate, qtyWithUnit} from '#/domain';
import type {BuyRow} from './buy-list';

function itemLine({name, qty, unit, note}: BuyRow): string {
  const amount = qty === null ? '' : ` - ${qtyWithUnit(qty, unit)}`;
  return `- ${name}${amount}${note ? ` (${note})` : ''}`;
}

/** What to ask the customer of an object for: its items, the next due first. */
export function customerRequestText(items: readonly [BuyRow, ...BuyRow[]]): string {
  const [{object_name, due_date}] = items;
  const due = due_date ? ` к ${formatDate(due_date)}` : '';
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
