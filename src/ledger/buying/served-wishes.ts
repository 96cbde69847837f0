import type {SQL} from 'drizzle-orm';
import {and, desc, eq, exists, gte, isNotNull, isNull, lt, or, sql} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {sideStamp} from '#/db/deps';
import {findRow} from '#/db/find-row';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {buyItems, materials, purchaseItems, purchases} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {countsAs, isAboutSame, roundQty} from '#/domain';
import {jobsAnswered} from '#/ledger/jobs/jobs';
import {timeOfTouch} from '#/ledger/trash/versions';
import {
  BY_DAY,
  buyRows,
  cardWanted,
  deleteBuyItem,
  getBuyItem,
  isOpen,
  onlyCalled,
  setBuyDone,
} from './buy-list';
import type {PurchaseInput, PurchaseLine} from './purchases';
import {materialOf} from './same-purchase';

/**
 * Gives what the purchase brought to the items that wait for it, in the transaction that records it: to the
 * one it was entered for, then to those of its object, then to the others.
 */
export function closeBuyByPurchase(
  db: Database,
  purchaseId: string,
  deps: ServiceDeps,
  {buy_item_id: enteredFor, items}: Partial<PurchaseInput> = {},
): void {
  const isEnteredFor = and(eq(buyItems.id, enteredFor ?? ''), isNull(buyItems.deleted_at));
  const item = db.select().from(buyItems).where(isEnteredFor).get();
  const isTicked = Boolean(item?.done_at && !item.done_purchase_id);
  // The user ticked it off before the purchase was recorded: that is still the one that brought it.
  if (item && isTicked) setBuyDone(db, item.id, false, deps);
  knowByName(db, purchaseId, deps, undefined, items);
  giveOut(db, purchaseId, deps, {first: item ? [item.id] : []});
  const left = item && getBuyItem(db, item.id);
  if (!left || left.done_at) return;
  if (!isTicked && boughtQty(db, purchaseId).has(left.material_id ?? '')) return;
  // Less of it or something else was bought, which the user has taken for enough.
  setBuyDone(db, left.id, true, deps, purchaseId);
}

/**
 * What another device has bought also serves what was wanted for no object by then, of which that one knows nothing.
 */
export function closeUnplacedBuy(tx: Database, purchaseId: string, deps: ServiceDeps): void {
  const {created_at, deleted_at} = purchaseOf(tx, purchaseId);
  if (deleted_at) return;
  const left = notGivenOut(tx, purchaseId);
  const among = and(isNull(buyItems.object_id), lt(buyItems.created_at, created_at));
  giveOut(tx, purchaseId, deps, {first: [], among, left});
}

/** What the purchase has brought for nobody's wish. */
function notGivenOut(tx: Database, purchaseId: string): Map<string, Quantity> {
  const served = tx
    .select()
    .from(buyItems)
    .where(and(eq(buyItems.done_purchase_id, purchaseId), isNull(buyItems.deleted_at)))
    .all();
  const left = boughtQty(tx, purchaseId);
  for (const {material_id, qty} of served) {
    const rest = left.get(material_id ?? '');
    if (rest !== undefined) left.set(material_id!, roundQty(Math.max(0, rest - (qty ?? 0))));
  }
  return left;
}

/**
 * Of two cards that become one, what was bought under the one name serves what was wanted under the other. What the
 * user has written since stays open.
 */
export function joinBuy(tx: Database, keepId: string, dropId: string, deps: ServiceDeps): void {
  const {material_id, updated_at} = buyItems;
  const isWanted = and(isOpen, isOneOf(material_id, [keepId, dropId]));
  const wanted = tx.select({id: buyItems.id, updated_at}).from(buyItems).where(isWanted).all();
  tx.update(buyItems)
    .set({material_id: keepId, updated_at: timeOfTouch(buyItems, deps.now())})
    .where(eq(material_id, dropId))
    .run();
  if (wanted.length > 0) serveByLater(tx, wanted, deps);
}

/** Gives the items what was bought since they were written, or told; `since`: only what was entered or changed from then on. */
export function serveByLater(
  tx: Database,
  wanted: readonly {id: string; updated_at: string}[],
  deps: ServiceDeps,
  since = wanted.map(item => item.updated_at).sort()[0] ?? '',
): void {
  const {id, created_at, updated_at, llm_raw, deleted_at} = purchases;
  const isWanted = isOneOf(
    buyItems.id,
    wanted.map(item => item.id),
  );
  const {material_id, purchase_id} = purchaseItems;
  // Books of years have thousands of purchases, of which few brought the material.
  const mayServe = tx
    .select({id: purchase_id})
    .from(purchaseItems)
    .innerJoin(buyItems, or(isNull(buyItems.material_id), eq(buyItems.material_id, material_id)))
    .where(and(eq(purchase_id, id), isWanted));
  const later = tx
    .select({id, created_at, llm_raw})
    .from(purchases)
    .where(and(gte(updated_at, since), isNull(deleted_at), exists(mayServe)))
    .orderBy(created_at)
    .all();
  const jobs = jobsAnswered(tx, later);
  for (const purchase of later) {
    // A receipt that was photographed at noon may be booked in the evening.
    const boughtAt = jobs.get(purchase.llm_raw)?.at(-1)?.created_at ?? purchase.created_at;
    const before = wanted.filter(item => item.updated_at < boughtAt).map(item => item.id);
    if (before.length === 0) continue;
    const among = isOneOf(buyItems.id, before);
    knowByName(tx, purchase.id, deps, among);
    giveOut(tx, purchase.id, deps, {first: [], among, left: notGivenOut(tx, purchase.id)});
  }
}

/**
 * «Скотч» was wanted before there was a card of it, and «Скотч малярный 48 мм» has come. Where the card counts it
 * otherwise, whatever came to its place will do.
 */
function knowByName(
  tx: Database,
  purchaseId: string,
  deps: ServiceDeps,
  among?: SQL,
  lines: readonly PurchaseLine[] = [],
): string[] {
  const {is_customer_supplied, object_id: place} = purchaseOf(tx, purchaseId);
  const {id, name, unit, created_at} = materials;
  const cards = tx
    .selectDistinct({id, name, unit, created_at})
    .from(purchaseItems)
    .innerJoin(materials, eq(id, purchaseItems.material_id))
    .where(eq(purchaseItems.purchase_id, purchaseId))
    .all();
  const printed = lines.flatMap(({material_id, written_name}) => {
    const card = cards.find(({id}) => id === material_id);
    return card && written_name ? {...card, name: written_name} : [];
  });
  const nameless = buyRows(tx, and(isOpen, isNull(buyItems.material_id), among)).all();
  const waiting = nameless.filter(({who, object_id}) => {
    const isItsPlace = object_id === place;
    return is_customer_supplied
      ? who === 'customer' && isItsPlace
      : who === 'self' && (isItsPlace || !place || !object_id);
  });
  const known: string[] = [];
  for (const item of waiting) {
    const {id, name, qty, unit, note: own} = item;
    const called = cardWanted(name, cards);
    // Where there was a card of the shorter name, something else was wanted.
    const isShorter = (card: (typeof cards)[number]) =>
      card.created_at > item.created_at && onlyCalled(card.name, waiting) === item;
    const card = called ?? cardWanted(name, printed) ?? cards.find(isShorter);
    if (!card) continue;
    if (qty === null || unit === null || countsAs(unit, card.unit)) {
      // The item goes by the name of its card from now on, and only the paper says «серая».
      const note = called ? own : [name, own].filter(Boolean).join(', ');
      const served = {material_id: card.id, unit: card.unit, note};
      changeRow(tx, buyItems, id, {...served, updated_at: deps.now()});
      known.push(id);
    } else setBuyDone(tx, id, true, deps, purchaseId);
  }
  return known;
}

/** The purchase goes, and what it brought is wanted again. */
export function reopenBuy(tx: Database, purchaseId: string, deps: ServiceDeps): void {
  reopen(tx, purchaseId, deps);
  serveByOthers(tx, purchaseId, deps);
}

/**
 * What was entered twice isn't wanted once one of the two is deleted. Earlier purchases had their turn: the user may have
 * opened the item again since.
 */
function serveByOthers(tx: Database, purchaseId: string, deps: ServiceDeps): void {
  const {id, created_at, done_purchase_id} = buyItems;
  const open = tx
    .select({id, updated_at: created_at})
    .from(buyItems)
    .where(and(isOpen, eq(done_purchase_id, purchaseId)))
    .all();
  if (open.length > 0) serveByLater(tx, open, deps, purchaseOf(tx, purchaseId).created_at);
}

function reopen(tx: Database, purchaseId: string, deps: ServiceDeps): void {
  const isBrought = and(eq(buyItems.done_purchase_id, purchaseId), isNotNull(buyItems.done_at));
  const brought = tx
    .select()
    .from(buyItems)
    .where(and(isBrought, isNull(buyItems.deleted_at)));
  for (const item of brought.all()) {
    // It goes on naming the purchase, of which an edit or a restore may make another.
    const open = {done_at: null, done_purchase_id: purchaseId, updated_at: deps.now()};
    const rest = restOf(tx, item);
    if (rest) {
      changeRow(tx, buyItems, rest.id, {...open, qty: roundQty(rest.qty! + item.qty!)});
      deleteBuyItem(tx, item.id, deps);
    } else {
      changeRow(tx, buyItems, item.id, open);
    }
  }
}

type EarlierPurchase = Pick<
  typeof purchases.$inferSelect,
  'id' | 'created_at' | 'object_id' | 'is_customer_supplied'
>;

/** An edit has put new purchases in the place of old ones: only what they bring anew is given out anew. */
export function followInBuy(
  tx: Database,
  olds: readonly EarlierPurchase[],
  newIds: readonly string[],
  deps: ServiceDeps,
): void {
  const [old] = olds;
  if (olds.length === 1 && newIds.every(newId => bringsSame(tx, old!, newId))) {
    const [done_purchase_id] = newIds;
    tx.update(buyItems)
      .set({done_purchase_id, updated_at: deps.now()})
      .where(and(eq(buyItems.done_purchase_id, old!.id), isNull(buyItems.deleted_at)))
      .run();
    return;
  }
  for (const {id} of olds) reopen(tx, id, deps);
  closeBuyAgain(tx, olds, newIds, deps);
  for (const {id} of olds) serveByOthers(tx, id, deps);
}

function bringsSame(tx: Database, old: EarlierPurchase, newId: string): boolean {
  const isThere = and(
    eq(purchases.id, newId),
    sql`${purchases.object_id} IS ${old.object_id}`,
    eq(purchases.is_customer_supplied, old.is_customer_supplied),
  );
  const [before, now] = [boughtQty(tx, old.id), boughtQty(tx, newId)];
  const isAsMuch = [...now].every(([material, qty]) => before.get(material) === qty);
  return isAsMuch && now.size === before.size && hasAny(tx, purchases, isThere);
}

/**
 * Gives out what an edit or a restore has made of earlier purchases: to the items that they had served, and
 * to others only if nobody has written them since, or what the user has opened again would close.
 */
export function closeBuyAgain(
  tx: Database,
  olds: readonly Pick<EarlierPurchase, 'id' | 'created_at'>[],
  newIds: readonly string[],
  deps: ServiceDeps,
): void {
  const first = olds.flatMap(({id}) => {
    const bought = boughtQty(tx, id);
    const served = tx
      .select({id: buyItems.id, material: buyItems.material_id})
      .from(buyItems)
      .where(and(isOpen, eq(buyItems.done_purchase_id, id)))
      .all();
    for (const item of served) {
      // It was content with something else, and is so again.
      if (!bought.has(item.material ?? '')) setBuyDone(tx, item.id, true, deps, newIds[0]);
    }
    return served.map(item => item.id);
  });
  const [writtenBefore] = olds.map(({created_at}) => created_at).sort();
  for (const newId of newIds) {
    const known = knowByName(tx, newId, deps, lt(buyItems.updated_at, writtenBefore ?? ''));
    giveOut(tx, newId, deps, {first: [...first, ...known], writtenBefore});
  }
}

type StoredItem = typeof buyItems.$inferSelect;

/** What is still open of an item of which a purchase has brought this part. */
function restOf(tx: Database, part: StoredItem): StoredItem | undefined {
  if (part.qty === null) return undefined;
  const isSameItem = and(
    eq(buyItems.created_at, part.created_at),
    eq(buyItems.material_id, part.material_id ?? ''),
    eq(buyItems.who, part.who),
    isFor(part.object_id),
  );
  return tx
    .select()
    .from(buyItems)
    .where(and(isOpen, isSameItem, isNotNull(buyItems.qty)))
    .get();
}

const isFor = (place: string | null) => sql`${buyItems.object_id} IS ${place}`;

interface Order {
  /** The items that are served before all others, whoever was to bring them. */
  first: readonly string[];
  /** When the others were written at the latest. */
  writtenBefore?: string;
  /** The only ones that are served. */
  among?: SQL;
  /** What others have left of it. */
  left?: Map<string, Quantity>;
}

function giveOut(
  db: Database,
  purchaseId: string,
  deps: ServiceDeps,
  {first, writtenBefore, among, left = boughtQty(db, purchaseId)}: Order,
): void {
  const {is_customer_supplied, object_id: place} = purchaseOf(db, purchaseId);
  const isFirst = isOneOf(buyItems.id, first);
  const isNext = and(
    eq(buyItems.who, is_customer_supplied ? 'customer' : 'self'),
    writtenBefore ? lt(buyItems.updated_at, writtenBefore) : undefined,
  );
  // What a customer brings serves only the object that he brings it to.
  const isServed = and(or(isFirst, isNext), or(eq(buyItems.who, 'self'), isFor(place)));
  // The place may be what an edit has corrected.
  const nearest = [desc(isFirst), desc(isFor(place))];
  const waiting = db
    .select()
    .from(buyItems)
    .where(and(isOpen, isOneOf(buyItems.material_id, [...left.keys()]), isServed, among))
    .orderBy(...(writtenBefore ? nearest.reverse() : nearest), ...BY_DAY)
    .all();

  const now = deps.now();
  const done = {done_at: now, done_purchase_id: purchaseId, updated_at: now};
  for (const item of waiting) {
    const {id, material_id, qty, object_id, created_at} = item;
    const rest = left.get(material_id!) ?? 0;
    // Nobody has said how much: whatever came to its place will do.
    const isContent = qty === null && object_id === place;
    if (rest === 0 && !isContent) continue;
    left.set(material_id!, roundQty(Math.max(0, rest - (qty ?? 0))));
    if (qty === null || isEnough(rest, qty)) {
      changeRow(db, buyItems, id, done);
    } else {
      // The part that came is an item of its own, as old as the one that waits on.
      const part = {...item, ...sideStamp(deps), created_at, qty: rest, ...done};
      db.insert(buyItems).values(part).run();
      changeRow(db, buyItems, id, {qty: roundQty(qty - rest), updated_at: now});
    }
  }
}

/** Nine skirting boards of 2,2 m are the twenty metres that were wanted. */
const isEnough = (came: Quantity, wanted: Quantity): boolean =>
  came >= wanted || (wanted - came < 1 && isAboutSame(wanted, came));

const purchaseOf = (db: Database, id: string) => findRow(db, purchases, id)!;

/** What the purchase has brought, or had before it was deleted with its lines. */
function boughtQty(db: Database, purchaseId: string): Map<string, Quantity> {
  const isIts = eq(purchaseItems.purchase_id, purchaseId);
  return materialOf(db.select().from(purchaseItems).where(isIts).all());
}
