import type {SQL} from 'drizzle-orm';
import {
  and,
  asc,
  desc,
  eq,
  exists,
  gt,
  gte,
  isNotNull,
  isNull,
  lt,
  not,
  notExists,
  or,
  sql,
} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {sideStamp, stamp} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findRow} from '#/db/find-row';
import {hasAny} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {buyItems, materials, objects, purchaseItems, purchases} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {holdsWords, roundQty, searchedWords, similarMaterials, countsAs} from '#/domain';
import {jobsAnswered} from '#/ledger/jobs/jobs';
import {dayToStore, qtyToStore} from '#/ledger/limits';
import {placeToStore} from '#/ledger/objects/place-to-store';
import {RUNS_LOW} from '#/ledger/stock/materials';
import {timeOfTouch} from '#/ledger/trash/versions';
import type {PurchaseInput, PurchaseLine} from './purchases';
import {materialOf} from './same-purchase';

/** The user buys it, or the customer brings it to the object. */
export type BuySide = 'self' | 'customer';

export const BUY_SIDES: readonly {value: BuySide; label: string}[] = [
  {value: 'self', label: 'Куплю сам'},
  {value: 'customer', label: 'Привезёт заказчик'},
];

export interface BuyItemInput {
  name: string;
  material_id?: string | null;
  qty?: Quantity | null;
  unit?: string | null;
  object_id?: string | null;
  who: BuySide;
  due_date?: string | null;
  note?: string | null;
}

function buyColumns(db: Database, item: BuyItemInput) {
  const {material_id, qty = null, object_id, who} = item;
  const name = item.name.trim();
  if (!name && !material_id) {
    throw new DomainError('Что купить? Выберите материал или напишите название');
  }
  if (qty !== null && !(qty > 0)) throw new DomainError('Количество должно быть больше нуля');
  if (who === 'customer' && !object_id) {
    throw new DomainError('Привезёт заказчик - выберите объект');
  }
  const material = material_id ? liveMaterial(db, material_id) : null;
  return {
    name: name || (material?.name ?? ''),
    material_id: material_id || null,
    qty: qty === null ? null : qtyToStore(qty),
    unit: material ? material.unit : item.unit?.trim() || null,
    object_id: placeToStore(db, object_id),
    who,
    due_date: item.due_date ? dayToStore(item.due_date) : null,
    note: item.note?.trim() || null,
  };
}

function liveMaterial(db: Database, materialId: string): {name: string; unit: string} {
  const material = db
    .select({name: materials.name, unit: materials.unit})
    .from(materials)
    .where(and(eq(materials.id, materialId), isNull(materials.deleted_at)))
    .get();
  if (!material) throw new DomainError('Материал удалён');
  return material;
}

export function addBuyItem(db: Database, item: BuyItemInput, deps: ServiceDeps): string {
  const columns = buyColumns(db, item);
  const row = {...stamp(deps), ...columns};
  db.insert(buyItems).values(row).run();
  return row.id;
}

export function updateBuyItem(
  db: Database,
  itemId: string,
  item: BuyItemInput,
  deps: ServiceDeps,
): void {
  if (!getBuyItem(db, itemId)) throw new DomainError('Позиция уже убрана из списка');
  changeRow(db, buyItems, itemId, {...buyColumns(db, item), updated_at: deps.now()});
}

/** `purchaseId`: the purchase that brought the item. */
export function setBuyDone(
  db: Database,
  itemId: string,
  done: boolean,
  deps: ServiceDeps,
  purchaseId: string | null = null,
): void {
  const now = deps.now();
  changeRow(db, buyItems, itemId, {
    done_at: done ? now : null,
    done_purchase_id: done ? purchaseId : null,
    updated_at: now,
  });
}

export function deleteBuyItem(db: Database, itemId: string, deps: ServiceDeps): void {
  const now = deps.now();
  changeRow(db, buyItems, itemId, {deleted_at: now, updated_at: now});
}

/** Nothing is wanted for a deleted object, until it is back. */
const isForDeleted = sql`coalesce(${buyItems.object_id} IN (
  SELECT ${objects.id} FROM ${objects} WHERE ${objects.deleted_at} IS NOT NULL), 0)`;

const isOpen = and(isNull(buyItems.done_at), isNull(buyItems.deleted_at), not(isForDeleted));

function buyRows(db: Database, condition: SQL | undefined) {
  return db
    .select({
      id: buyItems.id,
      // The stored name is that of the time of writing.
      name: sql<string>`coalesce(${materials.name}, ${buyItems.name})`,
      material_id: buyItems.material_id,
      qty: buyItems.qty,
      unit: buyItems.unit,
      object_id: buyItems.object_id,
      object_name: objects.name,
      who: buyItems.who,
      due_date: buyItems.due_date,
      note: buyItems.note,
      done_at: buyItems.done_at,
    })
    .from(buyItems)
    .leftJoin(objects, eq(objects.id, buyItems.object_id))
    .leftJoin(materials, eq(materials.id, buyItems.material_id))
    .where(condition);
}

export type BuyRow = NonNullable<ReturnType<typeof getBuyItem>>;

export function getBuyItem(db: Database, itemId: string) {
  return buyRows(db, and(eq(buyItems.id, itemId), isNull(buyItems.deleted_at))).get() ?? null;
}

/** The next due first; those without a date last. */
const BY_DAY = [isNull(buyItems.due_date), asc(buyItems.due_date), asc(buyItems.created_at)];

export function listOpenBuy(db: Database): BuyRow[] {
  return buyRows(db, isOpen)
    .orderBy(...BY_DAY)
    .all();
}

/** What was wanted at that moment or later, though it may have been bought by now; that comes last. */
export function wantedSince(db: Database, moment: string): BuyRow[] {
  const {deleted_at, done_at} = buyItems;
  const isWanted = or(isNull(done_at), gt(done_at, moment));
  return buyRows(db, and(isNull(deleted_at), not(isForDeleted), isWanted))
    .orderBy(done_at)
    .all();
}

/**
 * What the customer brings to the object; ticked off alone, it is in the books of nobody until a purchase of his is
 * entered.
 */
export function leftToCustomer(db: Database, objectId: string): BuyRow[] {
  const {object_id, deleted_at, done_at, done_purchase_id, who} = buyItems;
  const isUnentered = or(isNull(done_at), isNull(done_purchase_id));
  const isHis = and(eq(who, 'customer'), eq(object_id, objectId));
  const left = buyRows(db, and(isHis, isNull(deleted_at), isUnentered)).all();
  if (left.every(item => item.done_at === null)) return left;
  const isBrought = and(
    eq(purchases.object_id, objectId),
    eq(purchases.is_customer_supplied, true),
  );
  const brought = db
    .select({id: materials.id, name: materials.name, at: purchases.created_at})
    .from(purchases)
    .innerJoin(purchaseItems, eq(purchaseItems.purchase_id, purchases.id))
    .innerJoin(materials, eq(materials.id, purchaseItems.material_id))
    .where(and(isBrought, isNull(purchases.deleted_at)))
    .all();
  return left.filter(item => {
    const since = brought.filter(({at}) => item.done_at !== null && at > item.done_at);
    return !isWished(item, since);
  });
}

const SHOWN_DONE = 10;

export function listDoneBuy(db: Database): BuyRow[] {
  return buyRows(db, and(isNotNull(buyItems.done_at), isNull(buyItems.deleted_at)))
    .orderBy(desc(buyItems.done_at))
    .limit(SHOWN_DONE)
    .all();
}

export function openBuyCount(db: Database): number {
  return listOpenBuy(db).length;
}

/** How many open items are due by the day; an item without a date is always due. */
export function buyDueBy(db: Database, date: string): Record<BuySide, number> {
  const due = listOpenBuy(db).filter(item => !item.due_date || item.due_date <= date);
  const self = due.filter(item => item.who === 'self').length;
  return {self, customer: due.length - self};
}

/** Materials running low that nobody has put on the list yet. */
export function lowNotInList(db: Database): {id: string; name: string; unit: string}[] {
  const itsOpenItem = db
    .select({id: buyItems.id})
    .from(buyItems)
    .where(and(isOpen, eq(buyItems.material_id, materials.id)));
  return db
    .select({id: materials.id, name: materials.name, unit: materials.unit})
    .from(materials)
    .where(and(isNull(materials.deleted_at), RUNS_LOW, notExists(itsOpenItem)))
    .all();
}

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

/** Whether anything is wanted for no object. */
export const hasUnplacedBuy = (db: Database): boolean =>
  hasAny(db, buyItems, and(isOpen, isNull(buyItems.object_id)));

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

/** «Скотч» is also «Скотч малярный 48 мм»; glue for tiles has the word, and is no tile. */
function cardWanted<Card extends {name: string}>(name: string, cards: readonly Card[]) {
  const words = searchedWords(name);
  return similarMaterials(name, cards).find(bought => holdsWords(bought.name, words));
}

/** Whether an item of the list may be one of these. */
export const isWished = (
  {material_id, name}: Pick<BuyRow, 'material_id' | 'name'>,
  cards: readonly {id: string | null; name: string}[],
): boolean =>
  material_id ? cards.some(({id}) => id === material_id) : cardWanted(name, cards) !== undefined;

/**
 * For which other objects the user wants what a purchase brings: what goes to the warehouse stands in no bill of theirs,
 * and what goes to an object is ticked off for them, too.
 */
export function wantedElsewhere(
  db: Database,
  bought: readonly {id: string | null; name: string}[],
  place: string | null,
): string | null {
  const open = listOpenBuy(db).filter(item => item.who === 'self');
  const here = open.filter(item => item.object_id === place).map(item => item.material_id);
  const isTicked = ({material_id}: BuyRow) => material_id !== null && !here.includes(material_id);
  const wanted = open.filter(
    item => item.object_name && isWished(item, bought) && (!place || isTicked(item)),
  );
  if (wanted.length === 0) return null;
  const named = wanted.map(({name, object_name}) => `«${name}» - для «${object_name}»`).join(', ');
  const advice = place
    ? 'Приход вычеркнет и это: если там ещё нужно, верните в список.'
    : 'Если везёте сразу туда, выберите объект.';
  return `В списке «Купить»: ${named}. ${advice}`;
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
  const cards = tx
    .selectDistinct({id: materials.id, name: materials.name, unit: materials.unit})
    .from(purchaseItems)
    .innerJoin(materials, eq(materials.id, purchaseItems.material_id))
    .where(eq(purchaseItems.purchase_id, purchaseId))
    .all();
  const printed = lines.flatMap(({material_id, written_name}) => {
    const card = cards.find(({id}) => id === material_id);
    return card && written_name ? {...card, name: written_name} : [];
  });
  const nameless = buyRows(tx, and(isOpen, isNull(buyItems.material_id), among)).all();
  const known: string[] = [];
  for (const {id, name, qty, unit, who, object_id, note: own} of nameless) {
    const isItsPlace = object_id === place;
    const isServed = is_customer_supplied
      ? who === 'customer' && isItsPlace
      : who === 'self' && (isItsPlace || !place || !object_id);
    if (!isServed) continue;
    const called = cardWanted(name, cards);
    const card = called ?? cardWanted(name, printed);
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
    if (qty === null || qty <= rest) {
      changeRow(db, buyItems, id, done);
    } else {
      // The part that came is an item of its own, as old as the one that waits on.
      const part = {...item, ...sideStamp(deps), created_at, qty: rest, ...done};
      db.insert(buyItems).values(part).run();
      changeRow(db, buyItems, id, {qty: roundQty(qty - rest), updated_at: now});
    }
  }
}

const purchaseOf = (db: Database, id: string) => findRow(db, purchases, id)!;

/** What the purchase has brought, or had before it was deleted with its lines. */
function boughtQty(db: Database, purchaseId: string): Map<string, Quantity> {
  const isIts = eq(purchaseItems.purchase_id, purchaseId);
  return materialOf(db.select().from(purchaseItems).where(isIts).all());
}
