import type {SQL} from 'drizzle-orm';
import {and, eq, gt, isNull, max, ne, notInArray} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {materials, materialStock, objects, purchases, writeoffs} from '#/db/schema/ledger';
import type {WriteoffAllocation} from '#/domain';
import {alikeMaterials, qtyWithUnit, similarMaterials, unitsAgree} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import type {GivenSummaryLine} from '#/ledger/crews/reserve';
import {givenSummary} from '#/ledger/crews/reserve';
import type {Material} from './materials';
import {OWN_QTY} from './materials';
import {movableStock} from './moves';
import {placeQty} from './places';
import type {StockLine} from './warehouse';

/**
 * The user's own material on his object of which nobody has said yet whether it was used. What was used on
 * another object without being there may have come from here: no more counts than there is of it altogether.
 */
export function lyingStock(db: Database, objectId: string): StockLine[] {
  return isAskedAfter(db, objectId) ? ofAllThereIs(db, movableStock(db, objectId)) : [];
}

/** The same of what crews there hold, by crew and material. */
export function heldStock(db: Database, objectId: string): GivenSummaryLine[] {
  return isAskedAfter(db, objectId) ? ofAllThereIs(db, givenSummary(db, {objectId})) : [];
}

export const isAskedAfter = (db: Database, objectId: string) =>
  !isBrigadeObject(db, objectId) && !isLeftThere(db, objectId);

function ofAllThereIs<Line extends Pick<StockLine, 'material_id' | 'own'>>(
  db: Database,
  lines: readonly Line[],
): Line[] {
  const ids = lines.map(line => line.material_id);
  const cards = db
    .select({id: materials.id, qty: OWN_QTY})
    .from(materials)
    .where(isOneOf(materials.id, ids))
    .all();
  const inAll = new Map(cards.map(({id, qty}) => [id, qty]));
  return lines
    .map(line => ({...line, own: Math.min(line.own, inAll.get(line.material_id) ?? 0)}))
    .filter(({own}) => own > 0);
}

/**
 * Names the customer's material on the object that may be meant instead of the user's own, or his own there that may
 * be the very one. Once some of it was written off, the user knows of it.
 */
export function lyingInstead(
  db: Database,
  objectId: string,
  material: Pick<Material, 'id' | 'name' | 'unit'>,
  isOwn = false,
): string | null {
  const isSpent = and(eq(writeoffs.object_id, objectId), isNull(writeoffs.deleted_at));
  const spent = db.select({id: writeoffs.material_id}).from(writeoffs).where(isSpent);
  const isNew = notInArray(materialStock.material_id, spent);
  const lying = countedAlike(db, objectId, material, isOwn, isNew);
  const [meant] = (isOwn ? similarMaterials : alikeMaterials)(material.name, lying);
  return meant
    ? `На объекте лежит ${isOwn ? 'похожий материал' : 'от заказчика'}: «${meant.name}», ${qtyWithUnit(meant.qty, material.unit)}`
    : null;
}

/** For material of which there is none: the user's own on the object, of any make or size, may be what he used. */
export const lyingFor = (
  db: Database,
  objectId: string,
  material: Pick<Material, 'id' | 'name' | 'unit'>,
) => alikeMaterials(material.name, countedAlike(db, objectId, material, true));

/** What lies on the object comes before what `elsewhere` has `found`, which leads him away. */
export function adviceOnLying(
  db: Database,
  objectId: string,
  material: Pick<Material, 'id' | 'name' | 'unit'>,
  found: string | null,
): string | null {
  const [meant] = lyingFor(db, objectId, material);
  if (!meant) return found;
  const otherwise = found
    ? found.charAt(0).toLowerCase() + found.slice(1)
    : 'внесите чек или приход';
  return `На объекте лежит «${meant.name}», ${qtyWithUnit(meant.qty, meant.unit)}: если взяли его, спишите его вместо этого, а если нет, ${otherwise}`;
}

/** The user's own on his object that may be the very material of which none lies there, brought since then. */
export function lyingAlike(
  db: Database,
  objectId: string,
  material: Pick<Material, 'id' | 'name' | 'unit'>,
  since: string,
): string[] {
  const {own, customer} = placeQty(db, material.id, objectId);
  if (own > 0 || customer > 0 || isBrigadeObject(db, objectId)) return [];
  const lying = countedAlike(db, objectId, material, true, gt(materialStock.created_at, since));
  return similarMaterials(material.name, lying).map(card => card.id);
}

function countedAlike(
  db: Database,
  objectId: string,
  {id, unit}: Pick<Material, 'id' | 'unit'>,
  isOwn: boolean,
  only?: SQL,
) {
  const {material_id, object_id, customer_qty, own_qty} = materialStock;
  const qty = isOwn ? own_qty : customer_qty;
  return db
    .select({id: materials.id, name: materials.name, unit: materials.unit, qty})
    .from(materialStock)
    .innerJoin(materials, eq(materials.id, material_id))
    .where(and(eq(object_id, objectId), gt(qty, 0), ne(material_id, id), only))
    .all()
    .filter(card => unitsAgree(card.unit, unit));
}

/** Where a write-off comes from, and what lies on the object that may be meant instead. */
export function sourceOrLying(
  db: Database,
  objectId: string,
  material: Pick<Material, 'id' | 'name' | 'unit'>,
  {objectOwn, warehouse}: WriteoffAllocation,
  source: string,
): string {
  const instead =
    (objectOwn + warehouse > 0 && lyingInstead(db, objectId, material)) ||
    (warehouse > 0 && lyingInstead(db, objectId, material, true));
  return instead ? `${source}. ${instead}` : source;
}

/** Whoever closes the object has been asked; only a receipt that came since is news. */
function isLeftThere(db: Database, objectId: string): boolean {
  const object = db.select().from(objects).where(eq(objects.id, objectId)).get();
  if (object?.status === 'active') return false;
  const lastOf = (table: typeof purchases | typeof writeoffs) =>
    db
      .select({at: max(table.created_at)})
      .from(table)
      .where(and(eq(table.object_id, objectId), isNull(table.deleted_at)))
      .get()?.at ?? '';
  const answered = [object?.updated_at ?? '', lastOf(writeoffs)].sort().at(-1)!;
  return lastOf(purchases) < answered;
}
