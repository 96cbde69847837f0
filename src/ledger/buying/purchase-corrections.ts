import {and, eq, isNull, ne, or} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {materialStock, writeoffs} from '#/db/schema/ledger';
import {qtyWithUnit, roundQty} from '#/domain';
import {isOwnerApplying} from '#/ledger/crews/guards';
import {brigadeObjectIds} from '#/ledger/crews/links';
import {reserveOf} from '#/ledger/crews/reserve';
import type {Material} from '#/ledger/stock/materials';
import {materialForRevert, saveStockBalance} from '#/ledger/stock/materials';
import {addToPlace} from '#/ledger/stock/places';
import {readHistories} from './material-history';
import type {Purchase, PurchaseItem} from './purchases';
import type {Corrected, Delivery, Ground, Place, Places, StockEvent} from './stock-replay';
import {replay} from './stock-replay';

/** A version of a purchase; an edit replaces one by another, a split by two. */
export interface Version {
  purchase: Purchase;
  items: readonly PurchaseItem[];
}

type Cards = ReadonlyMap<string, Material>;

/** The cards of these materials, as they are before a new version is posted. */
export function cardsBefore(tx: Database, materialIds: readonly string[]): Cards {
  return new Map([...new Set(materialIds)].map(id => [id, materialForRevert(tx, id)]));
}

/** One material of a purchase that is corrected. */
interface Change {
  card: Material;
  was: Delivery[];
  is: Delivery[];
}

function deliveries(versions: readonly Version[], materialId: string): Delivery[] {
  return versions.flatMap(({purchase, items}) =>
    items
      .filter(item => item.material_id === materialId)
      .map(({qty, price}) => ({
        place: purchase.object_id,
        part: purchase.is_customer_supplied ? 'customer' : 'own',
        qty,
        price,
      })),
  );
}

function isSame({was, is}: Change): boolean {
  const lines = (all: readonly Delivery[]) =>
    all
      .map(({place, part, qty, price}) => `${place} ${part} ${qty} ${price}`)
      .sort()
      .join();
  return lines(was) === lines(is);
}

/**
 * Makes the books what they would be had the purchase `was` been entered in the first place as what
 * it `is` now, which is posted already. A material that it leaves as it was keeps all as it is.
 */
export function correctStock(
  tx: Database,
  cards: Cards,
  was: Version,
  is: readonly Version[],
  deps: ServiceDeps,
): void {
  const changes = [...cards].map(([id, card]): Change => {
    return {card, was: deliveries([was], id), is: deliveries(is, id)};
  });
  const changed = changes.filter(change => !isSame(change));
  for (const {card, is: posted} of changes.filter(isSame)) {
    for (const {place, part, qty} of posted) {
      addToPlace(tx, card.id, place, {[part]: -qty}, deps);
    }
    saveCard(tx, card, {own: 0, customer: 0, average: card.avg_price}, deps);
  }
  if (changed.length === 0) return;

  const at = was.purchase.created_at;
  const ids = changed.map(({card}) => card.id);
  const versions = [was, ...is].map(({purchase}) => purchase.id);
  const histories = readHistories(tx, ids, at, versions);
  for (const change of changed) {
    const {card} = change;
    const {events, startAverage} = histories.get(card.id)!;
    const found = placesOf(tx, card.id);
    const places = without(found, change.is);
    const {is_reusable: isReusable, avg_price: average} = card;
    const history = {isReusable, places, average, startAverage, events};
    const corrected = replay(history, {at, ...change}, groundOf(tx, card.id));
    if (corrected.short && !isOwnerApplying()) {
      throw shortOnCrewObject(card, events, corrected.short);
    }
    saveWriteoffs(tx, corrected.writeoffs, deps);
    savePlaces(tx, card.id, found, corrected.places, deps);
    const [before, after] = [totalOf(places), totalOf(corrected.places)];
    const own = after.own - before.own;
    const customer = after.customer - before.customer;
    saveCard(tx, card, {own, customer, average: corrected.average}, deps);
  }
}

function placesOf(tx: Database, materialId: string): Places {
  const rows = tx
    .select({
      place: materialStock.object_id,
      own: materialStock.own_qty,
      customer: materialStock.customer_qty,
    })
    .from(materialStock)
    .where(
      and(
        eq(materialStock.material_id, materialId),
        isNull(materialStock.deleted_at),
        // Most of the objects of many years are cleared.
        or(ne(materialStock.own_qty, 0), ne(materialStock.customer_qty, 0)),
      ),
    )
    .all();
  return new Map(rows.map(({place, ...lying}) => [place, lying]));
}

const NOTHING = {own: 0, customer: 0};

function without(found: Places, posted: readonly Delivery[]): Places {
  const places = new Map(found);
  for (const {place, part, qty} of posted) {
    const lying = places.get(place) ?? NOTHING;
    places.set(place, {...lying, [part]: roundQty(lying[part] - qty)});
  }
  return places;
}

function totalOf(places: Places) {
  const total = {own: 0, customer: 0};
  for (const {own, customer} of places.values()) {
    total.own += own;
    total.customer += customer;
  }
  return total;
}

function groundOf(tx: Database, materialId: string): Ground {
  const crewObjects = brigadeObjectIds(tx);
  const reserves = new Map<Place, ReturnType<typeof reserveOf>>();
  return {
    isCrewObject: place => place !== null && crewObjects.has(place),
    reserved(place) {
      const reserve = reserves.get(place) ?? reserveOf(tx, place, materialId);
      reserves.set(place, reserve);
      return reserve;
    },
  };
}

function shortOnCrewObject(
  {name, unit}: Material,
  events: readonly StockEvent[],
  short: NonNullable<Corrected['short']>,
): DomainError {
  const total = events.reduce((sum, event) => {
    if (event.kind !== 'used' || event.at < short.since) return sum;
    const {object_id, deleted_at, qty} = event.writeoff;
    return object_id === short.place && !deleted_at ? sum + qty : sum;
  }, 0);
  return new DomainError(
    `Сначала уменьшите списания: уже списано ${qtyWithUnit(total, unit)} «${name}», ` +
      `после правки закупки на объекте бригады не хватит ${qtyWithUnit(short.qty, unit)}`,
  );
}

function saveWriteoffs(tx: Database, changed: Corrected['writeoffs'], deps: ServiceDeps): void {
  if (changed.length === 0) return;
  const updated_at = deps.now();
  for (const {id, ...columns} of changed) {
    tx.update(writeoffs)
      .set({...columns, updated_at})
      .where(eq(writeoffs.id, id))
      .run();
  }
}

function savePlaces(
  tx: Database,
  materialId: string,
  found: Places,
  right: Places,
  deps: ServiceDeps,
): void {
  for (const [place, {own, customer}] of right) {
    const lying = found.get(place) ?? NOTHING;
    const change = {own: roundQty(own - lying.own), customer: roundQty(customer - lying.customer)};
    addToPlace(tx, materialId, place, change, deps);
  }
}

/** The card as it was, with what has come and gone since. */
function saveCard(
  tx: Database,
  card: Material,
  {own, customer, average}: {own: number; customer: number; average: number},
  deps: ServiceDeps,
): void {
  const stock = {
    qty: roundQty(card.stock_qty + own + customer),
    customerQty: roundQty(card.customer_qty + customer),
    avgPrice: average,
  };
  saveStockBalance(tx, card.id, stock, deps);
}
