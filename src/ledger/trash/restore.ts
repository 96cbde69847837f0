import {and, asc, between, eq, inArray, isNotNull, isNull} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {
  cashOps,
  consumptionNorms,
  materials,
  materialUses,
  objects,
  objectWorks,
  outputItems,
  outputPhotos,
  outputs,
  purchaseItems,
  purchasePhotos,
  purchases,
  stockMoves,
  workTypes,
  writeoffs,
} from '#/db/schema/ledger';
import {reports, trash} from '#/db/schema/records';
import {storageOrder} from '#/db/storage-order';
import {writeoffDay} from '#/domain';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {recordReplaced} from '#/ledger/crews/record-hooks';
import {assertCashOpOwnChangeable, createCashOp} from '#/ledger/money/cash';
import {getObject} from '#/ledger/objects/objects';
import {createOutput} from '#/ledger/output/outputs';
import {insertMove} from '#/ledger/stock/moves';
import {useOnObject} from '#/ledger/stock/reusable';
import {createManualWriteoff, withLegacyWarehouse} from '#/ledger/stock/writeoff-booking';
import type {TrashKind} from './trash';
import {TRASH_DAYS, trashCutoff} from './trash';

/** Gives back the record's id, or that of the record posted in its place. */
type Restorer = (tx: Database, recordId: string, deps: ServiceDeps, trashedAt: string) => string;

function deleted<Row extends {deleted_at: string | null}>(
  row: Row | undefined,
): Row & {deleted_at: string} {
  if (!row?.deleted_at) throw new DomainError('Запись уже на месте');
  return {...row, deleted_at: row.deleted_at};
}

function assertObjectsLive(tx: Database, ...objectIds: (string | null)[]): void {
  for (const id of objectIds) {
    if (id && !getObject(tx, id)) {
      throw new DomainError('Объект этой записи удалён - сначала верните объект из корзины');
    }
  }
}

function assertMaterialsLive(tx: Database, lines: readonly {material_id: string}[]): void {
  const ids = lines.map(line => line.material_id);
  const [material] = tx
    .select({name: materials.name})
    .from(materials)
    .where(and(inArray(materials.id, ids), isNotNull(materials.deleted_at)))
    .limit(1)
    .all();
  if (material) {
    throw new DomainError(`Материал «${material.name}» удалён - сначала верните его из корзины`);
  }
}

/** The rows that went with the record, not those removed from it earlier. */
function deletedWith({id, deleted_at}: {id: string; deleted_at: string}, trashedAt: string) {
  return (parent: SQLiteColumn, deletedAt: SQLiteColumn) =>
    and(eq(parent, id), between(deletedAt, deleted_at, trashedAt));
}

const restoreOutput: Restorer = (tx, outputId, deps, trashedAt) => {
  const old = deleted(tx.select().from(outputs).where(eq(outputs.id, outputId)).get());
  assertObjectsLive(tx, old.object_id);
  const gone = deletedWith(old, trashedAt);
  const items = tx
    .select()
    .from(outputItems)
    .where(gone(outputItems.output_id, outputItems.deleted_at))
    .orderBy(storageOrder(outputItems))
    .all();
  const photos = tx
    .select()
    .from(outputPhotos)
    .where(gone(outputPhotos.output_id, outputPhotos.deleted_at))
    .orderBy(storageOrder(outputPhotos))
    .all();
  const written = tx
    .select()
    .from(writeoffs)
    .where(gone(writeoffs.output_id, writeoffs.deleted_at))
    .orderBy(storageOrder(writeoffs))
    .all();
  const used = tx
    .select()
    .from(materialUses)
    // Uses are found by their object: the output has no index.
    .where(
      and(
        eq(materialUses.object_id, old.object_id),
        gone(materialUses.output_id, materialUses.deleted_at),
      ),
    )
    .orderBy(storageOrder(materialUses))
    .all();
  assertMaterialsLive(tx, [...written, ...used]);
  const {object_id, work_date, source, transcript, llm_raw, note, created_at} = old;
  const restored = withLegacyWarehouse(tx, written, () =>
    createOutput(
      tx,
      {
        ...{object_id, work_date, source, transcript, llm_raw, note},
        items,
        writeoffs: [...written, ...used.map(({material_id}) => ({material_id, qty: 1}))],
        photo_uris: photos.map(({uri}) => uri),
        allow_removed_work_ids: items.map(item => item.object_work_id),
        replaces: outputId,
      },
      deps,
    ),
  );
  tx.update(outputs).set({created_at}).where(eq(outputs.id, restored)).run();
  return restored;
};

const restorePurchase: Restorer = (tx, purchaseId, deps, trashedAt) => {
  const old = deleted(tx.select().from(purchases).where(eq(purchases.id, purchaseId)).get());
  assertObjectsLive(tx, old.object_id);
  const gone = deletedWith(old, trashedAt);
  const items = tx
    .select()
    .from(purchaseItems)
    .where(gone(purchaseItems.purchase_id, purchaseItems.deleted_at))
    .orderBy(storageOrder(purchaseItems))
    .all();
  const photos = tx
    .select()
    .from(purchasePhotos)
    .where(gone(purchasePhotos.purchase_id, purchasePhotos.deleted_at))
    .orderBy(asc(purchasePhotos.position), storageOrder(purchasePhotos))
    .all();
  const payments = tx
    .select()
    .from(cashOps)
    .where(gone(cashOps.purchase_id, cashOps.deleted_at))
    .all();
  assertMaterialsLive(tx, items);
  const {object_id, supplier, doc_date, source, llm_raw, photo_uri} = old;
  const {is_customer_supplied, no_document} = old;
  return createManualPurchase(
    tx,
    {
      ...{object_id, supplier, doc_date, source, llm_raw, is_customer_supplied, no_document},
      items,
      photo_uris: photos.map(({uri}) => uri),
      photo_uri,
      // Somebody else's payment doesn't become the user's by coming back.
      cash_out: payments.length > 0 || old.total === 0,
      restores: purchaseId,
    },
    deps,
  );
};

const restoreCashOp: Restorer = (tx, opId, deps) => {
  const old = deleted(tx.select().from(cashOps).where(eq(cashOps.id, opId)).get());
  assertCashOpOwnChangeable(tx, old);
  assertObjectsLive(tx, old.object_id);
  return createCashOp(tx, old, deps);
};

const restoreWriteoff: Restorer = (tx, writeoffId, deps) => {
  const old = deleted(tx.select().from(writeoffs).where(eq(writeoffs.id, writeoffId)).get());
  assertObjectsLive(tx, old.object_id);
  assertMaterialsLive(tx, [old]);
  const {material_id, qty, object_id, from_report} = old;
  const input = {
    material_id,
    qty,
    object_id,
    from_report,
    for_date: writeoffDay(old),
    replaces: old.id,
  };
  return withLegacyWarehouse(tx, [old], () => createManualWriteoff(tx, input, deps));
};

const restoreMove: Restorer = (tx, moveId, deps) => {
  const old = deleted(tx.select().from(stockMoves).where(eq(stockMoves.id, moveId)).get());
  assertObjectsLive(tx, old.from_object_id, old.to_object_id);
  assertMaterialsLive(tx, [old]);
  return insertMove(tx, old, deps);
};

const restoreUse: Restorer = (tx, useId, deps) => {
  const old = deleted(tx.select().from(materialUses).where(eq(materialUses.id, useId)).get());
  assertObjectsLive(tx, old.object_id);
  assertMaterialsLive(tx, [old]);
  const {material_id, object_id, use_date} = old;
  const output = tx
    .select({id: outputs.id})
    .from(outputs)
    .where(and(eq(outputs.id, old.output_id ?? ''), isNull(outputs.deleted_at)))
    .get();
  const use = useOnObject(tx, {material_id, object_id, use_date, output_id: output?.id}, deps);
  if (!use.created) {
    throw new DomainError('На этом объекте использование уже отмечено заново - возвращать нечего');
  }
  return use.id;
};

const restoreObject: Restorer = (tx, objectId, deps) => {
  const {deleted_at} = deleted(tx.select().from(objects).where(eq(objects.id, objectId)).get());
  const live = {deleted_at: null, updated_at: deps.now()};
  const liveWorks = tx
    .select({id: workTypes.id})
    .from(workTypes)
    .where(isNull(workTypes.deleted_at));
  tx.update(objectWorks)
    .set(live)
    .where(
      and(
        eq(objectWorks.object_id, objectId),
        eq(objectWorks.deleted_at, deleted_at),
        inArray(objectWorks.work_type_id, liveWorks),
      ),
    )
    .run();
  tx.update(reports)
    .set(live)
    .where(and(eq(reports.object_id, objectId), eq(reports.deleted_at, deleted_at)))
    .run();
  tx.update(objects).set(live).where(eq(objects.id, objectId)).run();
  return objectId;
};

const restoreMaterial: Restorer = (tx, materialId, deps) => {
  const {deleted_at} = deleted(
    tx.select().from(materials).where(eq(materials.id, materialId)).get(),
  );
  const live = {deleted_at: null, updated_at: deps.now()};
  tx.update(consumptionNorms)
    .set(live)
    .where(
      and(
        eq(consumptionNorms.material_id, materialId),
        eq(consumptionNorms.deleted_at, deleted_at),
      ),
    )
    .run();
  tx.update(materials).set(live).where(eq(materials.id, materialId)).run();
  return materialId;
};

const restoreWorkType: Restorer = (tx, workTypeId, deps) => {
  const {deleted_at} = deleted(
    tx.select().from(workTypes).where(eq(workTypes.id, workTypeId)).get(),
  );
  const live = {deleted_at: null, updated_at: deps.now()};
  const liveObjects = tx.select({id: objects.id}).from(objects).where(isNull(objects.deleted_at));
  tx.update(objectWorks)
    .set(live)
    .where(
      and(
        eq(objectWorks.work_type_id, workTypeId),
        eq(objectWorks.deleted_at, deleted_at),
        inArray(objectWorks.object_id, liveObjects),
      ),
    )
    .run();
  tx.update(consumptionNorms)
    .set(live)
    .where(
      and(
        eq(consumptionNorms.work_type_id, workTypeId),
        eq(consumptionNorms.deleted_at, deleted_at),
      ),
    )
    .run();
  tx.update(workTypes).set(live).where(eq(workTypes.id, workTypeId)).run();
  return workTypeId;
};

const RESTORERS: Record<TrashKind, Restorer> = {
  output: restoreOutput,
  purchase: restorePurchase,
  cash: restoreCashOp,
  writeoff: restoreWriteoff,
  move: restoreMove,
  use: restoreUse,
  object: restoreObject,
  material: restoreMaterial,
  work_type: restoreWorkType,
};

/**
 * Posts a deleted record anew, as if it were entered today, or revives an object, a material or a
 * work in place.
 */
export function restoreFromTrash(db: Database, trashId: string, deps: ServiceDeps): string {
  return db.transaction(tx => {
    const line = tx.select().from(trash).where(eq(trash.id, trashId)).get();
    if (!line || line.deleted_at) throw new DomainError('В корзине этого уже нет');
    if (line.restored_at) throw new DomainError('Уже возвращено');
    if (line.created_at < trashCutoff(deps.now())) {
      throw new DomainError(`Прошло больше ${TRASH_DAYS} дней - вернуть нельзя`);
    }
    const restore = RESTORERS[line.kind as TrashKind];
    const restoredId = restore(tx, line.record_id, deps, line.created_at);
    if (restoredId !== line.record_id) recordReplaced(tx, line.record_id, restoredId);
    const now = deps.now();
    tx.update(trash)
      .set({restored_at: now, restored_id: restoredId, updated_at: now})
      .where(eq(trash.id, trashId))
      .run();
    return restoredId;
  });
}
