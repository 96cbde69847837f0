import type {Money} from '#/domain';
import {capitalized, formatDate, formatQty, formatRub} from '#/domain';
import type {Difference} from '#/sync/pass/rivals/settled-clashes';

const asText = (value: unknown) => `«${String(value)}»`;
const asMoney = (value: unknown) => formatRub(value as Money);
const asQty = (value: unknown) => formatQty(value as number);
const asDay = (value: unknown) => formatDate(value as string);

/** The fields that a user has typed, in his words. */
const TOLD: Record<string, [name: string, say: (value: unknown) => string]> = {
  name: ['название', asText],
  object: ['объект', asText],
  supplier: ['поставщик', asText],
  address: ['адрес', asText],
  customer_name: ['заказчик', asText],
  note: ['заметка', asText],
  room: ['место', asText],
  unit: ['единица', asText],
  price: ['цена', asMoney],
  default_price: ['цена', asMoney],
  bill_price: ['цена в отчёте', asMoney],
  total_billed: ['сумма', asMoney],
  amount: ['сумма', asMoney],
  total: ['сумма', asMoney],
  qty: ['количество', asQty],
  works: ['работы', String],
  goods: ['материал', String],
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

/** Whether it is anything that a user has done, and not what followed from it. */
export const isTyped = (differs: readonly Difference[]): boolean =>
  differs.some(([field]) => field === 'deleted' || field in TOLD);

/** What stands by `now` and what has given way; null where it is nothing that the user has typed. */
export function toldDifferences(
  differs: readonly Difference[],
  now: Record<string, unknown>,
): string | null {
  const told = differs.flatMap(([field, ...sides]) => {
    if (field === 'deleted') return 'запись осталась, удаление отменено';
    const [name, say] = TOLD[field] ?? [];
    const stands = now[field];
    if (!name || !say || stands === undefined) return [];
    const gone = sides.filter(value => value !== stands && value !== null).map(say);
    const left = `${name}: сейчас ${stands === null ? 'нет' : say(stands)}`;
    return gone.length > 0 ? `${left}, отменено ${gone.join(' и ')}` : left;
  });
  return told.length > 0 ? `${capitalized(told.join('; '))}.` : null;
}
