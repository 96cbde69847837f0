import type {SQL} from 'drizzle-orm';
import {and, asc, desc, eq, gte, isNull, lt, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {writeoffs} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import type {Money, Quantity} from '#/domain';
import {formatQty, roundMoney, roundQty} from '#/domain';
import {isOwnerApplying} from '#/ledger/crews/guards';
import {isBrigadeObject} from '#/ledger/crews/links';
import {reserveOf} from '#/ledger/crews/reserve';
import {amountToStore} from '#/ledger/limits';
import type {Material} from '#/ledger/stock/materials';
import {
  materialForRevert,
  saveAverage,
  saveStockBalance,
  stockBalance,
} from '#/ledger/stock/materials';
import type {PlaceId, PlaceQty} from '#/ledger/stock/places';
import {addToPlace, placeQty, samePlace, takeOwn} from '#/ledger/stock/places';
import type {Writeoff} from '#/ledger/stock/writeoff-booking';
import type {Purchase, PurchaseItem} from './purchases';

/** What one version of a purchase brings of one material. */
interface Delivery {
  place: PlaceId;
  part: keyof PlaceQty;
  lines: readonly Pick<PurchaseItem, 'qty' | 'price'>[];
}

/** One material of a purchase as an edit finds it. */
export interface BoughtMaterial {
  material: Material;
  /** What lies at the purchase's place. */
  lying: PlaceQty;
  boughtAt: string;
  delivery: Delivery;
}

function deliveryOf(
  purchase: Purchase,
  items: readonly PurchaseItem[],
  materialId: string,
): Delivery {
  return {
    place: purchase.object_id,
    part: purchase.is_customer_supplied ? 'customer' : 'own',
    lines: items.filter(item => item.material_id === materialId),
  };
}

export function boughtMaterials(
  tx: Database,
  purchase: Purchase,
  items: readonly PurchaseItem[],
): Map<string, BoughtMaterial> {
  const ids = new Set(items.map(item => item.material_id));
  const bought = [...ids].map((id): [string, BoughtMaterial] => [
    id,
    {
      material: materialForRevert(tx, id),
      lying: placeQty(tx, id, purchase.object_id),
      boughtAt: purchase.created_at,
      delivery: deliveryOf(purchase, items, id),
    },
  ]);
  return new Map(bought);
}

function sumQty(quantities: readonly Quantity[]): Quantity {
  return roundQty(quantities.reduce((sum, qty) => sum + qty, 0));
}

function deliveredTo({place, part, lines}: Delivery, to: PlaceId): PlaceQty {
  const qty = samePlace(place, to) ? sumQty(lines.map(line => line.qty)) : 0;
  return {own: 0, customer: 0, [part]: qty};
}

function isSameDelivery(a: Delivery, b: Delivery): boolean {
  const lines = (delivery: Delivery) =>
    delivery.lines
      .map(({qty, price}) => `${qty} × ${price}`)
      .sort()
      .join();
  return samePlace(a.place, b.place) && a.part === b.part && lines(a) === lines(b);
}

/** The write-offs that an edit has to reckon with. */
interface Used {
  since: SQL | undefined;
  /** Their own material, from wherever it came. */
  own: Quantity;
  /** What they took at the purchase's place of the part that it brought. */
  atPlace: Quantity;
}

/**
 * What was written off since the purchase, and before it as long as the stock falls short of what the
 * purchase brought. Of thousands of write-offs only the sums are read.
 */
function usedSince(tx: Database, bought: BoughtMaterial): Used {
  const {material, lying, boughtAt, delivery} = bought;
  const {place, part, lines} = delivery;
  const taken = part === 'own' ? writeoffs.object_own_qty : writeoffs.customer_qty;
  const own = sql`${writeoffs.qty} - ${writeoffs.customer_qty}`;
  const atPlace = sql`case when ${writeoffs.object_id} = ${place} then ${taken} else 0 end`;
  const live = and(eq(writeoffs.material_id, material.id), isNull(writeoffs.deleted_at));
  const later = gte(writeoffs.created_at, boughtAt);
  const sums = tx
    .select({
      own: sql`coalesce(sum(${own}), 0)`.mapWith(roundQty),
      atPlace: sql`coalesce(sum(${atPlace}), 0)`.mapWith(roundQty),
    })
    .from(writeoffs)
    .where(and(live, later))
    .all();
  const used: Used = {since: later, own: 0, atPlace: 0, ...sums[0]};

  // Elsewhere own material makes up for what one place lacks.
  const standsAlone = part === 'customer' || isBrigadeObject(tx, place);
  const brought = sumQty(lines.map(line => line.qty));
  const isShort = () =>
    standsAlone
      ? roundQty(lying[part] + used.atPlace) < brought
      : roundQty(material.stock_qty - material.customer_qty + used.own) < brought;
  if (!isShort()) return used;
  const order = storageOrder(writeoffs);
  const older = tx
    .select({
      created_at: writeoffs.created_at,
      order: order.mapWith(Number),
      own: own.mapWith(Number),
      atPlace: atPlace.mapWith(Number),
    })
    .from(writeoffs)
    .where(and(live, lt(writeoffs.created_at, boughtAt)))
    .orderBy(desc(writeoffs.created_at), desc(order))
    .all();
  for (const writeoff of older) {
    if (!isShort()) break;
    used.own = roundQty(used.own + writeoff.own);
    used.atPlace = roundQty(used.atPlace + writeoff.atPlace);
    const first = sql`(${writeoff.created_at}, ${writeoff.order})`;
    used.since = sql`(${writeoffs.created_at}, ${order}) >= ${first}`;
  }
  return used;
}

/** What those write-offs took at the purchase's place. */
export function usedAtPlace(
  tx: Database,
  bought: ReadonlyMap<string, BoughtMaterial>,
  materialId: string,
): Quantity {
  const before = bought.get(materialId);
  return before ? usedSince(tx, before).atPlace : 0;
}

/** After the new version is posted: puts right what the edit changes for each material of the old one. */
export function settleEdit(
  tx: Database,
  bought: ReadonlyMap<string, BoughtMaterial>,
  {purchase, items}: {purchase: Purchase; items: readonly PurchaseItem[]},
  deps: ServiceDeps,
): void {
  for (const [materialId, before] of bought) {
    const after = deliveryOf(purchase, items, materialId);
    if (isSameDelivery(before.delivery, after)) {
      saveAverage(tx, materialId, before.material.avg_price, deps);
    } else {
      settleMaterial(tx, before, after, deps);
    }
  }
}

function settleMaterial(
  tx: Database,
  before: BoughtMaterial,
  after: Delivery,
  deps: ServiceDeps,
): void {
  const {material, delivery} = before;
  const used = usedSince(tx, before);
  const average = editedAverage(before, after, used.own);
  saveAverage(tx, material.id, average, deps);
  for (const objectId of new Set([delivery.place, after.place])) {
    if (objectId) rebookOnObject(tx, objectId, {before, after, used, average}, deps);
  }
  if (delivery.part === 'own') coverLack(tx, before, deps);
}

/**
 * The average as if the purchase had been entered this way, with all that was used since back in
 * stock. On the way it may fall below zero: only the outcome counts.
 */
function editedAverage(
  {material, delivery}: BoughtMaterial,
  after: Delivery,
  used: Quantity,
): Money {
  let own = roundQty(material.stock_qty - material.customer_qty + used);
  let average: number = material.avg_price;
  for (const {qty, price} of delivery.part === 'own' ? delivery.lines : []) {
    const rest = roundQty(own - qty);
    if (rest > 0) average = (own * average - qty * price) / rest;
    own = rest;
  }
  for (const {qty, price} of after.part === 'own' ? after.lines : []) {
    average = own > 0 ? (own * average + qty * price) / (own + qty) : price;
    own = roundQty(own + qty);
  }
  return Math.max(0, roundMoney(average));
}

interface Rebooking {
  before: BoughtMaterial;
  after: Delivery;
  used: Used;
  average: Money;
}

/**
 * Where the edit changes what lies on an object, the write-offs there take what is new, or give up
 * what is gone. Beyond that they keep their places: what else has come since was not there for them.
 */
function rebookOnObject(
  tx: Database,
  objectId: string,
  {before, after, used, average}: Rebooking,
  deps: ServiceDeps,
): void {
  const {material, boughtAt} = before;
  const was = deliveredTo(before.delivery, objectId);
  const brought = deliveredTo(after, objectId);
  const gained = {own: brought.own - was.own, customer: brought.customer - was.customer};
  if (gained.own === 0 && gained.customer === 0) return;
  const here = tx
    .select()
    .from(writeoffs)
    .where(
      and(
        eq(writeoffs.object_id, objectId),
        // The plus keeps SQLite off the index of the material, which has many times more.
        sql`+${writeoffs.material_id} = ${material.id}`,
        isNull(writeoffs.deleted_at),
        used.since,
      ),
    )
    .orderBy(asc(writeoffs.created_at), desc(storageOrder(writeoffs)))
    .all();
  if (here.length === 0) return;

  const lying = placeQty(tx, material.id, objectId);
  const reserved = reserveOf(tx, objectId, material.id);
  const free = {
    own: sumQty([lying.own, -reserved.own, ...here.map(w => w.object_own_qty)]),
    customer: sumQty([lying.customer, -reserved.customer, ...here.map(w => w.customer_qty)]),
  };
  const crew = isBrigadeObject(tx, objectId);
  const returned = {own: 0, customer: 0};
  for (const writeoff of here) {
    const {customer_qty, object_own_qty} = writeoff;
    // An older write-off was short of just what this purchase then brought.
    const spare = writeoff.created_at < boughtAt ? brought : gained;
    const taken = takeShare(writeoff, free, spare);
    const short = roundQty(customer_qty + object_own_qty - taken.customer - taken.own);
    if (crew && short > 0) {
      if (!isOwnerApplying()) throw shortOnCrewObject(material, here, short);
      taken.own = roundQty(taken.own + short);
    }
    if (taken.customer === customer_qty && taken.own === object_own_qty) continue;
    returned.customer += customer_qty - taken.customer;
    returned.own += object_own_qty - taken.own;
    tx.update(writeoffs)
      .set({
        customer_qty: taken.customer,
        object_own_qty: taken.own,
        cost: rebookedCost(material, writeoff, taken.customer, average),
        updated_at: deps.now(),
      })
      .where(eq(writeoffs.id, writeoff.id))
      .run();
  }
  addToPlace(tx, material.id, objectId, returned, deps);
  addToPlace(tx, material.id, null, {own: -roundQty(returned.customer + returned.own)}, deps);
  const stock = stockBalance(materialForRevert(tx, material.id));
  const customerQty = roundQty(stock.customerQty + returned.customer);
  saveStockBalance(tx, material.id, {...stock, customerQty}, deps);
}

/** What a write-off takes on its object: what it held, more of what is spare, no more than is free. */
function takeShare(writeoff: Writeoff, free: PlaceQty, spare: PlaceQty): PlaceQty {
  const take = (part: keyof PlaceQty, needed: Quantity, held: Quantity) => {
    const most = Math.min(needed, held + Math.max(0, spare[part]), free[part]);
    const taken = roundQty(Math.max(0, most));
    spare[part] -= Math.max(0, taken - held);
    free[part] -= taken;
    return taken;
  };
  const {qty, customer_qty, object_own_qty} = writeoff;
  const customer = take('customer', qty, customer_qty);
  const givenUp = Math.max(0, customer_qty - customer);
  return {customer, own: take('own', qty - customer, object_own_qty + givenUp)};
}

function shortOnCrewObject(
  {name, unit}: Material,
  writtenOff: readonly Writeoff[],
  short: Quantity,
): DomainError {
  const total = formatQty(sumQty(writtenOff.map(writeoff => writeoff.qty)));
  return new DomainError(
    `Сначала уменьшите списания: уже списано ${total} ${unit} «${name}», ` +
      `после правки закупки на объекте бригады не хватит ${formatQty(short)} ${unit}`,
  );
}

/** Own material keeps the price at which it was written off. */
function rebookedCost(
  material: Material,
  {qty, customer_qty, cost}: Writeoff,
  customer: Quantity,
  average: Money,
): Money {
  if (customer === customer_qty) return cost;
  if (material.is_reusable) return 0;
  const ownBefore = roundQty(qty - customer_qty);
  const price = ownBefore > 0 ? cost / ownBefore : average;
  return amountToStore(Math.round(roundQty(qty - customer) * price));
}

/** What the purchase's place now owes has gone on to others: the warehouse, then the fullest objects. */
function coverLack(
  tx: Database,
  {material, lying, delivery: {place}}: BoughtMaterial,
  deps: ServiceDeps,
): void {
  if (isBrigadeObject(tx, place)) return;
  const lack = roundQty(Math.min(0, lying.own) - placeQty(tx, material.id, place).own);
  if (lack <= 0) return;
  addToPlace(tx, material.id, place, {own: lack}, deps);
  takeOwn(tx, material.id, place, lack, deps);
}
