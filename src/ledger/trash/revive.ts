import type {SQL} from 'drizzle-orm';
import {and, asc, eq, exists, getTableColumns, gte, isNotNull, isNull, or, sql} from 'drizzle-orm';
import type {SQLiteColumn} from 'drizzle-orm/sqlite-core';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findRow} from '#/db/find-row';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {consumptionNorms, materials, objects, objectWorks, workTypes} from '#/db/schema/ledger';
import {reports, trash} from '#/db/schema/records';
import {storageOrder} from '#/db/storage-order';
import {leaveTrash} from './trash';

/** The line of an earlier deletion says nothing: another device may have brought the card back since. */
const trashLineOf = (card: typeof workTypes | typeof materials) =>
  and(
    eq(trash.record_id, card.id),
    gte(trash.created_at, card.deleted_at),
    isNull(trash.restored_at),
  );

/** Of a row of `work_types` in a query: whether it was deleted, and not only hidden. */
export function liesInTrash(db: Database): SQL {
  return exists(db.select().from(trash).where(trashLineOf(workTypes)));
}

export function materialsInTrash(db: Database) {
  return db
    .select(getTableColumns(materials))
    .from(materials)
    .innerJoin(trash, trashLineOf(materials))
    .all();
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

/** What ties two cards: a price line, or a norm. */
type Tie = typeof objectWorks | typeof consumptionNorms;

interface Partner {
  /** The column that names it. */
  named: SQLiteColumn;
  card: typeof objects | typeof materials | typeof workTypes;
}

/**
 * Brings back what tied a deleted card to others and went with it. Where the partner lies in the trash, the
 * tie will come back with that one. One that has been set anew since stays, and of several that a merge has
 * brought together a single one comes back.
 */
function reviveTies(
  tx: Database,
  table: Tie,
  ofCard: SQL,
  deletedAt: string,
  {named, card}: Partner,
  deps: ServiceDeps,
): void {
  const {id, deleted_at, updated_at} = table;
  // A work that is only hidden from the default price list, or that only one object has, is there. So is one
  // that the tie has outlived: another device put it on the object, and knows nothing of this trash. What went at
  // the same moment, as when another device starts over, is gone.
  const isGone =
    card === workTypes
      ? or(and(liesInTrash(tx), gte(card.deleted_at, deletedAt)), eq(card.deleted_at, deletedAt))
      : isNotNull(card.deleted_at);
  const partnerGone = sql<string | null>`CASE WHEN ${isGone} THEN ${card.deleted_at} END`;
  const ties = tx
    .select({id, partner: sql<string>`${named}`, deleted_at, partnerGone})
    .from(table)
    .innerJoin(card, eq(card.id, named))
    .where(and(ofCard, or(isNull(deleted_at), eq(deleted_at, deletedAt))))
    .orderBy(isNotNull(deleted_at), asc(updated_at), storageOrder(table))
    .all();
  const tied = new Set<string>();
  const revived: string[] = [];
  for (const tie of ties) {
    if (tie.deleted_at && tie.partnerGone) {
      changeRow(tx, table, tie.id, {deleted_at: tie.partnerGone, updated_at: deps.now()});
      continue;
    }
    if (tie.deleted_at && !tied.has(tie.partner)) revived.push(tie.id);
    tied.add(tie.partner);
  }
  tx.update(table)
    .set({deleted_at: null, updated_at: deps.now()})
    .where(isOneOf(id, revived))
    .run();
}

export function reviveObject(tx: Database, objectId: string, deps: ServiceDeps): string {
  const {deleted_at} = deleted(findRow(tx, objects, objectId));
  const live = {deleted_at: null, updated_at: deps.now()};
  const work = {named: objectWorks.work_type_id, card: workTypes};
  reviveTies(tx, objectWorks, eq(objectWorks.object_id, objectId), deleted_at, work, deps);
  tx.update(reports)
    .set(live)
    .where(and(eq(reports.object_id, objectId), eq(reports.deleted_at, deleted_at)))
    .run();
  changeRow(tx, objects, objectId, live);
  leaveTrash(tx, objectId, objectId, deps);
  return objectId;
}

export function reviveMaterial(tx: Database, materialId: string, deps: ServiceDeps): string {
  const {deleted_at} = deleted(findRow(tx, materials, materialId));
  const {material_id, work_type_id} = consumptionNorms;
  const work = {named: work_type_id, card: workTypes};
  reviveTies(tx, consumptionNorms, eq(material_id, materialId), deleted_at, work, deps);
  changeRow(tx, materials, materialId, {deleted_at: null, updated_at: deps.now()});
  leaveTrash(tx, materialId, materialId, deps);
  return materialId;
}

/**
 * Whoever asks for a deleted work again gets it back by this, as it was: with its norms and its prices on
 * objects. One that was only hidden has kept them, and one that is there already stays as it is.
 */
export function reviveWork(tx: Database, workTypeId: string, deps: ServiceDeps): string {
  const deleted_at = findRow(tx, workTypes, workTypeId)?.deleted_at;
  if (!deleted_at) return workTypeId;
  const object = {named: objectWorks.object_id, card: objects};
  const material = {named: consumptionNorms.material_id, card: materials};
  const ofWork = ({work_type_id}: Tie) => eq(work_type_id, workTypeId);
  reviveTies(tx, objectWorks, ofWork(objectWorks), deleted_at, object, deps);
  reviveTies(tx, consumptionNorms, ofWork(consumptionNorms), deleted_at, material, deps);
  changeRow(tx, workTypes, workTypeId, {deleted_at: null, updated_at: deps.now()});
  leaveTrash(tx, workTypeId, workTypeId, deps);
  return workTypeId;
}

/** For whatever puts a work on an object: what stands there is in no trash. */
export function takeWorkOutOfTrash(db: Database, workTypeId: string, deps: ServiceDeps): void {
  if (isWorkInTrash(db, workTypeId)) reviveWork(db, workTypeId, deps);
}
