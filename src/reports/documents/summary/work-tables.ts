/*
 * Reads an object's recorded work once and shows it twice: added up by name, unit and price, and
 * as single entries with date and note. Both tables come from the same rows, so their sums agree.
 */
import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {outputItems, outputs} from '#/db/schema/ledger';
import {inRussian, roundQty} from '#/domain';
import {worksDone} from '#/reports/lines/period-model';
import type {SummaryTable} from './summary-table';
import {dayText, rubles, summaryTable} from './summary-table';

/** The recorded work: in total by name and price, and day by day. */
export function workTables(db: Database, objectId: string): SummaryTable[] {
  // Both marks are checked, since an item may be deleted alone or its whole output may be.
  const isStanding = and(isNull(outputs.deleted_at), isNull(outputItems.deleted_at));
  const isMeant = and(eq(outputs.object_id, objectId), isStanding);
  const works = worksDone(db, isMeant, outputs.id);
  return [
    summaryTable(
      'Работы итог',
      {Работа: 'text', 'Ед.': 'text', Количество: 'qty', 'Цена, ₽': 'money', 'Сумма, ₽': 'money'},
      inTotal(works).map(({name, unit, qty, price, amount}) => [
        name,
        unit,
        qty,
        rubles(price),
        rubles(amount),
      ]),
    ),
    summaryTable(
      'Выработка',
      {
        Дата: 'text',
        Работа: 'text',
        'Ед.': 'text',
        Количество: 'qty',
        'Цена, ₽': 'money',
        'Сумма, ₽': 'money',
        Примечание: 'text',
      },
      works.map(({date, name, unit, qty, price, amount, zone}) => [
        dayText(date),
        name,
        unit,
        qty,
        rubles(price),
        rubles(amount),
        zone,
      ]),
    ),
  ];
}

type RecordedWork = ReturnType<typeof worksDone>[number];

/** What was done at another price stands apart. */
function inTotal(works: readonly RecordedWork[]): RecordedWork[] {
  const totals = new Map<string, RecordedWork>();
  for (const work of works) {
    // JSON keeps the three parts apart, whatever characters a name has. Quantities 2 and 3 at one
    // price give a row of 5; the same work at another price starts its own row.
    const key = JSON.stringify([work.name, work.unit, work.price]);
    const total = totals.get(key);
    if (total) {
      // Rounding after each step removes binary tails such as 0.1 + 0.2 = 0.30000000000000004.
      total.qty = roundQty(total.qty + work.qty);
      // Adds recorded amounts instead of multiplying the total quantity by the price, which could
      // round differently from the daily rows.
      total.amount += work.amount;
    } else {
      // The copy matters: `works` is listed day by day afterwards, and adding into the original
      // would put the total in the first day's row.
      totals.set(key, {...work});
    }
  }
  return [...totals.values()].sort((a, b) => inRussian(a.name, b.name));
}
