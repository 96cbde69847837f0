import {and, count, eq, gt, isNull, sql} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import {deleteLive} from '#/db/delete-live';
import type {ServiceDeps} from '#/db/deps';
import {atOneMoment, sideStamp} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findLive} from '#/db/find-row';
import {materialUses, purchaseItems, purchases} from '#/db/schema/ledger';
import type {Money, Quantity} from '#/domain';
import {reusableCapacity, reusableShare, roundQty} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {amountToStore, dayToStore} from '#/ledger/limits';
import {isPlaceLive, placeToStore} from '#/ledger/objects/place-to-store';
import {changePast, enterInPast} from '#/ledger/past/corrections';
import {placeInOrder} from '#/ledger/past/records';
import {putInTrash} from '#/ledger/trash/trash';
import type {Material} from './materials';
import {getMaterialOrThrow} from './materials';
import {availableForObject, freeOwn, placesOf} from './places';
import type {ManualWriteoffInput} from './writeoff-booking';
import {createManualWriteoffs} from './writeoff-booking';

export type MaterialUse = typeof materialUses.$inferSelect;

export interface UseInput {
  material_id: string;
  object_id: string;
  use_date: string;
}

export interface UseResult {
  id: string;
  /** False when the object already had its use of the material. */
  created: boolean;
  cost: Money;
}

export interface ReusableState {
  used: number;
  capacity: number;
  worn: boolean;
}

const USE_GONE = 'Использование уже удалено';

/** How many objects have carried a share of the price: a use that cost nothing has worn nothing. */
export function usedObjects(db: Database, materialId: string): number {
  const {material_id, cost, deleted_at} = materialUses;
  const uses = db
    .select({count: count()})
    .from(materialUses)
    .where(and(eq(material_id, materialId), gt(cost, 0), isNull(deleted_at)))
    .get();
  return uses?.count ?? 0;
}

/** How many pieces serve: all that was ever bought, for a worn-out piece has still served its share. */
function piecesOf(db: Database, material: Material): Quantity {
  const bought = db
    .select({qty: sql<number>`coalesce(sum(${purchaseItems.qty}), 0)`})
    .from(purchaseItems)
    .innerJoin(purchases, eq(purchases.id, purchaseItems.purchase_id))
    .where(
      and(
        eq(purchaseItems.material_id, material.id),
        isNull(purchaseItems.deleted_at),
        isNull(purchases.deleted_at),
      ),
    )
    .get();
  return Math.max(bought?.qty ?? 0, material.stock_qty, 1);
}

export function reusableState(db: Database, materialId: string): ReusableState {
  const material = getMaterialOrThrow(db, materialId);
  const used = usedObjects(db, materialId);
  const capacity = reusableCapacity(material.resource_objects, piecesOf(db, material));
  return {used, capacity, worn: used >= capacity};
}

function useOn(db: Database, materialId: string, objectId: string) {
  return db
    .select({id: materialUses.id, cost: materialUses.cost})
    .from(materialUses)
    .where(
      and(
        eq(materialUses.material_id, materialId),
        eq(materialUses.object_id, objectId),
        isNull(materialUses.deleted_at),
      ),
    )
    .get();
}

export function isInUse(db: Database, materialId: string, objectId: string): boolean {
  return useOn(db, materialId, objectId) !== undefined;
}

/**
 * Marks the material as used on the object, once, with its share of the price. Part of the caller's
 * transaction.
 */
export function useOnObject(
  db: Database,
  input: UseInput & Partial<Pick<MaterialUse, 'output_id' | 'entered_at'>>,
  deps: ServiceDeps,
): UseResult {
  const {material_id, object_id} = input;
  const use_date = dayToStore(input.use_date);
  placeToStore(db, object_id, deps);
  const material = getMaterialOrThrow(db, material_id);
  if (!material.is_reusable) {
    throw new DomainError(`«${material.name}» не многоразовый - спишите его как материал`);
  }
  const earlier = useOn(db, material_id, object_id);
  if (earlier) return {...earlier, created: false};
  const share = reusableShare(
    material.avg_price,
    material.resource_objects,
    usedObjects(db, material_id),
    piecesOf(db, material),
  );
  const cost = amountToStore(share);
  const output_id = input.output_id || null;
  const {entered_at} = input;
  const use = {...sideStamp(deps), entered_at, material_id, object_id, output_id, use_date, cost};
  db.insert(materialUses).values(use).run();
  return {id: use.id, created: true, cost};
}

export function createUse(db: Database, input: UseInput, deps: ServiceDeps): UseResult {
  const {material_id, object_id, use_date} = input;
  return db.transaction(tx => useOnObject(tx, {material_id, object_id, use_date}, deps));
}

export const getUse = (db: Database, useId: string): MaterialUse | null =>
  findLive(db, materialUses, useId);

function liveUse(db: Database, useId: string): MaterialUse {
  const use = getUse(db, useId);
  if (!use) throw new DomainError(USE_GONE);
  return use;
}

/** Part of a change to the past. */
export function retireUse(db: Database, useId: string, deps: ServiceDeps): void {
  deleteLive(db, materialUses, eq(materialUses.id, useId), deps.now());
}

/**
 * The use stands again, at its place among the entries and so at its share; null when the object has one
 * already. Part of the caller's transaction.
 */
export function useAgain(
  tx: Database,
  old: MaterialUse,
  change: Partial<Pick<MaterialUse, 'object_id' | 'output_id' | 'use_date'>>,
  deps: ServiceDeps,
): string | null {
  const entered_at = placeInOrder(old);
  const use = {...old, ...sideStamp(deps), entered_at, deleted_at: null, ...change};
  use.use_date = dayToStore(use.use_date);
  placeToStore(tx, use.object_id);
  if (isInUse(tx, use.material_id, use.object_id)) return null;
  return enterInPast(tx, [use.material_id], deps, () => {
    tx.insert(materialUses).values(use).run();
    return use.id;
  });
}

/** Another date or object keeps the share: what was used is the same. */
export function updateUse(
  db: Database,
  useId: string,
  {object_id, use_date}: Omit<UseInput, 'material_id'>,
  clock: ServiceDeps,
): string {
  return db.transaction(tx => {
    // The new use is known by its time for that of the old one.
    const deps = atOneMoment(clock);
    const use = liveUse(tx, useId);
    if (use.object_id === object_id) {
      changeRow(tx, materialUses, useId, {use_date: dayToStore(use_date), updated_at: deps.now()});
      return useId;
    }
    retireUse(tx, useId, deps);
    const moved = useAgain(tx, use, {object_id, use_date, output_id: null}, deps);
    if (!moved) {
      throw new DomainError('На этом объекте использование уже отмечено - второй раз не считается');
    }
    return moved;
  });
}

export function deleteUse(db: Database, useId: string, deps: ServiceDeps): void {
  db.transaction(tx => {
    const {material_id} = liveUse(tx, useId);
    changePast(tx, [material_id], deps, () => {
      retireUse(tx, useId, deps);
      return {gone: [useId]};
    });
    putInTrash(tx, 'use', useId, deps);
  });
}

/**
 * Writes off worn-out pieces: first those on the object and at the warehouse, then those that lie on
 * other objects, for nothing can carry a tool from there.
 */
export function wearOut(db: Database, input: ManualWriteoffInput, deps: ServiceDeps): void {
  const {material_id, object_id = null} = input;
  db.transaction(tx => {
    // An owner's object stands by itself.
    const isAlone = isBrigadeObject(tx, object_id);
    const atHand = isAlone ? input.qty : availableForObject(tx, material_id, object_id);
    let here = input.qty;
    const elsewhere: ManualWriteoffInput[] = [];
    for (const [place, {customer}] of placesOf(tx, material_id)) {
      // Where the customer's lie, too, his would go first.
      if (!place || place === object_id || customer > 0) continue;
      const qty = roundQty(Math.min(here - atHand, freeOwn(tx, material_id, place)));
      if (qty <= 0 || isBrigadeObject(tx, place) || !isPlaceLive(tx, place)) continue;
      elsewhere.push({...input, object_id: place, qty});
      here = roundQty(here - qty);
    }
    createManualWriteoffs(tx, [...(here > 0 ? [{...input, qty: here}] : []), ...elsewhere], deps);
  });
}
