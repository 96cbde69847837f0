import {and, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {atOneMoment, separateMoments, stamp} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {isNearDay} from '#/db/near-day';
import {isOneOf} from '#/db/one-of';
import {cashOps, purchaseItems, purchasePhotos, purchases} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import type {Money, PurchaseSource, Quantity} from '#/domain';
import {groupBy, incomingCustomer, incomingOwn, isIsoDate, normalizeName, roundQty} from '#/domain';
import {assertPlaceWritable} from '#/ledger/crews/guards';
import {NO_CUSTOMER_MATERIAL} from '#/ledger/crews/links';
import {brigadeRecordSaved} from '#/ledger/crews/record-hooks';
import {amountToStore, totalToStore} from '#/ledger/limits';
import type {CashInput} from '#/ledger/money/cash';
import {createCashOp, deleteCashOp, enterInPlaceOf} from '#/ledger/money/cash';
import {placeToStore} from '#/ledger/objects/place-to-store';
import {enterInPast} from '#/ledger/past/corrections';
import {givenInstead} from '#/ledger/past/history';
import {pricedStock} from '#/ledger/stock/bought';
import {keepApart} from '#/ledger/stock/kept-apart';
import type {MaterialCard} from '#/ledger/stock/materials';
import {
  createMaterial,
  getMaterialOrThrow,
  isBrigadeMaterial,
  NO_BRIGADE_MATERIAL_PURCHASE,
  usedBefore,
} from '#/ledger/stock/materials';
import {changeStock, customerToggleAllowed} from '#/ledger/stock/places';
import {depsOfRestore, restoredFrom} from '#/ledger/trash/restored-ids';
import {standing} from '#/ledger/trash/versions';
import {closeBuyByPurchase} from './served-wishes';
import {settlePlaces} from './place-taken';

/** A line names a material, or describes a new one. */
export interface PurchaseLine {
  material_id?: string | null;
  new_material?: MaterialCard | null;
  /** The card that the new one isn't, as the user has said. */
  unlike?: string;
  qty: Quantity;
  price: Money;
  /** In which the quantity counts, where nobody has counted it in the unit of the card. */
  written_unit?: string;
  /** What each of its packs holds, where those were printed. */
  pack?: Quantity | null;
  /** As its paper names it: «Дюбель-хомут (100шт)» tells what the card's name doesn't. */
  written_name?: string;
  /** In a new version of a purchase: what its line remembers of its card. */
  merged_at?: string | null;
}

export interface PurchaseInput {
  doc_date: string;
  items: readonly PurchaseLine[];
  object_id?: string | null;
  supplier?: string | null;
  is_customer_supplied?: boolean | null;
  /** What its paper has beside material, as delivery: each is an operation of its own. */
  expenses?: readonly CashInput[];
  /** The expense that it was told as, and what of its own takes the place of that. */
  instead?: {id: string; expense?: CashInput};
  photo_uris?: readonly string[] | null;
  photo_uri?: string | null;
  no_document?: boolean | null;
  source?: PurchaseSource | null;
  llm_raw?: string | null;
  /** False when somebody else paid: the purchase then takes nothing out of the user's cash. */
  cash_out?: boolean | null;
  /** The item on the buy list that it was entered for. */
  buy_item_id?: string | null;
  /** The purchase that an edit takes out for this one. */
  replaces?: string | null;
  /** The deleted purchase that this one brings back. */
  restores?: string | null;
  /** In a new version of a purchase: first entered on another device, whose warehouse alone it can go to. */
  elsewhere?: boolean;
}

export const MATERIAL_MISSING = 'Выберите материал для каждой позиции';

export type Purchase = typeof purchases.$inferSelect;
export type PurchaseItem = typeof purchaseItems.$inferSelect;

/** The photos of each purchase in their order; one of an early version only names one itself. */
export function purchasePhotosOf(
  db: Database,
  purchaseIds: readonly string[],
): (purchase: Pick<Purchase, 'id' | 'photo_uri'>) => string[] {
  const {purchase_id, uri, position, deleted_at} = purchasePhotos;
  const rows = db
    .select({purchase_id, uri})
    .from(purchasePhotos)
    .where(and(isOneOf(purchase_id, purchaseIds), isNull(deleted_at)))
    .orderBy(position, storageOrder(purchasePhotos))
    .all();
  const photos = groupBy(rows, row => row.purchase_id);
  return ({id, photo_uri}) =>
    photos.get(id)?.map(photo => photo.uri) ?? (photo_uri ? [photo_uri] : []);
}

function assertLine(db: Database, line: PurchaseLine, {byOwner}: ServiceDeps): void {
  if (!(line.qty > 0)) throw new DomainError('Количество должно быть больше нуля');
  if (line.price < 0) throw new DomainError('Цена не может быть отрицательной');
  if (!line.material_id) throw new DomainError(MATERIAL_MISSING);
  if (!byOwner && isBrigadeMaterial(db, line.material_id)) {
    throw new DomainError(NO_BRIGADE_MATERIAL_PURCHASE);
  }
}

function assertCustomerPurchase(db: Database, input: PurchaseInput, {byOwner}: ServiceDeps): void {
  if (!input.object_id) {
    throw new DomainError('Материал заказчика - выберите объект, для которого он привезён');
  }
  const earlier = input.replaces || input.restores;
  if (!byOwner && !customerToggleAllowed(db, input.object_id, earlier)) {
    throw new DomainError(NO_CUSTOMER_MATERIAL);
  }
}

/** A new purchase. What it brings goes to the wishes on the buy list. */
export function createManualPurchase(
  db: Database,
  input: PurchaseInput,
  clock: ServiceDeps,
): string {
  return db.transaction(tx => {
    const deps = atOneMoment(clock);
    const items = withNewCards(tx, input.items, deps);
    const id = enterPurchase(tx, {...input, items}, deps);
    closeBuyByPurchase(tx, id, deps, input.buy_item_id, items);
    enterPaidBeside(tx, deps.now(), input, deps);
    return id;
  });
}

/** The operations that were entered with a purchase: their ids tell when it was made, which no version changes. */
export function expensesOf(db: Database, madeAt: string, at = 0): string[] {
  const found = restoredFrom(db, 'cash_ops', `${madeAt}:${at}`);
  return found.length > 0 ? [...found, ...expensesOf(db, madeAt, at + 1)] : [];
}

/** The expenses that purchases of the day, or so many days from it, were entered with, as their delivery. */
export function paidWithPurchases(db: Database, day: string, days = 0): string[] {
  const isNear = isNearDay(purchases.doc_date, day, days);
  return db
    .selectDistinct({madeAt: purchases.created_at})
    .from(purchases)
    .where(and(isNear, isNull(purchases.deleted_at)))
    .all()
    .flatMap(({madeAt}) => standing(db, 'cash', expensesOf(db, madeAt)));
}

/** All that a paper has beside material. */
export function enterPaidBeside(
  db: Database,
  madeAt: string,
  {expenses = [], instead}: Pick<PurchaseInput, 'expenses' | 'instead'>,
  clock: ServiceDeps,
): void {
  const own = instead?.expense ? [instead.expense] : [];
  // At one moment all of them would pass for what has become of the told one.
  const next = separateMoments(clock);
  db.transaction(tx => {
    enterExpenses(tx, madeAt, expenses, next());
    // It may have been corrected since, or be gone.
    const [told] = instead ? standing(tx, 'cash', [instead.id]) : [];
    if (!told) return enterExpenses(tx, madeAt, own, next());
    if (own.length === 0) return deleteCashOp(tx, told, next());
    enterInPlaceOf(tx, told, (books, deps) => enterExpenses(books, madeAt, own, deps), next());
  });
}

export function enterExpenses(
  tx: Database,
  madeAt: string,
  expenses: readonly CashInput[] = [],
  deps: ServiceDeps,
): void {
  for (const expense of expenses) {
    const key = `${madeAt}:${expensesOf(tx, madeAt).length}`;
    createCashOp(tx, expense, depsOfRestore(key, deps));
  }
}

/** A receipt may list one new thing twice: it gets one card. */
export function withNewCards(
  tx: Database,
  items: readonly PurchaseLine[],
  deps: ServiceDeps,
): PurchaseLine[] {
  const made = new Map<string, string>();
  return items.map(({new_material: card, unlike, ...line}) => {
    if (!card) return line;
    const key = JSON.stringify([normalizeName(card.name), card.unit, card.is_consumable]);
    const material_id = made.get(key) ?? createMaterial(tx, card, deps);
    made.set(key, material_id);
    if (unlike) keepApart(tx, {id: material_id}, {id: unlike}, deps);
    return {...line, material_id};
  });
}

/**
 * Also for one that was made on another phone, and has served its wishes there. It pays for what was used
 * before it, and for what a reusable material has served. Part of the caller's transaction.
 */
export function enterPurchase(tx: Database, input: PurchaseInput, deps: ServiceDeps): string {
  const {object_id: place = null, doc_date: day} = input;
  const wasThere = input.items.flatMap(({material_id}) =>
    material_id && givenInstead(tx, {material_id, place, day}) ? material_id : [],
  );
  const id = enterInPast(tx, [...usedBefore(tx, input.items), ...wasThere], deps, () =>
    postPurchase(tx, input, deps),
  );
  settlePlaces(tx, id, deps);
  return id;
}

/**
 * The one way a purchase is written: by hand, recognised, edited, split or brought back. Whoever puts it
 * among earlier entries sees to the later ones, with `changePast`.
 */
export function postPurchase(db: Database, input: PurchaseInput, deps: ServiceDeps): string {
  if (!isIsoDate(input.doc_date)) throw new DomainError('Некорректная дата документа');
  if (input.items.length === 0) throw new DomainError('Добавьте хотя бы одну позицию');
  assertPlaceWritable(db, input.object_id, deps);
  const typed = input.items.map(line => ({...line, qty: roundQty(line.qty)}));
  for (const line of typed) assertLine(db, line, deps);
  const fromCustomer = input.is_customer_supplied === true;
  if (fromCustomer) assertCustomerPurchase(db, input, deps);
  const lines = typed.map(line => ({...line, price: fromCustomer ? 0 : amountToStore(line.price)}));

  return db.transaction(tx => {
    const purchase = insertPurchase(tx, input, lines, deps);
    for (const line of lines) receiveLine(tx, purchase, line, deps);
    if (purchase.total > 0 && input.cash_out !== false) payPurchase(tx, purchase, deps);
    brigadeRecordSaved(tx, 'purchases', purchase.id, deps, input.replaces ?? input.restores);
    return purchase.id;
  });
}

function insertPurchase(
  tx: Database,
  input: PurchaseInput,
  lines: readonly PurchaseLine[],
  deps: ServiceDeps,
) {
  const photos = input.photo_uris ?? [];
  const purchase = {
    ...stamp(deps),
    object_id: placeToStore(tx, input.object_id, deps),
    supplier: input.supplier?.trim() || null,
    doc_date: input.doc_date,
    no_document: input.no_document === true,
    total: totalToStore(lines),
    source: input.source ?? ('manual' as const),
    photo_uri: photos[0] ?? input.photo_uri ?? null,
    llm_raw: input.llm_raw ?? null,
    is_customer_supplied: input.is_customer_supplied === true,
    elsewhere: input.elsewhere === true,
  };
  tx.insert(purchases).values(purchase).run();
  photos.forEach((uri, position) => {
    const photo = {...stamp(deps), purchase_id: purchase.id, uri, position};
    tx.insert(purchasePhotos).values(photo).run();
  });
  return purchase;
}

type NewPurchase = ReturnType<typeof insertPurchase>;

/** Puts the material into stock. */
function receiveLine(
  tx: Database,
  purchase: NewPurchase,
  {material_id, qty, price, merged_at}: PurchaseLine,
  deps: ServiceDeps,
) {
  const materialId = material_id!;
  // Read afresh for each line: two lines of one material add up.
  const stock = pricedStock(tx, getMaterialOrThrow(tx, materialId));
  const {is_customer_supplied: fromCustomer, object_id} = purchase;
  const {avgPrice} = fromCustomer ? incomingCustomer(stock, qty) : incomingOwn(stock, qty, price);
  const came = fromCustomer ? {customer: qty} : {own: qty};
  changeStock(tx, materialId, [[object_id, came]], deps, avgPrice);
  const line = {purchase_id: purchase.id, material_id: materialId, qty, price, merged_at};
  tx.insert(purchaseItems)
    .values({...stamp(deps), ...line})
    .run();
}

function payPurchase(tx: Database, purchase: NewPurchase, deps: ServiceDeps): void {
  tx.insert(cashOps)
    .values({
      ...stamp(deps),
      kind: 'out',
      amount: purchase.total,
      op_date: purchase.doc_date,
      category: 'material',
      object_id: purchase.object_id,
      purchase_id: purchase.id,
      note: purchase.supplier,
    })
    .run();
}
