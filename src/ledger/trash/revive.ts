import type {SQL} from 'drizzle-orm';
import {and, asc, eq, exists, gte, isNotNull, isNull, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {consumptionNorms, materials, objects, objectWorks, workTypes} from '#/db/schema/ledger';
import {reports, trash} from '#/db/schema/records';
import {storageOrder} from '#/db/storage-order';
import {leaveTrash} from './trash';

/** The line of an earlier deletion says nothing: another device may have brought the work back since. */
const ITS_TRASH_LINE = and(
  eq(trash.record_id, workTypes.id),
  gte(trash.created_at, workTypes.deleted_at),
  isNull(trash.restored_at),
);

/** Of a row of `work_types` in a query: whether it was deleted, and not only hidden. */
export function liesInTrash(db: Database): SQL {
  return exists(db.select().from(trash).where(ITS_TRASH_LINE));
}

export function isWorkInTrash(db: Database, workTypeId: string): boolean {
  return hasAny(db, workTypes, and(eq(workTypes.id, workTypeId), liesInTrash(db)));
}

export function deleted<Row extends {deleted_at: string | null}>(
  row: Row | undefined,
): Row & {deleted_at: string} {
  if (!row?.deleted_at) throw new DomainError('Запись уже на месте');
  return {...row, deleted_at: row.deleted_at};
}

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

export function reviveObject(tx: Database, objectId: string, deps: ServiceDeps): string {
  const {deleted_at} = deleted(tx.select().from(objects).where(eq(objects.id, objectId)).get());
  const live = {deleted_at: null, updated_at: deps.now()};
  const {id, object_id, work_type_id} = objectWorks;
  const ofObject = eq(object_id, objectId);
  // A work that is only hidden from the default price list, or that only this object has, is there.
  const workGone = sql<
    string | null
  >`CASE WHEN ${liesInTrash(tx)} THEN ${workTypes.deleted_at} END`;
  const lines = tx
    .select({id, object_id, work_type_id, partnerGone: workGone})
    .from(objectWorks)
    .innerJoin(workTypes, eq(workTypes.id, work_type_id))
    .where(and(ofObject, eq(objectWorks.deleted_at, deleted_at)))
    .orderBy(storageOrder(objectWorks))
    .all();
  reviveLines(tx, ofObject, lines, deps);
  tx.update(reports)
    .set(live)
    .where(and(eq(reports.object_id, objectId), eq(reports.deleted_at, deleted_at)))
    .run();
  tx.update(objects).set(live).where(eq(objects.id, objectId)).run();
  return objectId;
}

export function reviveMaterial(tx: Database, materialId: string, deps: ServiceDeps): string {
  const {deleted_at} = deleted(
    tx.select().from(materials).where(eq(materials.id, materialId)).get(),
  );
  reviveNorms(tx, eq(consumptionNorms.material_id, materialId), deleted_at, deps);
  tx.update(materials)
    .set({deleted_at: null, updated_at: deps.now()})
    .where(eq(materials.id, materialId))
    .run();
  return materialId;
}

/**
 * Whoever asks for a deleted work again gets it back by this, as it was: with its norms and its prices on
 * objects. One that was only hidden has kept them.
 */
export function reviveWork(tx: Database, workTypeId: string, deps: ServiceDeps): string {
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
  leaveTrash(tx, workTypeId, workTypeId, deps);
  return workTypeId;
}

/** For whatever puts a work on an object: what stands there is in no trash. */
export function takeWorkOutOfTrash(db: Database, workTypeId: string, deps: ServiceDeps): void {
  if (isWorkInTrash(db, workTypeId)) reviveWork(db, workTypeId, deps);
}
