import type {SQL} from 'drizzle-orm';
import {
  and,
  asc,
  desc,
  eq,
  getTableColumns,
  gte,
  isNotNull,
  isNull,
  lt,
  notExists,
  or,
  sql,
} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {sideStamp} from '#/db/deps';
import {findLive, findRow} from '#/db/find-row';
import {isOneOf} from '#/db/one-of';
import {buyItems, materials, purchaseItems, purchases} from '#/db/schema/ledger';
import {brigadeMaterials} from '#/db/schema/team';
import {storageOrder} from '#/db/storage-order';
import type {MaterialQty, Quantity} from '#/domain';
import {countsAs, isAboutSame, roundQty, summedQty, totalQty} from '#/domain';
import {timeOfTouch} from '#/ledger/trash/versions';
import {BY_DAY, buyRows, cardWanted, isOpen, setBuyDone} from './buy-list';
import type {PurchaseLine} from './purchases';
import {materialOf} from './same-purchase';

type Purchase = typeof purchases.$inferSelect;
type Wish = typeof buyItems.$inferSelect;

/** A handover is no purchase: what it has brought counts as ticked off. */
type Delivery = Pick<Purchase, 'is_customer_supplied' | 'object_id'> & {id: string | null};

/**
 * Gives what the purchase brought to the items that wait for it, in the transaction that records it: to the
 * one it was entered for, then to those of its object, then to the others.
 */
export function closeBuyByPurchase(
  db: Database,
  purchaseId: string,
  deps: ServiceDeps,
  enteredFor?: string | null,
  lines: readonly PurchaseLine[] = [],
): void {
  const purchase = findRow(db, purchases, purchaseId)!;
  const bought = boughtQty(db, [purchaseId]);
  const item = findLive(db, buyItems, enteredFor ?? '');
  const isTicked = Boolean(item?.done_at && !item.done_purchase_id);
  // The user ticked it off before the purchase was recorded: that is still the one that brought it.
  if (item && isTicked) setBuyDone(db, item.id, false, deps);
  knowByName(db, purchase, bought, isNull(buyItems.material_id), lines, deps);
  giveOut(db, purchase, bought, item?.id ?? '', deps);
  const left = item && findRow(db, buyItems, item.id);
  if (!left || left.done_at) return;
  if (!isTicked && bought.has(left.material_id ?? '')) return;
  // Less of it or something else was bought, which the user has taken for enough.
  setBuyDone(db, left.id, true, deps, purchaseId);
}

/**
 * Gives what the owner has handed to a crew to the items of the object that wait for it from him, in the transaction that
 * takes it into its stock.
 */
export function closeBuyByHandover(
  tx: Database,
  object_id: string,
  lines: readonly MaterialQty[],
  deps: ServiceDeps,
): void {
  const handover = {id: null, is_customer_supplied: true, object_id};
  const given = summedQty(lines.map(line => [line.material_id, line.qty]));
  // What the owner gives has cards of its own, and a card of the crew's says no more than its name.
  const card = eq(brigadeMaterials.material_id, buyItems.material_id);
  const isNamed = notExists(tx.select().from(brigadeMaterials).where(card));
  knowByName(tx, handover, given, isNamed, [], deps);
  giveOut(tx, handover, given, '', deps);
}

/** Of two cards that become one. */
export function joinBuy(tx: Database, keepId: string, dropId: string, deps: ServiceDeps): void {
  tx.update(buyItems)
    .set({material_id: keepId, updated_at: timeOfTouch(buyItems, deps.now())})
    .where(eq(buyItems.material_id, dropId))
    .run();
}

/** «Скотч» was wanted before there was a card of it, and «Скотч малярный 48 мм» has come. */
function knowByName(
  tx: Database,
  {id: deliveryId, is_customer_supplied, object_id: place}: Delivery,
  brought: ReadonlyMap<string, Quantity>,
  isNamed: SQL,
  lines: readonly PurchaseLine[],
  deps: ServiceDeps,
): void {
  const {id, name, unit} = materials;
  const cards = tx
    .select({id, name, unit})
    .from(materials)
    .where(isOneOf(id, [...brought.keys()]))
    .all();
  const printed = lines.flatMap(({material_id, written_name}) => {
    const card = cards.find(bought => bought.id === material_id);
    return card && written_name ? {...card, name: written_name} : [];
  });
  const named = buyRows(tx, and(isOpen, isNamed)).all();
  for (const {id, who, object_id, ...item} of named) {
    const isItsPlace = object_id === place;
    const isMeant = is_customer_supplied
      ? who === 'customer' && isItsPlace
      : who === 'self' && (isItsPlace || !place || !object_id);
    const card = isMeant && (cardWanted(item.name, cards) ?? cardWanted(item.name, printed));
    if (!card) continue;
    // Where the card counts it otherwise, whatever came to its place will do.
    if (item.qty === null || item.unit === null || countsAs(item.unit, card.unit)) {
      changeRow(tx, buyItems, id, {
        ...{material_id: card.id, unit: card.unit},
        updated_at: deps.now(),
      });
    } else setBuyDone(tx, id, true, deps, deliveryId);
  }
}

const broughtBy = (purchaseId: string) =>
  and(eq(buyItems.done_purchase_id, purchaseId), isNull(buyItems.deleted_at));

const servedBy = (db: Database, purchaseId: string): Wish[] =>
  db
    .select()
    .from(buyItems)
    .where(and(broughtBy(purchaseId), isNotNull(buyItems.done_at)))
    .all();

/** The purchase goes, and what it brought is wanted again. It goes on naming the purchase, which may come back. */
export function reopenBuy(tx: Database, purchaseId: string, deps: ServiceDeps): void {
  const purchase = findRow(tx, purchases, purchaseId)!;
  wantAgain(tx, purchase, servedBy(tx, purchaseId), purchaseId, deps);
}

/** What has come since would have served these wishes, had they been open: as a purchase that was entered twice. */
function wantAgain(
  tx: Database,
  {created_at}: Purchase,
  served: readonly Wish[],
  done_purchase_id: string | null,
  deps: ServiceDeps,
): void {
  if (served.length === 0) return;
  const isAmong = isOneOf(
    buyItems.id,
    served.map(({id}) => id),
  );
  tx.update(buyItems)
    .set({done_at: null, done_purchase_id, updated_at: deps.now()})
    .where(isAmong)
    .run();
  const since = [created_at, ...served.flatMap(item => item.done_at ?? [])].sort()[0]!;
  const cards = served.flatMap(({material_id}) => material_id ?? []);
  const isOfThem = isOneOf(purchaseItems.material_id, cards);
  const others = tx
    .selectDistinct(getTableColumns(purchases))
    .from(purchases)
    .innerJoin(purchaseItems, eq(purchaseItems.purchase_id, purchases.id))
    .where(and(isOfThem, isNull(purchases.deleted_at), gte(purchases.created_at, since)))
    .orderBy(purchases.created_at, storageOrder(purchases))
    .all();
  for (const other of others) giveOut(tx, other, spareOf(tx, other.id), '', deps, isAmong, since);
}

/** What a purchase has brought beyond the wishes that it served. */
function spareOf(db: Database, purchaseId: string): Map<string, Quantity> {
  const spare = boughtQty(db, [purchaseId]);
  for (const {material_id, qty} of servedBy(db, purchaseId)) {
    const rest = spare.get(material_id ?? '');
    if (rest) spare.set(material_id!, roundQty(Math.max(0, rest - (qty ?? 0))));
  }
  return spare;
}

/** Another version has taken the place of the purchase, or it has come back from the trash. */
export function followInBuy(
  tx: Database,
  oldId: string,
  done_purchase_id: string,
  deps: ServiceDeps,
): void {
  const now = deps.now();
  tx.update(buyItems)
    .set({done_purchase_id, done_at: sql`coalesce(${buyItems.done_at}, ${now})`, updated_at: now})
    .where(broughtBy(oldId))
    .run();
}

/** What a purchase brings only since it was corrected serves who wanted it by then; what it doesn't bring is wanted again. */
export function serveByCorrected(
  tx: Database,
  oldIds: readonly string[],
  newIds: readonly string[],
  deps: ServiceDeps,
): void {
  const read = (ids: readonly string[]) => ids.map(id => findRow(tx, purchases, id)!);
  const [olds, news] = [read(oldIds), read(newIds)];
  const served = newIds.flatMap(id => servedBy(tx, id));
  // What was taken for the customer's has served other wishes than one's own.
  for (const customer of new Set([...olds, ...news].map(customerOf))) {
    const brought = (all: readonly Purchase[]) => {
      const same = all.filter(purchase => customerOf(purchase) === customer);
      return boughtQty(
        tx,
        same.map(({id}) => id),
      );
    };
    const [before, after] = [brought(olds), brought(news)];
    const wishes = served.filter(
      ({who, object_id}) => (who === 'customer' ? object_id : null) === customer,
    );
    wantAgain(tx, news[0]!, unservedNow(wishes, before, after), null, deps);
    for (const purchase of news.filter(one => customerOf(one) === customer)) {
      const more = [...spareOf(tx, purchase.id)].flatMap(([card, spare]): [string, Quantity][] => {
        const qty = roundQty(after.get(card)! - (before.get(card) ?? 0));
        return qty > 0 ? [[card, Math.min(qty, spare)]] : [];
      });
      const wasWanted = lt(buyItems.created_at, purchase.created_at);
      giveOut(tx, purchase, new Map(more), '', deps, wasWanted);
    }
  }
}

/** What a customer brings is for his object alone. */
const customerOf = ({is_customer_supplied, object_id}: Purchase) =>
  is_customer_supplied ? object_id : null;

function unservedNow(
  served: readonly Wish[],
  before: ReadonlyMap<string, Quantity>,
  after: ReadonlyMap<string, Quantity>,
): Wish[] {
  return served.filter(({material_id, qty}) => {
    const [was = 0, now = 0] = [before, after].map(bought => bought.get(material_id ?? ''));
    if (now >= was || now === 0) return now < was;
    const same = served.filter(item => item.material_id === material_id);
    const wanted = totalQty(same.map(item => ({qty: item.qty ?? 0})));
    // Where less was bought from the first, the user has taken it for enough.
    return qty !== null && isEnough(was, wanted) && !isEnough(now, wanted);
  });
}

function giveOut(
  db: Database,
  {id: done_purchase_id, is_customer_supplied, object_id: place}: Delivery,
  bought: ReadonlyMap<string, Quantity>,
  enteredFor: string,
  deps: ServiceDeps,
  among?: SQL,
  done_at = deps.now(),
): void {
  const isFor = sql`${buyItems.object_id} IS ${place}`;
  const isFirst = eq(buyItems.id, enteredFor);
  const isNext = eq(buyItems.who, is_customer_supplied ? 'customer' : 'self');
  // What a customer brings serves only the object that he brings it to.
  const isServed = and(or(isFirst, isNext), or(eq(buyItems.who, 'self'), isFor));
  const waiting = db
    .select()
    .from(buyItems)
    .where(and(isOpen, isOneOf(buyItems.material_id, [...bought.keys()]), isServed, among))
    // Of one wish the part comes first that a deleted purchase had brought: it may have been entered anew.
    .orderBy(desc(isFirst), desc(isFor), ...BY_DAY, asc(buyItems.qty))
    .all();

  const left = new Map(bought);
  const now = deps.now();
  const done = {done_at, done_purchase_id, updated_at: now};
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

function boughtQty(db: Database, purchaseIds: readonly string[]): Map<string, Quantity> {
  const isTheirs = isOneOf(purchaseItems.purchase_id, purchaseIds);
  return materialOf(db.select().from(purchaseItems).where(isTheirs).all());
}
