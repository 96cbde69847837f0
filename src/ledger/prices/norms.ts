import {and, asc, eq, isNull} from 'drizzle-orm';
import {addRow} from '#/db/add-row';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {deleteLive} from '#/db/delete-live';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {isOneOf} from '#/db/one-of';
import {consumptionNorms, materials, workTypes} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import type {Quantity} from '#/domain';
import {alikeMaterials, groupBy, inAnySize, unitsAgree} from '#/domain';
import {qtyToStore} from '#/ledger/limits';
import {getMaterialOrThrow} from '#/ledger/stock/materials';

/** How much of a material one unit of a work takes. */
export interface Norm {
  work_type_id: string;
  material_id: string;
  qty_per_unit: Quantity;
}

export interface ListedNorm extends Norm {
  id: string;
  work_name: string;
  work_unit: string;
  material_name: string;
  material_unit: string;
}

/** Of all works, or of these. */
export function listNorms(db: Database, workTypeIds?: readonly string[]): ListedNorm[] {
  return db
    .select({
      id: consumptionNorms.id,
      work_type_id: consumptionNorms.work_type_id,
      work_name: workTypes.name,
      work_unit: workTypes.unit,
      material_id: consumptionNorms.material_id,
      material_name: materials.name,
      material_unit: materials.unit,
      qty_per_unit: consumptionNorms.qty_per_unit,
    })
    .from(consumptionNorms)
    .innerJoin(workTypes, eq(workTypes.id, consumptionNorms.work_type_id))
    .innerJoin(materials, eq(materials.id, consumptionNorms.material_id))
    .where(
      and(
        isNull(consumptionNorms.deleted_at),
        workTypeIds && isOneOf(consumptionNorms.work_type_id, workTypeIds),
      ),
    )
    .orderBy(asc(workTypes.name), asc(materials.name))
    .all();
}

/** Those of the works whose norms write off just what is named like them; that of a valve says nothing of its radiator. */
export function worksWithOwnNorm(db: Database, workTypeIds: readonly string[]): Set<string> {
  const isOwn = ({work_name, material_name: name, material_unit: unit}: ListedNorm) =>
    alikeMaterials(work_name, [{name, unit}]).length > 0;
  return new Set(
    listNorms(db, workTypeIds)
      .filter(isOwn)
      .map(norm => norm.work_type_id),
  );
}

/** Without the names, in the order in which they were entered. */
export function liveNorms(db: Database): Norm[] {
  const {work_type_id, material_id, qty_per_unit} = consumptionNorms;
  return db
    .select({work_type_id, material_id, qty_per_unit})
    .from(consumptionNorms)
    .where(isNull(consumptionNorms.deleted_at))
    .orderBy(storageOrder(consumptionNorms))
    .all();
}

/** How many times as much one make of it may take as another. */
const UP_TO = 2;

/** By which the work takes the same thing already: with both, each metre would take two cables. */
export function normOfAlike(
  db: Database,
  norm: Norm,
  norms: readonly ListedNorm[] = listNorms(db, [norm.work_type_id]),
): ListedNorm | undefined {
  const {name, unit} = getMaterialOrThrow(db, norm.material_id);
  const isLike = (a: Quantity, b: Quantity) => Math.max(a, b) <= UP_TO * Math.min(a, b);
  const others = norms.filter(
    other =>
      other.material_id !== norm.material_id &&
      unitsAgree(other.material_unit, unit) &&
      isLike(other.qty_per_unit, norm.qty_per_unit),
  );
  return inAnySize(
    name,
    others.map(other => ({...other, name: other.material_name})),
  )[0];
}

/**
 * Those norms of a list that would have a work take the same thing twice, with the one by which it takes that already.
 * Where the list names both or the user has both, both are meant.
 */
export function secondNorms<Read extends Norm>(
  db: Database,
  read: readonly Read[],
): Map<Read, ListedNorm> {
  const pairOf = (norm: Norm) => `${norm.work_type_id}/${norm.material_id}`;
  const known = listNorms(
    db,
    read.map(norm => norm.work_type_id),
  );
  const [isRead, isKnown] = [read, known].map(norms => new Set(norms.map(pairOf)));
  const others = groupBy(
    known.filter(norm => !isRead!.has(pairOf(norm))),
    norm => norm.work_type_id,
  );
  return new Map(
    read.flatMap(norm => {
      const there = isKnown!.has(pairOf(norm)) ? undefined : others.get(norm.work_type_id);
      const other = there && normOfAlike(db, norm, there);
      return other ? [[norm, other] as const] : [];
    }),
  );
}

export function upsertNorm(
  db: Database,
  {work_type_id, material_id, ...input}: Norm,
  deps: ServiceDeps,
): void {
  if (!(input.qty_per_unit > 0)) throw new DomainError('Норма должна быть больше нуля');
  const qty_per_unit = qtyToStore(input.qty_per_unit);
  const norm = db
    .select({id: consumptionNorms.id})
    .from(consumptionNorms)
    .where(
      and(
        eq(consumptionNorms.work_type_id, work_type_id),
        eq(consumptionNorms.material_id, material_id),
        isNull(consumptionNorms.deleted_at),
      ),
    )
    .get();
  if (norm) {
    changeRow(db, consumptionNorms, norm.id, {qty_per_unit, updated_at: deps.now()});
  } else {
    addRow(db, consumptionNorms, {work_type_id, material_id, qty_per_unit}, deps);
  }
}

export function deleteNorm(db: Database, normId: string, deps: ServiceDeps): void {
  deleteLive(db, consumptionNorms, eq(consumptionNorms.id, normId), deps.now());
}
