import type {Money} from '#/domain';
import {formatDate, formatQty, formatRub} from '#/domain';
import type {Difference} from '#/sync/pass/rivals/settled-clashes';

const asText = (value: unknown) => `«${String(value)}»`;
const asMoney = (value: unknown) => formatRub(value as Money);
const asQty = (value: unknown) => formatQty(value as number);
const asDay = (value: unknown) => formatDate(value as string);

/** The fields that a user has typed, in his words. */
const TOLD: Record<string, [name: string, say: (value: unknown) => string]> = {
  name: ['название', asText],
  deleted: ['запись', isDeleted => (isDeleted ? 'убрана' : 'исправлена')],
  object: ['объект', asText],
  supplier: ['поставщик', asText],
  address: ['адрес', asText],
  customer_name: ['заказчик', asText],
  note: ['заметка', asText],
  unit: ['единица', asText],
  price: ['цена', asMoney],
  default_price: ['цена', asMoney],
  bill_price: ['цена в отчёте', asMoney],
  total_billed: ['сумма', asMoney],
  amount: ['сумма', asMoney],
  total: ['сумма', asMoney],
  qty: ['количество', asQty],
  used: ['материал', String],
  qty_per_unit: ['расход', asQty],
  due_date: ['срок', asDay],
  work_date: ['дата', asDay],
  doc_date: ['дата', asDay],
  op_date: ['дата', asDay],
  for_date: ['дата', asDay],
  move_date: ['дата', asDay],
  use_date: ['дата', asDay],
};

/** What the user has to know to tell which change is right; null where it is nothing that he has typed. */
export function toldDifferences(differs: readonly Difference[]): string | null {
  const told = differs.flatMap(([field, here, there]) => {
    const [name, say] = TOLD[field] ?? [];
    if (!name || !say) return [];
    const [own, other] = [here, there].map(value => (value === null ? 'нет' : say(value)));
    return `${name}: здесь ${own}, на другом устройстве ${other}`;
  });
  return told.length > 0 ? `Разница: ${told.join('; ')}.` : null;
}
