import {and, eq, gt, isNull, max, ne, notInArray, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {findRow} from '#/db/find-row';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {materials, materialStock, objects, purchases, writeoffs} from '#/db/schema/ledger';
import type {Quantity, WriteoffAllocation} from '#/domain';
import {countsAs, inAnySize, qtyWithUnit, roundQty, similarMaterials, usableFor} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import type {GivenSummaryLine} from '#/ledger/crews/reserve';
import {givenSummary, reserveOf} from '#/ledger/crews/reserve';
import {hasOtherDevice, orElse} from './elsewhere';
import type {Material} from './materials';
import {OWN_QTY} from './materials';
import type {PlaceId} from './places';
import type {StockLine} from './warehouse';
import {movableStock} from './warehouse';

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

/** What another device has bought for its warehouse and moved here has its price only once some of it is used. */
export function unpricedAmong(db: Database, lying: readonly StockLine[]): StockLine[] {
  if (!hasOtherDevice(db)) return [];
  const isUnpriced = eq(materials.avg_price, 0);
  return lying.filter(
    ({material_id: id, own}) =>
      own > 0 && hasAny(db, materials, and(eq(materials.id, id), isUnpriced)),
  );
}

type Card = Pick<Material, 'id' | 'name' | 'unit'>;

interface Meant {
  /** Else all that lies there. */
  whose?: 'own' | 'customer';
  /** Else what can be used for it. */
  alike?: typeof similarMaterials;
  /** When it was first brought there, at the earliest. */
  since?: string;
  /** Once some of it was written off, the user knows of it. */
  isUnused?: boolean;
}

/** What else lies at the place, where no crew holds it, and may be meant by the material. */
export function lyingFor(
  db: Database,
  place: PlaceId,
  {id, name, unit}: Card,
  {whose, alike = usableFor(unit), since = '', isUnused = false}: Meant = {},
) {
  const {material_id, object_id, created_at, own_qty, customer_qty} = materialStock;
  const isSpent = and(eq(writeoffs.object_id, place ?? ''), isNull(writeoffs.deleted_at));
  const spent = db.select({id: writeoffs.material_id}).from(writeoffs).where(isSpent);
  const parts = {own: own_qty, customer: customer_qty};
  const qty = sql<Quantity>`${whose ? parts[whose] : sql`${own_qty} + ${customer_qty}`}`;
  const lying = db
    .select({id: materials.id, name: materials.name, unit: materials.unit, qty})
    .from(materialStock)
    .innerJoin(materials, eq(materials.id, material_id))
    .where(
      and(
        ...[
          sql`${object_id} IS ${place ?? null}`,
          gt(qty, 0),
          ne(material_id, id),
          gt(created_at, since),
        ],
        isUnused ? notInArray(material_id, spent) : undefined,
      ),
    )
    .all()
    .filter(card => countsAs(card.unit, unit));
  return alike(name, lying).flatMap(card => {
    const {own, customer} = reserveOf(db, place, card.id);
    const held = whose ? {own, customer}[whose] : own + customer;
    const free = roundQty(card.qty - held);
    return free > 0 ? {...card, qty: free} : [];
  });
}

/**
 * Names the customer's material on the object that may be meant instead of the user's own, or his own there that may
 * be the very one.
 */
export function lyingInstead(
  db: Database,
  objectId: string,
  material: Card,
  isOwn = false,
  alike = isOwn ? similarMaterials : undefined,
): string | null {
  const whose = isOwn ? 'own' : 'customer';
  const [meant] = lyingFor(db, objectId, material, {whose, alike, isUnused: true});
  return meant
    ? `На объекте лежит ${isOwn ? 'похожий материал' : 'от заказчика'}: «${meant.name}», ${qtyWithUnit(meant.qty, meant.unit)}`
    : null;
}

/**
 * What may have been used for material of which there is none, or not enough: it lies on the object, or else in the
 * warehouse. A scrap is no pipe that was laid.
 */
export function lyingInPlaceOf(
  db: Database,
  objectId: string,
  {lacking = 0, ...material}: Card & {lacking?: Quantity},
) {
  const isCrews = isBrigadeObject(db, objectId);
  const lyingAt = (place: PlaceId, meant?: Meant) =>
    lyingFor(db, place, material, meant).filter(({qty}) => qty * 2 >= lacking);
  const near = lyingAt(objectId, isCrews ? {whose: 'own'} : {});
  const {where, lying} =
    near.length > 0 || isCrews
      ? {where: 'На объекте', lying: near}
      : {where: 'На складе', lying: lyingAt(null)};
  return lying.map(card => ({...card, where}));
}

/** What lies there comes before what `elsewhere` has `found`, which leads him away. He knows what he writes off himself. */
export function adviceOnLying(
  db: Database,
  objectId: string,
  material: Card & {lacking: Quantity},
  found: string | null,
  known: readonly string[] = [],
): string | null {
  const [meant] = lyingInPlaceOf(db, objectId, material).filter(({id}) => !known.includes(id));
  if (!meant) return found;
  return `${meant.where} лежит «${meant.name}», ${qtyWithUnit(meant.qty, meant.unit)}: если взяли его, спишите его вместо этого${orElse(found)}`;
}

/** Where a write-off comes from, and what lies on the object that may be meant instead. */
export function sourceOrLying(
  db: Database,
  objectId: string,
  material: Card,
  {objectOwn, warehouse}: WriteoffAllocation,
  source: string,
): string {
  // A norm names one cable for all that are laid, but a valve fits one size of pipe.
  const alike = countsAs('шт', material.unit) ? similarMaterials : inAnySize;
  const instead =
    (objectOwn + warehouse > 0 && lyingInstead(db, objectId, material)) ||
    (warehouse > 0 && lyingInstead(db, objectId, material, true, alike));
  return instead ? `${source}. ${instead}` : source;
}

/** Whoever closes the object has been asked; only a receipt that came since is news. */
function isLeftThere(db: Database, objectId: string): boolean {
  const object = findRow(db, objects, objectId);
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
