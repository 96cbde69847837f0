import {and, count, eq, exists, inArray, isNotNull, isNull, sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import type {RecordTable} from '#/db/has-rows';
import {
  consumptionNorms,
  materials,
  objectWorks,
  outputItems,
  outputs,
  purchaseItems,
  purchases,
  workTypes,
  writeoffs,
} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import {unindexed} from '#/db/unindexed';
import type {AuditData, AuditFinding} from '#/domain';
import {groupBy, OBJECT_STATUSES, runAudit, writeoffDay} from '#/domain';
import {zeroCostWriteoffs} from '#/ledger/money/home-money';
import {getObjectsFinance} from '#/ledger/objects/object-finance';
import type {BuildingObject} from '#/ledger/objects/objects';
import {listObjects} from '#/ledger/objects/objects';
import {listObjectPrices} from '#/ledger/prices/object-price-list';

type PurchaseLines = AuditData['purchases'][number]['items'];
type NameOf = (objectId: string) => string;

/** What is wrong with the books as they are now, the findings that the user has hidden among it. */
export function auditFindings(db: Database): AuditFinding[] {
  return runAudit(collectAuditData(db));
}

/** In a number of queries that doesn't grow with the books. */
export function collectAuditData(db: Database): AuditData {
  const objects = listObjects(db, OBJECT_STATUSES);
  const names = new Map(objects.map(({id, name}) => [id, name]));
  const nameOf: NameOf = id => names.get(id) ?? '';
  const recorded = readOutputs(db, nameOf);
  return {
    materials: readMaterials(db),
    workTypes: readWorkTypes(db),
    objectPrices: readObjectPrices(db, objects),
    purchases: readPurchases(db),
    outputs: recorded,
    manualWriteoffs: readManualWriteoffs(db, recorded, nameOf),
    objects: withMoney(db, objects),
    zeroCost: zeroCostWriteoffs(db).map(({material_id, name, ids, total}) => ({
      material_id,
      name,
      count: ids.length,
      total,
    })),
  };
}

/** How many live rows name each record in the column. */
function references(db: Database, table: RecordTable, column: SQLiteColumn) {
  const counts = db
    .select({id: sql<string>`${column}`, rows: count()})
    .from(table)
    .where(isNull(table.deleted_at))
    .groupBy(column)
    .all();
  const byId = new Map(counts.map(({id, rows}) => [id, rows]));
  return (id: string) => byId.get(id) ?? 0;
}

function readMaterials(db: Database): AuditData['materials'] {
  const bought = references(db, purchaseItems, purchaseItems.material_id);
  const writtenOff = references(db, writeoffs, writeoffs.material_id);
  const {id, name, unit, stock_qty, avg_price, is_reusable} = materials;
  return db
    .select({id, name, unit, stock_qty, avg_price, is_reusable})
    .from(materials)
    .where(isNull(materials.deleted_at))
    .orderBy(storageOrder(materials))
    .all()
    .map(material => ({...material, refs: bought(material.id) + writtenOff(material.id)}));
}

function readWorkTypes(db: Database): AuditData['workTypes'] {
  const priced = references(db, objectWorks, objectWorks.work_type_id);
  const {id, name, unit, default_price} = workTypes;
  return db
    .select({id, name, unit, default_price})
    .from(workTypes)
    .where(isNull(workTypes.deleted_at))
    .orderBy(storageOrder(workTypes))
    .all()
    .map(work => ({...work, refs: priced(work.id)}));
}

function readObjectPrices(db: Database, objects: BuildingObject[]): AuditData['objectPrices'] {
  const active = objects.filter(object => object.status === 'active');
  const prices = listObjectPrices(
    db,
    active.map(object => object.id),
  );
  return active.flatMap(({id, name}) =>
    (prices.get(id) ?? []).map(line => ({...line, object_name: name})),
  );
}

/** The lines come packed with their purchase: fetching them cell by cell takes several times as long. */
function readPurchases(db: Database): AuditData['purchases'] {
  const {material_id, qty, price} = purchaseItems;
  const line = sql`json_object('material_id', ${material_id}, 'qty', ${qty}, 'price', ${price})`;
  const lines = db
    .select({packed: sql`json_group_array(${line} order by ${storageOrder(purchaseItems)})`})
    .from(purchaseItems)
    .where(and(eq(purchaseItems.purchase_id, purchases.id), isNull(purchaseItems.deleted_at)));
  const items = sql`${lines}`.mapWith((packed: string) => JSON.parse(packed) as PurchaseLines);
  const {id, object_id, doc_date, supplier, total, is_customer_supplied} = purchases;
  return db
    .select({id, object_id, doc_date, supplier, total, is_customer_supplied, items})
    .from(purchases)
    .where(isNull(purchases.deleted_at))
    .orderBy(storageOrder(purchases))
    .all();
}

function readOutputs(db: Database, nameOf: NameOf): AuditData['outputs'] {
  const normedWorks = db
    .select({id: consumptionNorms.work_type_id})
    .from(consumptionNorms)
    .where(isNull(consumptionNorms.deleted_at));
  const normedLines = db
    .select({id: objectWorks.id})
    .from(objectWorks)
    .where(inArray(objectWorks.work_type_id, normedWorks));
  // Left to itself, SQLite would go through every line with a norm for each output.
  const normedItems = db
    .select({id: outputItems.id})
    .from(outputItems)
    .where(
      and(
        eq(outputItems.output_id, outputs.id),
        isNull(outputItems.deleted_at),
        inArray(unindexed(outputItems.object_work_id), normedLines),
      ),
    );
  const writtenOff = db
    .select({rows: count()})
    .from(writeoffs)
    .where(and(eq(writeoffs.output_id, outputs.id), isNull(writeoffs.deleted_at)));
  return db
    .select({
      id: outputs.id,
      object_id: outputs.object_id,
      work_date: outputs.work_date,
      has_norms: exists(normedItems).mapWith(Boolean),
      writeoffs: sql<number>`${writtenOff}`,
    })
    .from(outputs)
    .where(isNull(outputs.deleted_at))
    .orderBy(storageOrder(outputs))
    .all()
    .map(output => Object.assign(output, {object_name: nameOf(output.object_id)}));
}

function readManualWriteoffs(
  db: Database,
  recorded: AuditData['outputs'],
  nameOf: NameOf,
): AuditData['manualWriteoffs'] {
  const {object_id, for_date, created_at} = writeoffs;
  const days = db
    .select({object_id: sql<string>`${object_id}`, for_date, created_at})
    .from(writeoffs)
    .where(
      and(
        isNull(writeoffs.deleted_at),
        isNull(writeoffs.output_id),
        isNotNull(object_id),
        eq(writeoffs.from_report, false),
      ),
    )
    .orderBy(storageOrder(writeoffs))
    .all()
    .map(writeoff => ({object_id: writeoff.object_id, date: writeoffDay(writeoff)}));
  const worked = new Set(recorded.map(output => `${output.object_id} ${output.work_date}`));
  return Array.from(
    groupBy(days, day => `${day.object_id} ${day.date}`),
    ([key, [day]]) => ({
      ...day,
      object_name: nameOf(day.object_id),
      outputs_that_day: worked.has(key) ? 1 : 0,
    }),
  );
}

function withMoney(db: Database, objects: BuildingObject[]): AuditData['objects'] {
  const finance = getObjectsFinance(
    db,
    objects.map(object => object.id),
  );
  return objects.map(({id, name, status}) => {
    const {billed, received} = finance.get(id)!;
    return {id, name, status, billed, received};
  });
}
