/*
 * Reads one output, purchase or write-off back from the ledger in the parts that a request needs:
 * a head, its lines, its materials and its files. The heads find the record by id alone, while the
 * line and file queries skip deleted rows. Lines come in storage order, and that order matters:
 * `isRepeated` compares works, purchase lines and photos by position, so another order would make
 * an unchanged record look new.
 */
import {and, asc, eq, isNull, sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import {prepared} from '#/db/prepared';
import {
  materials,
  objects,
  objectWorks,
  outputItems,
  outputPhotos,
  outputs,
  purchaseItems,
  purchasePhotos,
  purchases,
  workTypes,
  writeoffs,
} from '#/db/schema/ledger';
import {brigadeMaterials, brigadeWorks, teamState} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';

/** Each query takes the id of the record. */
const id = sql.placeholder('id');

export const outputHead = prepared(db =>
  db
    .select({date: outputs.work_date, note: outputs.note, object: objects.name})
    .from(outputs)
    .innerJoin(objects, eq(objects.id, outputs.object_id))
    .where(eq(outputs.id, id)),
);

/**
 * A work that is not linked to one of the owner's stays in the result with a null `ref`, thanks to
 * the left join. The price is that of the object's work, not one kept on the output line.
 */
export const outputWorks = prepared(db =>
  db
    .select({
      work: outputItems.object_work_id,
      qty: outputItems.qty,
      ref: brigadeWorks.remote_id,
      price: objectWorks.price,
      name: workTypes.name,
      unit: workTypes.unit,
    })
    .from(outputItems)
    .innerJoin(objectWorks, eq(objectWorks.id, outputItems.object_work_id))
    .innerJoin(workTypes, eq(workTypes.id, objectWorks.work_type_id))
    .leftJoin(brigadeWorks, eq(brigadeWorks.object_work_id, outputItems.object_work_id))
    .where(and(eq(outputItems.output_id, id), isNull(outputItems.deleted_at)))
    .orderBy(storageOrder(outputItems)),
);

export const outputFiles = prepared(db =>
  db
    .select({uri: outputPhotos.uri})
    .from(outputPhotos)
    .where(and(eq(outputPhotos.output_id, id), isNull(outputPhotos.deleted_at)))
    .orderBy(storageOrder(outputPhotos)),
);

/**
 * The inner join gives no row for a purchase without an object.
 */
export const purchaseHead = prepared(db =>
  db
    .select({
      date: purchases.doc_date,
      note: purchases.supplier,
      customer: purchases.is_customer_supplied,
      photo: purchases.photo_uri,
      object: objects.name,
    })
    .from(purchases)
    .innerJoin(objects, eq(objects.id, purchases.object_id))
    .where(eq(purchases.id, id)),
);

export const purchaseLines = prepared(db =>
  db
    .select({
      name: materials.name,
      unit: materials.unit,
      qty: purchaseItems.qty,
      price: purchaseItems.price,
    })
    .from(purchaseItems)
    .innerJoin(materials, eq(materials.id, purchaseItems.material_id))
    .where(and(eq(purchaseItems.purchase_id, id), isNull(purchaseItems.deleted_at)))
    .orderBy(storageOrder(purchaseItems)),
);

/**
 * The photos' own positions come first; storage order settles ties.
 */
export const purchaseFiles = prepared(db =>
  db
    .select({uri: purchasePhotos.uri})
    .from(purchasePhotos)
    .where(and(eq(purchasePhotos.purchase_id, id), isNull(purchasePhotos.deleted_at)))
    .orderBy(asc(purchasePhotos.position), storageOrder(purchasePhotos)),
);

/**
 * `created_at` is an instant, not a day: 22:30 UTC on the 10th has to be dated the 11th in the
 * tests.
 */
export const writeoffHead = prepared(db =>
  db
    .select({for_date: writeoffs.for_date, created_at: writeoffs.created_at, object: objects.name})
    .from(writeoffs)
    .innerJoin(objects, eq(objects.id, writeoffs.object_id))
    .where(eq(writeoffs.id, id)),
);

/** These two take the owner's `space` as well: a material that he has handed over has his `ref`. */
export const outputMaterials = writtenOffBy(writeoffs.output_id);
export const writeoffMaterials = writtenOffBy(writeoffs.id);

/**
 * Called above while the module loads, which works because function declarations are hoisted.
 */
function writtenOffBy(record: SQLiteColumn) {
  // These conditions belong in the join. In `where` they would drop materials that were not handed
  // over, whereas here such a row stays with a null `ref` and `splitGiven` counts it all as the
  // member's own. Without a `teamState` row the subquery is null, which has the same effect.
  const handedOver = and(
    eq(brigadeMaterials.material_id, writeoffs.material_id),
    eq(brigadeMaterials.space, sql.placeholder('space')),
    sql`(select ${teamState.member_handovers} = 1 from ${teamState})`,
  );
  return prepared(db =>
    db
      .select({
        name: materials.name,
        unit: materials.unit,
        qty: writeoffs.qty,
        customer_qty: writeoffs.customer_qty,
        ref: brigadeMaterials.remote_id,
      })
      .from(writeoffs)
      .innerJoin(materials, eq(materials.id, writeoffs.material_id))
      .leftJoin(brigadeMaterials, handedOver)
      .where(and(eq(record, id), isNull(writeoffs.deleted_at)))
      .orderBy(storageOrder(writeoffs)),
  );
}
