/*
 * Reads a price list as rows for the bulk editor and writes the lines chosen from them. Both kinds
 * of list, an object's and the default one, come through bulkRows; applyBulk reads those rows
 * again inside its transaction and compares them with what the lines say before it writes. A
 * change of default prices also leaves old and new prices in the settings, and the next reading
 * takes each row's base from there.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {jsonList} from '#/db/json-list';
import {getSetting, setJsonSetting} from '#/db/settings';
import type {Money} from '#/domain';
import {assertNotBrigadePrice} from '#/ledger/crews/links';
import type {PriceLine} from '#/ledger/prices/object-price-list';
import {listObjectPrice, setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import type {PriceUpdate} from '#/ledger/prices/work-types';
import {listWorkTypes, setWorkTypePrice} from '#/ledger/prices/work-types';
import type {BulkLine, BulkRow} from './price-ops';
import {MAX_BULK_PRICE} from './price-ops';

const REPLACED = 'replaced_prices';

export const STALE = (name: string) =>
  `Цена «${name}» изменилась, пока вы смотрели. Посчитайте заново.`;

export function objectBulkRows(price: readonly PriceLine[]): BulkRow[] {
  return price.map(line => ({
    key: line.object_work_id,
    workTypeId: line.work_type_id,
    objectWorkId: line.object_work_id,
    name: line.name,
    unit: line.unit,
    price: line.price,
    base: line.default_price,
  }));
}

type Replaced = [workTypeId: string, prices: {old: Money; now: Money}];

/** What changes of many default prices at once have replaced: a percent that was taken by mistake has no way back. */
const replacedPrices = (db: Database) =>
  new Map(jsonList(getSetting(db, REPLACED)).filter(Array.isArray) as Replaced[]);

function defaultBulkRows(db: Database): BulkRow[] {
  const replaced = replacedPrices(db);
  return listWorkTypes(db).map(({id, name, unit, default_price: price}) => {
    const before = replaced.get(id);
    // The old price counts only while the bulk change still stands: after {old: 500, now: 550}, a
    // price of 550 gets base 500, but one edited since to 600 gets null.
    const base = before?.now === price ? before.old : null;
    return {key: id, workTypeId: id, objectWorkId: null, name, unit, price, base};
  });
}

/** The price list of the object; without one, the default price list. */
export function bulkRows(db: Database, objectId: string | null): BulkRow[] {
  return objectId === null ? defaultBulkRows(db) : objectBulkRows(listObjectPrice(db, objectId));
}

/** Writes the ticked lines, or none when a price has changed since the user looked at them. */
export function applyBulk(
  db: Database,
  objectId: string | null,
  lines: readonly BulkLine[],
  deps: ServiceDeps,
): PriceUpdate[] {
  assertNotBrigadePrice(db, objectId);
  const wanted = new Map<string, BulkLine>();
  for (const line of lines) {
    const key = line.objectWorkId ?? line.workTypeId;
    // Unticked and unchanged lines drop out; when a key comes twice, the first line that passes
    // wins.
    if (line.on && line.to !== line.from && !wanted.has(key)) wanted.set(key, line);
  }
  if (wanted.size === 0) throw new DomainError('Отметьте строки, которые изменить');

  return db.transaction(tx => {
    const current = new Map(bulkRows(tx, objectId).map(row => [row.key, row]));
    const updates = [...wanted].flatMap(([key, {name, workTypeId, from, to}]) => {
      const row = current.get(key);
      // A work that is gone gives undefined here, which differs from the expected price, so it is
      // refused as stale too.
      if (row?.price !== from || row.workTypeId !== workTypeId) throw new DomainError(STALE(name));
      // Written as a negation so that NaN is refused as well.
      if (!(to > 0 && to <= MAX_BULK_PRICE)) {
        throw new DomainError(`Цена «${name}» вне диапазона`);
      }
      if (row.objectWorkId) {
        setObjectWorkPrice(tx, row.objectWorkId, to, deps);
        // The empty array adds nothing to updates, so only default prices are returned and
        // recorded.
        return [];
      }
      setWorkTypePrice(tx, workTypeId, to, deps);
      return {work_type_id: workTypeId, name: row.name, old_price: from, price: to};
    });
    const replaced = replacedPrices(tx);
    for (const {work_type_id, old_price: old, price: now} of updates) {
      replaced.set(work_type_id, {old, now});
    }
    // Works outside this change keep their earlier record. The map is stored as pairs, the shape
    // that replacedPrices reads back.
    if (updates.length > 0) setJsonSetting(tx, REPLACED, [...replaced], deps);
    return updates;
  });
}
