import type {Database} from '#/db/database';
import {formatDate, qtyWithUnit} from '#/domain';
import type {BuyRow} from './buy-list';
import {listOpenBuy} from './buy-list';

function itemLine({name, qty, unit, note}: BuyRow): string {
  const amount = qty === null ? '' : ` - ${qtyWithUnit(qty, unit)}`;
  return `- ${name}${amount}${note ? ` (${note})` : ''}`;
}

/** What to ask the customer of the object for; null when there is nothing. */
export function customerRequestText(db: Database, objectId: string): string | null {
  const items = listOpenBuy(db).filter(
    ({who, object_id}) => who === 'customer' && object_id === objectId,
  );
  const [first] = items;
  if (!first) return null;
  const due = first.due_date ? ` к ${formatDate(first.due_date)}` : '';
  return [
    `Для объекта «${first.object_name ?? 'объекта'}» нужно привезти${due}:`,
    ...items.map(itemLine),
    '',
    'Спасибо!',
  ].join('\n');
}

/** The user's own shopping list; null when it is empty. */
export function selfListText(db: Database): string | null {
  const items = listOpenBuy(db).filter(({who}) => who === 'self');
  if (items.length === 0) return null;
  const lines = items.map(item => {
    const destination = item.object_name ? ` → ${item.object_name}` : '';
    return itemLine(item) + destination;
  });
  return ['Купить:', ...lines].join('\n');
}

/** The objects that customers have to bring something to. */
export function customerObjects(
  rows: readonly BuyRow[],
): {object_id: string; object_name: string}[] {
  const names = new Map<string, string>();
  for (const {who, object_id, object_name} of rows) {
    if (who === 'customer' && object_id && !names.has(object_id)) {
      names.set(object_id, object_name ?? '');
    }
  }
  return [...names].map(([object_id, object_name]) => ({object_id, object_name}));
}
