import type {SQL} from 'drizzle-orm';
import {and, asc, count, desc, eq, isNotNull, isNull, lte, notExists, or, sum} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {stamp} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {isOneOf} from '#/db/one-of';
import {buyItems, materials, objects, purchaseItems, purchases} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {formatDate, qtyWithUnit} from '#/domain';
import {dayToStore, qtyToStore} from '#/ledger/limits';
import {placeToStore} from '#/ledger/objects/place-to-store';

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

export interface BuyRow {
  id: string;
  name: string;
  material_id: string | null;
  qty: Quantity | null;
  unit: string | null;
  object_id: string | null;
  object_name: string | null;
  who: BuySide;
  due_date: string | null;
  note: string | null;
  done_at: string | null;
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
  write(db, itemId, {...buyColumns(db, item), updated_at: deps.now()});
}

function write(db: Database, itemId: string, values: Partial<typeof buyItems.$inferInsert>): void {
  db.update(buyItems).set(values).where(eq(buyItems.id, itemId)).run();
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
  write(db, itemId, {
    done_at: done ? now : null,
    done_purchase_id: done ? purchaseId : null,
    updated_at: now,
  });
}

export function deleteBuyItem(db: Database, itemId: string, deps: ServiceDeps): void {
  const now = deps.now();
  write(db, itemId, {deleted_at: now, updated_at: now});
}

const isOpen = and(isNull(buyItems.done_at), isNull(buyItems.deleted_at));

function buyRows(db: Database, condition: SQL | undefined) {
  return db
    .select({
      id: buyItems.id,
      name: buyItems.name,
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
    .where(condition);
}

export function getBuyItem(db: Database, itemId: string): BuyRow | null {
  return buyRows(db, and(eq(buyItems.id, itemId), isNull(buyItems.deleted_at))).get() ?? null;
}

/** The next due first; those without a date last. */
export function listOpenBuy(db: Database): BuyRow[] {
  return openRows(db);
}

function openRows(db: Database, condition?: SQL): BuyRow[] {
  return buyRows(db, and(isOpen, condition))
    .orderBy(isNull(buyItems.due_date), asc(buyItems.due_date), asc(buyItems.created_at))
    .all();
}

const SHOWN_DONE = 10;

export function listDoneBuy(db: Database): BuyRow[] {
  return buyRows(db, and(isNotNull(buyItems.done_at), isNull(buyItems.deleted_at)))
    .orderBy(desc(buyItems.done_at))
    .limit(SHOWN_DONE)
    .all();
}

export function openBuyCount(db: Database): number {
  return db.select({open: count()}).from(buyItems).where(isOpen).get()?.open ?? 0;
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
    .where(
      and(
        isNull(materials.deleted_at),
        isNotNull(materials.low_stock_threshold),
        lte(materials.stock_qty, materials.low_stock_threshold),
        notExists(itsOpenItem),
      ),
    )
    .all();
}

const FLOAT_ERROR = 1e-9;

/**
 * Ticks off what the purchase brought, undated items first, in the transaction that records it. What
 * a customer brings to an object serves only that object; what the user buys serves any.
 */
export function closeBuyByPurchase(db: Database, purchaseId: string, deps: ServiceDeps): number {
  const purchase = db.select().from(purchases).where(eq(purchases.id, purchaseId)).get();
  if (!purchase) return 0;
  const {is_customer_supplied: fromCustomer, object_id} = purchase;
  const left = boughtQty(db, purchaseId);
  const closed: string[] = [];
  const isServed = and(
    isOneOf(buyItems.material_id, [...left.keys()]),
    eq(buyItems.who, fromCustomer ? 'customer' : 'self'),
    fromCustomer ? eq(buyItems.object_id, object_id ?? '') : undefined,
  );
  const candidates = buyRows(db, and(isOpen, isServed))
    .orderBy(asc(buyItems.due_date), asc(buyItems.created_at))
    .all();
  for (const {id, material_id, qty} of candidates) {
    const rest = left.get(material_id!) ?? 0;
    if (qty !== null && rest + FLOAT_ERROR < qty) continue;
    left.set(material_id!, rest - (qty ?? 0));
    closed.push(id);
  }
  const now = deps.now();
  db.update(buyItems)
    .set({done_at: now, done_purchase_id: purchaseId, updated_at: now})
    .where(isOneOf(buyItems.id, closed))
    .run();
  return closed.length;
}

function boughtQty(db: Database, purchaseId: string): Map<string, Quantity> {
  const bought = db
    .select({material: purchaseItems.material_id, qty: sum(purchaseItems.qty).mapWith(Number)})
    .from(purchaseItems)
    .where(and(eq(purchaseItems.purchase_id, purchaseId), isNull(purchaseItems.deleted_at)))
    .groupBy(purchaseItems.material_id)
    .all();
  return new Map(bought.map(({material, qty}) => [material, qty]));
}

function itemLine({name, qty, unit, note}: BuyRow): string {
  const amount = qty === null ? '' : ` - ${qtyWithUnit(qty, unit)}`;
  return `- ${name}${amount}${note ? ` (${note})` : ''}`;
}

/** What to ask the customer of the object for; null when there is nothing. */
export function customerRequestText(db: Database, objectId: string): string | null {
  const items = openRows(db, and(eq(buyItems.who, 'customer'), eq(buyItems.object_id, objectId)));
  const [first] = items;
  if (!first) return null;
  const due = first.due_date ? ` к ${formatDate(first.due_date)}` : '';
  return [
    `Для объекта «${first.object_name ?? 'объекта'}» нужно привезти${due}:`,
    ...items.map(itemLine),
    '',
    'Спасибо!',
  ].join('\n');
}

/** The user's own shopping list; null when it is empty. */
export function selfListText(db: Database): string | null {
  const items = openRows(db, eq(buyItems.who, 'self'));
  if (items.length === 0) return null;
  const lines = items.map(item => {
    const destination = item.object_name ? ` → ${item.object_name}` : '';
    return itemLine(item) + destination;
  });
  return ['Купить:', ...lines].join('\n');
}

/** How many open items are due by the day; an item without a date is always due. */
export function buyDueBy(db: Database, date: string): Record<BuySide, number> {
  const due = db
    .select({who: buyItems.who, items: count()})
    .from(buyItems)
    .where(and(isOpen, or(isNull(buyItems.due_date), lte(buyItems.due_date, date))))
    .groupBy(buyItems.who)
    .all();
  const counts = {self: 0, customer: 0};
  for (const {who, items} of due) counts[who] = items;
  return counts;
}

/** The objects that customers have to bring something to. */
export function customerObjects(
  rows: readonly BuyRow[],
): {object_id: string; object_name: string}[] {
  const names = new Map<string, string>();
  for (const {who, object_id, object_name} of rows) {
    if (who === 'customer' && object_id && !names.has(object_id)) {
      names.set(object_id, object_name ?? '');
    }
  }
  return [...names].map(([object_id, object_name]) => ({object_id, object_name}));
}
