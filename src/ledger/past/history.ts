import {sql} from 'drizzle-orm';
import type {SQL} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import type {Money, Quantity} from '#/domain';
import {roundMoney} from '#/domain';
import {materialForRevert} from '#/ledger/stock/materials';
import type {PlaceQty} from '#/ledger/stock/places';
import {placesOf} from '#/ledger/stock/places';
import type {Places} from './books';
import {addUp} from './books';
import type {Brought, Held, Moved, Place, Served, StockRecord, Used} from './records';
import {inOrder, momentOf} from './records';

// One reading for each kind of record, in the columns that tell what it did to stock.

const brought = (tx: Database, from: SQL) =>
  tx.all<Brought>(sql`
    SELECT 'brought' AS kind, i.id, i.material_id, coalesce(p.entered_at, p.created_at) AS at,
      i.rowid AS row, p.object_id AS place, iif(p.is_customer_supplied, 'customer', 'own') AS part,
      i.qty, i.price, p.doc_date AS day, i.merged_at AS merged
    FROM ${from}`);

/** What belongs to no object never leaves its device, whoever has first entered it. */
const IS_ELSEWHERE = sql`(elsewhere AND object_id IS NOT NULL)`;

const WORKED_ON = sql`(SELECT work_date FROM outputs WHERE outputs.id = output_id)`;

const used = (tx: Database, where: SQL) =>
  tx.all<Used>(sql`
    SELECT 'used' AS kind, id, material_id, coalesce(entered_at, created_at) AS at, rowid AS row,
      object_id AS place, qty, customer_qty AS customer, object_own_qty AS own, cost, output_id,
      ${WORKED_ON} AS day, merged_at AS merged, priced_at AS priced, ${IS_ELSEWHERE} AS elsewhere
    FROM writeoffs WHERE ${where}`);

/** A move that a correction has left with nothing to carry lies among the deleted ones, as it was asked for. */
const WAITS = sql`(deleted_at IS NOT NULL AND asked_qty IS NOT NULL AND NOT EXISTS (
  SELECT 1 FROM objects o WHERE o.id IN (from_object_id, to_object_id) AND o.deleted_at IS NOT NULL))`;

const moved = (tx: Database, where: SQL) =>
  tx.all<Moved>(sql`
    SELECT 'moved' AS kind, id, material_id, coalesce(entered_at, created_at) AS at, rowid AS row,
      from_object_id AS "from", to_object_id AS "to", iif(${WAITS}, 0, qty) AS qty,
      coalesce(asked_qty, qty) AS asked, merged_at AS merged, elsewhere
    FROM stock_moves WHERE ${where}`);

/** The use that went when two cards had one on the same object. */
const JOINED = sql`(deleted_at IS NOT NULL AND coalesce(instr(merged_at, deleted_at), 0) > 0)`;

const served = (tx: Database, where: SQL) =>
  tx.all<Served>(sql`
    SELECT 'served' AS kind, id, material_id, coalesce(entered_at, created_at) AS at, rowid AS row,
      object_id AS place, use_date AS day, cost, merged_at AS merged, ${JOINED} AS joined
    FROM material_uses WHERE ${where}`);

const held = (tx: Database, where: SQL) =>
  tx.all<Held>(sql`
    SELECT 'held' AS kind, id, material_id, created_at AS at, rowid AS row, object_id AS place, part,
      qty, merged_at AS merged, qty < 0 AND source <> 'writeoff' AND move_id IS NULL AS freed,
      source = 'writeoff' AS spent, move_id AS move
    FROM brigade_given WHERE ${where}`);

/** Whether or not they stand. */
export function recordsOf(tx: Database, ids: readonly string[]): StockRecord[] {
  if (ids.length === 0) return [];
  const isOne = isOneOf(sql`id`, ids);
  return [
    ...brought(
      tx,
      sql`purchases p CROSS JOIN purchase_items i ON i.purchase_id = p.id WHERE ${isOneOf(sql`p.id`, ids)}`,
    ),
    ...used(tx, isOne),
    ...moved(tx, isOne),
    ...served(tx, isOne),
    ...held(tx, isOne),
  ];
}

/** What stands of these records. */
function standing(tx: Database, lines: SQL, records: SQL, given: SQL): StockRecord[] {
  return [
    ...brought(tx, sql`${lines} AND i.deleted_at IS NULL`),
    ...used(tx, sql`${records} AND deleted_at IS NULL`),
    ...moved(tx, sql`${records} AND (deleted_at IS NULL OR ${WAITS})`),
    ...served(tx, sql`${records} AND (deleted_at IS NULL OR ${JOINED})`),
    ...held(tx, given),
  ];
}

/** The last moment at which its card was merged into another one. */
const LAST_MERGE = sql`substr(merged_at, -24)`;

/** Spelt out, it is answered by an index of these few. */
const WAS_MERGED = sql`merged_at > ''`;

/**
 * What stands of the material's records, from after that moment on. Of a card that was merged since it is
 * all, for nothing else tells what lay on it.
 */
export function recordsAfter(tx: Database, materialId: string, after: string): StockRecord[] {
  const ofMaterial = sql`material_id = ${materialId}`;
  // SQLite reads the first table first: the lines of a rarely bought material, or a few purchases.
  const lines = sql`purchase_items i CROSS JOIN purchases p ON p.id = i.purchase_id WHERE i.${ofMaterial}`;
  if (!after) return standing(tx, lines, ofMaterial, ofMaterial);
  const since = standing(
    tx,
    sql`purchases p CROSS JOIN purchase_items i ON i.purchase_id = p.id AND +i.${ofMaterial}
      WHERE p.created_at >= ${momentOf(after)} AND coalesce(p.entered_at, p.created_at) > ${after}`,
    // Whatever was entered since was changed since, by which the index finds it.
    sql`${ofMaterial} AND updated_at >= ${after} AND coalesce(entered_at, created_at) > ${after}`,
    sql`${ofMaterial} AND created_at > ${after}`,
  );
  const {merged_at} = materialForRevert(tx, materialId);
  if (merged_at === null || merged_at <= after) return since;
  const isMerged = sql`${WAS_MERGED} AND ${LAST_MERGE} > ${after}`;
  const earlier = standing(
    tx,
    sql`${lines} AND ${isMerged} AND coalesce(p.entered_at, p.created_at) <= ${after}`,
    sql`${ofMaterial} AND ${isMerged} AND coalesce(entered_at, created_at) <= ${after}`,
    sql`${ofMaterial} AND ${isMerged} AND created_at <= ${after}`,
  );
  return [...earlier, ...since];
}

/** What lay where once all was entered that has that place in the order, or an earlier one. */
export function placesAfter(tx: Database, materialId: string, at: string): Places {
  return addUp(recordsAfter(tx, materialId, at), -1, placesOf(tx, materialId));
}

/** What lay where before that place in the order: nothing stands between it and itself without the last letter. */
export function placesBefore(tx: Database, materialId: string, at: string): Places {
  return placesAfter(tx, materialId, at.slice(0, -1));
}

/** The first moment from that one on at which so much of the user's own lay there. */
export function lyingSince(
  tx: Database,
  {material_id, place, qty}: {material_id: string; place: Place; qty: Quantity},
  at: string,
): string | null {
  const later = recordsAfter(tx, material_id, at).sort(inOrder);
  const places = addUp(later, -1, placesOf(tx, material_id));
  const isThere = () => (places.get(place)?.own ?? 0) >= qty;
  if (isThere()) return at;
  return later.find(record => addUp([record], 1, places) && isThere())?.at ?? null;
}

/** What stands of the records that brought these materials to the object or took them from there. */
export function recordsAt(
  tx: Database,
  objectId: string,
  materialIds: readonly string[],
): StockRecord[] {
  const isLive = sql`${isOneOf(sql`+material_id`, materialIds)} AND deleted_at IS NULL`;
  return [
    ...brought(
      tx,
      sql`purchases p CROSS JOIN purchase_items i ON i.purchase_id = p.id
        WHERE p.object_id = ${objectId} AND p.deleted_at IS NULL AND i.deleted_at IS NULL
          AND ${isOneOf(sql`+i.material_id`, materialIds)}`,
    ),
    ...used(tx, sql`object_id = ${objectId} AND ${isLive}`),
    ...moved(tx, sql`(from_object_id = ${objectId} OR to_object_id = ${objectId}) AND ${isLive}`),
  ];
}

/**
 * The first use on an object for which the warehouse gave what had come to the object by that day, as a purchase says
 * only now; of one that is `booked`, also the first that may have taken from it so.
 */
export function givenInstead(
  tx: Database,
  {material_id, place, day}: Pick<Brought, 'material_id' | 'place' | 'day'>,
  isBooked = false,
): string | undefined {
  const isGiven = isBooked ? undefined : sql`AND qty > customer_qty + object_own_qty`;
  const [first] = tx.values<[string]>(sql`
    SELECT coalesce(entered_at, created_at) FROM writeoffs
    WHERE material_id = ${material_id} AND object_id = ${place} AND deleted_at IS NULL
      AND NOT elsewhere AND ${WORKED_ON} >= ${day} ${isGiven}
    ORDER BY 1 LIMIT 1`);
  return first?.[0];
}

export interface Beginning {
  /** The history is told from after this moment on; empty for all of it. */
  after: string;
  /** What the average was then; null where nothing was bought yet. */
  average: Money | null;
}

export const FIRST: Beginning = {after: '', average: null};

/**
 * The latest moment before the given one at which the average is known, since a write-off tells it. No
 * merge may have mixed it in between, nor may anything that was used before have got its price since.
 */
export function beginningOf(tx: Database, materialId: string, before: string): Beginning {
  const [last] = tx.all<{after: string; cost: Money; own: number}>(sql`
    SELECT created_at AS after, cost, qty - customer_qty AS own FROM writeoffs
    WHERE material_id = ${materialId} AND created_at < ${before}
      AND created_at > coalesce((
        SELECT max(${LAST_MERGE}) FROM purchase_items
        WHERE material_id = ${materialId} AND ${WAS_MERGED} AND ${LAST_MERGE} < ${before}), '')
      AND created_at < coalesce((
        SELECT min(coalesce(late.entered_at, late.created_at)) FROM writeoffs late
        WHERE late.material_id = ${materialId} AND late.priced_at >= ${before}
          AND late.deleted_at IS NULL), ${before})
      AND entered_at IS NULL AND merged_at IS NULL AND priced_at IS NULL
      AND cost > 0 AND qty - customer_qty >= 1 AND deleted_at IS NULL
    ORDER BY rowid DESC LIMIT 1`);
  if (!last) return FIRST;
  return {after: last.after, average: roundMoney(last.cost / last.own)};
}

/** What crews held of the material at that moment, but for cards that were merged into it later. */
export function heldUntil(tx: Database, materialId: string, at: string): Map<Place, PlaceQty> {
  const rows = tx.all<PlaceQty & {place: string}>(sql`
    SELECT object_id AS place, total(qty * (part = 'own')) AS own, total(qty * (part <> 'own')) AS customer
    FROM brigade_given WHERE material_id = ${materialId} AND created_at <= ${at}
      AND coalesce(${LAST_MERGE} <= ${at}, 1) GROUP BY 1`);
  return new Map(rows.map(({place, ...held}) => [place, held]));
}
