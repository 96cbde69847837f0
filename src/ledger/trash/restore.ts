import type {SQL} from 'drizzle-orm';
import {and, asc, between, eq, inArray, isNotNull, isNull, or} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {isOneOf} from '#/db/one-of';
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
import {resumeRecordedTime} from '#/ledger/bills/returned-work';
import {restorePurchase} from '#/ledger/buying/purchase-edits';
import {assertCashOpOwnChangeable, createCashOp} from '#/ledger/money/cash';
import {getObject} from '#/ledger/objects/objects';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {changePast} from '#/ledger/past/corrections';
import {insertMove} from '#/ledger/stock/moves';
import {useAgain} from '#/ledger/stock/reusable';
import {restoreWriteoff, returnWriteoffStock} from '#/ledger/stock/writeoff-edits';
import {isWorkTypeInTrash} from './deletion';
import {depsOfRestore} from './restored-ids';
import type {TrashKind} from './trash';
import {TRASH_DAYS, trashCutoff} from './trash';
import {hasOtherVersion, isBackFromElsewhere} from './versions';

const CORRECTED_SINCE = 'Запись уже на месте - её исправили позже';
const RESTORED_ELSEWHERE = 'Запись уже на месте - её вернули на другом устройстве';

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
  // Another device may have deleted it later.
  const until = deleted_at > trashedAt ? deleted_at : trashedAt;
  return (parent: SQLiteColumn, deletedAt: SQLiteColumn) =>
    and(eq(parent, id), between(deletedAt, deleted_at, until));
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
  const input = {
    ...old,
    items,
    writeoffs: [],
    kept: written,
    photo_uris: photos.map(({uri}) => uri),
    allow_removed_work_ids: items.map(item => item.object_work_id),
    replaces: outputId,
  };
  let restored = '';
  const taken = written.map(writeoff => writeoff.material_id);
  changePast(tx, taken, deps, () => {
    for (const writeoff of written) returnWriteoffStock(tx, writeoff, deps, -1);
    restored = createOutput(tx, input, deps);
    return {stands: getOutputForEdit(tx, restored)!.writeoffs.map(({id}) => id)};
  });
  for (const use of used) useAgain(tx, use, {output_id: restored}, deps);
  resumeRecordedTime(tx, restored, old);
  return restored;
};

const bringPurchaseBack: Restorer = (tx, purchaseId, deps, trashedAt) => {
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
  return restorePurchase(
    tx,
    old,
    {
      ...old,
      items,
      photo_uris: photos.map(({uri}) => uri),
      // Somebody else's payment doesn't become the user's by coming back.
      cash_out: payments.length > 0 || old.total === 0,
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

const bringWriteoffBack: Restorer = (tx, writeoffId, deps) => {
  const old = deleted(tx.select().from(writeoffs).where(eq(writeoffs.id, writeoffId)).get());
  assertObjectsLive(tx, old.object_id);
  assertMaterialsLive(tx, [old]);
  return restoreWriteoff(tx, old, deps);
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
  const output = tx
    .select({id: outputs.id})
    .from(outputs)
    .where(and(eq(outputs.id, old.output_id ?? ''), isNull(outputs.deleted_at)))
    .get();
  const restored = useAgain(tx, old, {output_id: output?.id ?? null}, deps);
  if (!restored) {
    throw new DomainError('На этом объекте использование уже отмечено заново - возвращать нечего');
  }
  return restored;
};

/** A price line that went with its object or its work, and since when the other of the two is gone. */
interface ParkedLine {
  id: string;
  object_id: string;
  work_type_id: string;
  partnerGone: string | null;
}

/**
 * Where the partner lies in the trash, the line will come back with that one. After a merge of works
 * an object can have several lines of one: a single one comes back.
 */
function reviveLines(
  tx: Database,
  ofRevived: SQL,
  lines: readonly ParkedLine[],
  deps: ServiceDeps,
): void {
  const {id, object_id, work_type_id, deleted_at} = objectWorks;
  const listed = tx
    .select({object_id, work_type_id})
    .from(objectWorks)
    .where(and(ofRevived, isNull(deleted_at)))
    .all();
  const keyOf = (line: Pick<ParkedLine, 'object_id' | 'work_type_id'>) =>
    `${line.object_id} ${line.work_type_id}`;
  const taken = new Set(listed.map(keyOf));
  const revived: string[] = [];
  for (const line of lines) {
    if (line.partnerGone) {
      const parked = {deleted_at: line.partnerGone, updated_at: deps.now()};
      tx.update(objectWorks).set(parked).where(eq(id, line.id)).run();
    } else if (!taken.has(keyOf(line))) {
      taken.add(keyOf(line));
      revived.push(line.id);
    }
  }
  tx.update(objectWorks)
    .set({deleted_at: null, updated_at: deps.now()})
    .where(isOneOf(id, revived))
    .run();
}

/** Norms that went with a material or a work; one that has been set anew since stays. */
function reviveNorms(tx: Database, ofRevived: SQL, deletedAt: string, deps: ServiceDeps): void {
  const norms = tx
    .select()
    .from(consumptionNorms)
    .where(
      and(
        ofRevived,
        or(isNull(consumptionNorms.deleted_at), eq(consumptionNorms.deleted_at, deletedAt)),
      ),
    )
    // Of two that a merge has brought together, the one that was there already holds.
    .orderBy(isNotNull(consumptionNorms.deleted_at), asc(consumptionNorms.updated_at))
    .all();
  const known = new Set<string>();
  const revived: string[] = [];
  for (const {id, work_type_id, material_id, deleted_at} of norms) {
    const key = `${work_type_id} ${material_id}`;
    if (deleted_at && !known.has(key)) revived.push(id);
    known.add(key);
  }
  tx.update(consumptionNorms)
    .set({deleted_at: null, updated_at: deps.now()})
    .where(isOneOf(consumptionNorms.id, revived))
    .run();
}

const restoreObject: Restorer = (tx, objectId, deps) => {
  const {deleted_at} = deleted(tx.select().from(objects).where(eq(objects.id, objectId)).get());
  const live = {deleted_at: null, updated_at: deps.now()};
  const {id, object_id, work_type_id} = objectWorks;
  const ofObject = eq(object_id, objectId);
  const lines = tx
    .select({id, object_id, work_type_id, partnerGone: workTypes.deleted_at})
    .from(objectWorks)
    .innerJoin(workTypes, eq(workTypes.id, work_type_id))
    .where(and(ofObject, eq(objectWorks.deleted_at, deleted_at)))
    .orderBy(storageOrder(objectWorks))
    .all()
    // A work that is only hidden from the default price list, or that only this object has, is there,
    // and so is one that was put on the object out of the trash.
    .map(line => {
      const wentLater = line.partnerGone && line.partnerGone > deleted_at;
      const isGone = wentLater && isWorkTypeInTrash(tx, line.work_type_id);
      return isGone ? line : {...line, partnerGone: null};
    });
  reviveLines(tx, ofObject, lines, deps);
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
  reviveNorms(tx, eq(consumptionNorms.material_id, materialId), deleted_at, deps);
  tx.update(materials)
    .set({deleted_at: null, updated_at: deps.now()})
    .where(eq(materials.id, materialId))
    .run();
  return materialId;
};

const restoreWorkType: Restorer = (tx, workTypeId, deps) => {
  const {deleted_at} = deleted(
    tx.select().from(workTypes).where(eq(workTypes.id, workTypeId)).get(),
  );
  const {id, object_id, work_type_id} = objectWorks;
  const ofWork = eq(work_type_id, workTypeId);
  const lines = tx
    .select({id, object_id, work_type_id, partnerGone: objects.deleted_at})
    .from(objectWorks)
    .innerJoin(objects, eq(objects.id, object_id))
    .where(and(ofWork, eq(objectWorks.deleted_at, deleted_at)))
    .orderBy(storageOrder(objectWorks))
    .all();
  reviveLines(tx, ofWork, lines, deps);
  reviveNorms(tx, eq(consumptionNorms.work_type_id, workTypeId), deleted_at, deps);
  tx.update(workTypes)
    .set({deleted_at: null, updated_at: deps.now()})
    .where(eq(workTypes.id, workTypeId))
    .run();
  return workTypeId;
};

const RESTORERS: Record<TrashKind, Restorer> = {
  output: restoreOutput,
  purchase: bringPurchaseBack,
  cash: restoreCashOp,
  writeoff: bringWriteoffBack,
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
    const kind = line.kind as TrashKind;
    const {record_id: recordId, created_at: trashedAt} = line;
    if (hasOtherVersion(tx, {kind, recordId, trashedAt})) throw new DomainError(CORRECTED_SINCE);
    if (isBackFromElsewhere(tx, kind, recordId)) throw new DomainError(RESTORED_ELSEWHERE);
    const restore = RESTORERS[kind];
    const restoredId = restore(tx, recordId, depsOfRestore(recordId, deps), trashedAt);
    const now = deps.now();
    tx.update(trash)
      .set({restored_at: now, restored_id: restoredId, updated_at: now})
      .where(eq(trash.id, trashId))
      .run();
    return restoredId;
  });
}
