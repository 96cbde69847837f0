import {and, eq, isNotNull, isNull, notExists, sql} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasAny} from '#/db/has-rows';
import {inBulk} from '#/db/immediately';
import {materials, materialStock, stockMoves, writeoffs} from '#/db/schema/ledger';
import {brigadeLinks} from '#/db/schema/team';
import {getSetting, setSetting} from '#/db/settings';
import type {Quantity} from '#/domain';
import {groupBy, roundQty} from '#/domain';
import {addToPlace} from '#/ledger/stock/places';
import {addUp} from './books';
import {priceByRecords} from './figures';
import {recordsAt} from './history';
import type {Moved, Place, StockRecord, Used} from './records';

/**
 * Earlier releases kept stock beside the records, which don't always add up to it: a corrected purchase let a
 * move carry less than it says, and the first purchases all came to the warehouse. Once, the records are made
 * to say what has happened; what none of them explains changes its place.
 */
export function explainStock(db: Database, deps: ServiceDeps): void {
  if (getSetting(db, 'stock_explained')) return;
  // A first start need not wait for it.
  if (!hasAny(db, materials)) return setSetting(db, 'stock_explained', '1', deps);
  inBulk(db, tx => {
    const surplus = new Surplus();
    const doubtful = new Map<string, StockRecord>();
    for (const [objectId, rows] of ordinaryPlaces(tx)) {
      const materialIds = rows.map(({material}) => material);
      const records = groupBy(recordsAt(tx, objectId, materialIds), row => row.material_id);
      for (const {material, own} of rows) {
        const its = records.get(material) ?? [];
        const qty = roundQty((addUp(its).get(objectId)?.own ?? 0) - own);
        if (qty === 0) continue;
        surplus.add(material, objectId, qty);
        for (const record of its) doubtful.set(record.id, record);
      }
    }
    // What happened last is the likeliest to have been changed by a correction.
    const latest = [...doubtful.values()].sort((a, b) => (a.at < b.at ? 1 : -1));
    for (const record of latest) if (record.kind === 'moved') shorten(tx, record, surplus);
    for (const record of latest) if (record.kind === 'used') takeElsewhere(tx, record, surplus);
    for (const [material, objectId, own] of surplus.left()) {
      addToPlace(tx, material, objectId, {own}, deps);
      addToPlace(tx, material, null, {own: -own}, deps);
    }
    // A tool that was used before its purchase was entered has cost nothing till now.
    for (const {id} of tx.select().from(materials).where(eq(materials.is_reusable, true)).all()) {
      priceByRecords(tx, id, '', deps);
    }
    setSetting(tx, 'stock_explained', '1', deps);
  });
}

/** How much more of a material the records have put on an object than lies there. */
class Surplus {
  private readonly quantities = new Map<string, Quantity>();

  at(material: string, place: Place): Quantity {
    return this.quantities.get(`${material} ${place}`) ?? 0;
  }

  add(material: string, place: Place, qty: Quantity): void {
    if (place === null) return;
    this.quantities.set(`${material} ${place}`, roundQty(this.at(material, place) + qty));
  }

  left(): [material: string, objectId: string, qty: Quantity][] {
    return [...this.quantities].flatMap(([key, qty]) => {
      const [material, objectId] = key.split(' ') as [string, string];
      return qty === 0 ? [] : [[material, objectId, qty]];
    });
  }
}

/** Crews' objects get material that no record tells of. */
function ordinaryPlaces(tx: Database) {
  const {object_id, material_id: material, own_qty: own, deleted_at} = materialStock;
  const link = tx.select().from(brigadeLinks).where(eq(brigadeLinks.object_id, object_id));
  const rows = tx
    .select({object: sql<string>`${object_id}`, material, own})
    .from(materialStock)
    .where(and(isNotNull(object_id), isNull(deleted_at), notExists(link)))
    .all();
  return groupBy(rows, row => row.object);
}

// The time of the last change stays: a device that has changed the record since knows better.

/** It may have carried less, if that is what both its ends say. */
function shorten(tx: Database, move: Moved, surplus: Surplus): void {
  const {id, material_id, from, to, asked} = move;
  const tooMuch = to === null ? Infinity : surplus.at(material_id, to);
  const tooLittle = from === null ? Infinity : -surplus.at(material_id, from);
  const by = Math.min(move.qty, tooMuch, tooLittle);
  if (by <= 0) return;
  surplus.add(material_id, to, -by);
  surplus.add(material_id, from, by);
  const qty = roundQty(move.qty - by);
  const gone = qty > 0 ? {} : {deleted_at: sql`${stockMoves.updated_at}`};
  changeRow(tx, stockMoves, id, {...gone, qty, asked_qty: asked});
}

/** Between the object and the warehouse it is open where the material came from. */
function takeElsewhere(tx: Database, writeoff: Used, surplus: Surplus): void {
  const {id, material_id, place, qty, customer} = writeoff;
  const wanted = writeoff.own + surplus.at(material_id, place);
  const own = roundQty(Math.min(Math.max(0, wanted), qty - customer));
  if (own === writeoff.own) return;
  surplus.add(material_id, place, writeoff.own - own);
  changeRow(tx, writeoffs, id, {object_own_qty: own});
}
