import type {BilledObjectFinance, ObjectStatus} from '#/domain';
import {formatRub, sumKopecks} from '#/domain';
import type {StatCell} from '#/ui/kit/StatGrid';

export type ObjectFilter = ObjectStatus | 'all';

export function ofStatus<T extends {status: ObjectStatus}>(
  objects: readonly T[],
  filter: ObjectFilter,
): readonly T[] {
  return filter === 'all' ? objects : objects.filter(object => object.status === filter);
}

type Figures = Pick<BilledObjectFinance, 'billed' | 'received' | 'margin' | 'debt'>;

/** The money of the shown objects altogether. */
export function totalCells(finances: readonly Figures[]): StatCell[] {
  const total = (figure: keyof Figures) => sumKopecks(finances.map(finance => finance[figure]));
  const [billed, debt] = [total('billed'), total('debt')];
  return [
    {label: 'Выручка', value: formatRub(billed), tone: billed > 0 ? 'plus' : 'neutral'},
    {label: 'Получено', value: formatRub(total('received'))},
    {label: 'Маржа', value: formatRub(total('margin'))},
    {
      label: debt < 0 ? 'Мы должны (аванс)' : 'Заказчики должны',
      value: formatRub(Math.abs(debt)),
      tone: debt > 0 ? 'plus' : debt < 0 ? 'minus' : 'neutral',
    },
  ];
}
