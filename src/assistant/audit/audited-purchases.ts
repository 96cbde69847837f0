import type {SQL} from 'drizzle-orm';
import {and, desc, eq, gt, isNull, ne, notInArray, or, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {hasLive} from '#/db/has-rows';
import {isOneOf} from '#/db/one-of';
import {packed} from '#/db/packed';
import {cashOps, materials, purchaseItems, purchases} from '#/db/schema/ledger';
import {storageOrder} from '#/db/storage-order';
import {storedJson} from '#/db/stored-json';
import type {AuditData, Money, Quantity} from '#/domain';
import {
  asPrinted,
  countsAs,
  formatRub,
  isMeasure,
  likelyPrice,
  MONEY_TOLERANCE,
  orOfPack,
  packSize,
  perUnit,
  priceDeviation,
  qtyWithUnit,
  roundQty,
  sumKopecks,
} from '#/domain';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import type {Purchase, PurchaseInput, PurchaseItem, PurchaseLine} from '#/ledger/buying/purchases';
import {mayBeRolls} from '#/ledger/stock/counted-rolls';
import type {Material} from '#/ledger/stock/materials';
import {OWN_QTY} from '#/ledger/stock/materials';
import {ReceiptResultSchema} from '#/server/formats/receipts';

type PurchaseLines = AuditData['purchases'][number]['items'];

/** One sum was told for all, and shared by what nobody has named a price of. */
const isSharedSum = (() => {
  const {source, llm_raw} = purchases;
  const told = sql`iif(json_valid(${llm_raw}), ${llm_raw}, '{}')`;
  const named = sql`max(ifnull(value ->> 'price', 0), ifnull(value ->> 'amount', 0))`;
  const isUnpriced = sql`iif(type = 'object', ${named}, 1) = 0`;
  return sql`(${source} = 'voice_llm' and ${told} ->> 'total' > 0
    and json_array_length(${told}, '$.items') > 1 and exists (select 1 from json_each(${told}, '$.items') where ${isUnpriced}))`;
})();

/** Names the few purchases that don't count: looking up the lines of all others takes longer. */
const isPaidLine = and(
  gt(purchaseItems.price, 0),
  isNull(purchaseItems.deleted_at),
  notInArray(
    purchaseItems.purchase_id,
    sql`(select ${purchases.id} from ${purchases}
      where ${purchases.deleted_at} is not null or ${purchases.is_customer_supplied} or ${isSharedSum})`,
  ),
);

/** What the purchases, or only those lines, paid for each material. */
export function pricesPaid(db: Database, only?: SQL): Map<string, Money[]> {
  const {material_id, price} = purchaseItems;
  const rows = db
    .select({id: material_id, prices: packed<Money>(price)})
    .from(purchaseItems)
    .where(and(isPaidLine, only))
    .groupBy(material_id)
    .all();
  return new Map(rows.map(({id, prices}) => [id, prices]));
}

/** The purchases with a price far from the usual one: few, as are the materials that have any. */
export function outlyingPurchases(
  db: Database,
  paid: ReadonlyMap<string, Money[]>,
  usual: ReadonlyMap<string, readonly Money[]>,
): string[] {
  const isOutlying = (id: string, price: Money) => priceDeviation(price, usual.get(id)!) !== null;
  const doubtful = [...paid].filter(([id, prices]) => prices.some(price => isOutlying(id, price)));
  const {purchase_id, material_id, price} = purchaseItems;
  const ids = doubtful.map(([id]) => id);
  return db
    .select({purchase_id, material_id, price})
    .from(purchaseItems)
    .where(and(isPaidLine, isOneOf(material_id, ids)))
    .all()
    .flatMap(line => (isOutlying(line.material_id, line.price) ? line.purchase_id : []));
}

/** Differs from what the receipt was read to say, be that in rubles or in kopecks. */
const missesPrinted = (() => {
  const {total, llm_raw, source} = purchases;
  const read = sql`iif(json_valid(${llm_raw}), ${llm_raw} ->> '$.total', null)`;
  const isOff = (printed: SQL) => sql`abs(${total} - ${printed}) > ${MONEY_TOLERANCE}`;
  return and(eq(source, 'receipt_llm'), isOff(read), isOff(sql`100 * ${read}`));
})();

/** The printed total. Where lines were left out, or went to another place, it says nothing of the others. */
export function printedTotal(
  read: string | null,
  lines: readonly {material_id?: string | null; qty: Quantity; price: Money}[],
): Money | null {
  const receipt = ReceiptResultSchema.safeParse(storedJson(read)).data;
  const isWhole = receipt && asPrinted(lines).length >= receipt.items.length;
  return isWhole ? receipt.total || null : null;
}

/** The printed total that the purchase should come to: less may be right, more never is. */
function totalToReach(
  db: Database,
  read: string | null,
  {total, items}: {total: Money; items: PurchaseLines},
): Money | null {
  const printed = printedTotal(read, items);
  if (!read || printed === null) return null;
  return total < printed && wasBooked(db, read, printed) ? null : printed;
}

/**
 * One line may have gone to two places, goods that went back have lowered a purchase that was right, and delivery that
 * wasn't read is an expense of that day.
 */
function wasBooked(db: Database, read: string, printed: Money): boolean {
  const {total, doc_date, deleted_at, llm_raw} = purchases;
  const versions = db
    .select({total, doc_date, deleted_at})
    .from(purchases)
    .where(eq(llm_raw, read))
    .all();
  const standing = versions.filter(one => one.deleted_at === null);
  const sum = sumKopecks(standing.map(one => one.total));
  const isPrinted = (booked: Money) => Math.abs(booked - printed) <= MONEY_TOLERANCE;
  if ([sum, ...versions.map(one => one.total)].some(isPrinted)) return true;
  const {op_date, kind, amount, purchase_id} = cashOps;
  const isUnread = and(eq(kind, 'out'), eq(amount, printed - sum), isNull(purchase_id));
  return standing.some(one => hasLive(db, cashOps, and(eq(op_date, one.doc_date), isUnread)));
}

/** Those that the rules could find fault with: few, where all with their lines would take long to fetch. */
export function readPurchases(db: Database, outlying: readonly string[]): AuditData['purchases'] {
  const {material_id, qty, price} = purchaseItems;
  // Each line is rounded by half a kopeck at most.
  const mismatch = sql`abs(${purchases.total} - coalesce(sum(${qty} * ${price}), 0)) > ${MONEY_TOLERANCE} - count(*)`;
  const isDoubtful = db
    .select({is: mismatch})
    .from(purchaseItems)
    .where(and(eq(purchaseItems.purchase_id, purchases.id), isNull(purchaseItems.deleted_at)));
  const line = sql`json_object('material_id', ${material_id}, 'qty', ${qty}, 'price', ${price})`;
  const lines = db
    .select({packed: sql`json_group_array(${line} order by ${storageOrder(purchaseItems)})`})
    .from(purchaseItems)
    .where(and(eq(purchaseItems.purchase_id, purchases.id), isNull(purchaseItems.deleted_at)));
  const items = sql`${lines}`.mapWith((packed: string) => JSON.parse(packed) as PurchaseLines);
  const {id, object_id, supplier, total, is_customer_supplied} = purchases;
  const read = sql<string | null>`iif(${missesPrinted}, ${purchases.llm_raw}, null)`;
  return db
    .select({id, object_id, supplier, total, is_customer_supplied, items, read})
    .from(purchases)
    .where(
      and(
        isNull(purchases.deleted_at),
        or(isOneOf(purchases.id, outlying), sql`${isDoubtful}`, missesPrinted),
      ),
    )
    .orderBy(storageOrder(purchases))
    .all()
    .map(({read, ...purchase}) => ({...purchase, printed: totalToReach(db, read, purchase)}));
}

interface Edited {
  purchase: {is_customer_supplied: boolean};
  items: readonly Pick<PurchaseLine, 'material_id' | 'price'>[];
}

/** The lines whose price has just been given: one that stood so when the purchase was opened isn't asked about. */
function newlyPriced(items: readonly PurchaseLine[], edited: Edited | null): PurchaseLine[] {
  const before = edited?.purchase.is_customer_supplied ? [] : (edited?.items ?? []);
  return items.filter(
    ({material_id: own, price}) =>
      !before.some(line => line.material_id === own && line.price === price),
  );
}

/** What to ask before lines at no price are booked: a price that isn't known yet is typed as 0, too. */
export function freeDoubts(
  items: readonly PurchaseLine[],
  materials: readonly Pick<Material, 'id' | 'name'>[],
  edited: Edited | null,
): string[] {
  const names = newlyPriced(items, edited).flatMap(({price, material_id: own, new_material}) => {
    if (price !== 0) return [];
    return new_material?.name ?? materials.find(({id}) => id === own)?.name ?? [];
  });
  if (names.length === 0) return [];
  const named = [...new Set(names)].map(name => `«${name}»`).join(', ');
  return [`${named} - в себестоимость и в отчёт заказчику это войдёт бесплатно.`];
}

/** Hardly any cable or pipe costs as much, nor does anybody buy so few metres of it, or a whole coil. */
const DEAR_METRE = 1000_00;
const FEW_COILS = 5;
const COIL = 50;

interface SlipDoubt {
  text: string;
  /** The price that an earlier purchase of the material may have paid by mistake instead. */
  earlier?: PaidPrice | null;
  /** What is right if the price is. One far below the earlier one tells that this was a pack's. */
  prices?: PaidPrice[];
}

type PaidPrice = Pick<PurchaseItem, 'material_id' | 'price'>;

type StockedCard = Pick<Material, 'id' | 'name' | 'unit'> & {stock_qty?: Quantity};

/** What to ask before the price of a coil is booked for each of its metres, or three sacks as three kilos. */
export function slipDoubts(
  items: readonly PurchaseLine[],
  materials: readonly StockedCard[],
  edited: Edited | null,
  /** By material, what other purchases paid. */
  paid: ReadonlyMap<string, readonly Money[]>,
): SlipDoubt[] {
  return asPrinted(newlyPriced(items, edited)).flatMap(line => {
    const {qty, price, material_id: own, written_unit, new_material} = line;
    const listed = materials.find(({id}) => id === own);
    const card = new_material ?? listed;
    // What still counts in sacks is asked about for that.
    if (!card || (written_unit && !countsAs(written_unit, card.unit))) return [];
    const asked = `«${card.name}»: ${formatRub(price)} ${perUnit(card.unit)}`;
    const before = paid.get(own ?? '') ?? [];
    const usual = likelyPrice(price, before, card.unit);
    if (own && usual !== null) {
      // Of two prices nobody knows which is right.
      const isEither = before.length === 1 && price > usual;
      const other = isEither
        ? ' Верны могут быть обе цены. Если ошибка в прежней закупке, исправьте её.'
        : orOfPack(price, usual);
      return {
        text: `${asked}, а раньше было ${formatRub(usual)}.${other}`,
        earlier: other ? {material_id: own, price: usual} : null,
        prices: (price > usual ? [price, usual] : [price]).map(one => {
          return {material_id: own, price: one};
        }),
      };
    }
    if (before.length > 0) return [];
    const isOfCoils = countsAs('м', card.unit) && (qty <= FEW_COILS || qty >= COIL);
    if (isOfCoils && price >= DEAR_METRE) return {text: `${asked}.`};
    const doubt = countedPacks(line, card, edited ? 0 : -(listed?.stock_qty ?? 0));
    return doubt ? {text: asked + doubt} : [];
  });
}

/** Without an earlier price only the name can tell packs from units, or what was used before the receipt came. */
function countedPacks(
  {qty, written_unit, written_name}: PurchaseLine,
  card: Pick<Material, 'name' | 'unit'>,
  lacking: Quantity,
): string | null {
  const {name, unit} = card;
  if (isMeasure(written_unit ?? '') || !Number.isInteger(qty)) return null;
  const pack = packSize(name, unit) ?? packSize(written_name ?? '', unit);
  if (!pack) {
    if (!mayBeRolls(card, qty, lacking)) return null;
    const [bought, used] = [qty, lacking].map(some => qtyWithUnit(some, unit));
    return `, куплено ${bought}, а сверх остатка уже списано ${used}.`;
  }
  if (Number.isInteger(roundQty(qty / pack))) return null;
  const [held, all] = [pack, roundQty(qty * pack)].map(some => qtyWithUnit(some, unit));
  const packs = countsAs('шт', unit) ? 'уп.' : 'шт';
  return `. Если куплено ${qty} ${packs} по ${held}, это ${all}.`;
}

/** The last purchase that paid so much for the material. */
function boughtAt(
  db: Database,
  {material_id, price}: PaidPrice,
  others: SQL | undefined,
): Pick<Purchase, 'id' | 'doc_date'> | null {
  const isAtPrice = and(eq(purchaseItems.material_id, material_id), eq(purchaseItems.price, price));
  const [last] = db
    .select({id: purchases.id, doc_date: purchases.doc_date})
    .from(purchaseItems)
    .innerJoin(purchases, eq(purchases.id, purchaseItems.purchase_id))
    .where(and(isPaidLine, isAtPrice, others))
    .orderBy(desc(purchases.doc_date))
    .limit(1)
    .all();
  return last ?? null;
}

/** What speaks against the prices of a purchase that is to be booked. */
export function priceDoubts(
  db: Database,
  {items, is_customer_supplied}: PurchaseInput,
  edited: PurchaseForEdit | null = null,
): {
  free: string[];
  slips: string[];
  prices: PaidPrice[];
  earlier: Pick<Purchase, 'id' | 'doc_date'> | null;
} {
  const bought = is_customer_supplied ? [] : items;
  const ids = bought.flatMap(line => line.material_id ?? []);
  const {id, name, unit} = materials;
  const cards = db
    .select({id, name, unit, stock_qty: OWN_QTY})
    .from(materials)
    .where(isOneOf(id, ids))
    .all();
  const {material_id, purchase_id} = purchaseItems;
  const others = edited ? ne(purchase_id, edited.purchase.id) : undefined;
  const paid = pricesPaid(db, and(isOneOf(material_id, ids), others));
  const slips = slipDoubts(bought, cards, edited, paid);
  const earlier = slips.find(slip => slip.earlier)?.earlier;
  return {
    free: freeDoubts(bought, cards, edited),
    slips: slips.map(({text}) => text),
    prices: slips.flatMap(slip => slip.prices ?? []),
    earlier: earlier ? boughtAt(db, earlier, others) : null,
  };
}
