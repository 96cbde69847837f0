import type {SQL} from 'drizzle-orm';
import {
  and,
  asc,
  desc,
  eq,
  exists,
  gte,
  isNotNull,
  isNull,
  lt,
  max,
  notExists,
  or,
  sql,
} from 'drizzle-orm';
import {QueryBuilder} from 'drizzle-orm/sqlite-core';
import type {Database} from '#/db/database';
import {materials, materialStock, objects, writeoffs} from '#/db/schema/ledger';
import {brigadeLinks, brigadeMaterials} from '#/db/schema/team';
import type {Quantity} from '#/domain';
import {roundQty} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {HAD_OTHER_DEVICE} from './elsewhere';
import {OWN_QTY} from './materials';
import {availableForObject, placeQty} from './places';
import type {WriteoffLine} from './writeoff-warnings';

/**
 * The places where more was used than lay there, found before the cards are looked through. That takes two devices: one
 * has used on an object what the other says never came, or out of its own warehouse what lies in the other's.
 */
const owing = new QueryBuilder()
  .select({
    material_id: materialStock.material_id,
    qty: sql<Quantity>`${materialStock.own_qty}`.as('owing_qty'),
    place: sql<string>`${objects.id}`.as('place'),
    place_name: sql<string>`${objects.name}`.as('place_name'),
  })
  .from(materialStock)
  .leftJoin(objects, eq(objects.id, materialStock.object_id))
  .where(
    and(
      ...[HAD_OTHER_DEVICE, lt(materialStock.own_qty, 0), isNull(materialStock.deleted_at)],
      ...[isNull(objects.deleted_at), sql`${objects.id} IS ${materialStock.object_id}`],
    ),
  )
  .as('owing');

const LACKING_QTY = sql<Quantity>`min(coalesce(${owing.qty}, ${OWN_QTY}), ${OWN_QTY})`;

/**
 * Materials of which more was written off than the user ever got in, if such a write-off took some. What
 * a customer brings or takes back is no income of his. While there is enough elsewhere, an object may still lack some.
 */
export function overdrawnMaterials(db: Database, writtenOff: SQL, besides?: SQL) {
  const taken = db
    .select({found: sql`1`})
    .from(writeoffs)
    .where(
      and(
        ...[eq(writeoffs.material_id, materials.id), isNull(writeoffs.deleted_at), writtenOff],
        sql`coalesce(${owing.place}, ${writeoffs.object_id}) IS ${writeoffs.object_id}`,
      ),
    );
  const lastUse = db
    .select({at: max(sql`coalesce(${writeoffs.entered_at}, ${writeoffs.created_at})`)})
    .from(writeoffs)
    .where(and(eq(writeoffs.material_id, materials.id), isNull(writeoffs.deleted_at)));
  const handedOver = db
    .select({found: sql`1`})
    .from(brigadeMaterials)
    .where(eq(brigadeMaterials.material_id, materials.id));
  const found = db
    .select({
      id: materials.id,
      name: materials.name,
      unit: materials.unit,
      avg_price: materials.avg_price,
      own_qty: LACKING_QTY,
      /** Null where the warehouse, or all places together, have too little. */
      place: owing.place,
      place_name: owing.place_name,
      /** All of it came: what one place lacks, others have. */
      is_lying: sql`${OWN_QTY} >= 0`.mapWith(Boolean),
      last_use: sql<string>`(${lastUse})`,
    })
    .from(materials)
    .leftJoin(
      owing,
      and(eq(owing.material_id, materials.id), or(isNull(owing.place), gte(OWN_QTY, 0))),
    )
    .where(
      and(
        isNull(materials.deleted_at),
        eq(materials.is_reusable, false),
        // Otherwise the write-offs of every card are searched, whether or not it lacks some.
        sql`iif(${LACKING_QTY} < 0, ${and(exists(taken), notExists(handedOver), besides)}, 0)`,
      ),
    )
    .orderBy(asc(materials.name))
    .all();
  return found.map(({is_lying, ...line}) => ({...line, need: needFor(db, line, is_lying)}));
}

/** What owners' objects lack: on a new phone the moves between them are missing, for no account knows of those. */
export function overdrawnForOwners(db: Database) {
  return db
    .select({
      id: materials.id,
      name: materials.name,
      unit: materials.unit,
      own_qty: materialStock.own_qty,
      place: objects.id,
      place_name: objects.name,
    })
    .from(brigadeLinks)
    .innerJoin(objects, eq(objects.id, brigadeLinks.object_id))
    .innerJoin(materialStock, eq(materialStock.object_id, objects.id))
    .innerJoin(materials, eq(materials.id, materialStock.material_id))
    .where(
      and(
        ...[lt(materialStock.own_qty, 0), isNull(materialStock.deleted_at)],
        ...[isNull(materials.deleted_at), eq(materials.is_reusable, false)],
        isNull(objects.deleted_at),
      ),
    )
    .orderBy(asc(materials.name))
    .all();
}

/** A norm counts so much of the material as waste: no receipt is missing for that. */
const WASTE = 0.1;

/** Those of which more was used since then than has come: what was lacking before, the user knows. */
export function overdrawnSince(db: Database, since: string) {
  const used = sql`SELECT total(qty - customer_qty) FROM writeoffs
    WHERE material_id = ${materials.id} AND deleted_at IS NULL AND created_at >= ${since}`;
  const bought = sql`SELECT total(i.qty) FROM purchase_items i JOIN purchases p ON p.id = i.purchase_id
    WHERE i.material_id = ${materials.id} AND i.deleted_at IS NULL AND NOT p.is_customer_supplied
      AND p.created_at >= ${since} AND (${owing.qty} IS NULL OR p.object_id IS NULL)`;
  const missing = sql`min(-${LACKING_QTY}, (${used}) - (${bought}))`;
  const isMore = or(isNotNull(owing.place), sql`${missing} > ${WASTE} * (${used})`);
  return overdrawnMaterials(db, gte(writeoffs.created_at, since), isMore);
}

/** Those of which the object has used what is missing: the last uses are the ones that nothing covers. */
export function overdrawnOn(db: Database, objectId: string) {
  const used = overdrawnMaterials(db, eq(writeoffs.object_id, objectId));
  return used.filter(({id, own_qty, place}) =>
    place
      ? place === objectId
      : placeQty(db, id, objectId).own < 0 ||
        lackedOn(db, objectId, id, -own_qty).some(use => use.open > WASTE * use.used),
  );
}

const OWN_USED = sql<Quantity>`${writeoffs.qty} - ${writeoffs.customer_qty}`;
const FROM_WAREHOUSE = sql<Quantity>`${OWN_USED} - ${writeoffs.object_own_qty}`;

/** The uses, the last first, with what each took of what the warehouse lacks: nothing covers the last ones. */
function usesLacking(db: Database, materialId: string, missing: Quantity) {
  const {material_id, object_id: place, deleted_at, elsewhere, entered_at, created_at} = writeoffs;
  let left = missing;
  return db
    .select({place, used: OWN_USED, taken: FROM_WAREHOUSE})
    .from(writeoffs)
    .where(and(eq(material_id, materialId), isNull(deleted_at), eq(elsewhere, false)))
    .orderBy(desc(sql`coalesce(${entered_at}, ${created_at})`))
    .all()
    .map(({taken, ...use}) => {
      const open = Math.min(taken, Math.max(0, left));
      left -= open;
      return {...use, open};
    });
}

const lackedOn = (db: Database, objectId: string, materialId: string, missing: Quantity) =>
  usesLacking(db, materialId, missing).filter(({place}) => place === objectId);

/** The object that lacks what lies at other places, and how much: what the warehouse lacks was used on one. */
function needFor(
  db: Database,
  {id, own_qty, place}: {id: string; own_qty: Quantity; place: string | null},
  isLying: boolean,
): {to: string; lacking: Quantity} | null {
  if (place) return {to: place, lacking: -own_qty};
  const uses = isLying ? usesLacking(db, id, -own_qty) : [];
  const to = uses.find(({open, place: on}) => on && open > 0)?.place;
  if (!to) return null;
  const there = uses.filter(use => use.place === to);
  return {to, lacking: roundQty(there.reduce((sum, {open}) => sum + open, 0))};
}

/**
 * Materials that the warehouse of restored books lacks because it has given them to an object: only what lies there can
 * be moved, so their purchase is newer than the copy, and no account brings it.
 */
export function purchasesLost(db: Database, restoredAt: string | null): Set<string> {
  if (restoredAt === null) return new Set();
  const lost = db.values<[string]>(sql`
    WITH owing AS (
      SELECT material_id, -own_qty AS lacking FROM material_stock
      WHERE object_id IS NULL AND own_qty < 0 AND deleted_at IS NULL
    ), given AS (
      SELECT material_id, qty, coalesce(entered_at, created_at) AS at, 1 AS is_moved FROM stock_moves
      WHERE material_id IN (SELECT material_id FROM owing)
        AND from_object_id IS NULL AND NOT elsewhere AND deleted_at IS NULL
      UNION ALL
      SELECT material_id, qty - customer_qty - object_own_qty, coalesce(entered_at, created_at), 0
      FROM writeoffs WHERE material_id IN (SELECT material_id FROM owing)
        AND NOT elsewhere AND deleted_at IS NULL
    ), lately AS (
      SELECT *, sum(qty) OVER (PARTITION BY material_id ORDER BY at DESC) - qty AS later
      FROM owing JOIN given USING (material_id)
    )
    SELECT DISTINCT material_id FROM lately WHERE is_moved AND later < lacking AND at < ${restoredAt}`);
  return new Set(lost.flat());
}

/**
 * How much has to come to the object before it can give so much: that makes good first what was used there while the
 * warehouse had none.
 */
export function lackingOn(
  db: Database,
  objectId: string,
  {material_id, qty}: WriteoffLine,
): Quantity {
  const lacking = roundQty(qty - availableForObject(db, material_id, objectId));
  const owed = -placeQty(db, material_id, null).own;
  if (lacking <= 0 || owed <= 0 || isBrigadeObject(db, objectId)) return lacking;
  const lacked = lackedOn(db, objectId, material_id, owed);
  return roundQty(lacked.reduce((sum, {open}) => sum + open, lacking));
}
