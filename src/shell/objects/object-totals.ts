import type {Balance, BilledObjectFinance, Money, ObjectStatus} from '#/domain';
import {formatRub, isWorthReminding, kopecks, openDebts, sumKopecks} from '#/domain';
import type {StatCell} from '#/ui/kit/StatGrid';

export type ObjectFilter = ObjectStatus | 'all';

export function ofStatus<T extends {status: ObjectStatus}>(
  objects: readonly T[],
  filter: ObjectFilter,
): readonly T[] {
  return filter === 'all' ? objects : objects.filter(object => object.status === filter);
}

/** On either side: what a customer has paid ahead is owed, too. */
export function largestDebtsFirst<T extends {finance: Pick<BilledObjectFinance, 'debt'>}>(
  rows: readonly T[],
): T[] {
  return [...rows].sort((a, b) => Math.abs(b.finance.debt) - Math.abs(a.finance.debt));
}

interface Standing {
  debt: Money;
  /** With all that is still to be billed. */
  due: Money;
  received: Money;
}

/** What isn't billed yet is no debt, but neither is it settled unless the customer has paid for it. */
export function debtCaption({debt, due, received}: Standing): string {
  if (debt !== 0) return debt > 0 ? 'долг нам' : 'мы должны';
  return isWorthReminding(kopecks(due - received)) ? 'долга пока нет' : 'рассчитались';
}

type Figures = Pick<BilledObjectFinance, 'billed' | 'received' | 'margin'> & Balance;

/** The money of the shown objects altogether. */
export function totalCells(finances: readonly Figures[]): StatCell[] {
  const total = (figure: 'billed' | 'received' | 'margin') =>
    sumKopecks(finances.map(finance => finance[figure]));
  const billed = total('billed');
  const {owed, openAdvances} = openDebts(finances);
  const cells: StatCell[] = [
    {label: 'Выручка', value: formatRub(billed), tone: billed > 0 ? 'plus' : 'neutral'},
    {label: 'Получено', value: formatRub(total('received'))},
    {label: 'Маржа', value: formatRub(total('margin'))},
    {label: 'Заказчики должны', value: formatRub(owed), tone: owed > 0 ? 'plus' : 'neutral'},
  ];
  if (openAdvances > 0) {
    cells.push({label: 'Мы должны (аванс)', value: `−${formatRub(openAdvances)}`, tone: 'minus'});
  }
  return cells;
}
