/*
 * Builds the material tables of an object's summary: purchases, write-offs, stock, moves and
 * reusable items. Apart from the stock, which objectStock works out, each function queries the
 * ledger for one object, skips records marked as deleted and passes rows to summaryTable with a
 * title and a map of columns. Cells are matched to columns by position, so the two must change
 * together. Money leaves through `rubles` and days through `dayText`. Materials are joined without
 * a check for deletion, so old records keep their names.
 */
import {and, asc, eq, isNull, or} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {
  materials,
  materialUses,
  outputs,
  purchaseItems,
  purchases,
  stockMoves,
  writeoffs,
} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import {lineAmount, writeoffDay} from '#/domain';
import {objectNames} from '#/ledger/stock/place-names';
import {objectStock} from '#/ledger/stock/warehouse';
import type {SummaryTable} from './summary-table';
import {dayText, rubles, summaryTable} from './summary-table';

/**
 * These columns can be selected only in a query that joins `materials`.
 */
const material = {name: materials.name, unit: materials.unit};

export function purchaseTable(db: Database, objectId: string): SummaryTable {
  // A purchase and its items are deleted separately, so both marks are checked. The id after the
  // date keeps the items of one purchase together when several fall on the same day.
  const lines = db
    .select({
      ...material,
      date: purchases.doc_date,
      supplier: purchases.supplier,
      fromCustomer: purchases.is_customer_supplied,
      qty: purchaseItems.qty,
      price: purchaseItems.price,
    })
    .from(purchases)
    .innerJoin(purchaseItems, eq(purchaseItems.purchase_id, purchases.id))
    .innerJoin(materials, eq(materials.id, purchaseItems.material_id))
    .where(
      and(
        eq(purchases.object_id, objectId),
        isNull(purchases.deleted_at),
        isNull(purchaseItems.deleted_at),
      ),
    )
    .orderBy(asc(purchases.doc_date), asc(purchases.id), storageOrder(purchaseItems))
    .all();
  // The spread fills the last three columns at once. Customer material gets empty price and sum
  // cells instead of zeros; own material shows the line's amount, where 1.5 at 33.33 ₽ gives 50 ₽.
  return summaryTable(
    'Приход материалов',
    {
      Дата: 'text',
      Поставщик: 'text',
      Материал: 'text',
      'Ед.': 'text',
      Количество: 'qty',
      'Цена, ₽': 'money',
      'Сумма, ₽': 'money',
      Собственность: 'text',
    },
    lines.map(({date, supplier, name, unit, qty, price, fromCustomer}) => [
      dayText(date),
      supplier,
      name,
      unit,
      qty,
      ...(fromCustomer
        ? [null, null, 'Заказчика']
        : [rubles(price), rubles(lineAmount(qty, price)), 'Свой']),
    ]),
  );
}

/** Material written off for work counts on the day of the work, and goes with it once deleted. */
export function writeoffTable(db: Database, objectId: string): SummaryTable {
  // The left join keeps write-offs that belong to no work: their joined columns are null and so
  // pass the isNull check on outputs. A write-off whose work is deleted fails that check even if
  // it is not marked itself. Rows go by the moment of entry, so the days shown may be out of
  // order.
  const rows = db
    .select({
      ...material,
      work_date: outputs.work_date,
      for_date: writeoffs.for_date,
      created_at: writeoffs.created_at,
      qty: writeoffs.qty,
      customerQty: writeoffs.customer_qty,
      cost: writeoffs.cost,
    })
    .from(writeoffs)
    .innerJoin(materials, eq(materials.id, writeoffs.material_id))
    .leftJoin(outputs, eq(outputs.id, writeoffs.output_id))
    .where(
      and(
        eq(writeoffs.object_id, objectId),
        isNull(writeoffs.deleted_at),
        isNull(outputs.deleted_at),
      ),
    )
    .orderBy(asc(writeoffs.created_at), asc(writeoffs.id))
    .all();
  return summaryTable(
    'Списание',
    {
      Дата: 'text',
      Материал: 'text',
      'Ед.': 'text',
      Количество: 'qty',
      'Из них заказчика': 'qty',
      'Себестоимость, ₽': 'money',
    },
    rows.map(({name, unit, work_date, qty, customerQty, cost, ...writeoff}) => [
      dayText(work_date ?? writeoffDay(writeoff)),
      name,
      unit,
      qty,
      customerQty,
      rubles(cost),
    ]),
  );
}

export function stockTable(db: Database, objectId: string): SummaryTable {
  return summaryTable(
    'Остатки',
    {Материал: 'text', 'Ед.': 'text', Своё: 'qty', Заказчика: 'qty'},
    objectStock(db, objectId).map(({name, unit, own, customer}) => [name, unit, own, customer]),
  );
}

export function moveTable(db: Database, objectId: string): SummaryTable {
  const names = objectNames(db);
  // A null id means the warehouse. An id missing from the names still gets a general word, so the
  // row is not lost.
  const place = (id: string | null) => (id ? (names.get(id) ?? 'Объект') : 'Склад');
  // A move appears if the object is at either end, as a single row that shows both places.
  const moves = db
    .select({
      ...material,
      date: stockMoves.move_date,
      qty: stockMoves.qty,
      from: stockMoves.from_object_id,
      to: stockMoves.to_object_id,
    })
    .from(stockMoves)
    .innerJoin(materials, eq(materials.id, stockMoves.material_id))
    .where(
      and(
        or(eq(stockMoves.from_object_id, objectId), eq(stockMoves.to_object_id, objectId)),
        isNull(stockMoves.deleted_at),
      ),
    )
    .orderBy(asc(stockMoves.move_date), asc(stockMoves.id))
    .all();
  return summaryTable(
    'Перемещения',
    {
      Дата: 'text',
      Материал: 'text',
      'Ед.': 'text',
      Количество: 'qty',
      Откуда: 'text',
      Куда: 'text',
    },
    moves.map(({date, name, unit, qty, from, to}) => [
      dayText(date),
      name,
      unit,
      qty,
      place(from),
      place(to),
    ]),
  );
}

export function reusableTable(db: Database, objectId: string): SummaryTable {
  // The cost is read as stored with each use and not worked out from the price here.
  const uses = db
    .select({name: materials.name, date: materialUses.use_date, cost: materialUses.cost})
    .from(materialUses)
    .innerJoin(materials, eq(materials.id, materialUses.material_id))
    .where(and(eq(materialUses.object_id, objectId), isNull(materialUses.deleted_at)))
    .orderBy(asc(materialUses.use_date), asc(materialUses.id))
    .all();
  return summaryTable(
    'Многоразовое',
    {Дата: 'text', Материал: 'text', 'Себестоимость, ₽': 'money'},
    uses.map(({date, name, cost}) => [dayText(date), name, rubles(cost)]),
  );
}
