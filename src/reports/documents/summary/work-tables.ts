import {and, asc, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {objectWorks, outputItems, outputs, workTypes} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import {inRussian, roundQty} from '#/domain';
import type {SummaryTable} from './summary-table';
import {dayText, rubles, summaryTable} from './summary-table';

/** The recorded work: in total by name and price, and day by day. */
export function workTables(db: Database, objectId: string): SummaryTable[] {
  const works = recordedWork(db, objectId);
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
      works.map(({date, name, unit, qty, price, amount, note}) => [
        dayText(date),
        name,
        unit,
        qty,
        rubles(price),
        rubles(amount),
        note,
      ]),
    ),
  ];
}

type RecordedWork = ReturnType<typeof recordedWork>[number];

/** Work that has left the price lists since then still has its name. */
function recordedWork(db: Database, objectId: string) {
  return db
    .select({
      date: outputs.work_date,
      name: workTypes.name,
      unit: workTypes.unit,
      qty: outputItems.qty,
      price: outputItems.price,
      amount: outputItems.amount,
      note: outputs.note,
    })
    .from(outputs)
    .innerJoin(outputItems, eq(outputItems.output_id, outputs.id))
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .innerJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .where(
      and(
        eq(outputs.object_id, objectId),
        isNull(outputs.deleted_at),
        isNull(outputItems.deleted_at),
      ),
    )
    .orderBy(asc(outputs.work_date), asc(outputs.id), storageOrder(outputItems))
    .all();
}

/** What was done at another price stands apart. */
function inTotal(works: readonly RecordedWork[]): RecordedWork[] {
  const totals = new Map<string, RecordedWork>();
  for (const work of works) {
    const key = JSON.stringify([work.name, work.unit, work.price]);
    const total = totals.get(key);
    if (total) {
      total.qty = roundQty(total.qty + work.qty);
      total.amount += work.amount;
    } else {
      totals.set(key, {...work});
    }
  }
  return [...totals.values()].sort((a, b) => inRussian(a.name, b.name));
}
