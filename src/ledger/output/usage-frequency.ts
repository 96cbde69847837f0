import type {Column} from 'drizzle-orm';
import {and, count, eq, gt, gte, isNull, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {
  materialStock,
  objectWorks,
  outputItems,
  outputs,
  purchaseItems,
  purchases,
  writeoffs,
} from '#/db/schema/ledger';
import {unindexed} from '#/db/unindexed';
import {dayFrom, summedQty, toIsoDate} from '#/domain';

/** How far back a use still counts. */
const FREQUENCY_DAYS = 60;

export type UsageCounts = ReadonlyMap<string, number>;

const firstCountedDay = (now: Date): string => dayFrom(toIsoDate(now), -FREQUENCY_DAYS);

/** What is done on an object once comes before all that is often done elsewhere. */
const ON_OBJECT = 1000;
const usesOn = (column: Column, objectId: string | null) =>
  sql<number>`sum(CASE WHEN ${column} = ${objectId} THEN ${sql.raw(String(ON_OBJECT))} ELSE 1 END)`;

// A cross join keeps SQLite to the order of the tables: from the few newest records to their lines.

/** How many output lines of the last two months name each work type, above all on that object. */
export function workFrequency(
  db: Database,
  objectId: string | null,
  now = new Date(),
): UsageCounts {
  const rows = db
    .select({id: objectWorks.work_type_id, uses: usesOn(outputs.object_id, objectId)})
    .from(outputs)
    .crossJoin(outputItems)
    .crossJoin(objectWorks)
    .where(
      and(
        eq(outputItems.output_id, outputs.id),
        eq(objectWorks.id, outputItems.object_work_id),
        isNull(outputItems.deleted_at),
        isNull(outputs.deleted_at),
        gte(outputs.work_date, firstCountedDay(now)),
      ),
    )
    .groupBy(objectWorks.work_type_id)
    .all();
  return new Map(rows.map(row => [row.id, row.uses]));
}

/** How often each material was written off or bought in the last two months, above all on that object. */
export function materialFrequency(
  db: Database,
  objectId: string | null,
  now = new Date(),
): UsageCounts {
  const since = firstCountedDay(now);
  const writtenOff = db
    .select({id: writeoffs.material_id, uses: usesOn(writeoffs.object_id, objectId)})
    .from(writeoffs)
    .where(and(isNull(writeoffs.deleted_at), gte(writeoffs.created_at, since)))
    .groupBy(unindexed(writeoffs.material_id))
    .all();
  const bought = db
    .select({id: purchaseItems.material_id, uses: usesOn(purchases.object_id, objectId)})
    .from(purchases)
    .crossJoin(purchaseItems)
    .where(
      and(
        eq(purchaseItems.purchase_id, purchases.id),
        isNull(purchaseItems.deleted_at),
        gte(purchases.doc_date, since),
      ),
    )
    .groupBy(purchaseItems.material_id)
    .all();
  return summedQty([...writtenOff, ...bought].map(({id, uses}) => [id, uses]));
}

/** With what lies on the object, too: handed over or moved there, it is used next and was never bought there. */
export function likelyMaterials(db: Database, objectId: string | null, now = new Date()) {
  const {material_id, object_id, own_qty, customer_qty} = materialStock;
  const isLying = and(eq(object_id, objectId ?? ''), or(gt(own_qty, 0), gt(customer_qty, 0)));
  const lying = db.select({id: material_id}).from(materialStock).where(isLying).all();
  return summedQty([
    ...materialFrequency(db, objectId, now),
    ...lying.map(({id}) => [id, ON_OBJECT] as const),
  ]);
}

/** How many outputs of the last two months stand on each object. */
export function objectFrequency(db: Database): UsageCounts {
  const rows = db
    .select({id: outputs.object_id, uses: count()})
    .from(outputs)
    .where(and(isNull(outputs.deleted_at), gte(outputs.work_date, firstCountedDay(new Date()))))
    .groupBy(unindexed(outputs.object_id))
    .all();
  return new Map(rows.map(row => [row.id, row.uses]));
}

/** Most used first; the rest keep the order they came in. */
export function byFrequency<T>(
  list: readonly T[],
  counts: UsageCounts,
  keyOf: (item: T) => string,
): T[] {
  const usesOf = (item: T) => counts.get(keyOf(item)) ?? 0;
  return [...list].sort((a, b) => usesOf(b) - usesOf(a));
}
