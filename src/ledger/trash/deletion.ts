import {and, eq, isNull, ne, or, sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {deleteLive} from '#/db/delete-live';
import type {ServiceDeps} from '#/db/deps';
import {atOneMoment} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findRow} from '#/db/find-row';
import type {RecordTable} from '#/db/has-rows';
import {hasAny, hasLive} from '#/db/has-rows';
import {
  buyItems,
  materials,
  materialStock,
  materialUses,
  objects,
  objectWorks,
  outputItems,
  purchaseItems,
  stockMoves,
  workTypes,
  writeoffs,
} from '#/db/schema/ledger';
import type {WorkUnit} from '#/domain';
import {waitsForOwner} from '#/ledger/crews/inbox';
import {isBrigadeObject} from '#/ledger/crews/links';
import {hasReserve, RESERVED_MATERIAL} from '#/ledger/crews/reserve';
import {unitToStore} from '#/ledger/prices/work-types';
import {deleteWith, hasRecords} from './object-tables';
import {isWorkInTrash} from './revive';
import {putInTrash} from './trash';

/** Whether anything but a price list and unsent reports depends on the object. */
function objectHasRecords(db: Database, objectId: string): boolean {
  const {own_qty: own, customer_qty: customer} = materialStock;
  const liesHere = and(eq(materialStock.object_id, objectId), or(ne(own, 0), ne(customer, 0)));
  return (
    hasRecords(db, objectId) ||
    // A deleted row counts too: the next movement brings it back with what it holds.
    hasAny(db, materialStock, liesHere) ||
    waitsForOwner(db, objectId)
  );
}

/** Why the object can't be deleted; null where it can. */
export function objectDeletionRefusal(db: Database, objectId: string): string | null {
  if (isBrigadeObject(db, objectId)) {
    return 'Объект бригады удаляет заказчик: его можно убрать в архив';
  }
  return objectHasRecords(db, objectId)
    ? 'На объекте есть записи - его можно убрать в архив: деньги, история и долг останутся'
    : null;
}

export function deleteObject(db: Database, objectId: string, deps: ServiceDeps): void {
  db.transaction(tx => {
    if (!hasLive(tx, objects, eq(objects.id, objectId))) {
      throw new DomainError('Объект уже удалён');
    }
    const refusal = objectDeletionRefusal(tx, objectId);
    if (refusal) throw new DomainError(refusal);
    // By the time of its line in the trash the sync knows what went with it.
    const moment = atOneMoment(deps);
    const now = moment.now();
    deleteWith(tx, 'objects', objectId, now);
    deleteLive(tx, objects, eq(objects.id, objectId), now);
    putInTrash(tx, 'object', objectId, moment);
  });
}

export function materialHasMovements(db: Database, materialId: string): boolean {
  const material = findRow(db, materials, materialId);
  if (!material) return false;
  const isMoved = (table: RecordTable & {material_id: SQLiteColumn}) =>
    hasLive(db, table, eq(table.material_id, materialId));
  return (
    material.stock_qty !== 0 ||
    isMoved(purchaseItems) ||
    isMoved(writeoffs) ||
    isMoved(stockMoves) ||
    isMoved(materialUses)
  );
}

export function deleteMaterial(db: Database, materialId: string, deps: ServiceDeps): void {
  db.transaction(tx => {
    if (!hasLive(tx, materials, eq(materials.id, materialId))) {
      throw new DomainError('Материал уже удалён');
    }
    if (hasReserve(tx, materialId)) throw new DomainError(RESERVED_MATERIAL);
    if (materialHasMovements(tx, materialId)) {
      throw new DomainError(
        'У материала есть движения - его можно объединить с другим, история перейдёт к нему',
      );
    }
    const now = deps.now();
    deleteWith(tx, 'materials', materialId, now);
    // The items keep its name.
    const name = sql`(SELECT ${materials.name} FROM ${materials} WHERE ${materials.id} = ${materialId})`;
    tx.update(buyItems)
      .set({material_id: null, name, updated_at: now})
      .where(eq(buyItems.material_id, materialId))
      .run();
    deleteLive(tx, materials, eq(materials.id, materialId), now);
    putInTrash(tx, 'material', materialId, deps);
  });
}

/** Whether any recorded work is of this type, on removed price lines too. */
export function workTypeUsed(db: Database, workTypeId: string): boolean {
  const used = db
    .select({id: outputItems.id})
    .from(objectWorks)
    .innerJoin(outputItems, eq(outputItems.object_work_id, objectWorks.id))
    .where(and(eq(objectWorks.work_type_id, workTypeId), isNull(outputItems.deleted_at)))
    .limit(1)
    .all();
  return used.length > 0;
}

/** A hidden work type can be deleted; one that lies in the trash stays as it lies there. */
export function deleteWorkType(db: Database, workTypeId: string, deps: ServiceDeps): void {
  db.transaction(tx => {
    if (workTypeUsed(tx, workTypeId)) {
      throw new DomainError(
        'По этой работе есть выработка - её можно скрыть из прайса по умолчанию',
      );
    }
    if (isWorkInTrash(tx, workTypeId)) return;
    const now = deps.now();
    deleteWith(tx, 'work_types', workTypeId, now);
    // A hidden one takes the new time as well.
    changeRow(tx, workTypes, workTypeId, {deleted_at: now, updated_at: now});
    putInTrash(tx, 'work_type', workTypeId, deps);
  });
}

/** Takes the work out of the default price list; objects that have it keep it. */
export function hideWorkType(db: Database, workTypeId: string, deps: ServiceDeps): void {
  deleteLive(db, workTypes, eq(workTypes.id, workTypeId), deps.now());
}

/** Recorded quantities are told in the unit that the work had. */
export const WORK_IN_OTHER_UNIT = 'Заведите новую работу с нужной единицей';

export function setWorkTypeUnit(
  db: Database,
  workTypeId: string,
  unit: WorkUnit,
  deps: ServiceDeps,
): void {
  if (workTypeUsed(db, workTypeId)) {
    throw new DomainError(
      `По этой работе уже есть выработка - единицу не сменить. ${WORK_IN_OTHER_UNIT}`,
    );
  }
  changeRow(db, workTypes, workTypeId, {unit: unitToStore(unit), updated_at: deps.now()});
}
