import {and, eq, gt} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasLive} from '#/db/has-rows';
import {isRecord, isText, listOf} from '#/db/json-members';
import {writeoffs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {roundQty, usableFor} from '#/domain';
import {isWished, awaitedFromCustomer} from '#/ledger/buying/buy-list';
import {isBrigadeObject} from '#/ledger/crews/links';
import type {Job} from '#/ledger/jobs/jobs';
import {jobResult, waitingReceipts} from '#/ledger/jobs/jobs';
import {boughtAmong} from './bought';
import {perhapsRolls} from './counted-rolls';
import {
  elsewhere,
  lyingAs,
  ON_RECEIPT,
  ON_TELLING,
  pricedElsewhere,
  usedOnObject,
} from './elsewhere';
import {adviceOnLying, lyingInPlaceOf} from './lying-stock';
import type {Material} from './materials';
import {materialForRevert} from './materials';
import type {PlaceId} from './places';
import {availableForObject, placeQty} from './places';
import {usedUpBefore} from './taken-twice';
import type {WriteoffIssue, WriteoffLine, WriteoffMaterial} from './writeoff-warnings';
import {writeoffIssues} from './writeoff-warnings';

/** Whoever has used his own since the customer's came was asked then, and would be every day. */
function hasUsedOwn(db: Database, objectId: string, materialId: string, since: string): boolean {
  const {object_id, material_id, qty, customer_qty, created_at} = writeoffs;
  const isOwn = and(eq(material_id, materialId), gt(qty, customer_qty));
  return hasLive(db, writeoffs, and(eq(object_id, objectId), isOwn, gt(created_at, since)));
}

/** Dowels and the like, of which nothing is left: the user was asked when they ran out, and home goes on to name them. */
export const isKnownToLack = (db: Database, objectId: PlaceId, materialId: string): boolean =>
  placeQty(db, materialId, null).own < 0 &&
  availableForObject(db, materialId, objectId) <= 0 &&
  !isBrigadeObject(db, objectId) &&
  materialForRevert(db, materialId).is_consumable;

/**
 * What deserves a second look in write-offs at a place, by what lies there and behind it. `isTold` knows what was told of
 * purchases that aren't booked yet.
 */
export function issuesOnObject(
  db: Database,
  objectId: PlaceId,
  materials: ReadonlyMap<string, Material>,
  lines: readonly WriteoffLine[],
  isTold?: (material: Pick<Material, 'id' | 'name'>) => boolean,
): WriteoffIssue[] {
  const brigade = isBrigadeObject(db, objectId);
  const used = lines.map(line => line.material_id);
  const unpriced = lines.filter(line => !materials.get(line.material_id)?.avg_price);
  const bought = boughtAmong(
    db,
    unpriced.map(line => line.material_id),
  );
  // On a crew's object nothing can be entered as the customer's.
  const awaited = brigade || !objectId ? [] : awaitedFromCustomer(db, objectId);
  const stock = lines.flatMap(({material_id: id}) => {
    const material = materials.get(id);
    if (!material || isKnownToLack(db, objectId, id)) return [];
    return {
      ...material,
      stock_qty: availableForObject(db, id, objectId),
      customer_on_object: placeQty(db, id, objectId).customer,
      awaited: awaited.some(
        item =>
          isWished(item, [material]) &&
          !(item.done_at && hasUsedOwn(db, objectId!, id, item.done_at)),
      ),
      bought_for_nothing: bought.has(id),
      unkept: material.avg_price <= 0 && material.stock_qty < 0 && !bought.has(id),
      brigade,
      warehouse: !objectId,
    };
  });
  // Only where something is lacking, and once for all of it.
  let waiting: ReturnType<typeof readWaiting> | undefined;
  return writeoffIssues(stock, lines, (material, qty) => {
    if (qty <= material.stock_qty) return pricedElsewhere(db);
    waiting ??= readWaiting(db, objectId);
    const isToBook = waiting.receipts.some(
      ({result_json: read}) => read?.includes(material.id) ?? !material.unkept,
    );
    if (isToBook) return ON_RECEIPT;
    const isOnReceipt = usableFor(material.unit)(material.name, waiting.goods).length > 0;
    const coming = isOnReceipt ? ON_RECEIPT : isTold?.(material) ? ON_TELLING : null;
    return foundFor(db, objectId, {...material, coming}, qty, used);
  });
}

function readWaiting(db: Database, objectId: PlaceId) {
  const receipts = waitingReceipts(db, objectId);
  return {receipts, goods: goodsOn(receipts)};
}

/** As they are called there. */
const goodsOn = (receipts: readonly Job[]): {name: string}[] =>
  receipts.flatMap(job => {
    const read = jobResult(job);
    const items = listOf(isRecord(read) && read.items).filter(isRecord);
    return items.flatMap(({name}) => (isText(name) ? {name} : []));
  });

/** Where the lacking material may be, or what may have been used for it. */
function foundFor(
  db: Database,
  objectId: PlaceId,
  material: WriteoffMaterial & {coming: string | null},
  qty: Quantity,
  used: readonly string[],
): string | null {
  const own = qty - (material.customer_on_object ?? 0);
  const lacking = {...material, lacking: roundQty(qty - material.stock_qty)};
  const found =
    perhapsRolls(db, objectId, material, own) ??
    (objectId && usedUpBefore(db, objectId, lacking)) ??
    elsewhere(db, objectId, lacking);
  if (!objectId) return usedOnObject(db, lacking) ?? found;
  const {own: there, customer} = placeQty(db, material.id, objectId);
  // «Кабель» in a norm is one of the two that are laid there.
  const isAnother = () =>
    lyingInPlaceOf(db, objectId, material).some(
      one => one.where === 'На объекте' && one.qty >= qty,
    );
  if (there + customer > 0 && !isAnother()) return found;
  const asThis = material.brigade ? null : lyingAs(db, objectId, lacking);
  return asThis ?? adviceOnLying(db, objectId, lacking, found, used);
}
