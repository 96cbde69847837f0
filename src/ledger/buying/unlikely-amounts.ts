import {and, count, eq, isNotNull, isNull, notInArray, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {packed} from '#/db/packed';
import {materials, purchaseItems, purchases, writeoffs} from '#/db/schema/ledger';
import type {AuditData, Money, Quantity} from '#/domain';
import {
  asPrinted,
  countsAs,
  formatRub,
  mapById,
  MOST_BOUGHT,
  nearestKopeck,
  qtyWithUnit,
} from '#/domain';
import {getMaterialOrThrow} from '#/ledger/stock/materials';
import type {PurchaseInput, PurchaseLine} from './purchases';

const KNOWN_TIMES = 2;
const FEW_LINES = 5;
/** Sockets are bought one by one for repairs, and by the dozen for a flat. */
const FEW_PIECES = 10;
/** A boiler after cheap parts is dear, but not so much. */
const WITH_DIGIT = 10;

type Bought = [qty: Quantity, purchase: string, object: string | null];

/** Names the few purchases that don't count: looking up those of all lines takes longer. */
const isBought = and(
  isNull(purchaseItems.deleted_at),
  notInArray(
    purchaseItems.purchase_id,
    sql`(select ${purchases.id} from ${purchases} where ${purchases.is_customer_supplied})`,
  ),
);

/** What the user has ever bought of these materials. */
function boughtByMaterial(db: Database, materialIds: readonly string[]) {
  const {id, name, unit} = materials;
  const line = sql`json_array(${purchaseItems.qty}, ${purchases.id}, ${purchases.object_id})`;
  return db
    .select({id, name, unit, bought: packed<Bought>(line)})
    .from(purchaseItems)
    .innerJoin(purchases, eq(purchases.id, purchaseItems.purchase_id))
    .innerJoin(materials, eq(id, purchaseItems.material_id))
    .where(and(isBought, isOneOf(purchaseItems.material_id, materialIds)))
    .groupBy(id)
    .all();
}

/** The most of a material that is likely at once, going by how much it was before. */
export function mostLikely(unit: string, before: readonly Quantity[]): Quantity {
  if (before.length < KNOWN_TIMES) return Infinity;
  return MOST_BOUGHT * Math.max(...before, countsAs('шт', unit) ? FEW_PIECES : 0);
}

function doubtOf(
  {name, unit}: {name: string; unit: string},
  qty: Quantity,
  others: readonly Bought[],
): string[] {
  const before = others.map(([known]) => known);
  if (qty <= mostLikely(unit, before)) return [];
  const [asked, known] = [qty, Math.max(...before)].map(some => qtyWithUnit(some, unit));
  return [`«${name}»: ${asked}, а больше ${known} за раз ещё не покупали.`];
}

/** The dearest line that the user has ever bought; nothing is dear yet where there are only a few. */
function dearestLine(db: Database): Money {
  const {qty, price} = purchaseItems;
  const [known] = db
    .select({lines: count(), most: sql<Money>`max(${qty} * ${price})`})
    .from(purchaseItems)
    .where(isBought)
    .all();
  return known!.lines < FEW_LINES ? Infinity : known!.most;
}

/**
 * What to ask before a new purchase is booked of which there is far more than was ever bought at once. What was never
 * bought has no price to compare, and the sum of the line may have been typed as that.
 */
export function amountDoubts(
  db: Database,
  {items, is_customer_supplied}: Pick<PurchaseInput, 'items' | 'is_customer_supplied'>,
): string[] {
  if (is_customer_supplied) return [];
  const ids = items.flatMap(line => line.material_id ?? []);
  const known = mapById(boughtByMaterial(db, ids));
  const isNew = ({material_id}: PurchaseLine) => !known.has(material_id ?? '');
  const dearest = items.some(isNew) ? dearestLine(db) : Infinity;
  return asPrinted(items).flatMap(line => {
    const {material_id, new_material, qty, price} = line;
    const card = known.get(material_id ?? '');
    if (card) return doubtOf(card, qty, card.bought);
    const isOne = qty <= 1;
    if (qty * price <= (isOne ? WITH_DIGIT : MOST_BOUGHT) * dearest) return [];
    const {name, unit} = new_material ?? getMaterialOrThrow(db, material_id!);
    const [one, all, most] = [price, qty * price, dearest].map(sum =>
      formatRub(nearestKopeck(sum)),
    );
    const doubt = `${all}, а дороже ${most} ещё ничего не покупали.`;
    return isOne
      ? `«${name}»: ${doubt}`
      : `«${name}»: ${qtyWithUnit(qty, unit)} по ${one} - это ${doubt} Если ${one} - за всё, впишите цену за единицу.`;
  });
}

/** What work has taken of these materials: leftovers that were written off may be the digit too many. */
function usedInWork(db: Database, materialIds: readonly string[]): Map<string, Quantity> {
  const {material_id: id, qty, customer_qty, output_id, deleted_at} = writeoffs;
  const used = db
    .select({id, qty: sql<Quantity>`sum(${qty} - ${customer_qty})`})
    .from(writeoffs)
    .where(and(isOneOf(id, materialIds), isNotNull(output_id), isNull(deleted_at)))
    .groupBy(id)
    .all();
  return new Map(used.map(card => [card.id, card.qty]));
}

/** The purchases that stand in the books and would be asked about, and can't all have been used. */
export function unlikelyAmounts(db: Database): AuditData['unlikelyAmounts'] {
  const {material_id, qty: bought} = purchaseItems;
  const most = sql`max(${bought})`;
  // Only there the largest can be so many times each of the others; reading them all takes long.
  const isUneven = sql`${most} * (count(*) - 1) > ${MOST_BOUGHT} * (sum(${bought}) - ${most})`;
  const uneven = db
    .select({id: material_id})
    .from(purchaseItems)
    .where(isBought)
    .groupBy(material_id)
    .having(isUneven)
    .all();
  const ids = uneven.map(({id}) => id);
  const used = usedInWork(db, ids);
  return boughtByMaterial(db, ids).flatMap(card => {
    const [largest, ...others] = card.bought.sort(([a], [b]) => b - a);
    const [qty, id, object_id] = largest!;
    const withoutDigit = others.reduce((sum, [other]) => sum + other, qty / 10);
    if ((used.get(card.id) ?? 0) > withoutDigit) return [];
    return doubtOf(card, qty, others).map(text => ({id, object_id, material_id: card.id, text}));
  });
}
