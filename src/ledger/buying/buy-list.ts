import type {SQL} from 'drizzle-orm';
import {and, asc, desc, eq, gt, isNotNull, isNull, lt, not, notExists, or, sql} from 'drizzle-orm';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {stamp} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {
  buyItems,
  materials,
  materialStock,
  objects,
  purchaseItems,
  purchases,
} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {
  holdsWords,
  localDay,
  nameSimilarity,
  searchedWords,
  sharedName,
  similarMaterials,
} from '#/domain';
import {dayToStore, qtyToStore} from '#/ledger/limits';
import {placeToStore} from '#/ledger/objects/place-to-store';
import {hasOtherDevice} from '#/ledger/stock/elsewhere';
import {RUNS_LOW} from '#/ledger/stock/materials';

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

export const isOpen = and(isNull(buyItems.done_at), isNull(buyItems.deleted_at), not(isForDeleted));

const isInWarehouse = isNull(materialStock.object_id);

/** What was brought to the warehouse for the item and has made it smaller: a done item as old as the rest. */
const cameForIt = sql`(
  SELECT total(part.qty) FROM ${buyItems} part
  JOIN ${purchases} ON ${purchases.id} = part.done_purchase_id AND ${purchases.object_id} IS NULL
  WHERE part.material_id = ${buyItems.material_id} AND part.created_at = ${buyItems.created_at}
    AND part.done_at IS NOT NULL AND part.deleted_at IS NULL)`;

export function buyRows(db: Database, condition: SQL | undefined) {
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
      created_at: buyItems.created_at,
      done_at: buyItems.done_at,
      in_warehouse: sql<Quantity | null>`round(${materialStock.own_qty} - ${cameForIt}, 3)`,
    })
    .from(buyItems)
    .leftJoin(objects, eq(objects.id, buyItems.object_id))
    .leftJoin(materials, eq(materials.id, buyItems.material_id))
    .leftJoin(materialStock, and(eq(materialStock.material_id, materials.id), isInWarehouse))
    .where(condition);
}

export type BuyRow = NonNullable<ReturnType<typeof getBuyItem>>;

export function getBuyItem(db: Database, itemId: string) {
  return buyRows(db, and(eq(buyItems.id, itemId), isNull(buyItems.deleted_at))).get() ?? null;
}

/** The next due first; those without a date last. */
export const BY_DAY = [isNull(buyItems.due_date), asc(buyItems.due_date), asc(buyItems.created_at)];

export function listOpenBuy(db: Database): BuyRow[] {
  return buyRows(db, isOpen)
    .orderBy(...BY_DAY)
    .all();
}

/**
 * What the customer brings to the object. What was ticked off alone is in the books of nobody until some of it is bought
 * there.
 */
export function awaitedFromCustomer(db: Database, objectId: string): BuyRow[] {
  const {object_id, deleted_at, done_at, done_purchase_id, who} = buyItems;
  const isUnentered = or(isNull(done_at), isNull(done_purchase_id));
  const isHis = and(eq(who, 'customer'), eq(object_id, objectId));
  const left = buyRows(db, and(isHis, isNull(deleted_at), isUnentered)).all();
  if (left.every(item => item.done_at === null)) return left;
  const brought = boughtCards(db, eq(purchases.object_id, objectId));
  return left.filter(item => {
    const since = brought.filter(({at}) => item.done_at !== null && at > item.done_at);
    return !isWished(item, since);
  });
}

const boughtCards = (db: Database, condition: SQL | undefined) =>
  db
    .select({id: materials.id, name: materials.name, at: purchases.created_at})
    .from(purchases)
    .innerJoin(purchaseItems, eq(purchaseItems.purchase_id, purchases.id))
    .innerJoin(materials, eq(materials.id, purchaseItems.material_id))
    .where(and(condition, isNull(purchases.deleted_at)))
    .all();

const SHOWN_DONE = 10;

export function listDoneBuy(db: Database, condition?: SQL): BuyRow[] {
  return buyRows(db, and(isNotNull(buyItems.done_at), isNull(buyItems.deleted_at), condition))
    .orderBy(desc(buyItems.done_at))
    .limit(SHOWN_DONE)
    .all();
}

/** What the user has ticked off alone, and has entered no purchase of since he wanted it. */
export function unenteredBuy(db: Database): BuyRow[] {
  const {who, object_id, done_purchase_id} = buyItems;
  // Another device may have bought it for its own warehouse, of which only the tick is heard here.
  const isKnown = hasOtherDevice(db) ? isNull(object_id) : undefined;
  const ticked = listDoneBuy(db, and(eq(who, 'self'), isNull(done_purchase_id), isKnown));
  const [first] = ticked.map(item => item.created_at).sort();
  const bought = first ? boughtCards(db, gt(purchases.created_at, first)) : [];
  return ticked.filter(item => {
    const since = bought.filter(({at}) => at > item.created_at);
    // A shop calls it by its maker, or by what else it can do, but names the thing, too.
    const [thing = ''] = item.name.trim().split(' ');
    const isLike = since.some(card => nameSimilarity(thing, card.name) > 0);
    return !isLike && !isWished(item, since);
  });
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

/** «Скотч» is also «Скотч малярный 48 мм»; glue for tiles has the word, and is no tile. */
export function cardWanted<Card extends {name: string}>(name: string, cards: readonly Card[]) {
  const words = searchedWords(sharedName(name));
  return similarMaterials(name, cards).find(bought => holdsWords(sharedName(bought.name), words));
}

/** Whether an item of the list may be one of these. */
export const isWished = (
  {material_id, name}: Pick<BuyRow, 'material_id' | 'name'>,
  cards: readonly {id: string | null; name: string}[],
): boolean =>
  material_id ? cards.some(({id}) => id === material_id) : cardWanted(name, cards) !== undefined;

/**
 * Work was done with what the customer has given: of that he needs to bring no more what was due by then. What is wanted
 * since it was told stays.
 */
export function closeBuyByCustomer(
  tx: Database,
  {object_id, work_date}: {object_id: string; work_date: string},
  given: readonly {id: string | null; name: string}[],
  toldAt: string,
  deps: ServiceDeps,
): void {
  const isHis = and(eq(buyItems.who, 'customer'), eq(buyItems.object_id, object_id));
  const due = buyRows(tx, and(isOpen, isHis, lt(buyItems.updated_at, toldAt)))
    .all()
    .filter(item => (item.due_date ?? localDay(item.created_at)) <= work_date);
  const brought = due.filter(
    item => isWished(item, given) || given.some(({name}) => cardWanted(name, [item])),
  );
  for (const {id} of brought) setBuyDone(tx, id, true, deps);
}

/** For which objects the user wants what a purchase brings to the warehouse: that stands in no bill of theirs. */
export function wantedElsewhere(
  db: Database,
  bought: readonly {id: string | null; name: string}[],
  place: string | null,
): string | null {
  if (place) return null;
  const wanted = listOpenBuy(db).filter(
    item => item.who === 'self' && item.object_name && isWished(item, bought),
  );
  if (wanted.length === 0) return null;
  const named = wanted.map(({name, object_name}) => `«${name}» - для «${object_name}»`).join(', ');
  return `В списке «Купить»: ${named}. Если везёте сразу туда, выберите объект.`;
}
