/*
 * Splits the margin of a period among the objects and turns the period keys on offer into dates.
 * Revenue joins recorded work by its day with what reports bring beyond it; material joins
 * write-offs and uses with purchases that an owner repays. The same revenue parts feed both sums,
 * so a repaid purchase enters as revenue and as cost together.
 */
import {between} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputs} from '#/db/schema/ledger';
import type {Money, Period} from '#/domain';
import {kopecks, monthPeriod, OBJECT_STATUSES, toIsoDate} from '#/domain';
import {laborByObject} from '#/ledger/crews/terms';
import {listObjects} from '#/ledger/objects/objects';
import type {RevenuePart} from './home-money';
import {reportRevenueParts} from './home-money';
import type {SumByObject} from './by-object';
import {readSums, sumByObject} from './by-object';
import {materialCostByObject} from './material-cost';

/** In the order in which they are offered. */
export const PERIOD_LABEL = {
  month: 'Месяц',
  prev: 'Прошлый',
  quarter: '3 месяца',
  year: 'Год',
  all: 'Всё время',
};

export type PeriodKey = keyof typeof PERIOD_LABEL;

/** All but the previous month run to the end of the current one. */
export function periodOf(key: string, now: Date): Period {
  const [year, month] = [now.getFullYear(), now.getMonth()];
  const current = monthPeriod(now);
  switch (key) {
    case 'prev':
      // Counted from the first, as a day such as the 31st could overflow into the next month. For
      // January the month is −1, which Date takes as December of the year before.
      return monthPeriod(new Date(year, month - 1, 1));
    case 'quarter':
      // The current month and the two before it: in January it starts on 1 November.
      return {...current, from: toIsoDate(new Date(year, month - 2, 1))};
    case 'year':
      return {...current, from: toIsoDate(new Date(year, 0, 1))};
    case 'all':
      return {...current, from: '2000-01-01'};
    default:
      return current;
  }
}

export interface ObjectMargin {
  id: string;
  name: string;
  revenue: Money;
  material: Money;
  labor: Money;
  /**
   * Before consumables, which are subtracted only from the period's total.
   */
  margin: Money;
}

/** What the margin counts as material: null holds that of no object. */
export function marginMaterial(
  db: Database,
  period: Period,
  parts: readonly RevenuePart[] = reportRevenueParts(db, period),
): SumByObject {
  return sumByObject([
    ...materialCostByObject(db, period),
    ...parts.map(part => [part.objectId, part.repaid] as const),
  ]);
}

/** Objects with work, material or labor in the period, the largest revenue first. */
export function marginByObject(db: Database, period: Period): ObjectMargin[] {
  // Read once and handed on, since marginMaterial would otherwise read the reports again.
  const parts = reportRevenueParts(db, period);
  const revenue = sumByObject([
    ...readSums(db, outputs, outputs.total, between(outputs.work_date, period.from, period.to)),
    ...parts.map(part => [part.objectId, part.extra + part.material] as const),
  ]);
  const material = marginMaterial(db, period, parts);
  const labor = laborByObject(db, period);
  // The list decides which objects get a row, so sums under null or under an object not listed are
  // dropped. Its order also holds among equal revenues, as the sort is stable.
  return listObjects(db, OBJECT_STATUSES)
    .map(({id, name}) => {
      const figures = {
        revenue: revenue.get(id) ?? 0,
        material: material.get(id) ?? 0,
        labor: labor.get(id) ?? 0,
      };
      const margin = kopecks(figures.revenue - figures.material - figures.labor);
      return {id, name, ...figures, margin};
    })
    .filter(row => row.revenue !== 0 || row.material !== 0 || row.labor !== 0)
    .sort((a, b) => b.revenue - a.revenue);
}
