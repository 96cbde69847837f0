import {and, count, desc, eq, inArray, isNotNull, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {materials, outputs, purchaseItems, purchases, writeoffs} from '#/db/schema/ledger';
import {storedJson} from '#/db/stored-json';
import type {Money, Quantity} from '#/domain';
import {
  differInSize,
  groupBy,
  isMeasure,
  MONEY_TOLERANCE,
  packSize,
  roundQty,
  sumKopecks,
  totalQty,
  unitsAgree,
} from '#/domain';
import {toldWorks} from '#/ledger/jobs/voice-output-result';
import type {ReceiptItem} from '#/server/formats/receipts';
import {ReceiptResultSchema} from '#/server/formats/receipts';

/** Metres cut off a coil tell nothing of it, and are bought more often. */
const LATEST = 12;
const LATEST_PACKS = 3;
/** Of one telling. */
const ROOMS = 5;

/** What one of these sacks or cans held. */
export interface BoughtPack {
  /** As it was printed or told. */
  name: string;
  qty: Quantity;
  pack: Quantity;
  /** For which it was bought. */
  object_id?: string | null;
}

/**
 * What a sack holds by the largest of the latest receipts. A small tin that is bought besides is no bucket, and a pack
 * of one size tells nothing of what is `called` by another.
 */
export function packAsBefore(bought: readonly BoughtPack[] = [], called = ''): Quantity | null {
  const latest = bought.filter(({name}) => !differInSize(name, called)).slice(0, LATEST_PACKS);
  return latest.sort((a, b) => b.qty - a.qty)[0]?.pack ?? null;
}

/** What he uses on an object mostly comes from the packs that he has bought for it. */
export function boughtPack(db: Database, materialId: string, objectId?: string): Quantity | null {
  const packs = boughtPacks(db, materialId);
  const own = packs.filter(({object_id}) => object_id && object_id === objectId);
  return packAsBefore(own.length > 0 ? own : packs);
}

/**
 * The latest first: so many were printed, and more was counted for the same sum. A purchase that was corrected to
 * another sum tells by what it was before.
 */
export function boughtPacks(db: Database, materialId: string): BoughtPack[] {
  const {material_id, purchase_id, qty, price} = purchaseItems;
  const {id, doc_date, created_at, deleted_at, llm_raw} = purchases;
  const isRead = and(
    eq(material_id, materialId),
    isNotNull(llm_raw),
    // What fell to an edit fell with its version.
    sql`${purchaseItems.deleted_at} is ${deleted_at}`,
  );
  const latest = db
    .select({created_at})
    .from(purchaseItems)
    .innerJoin(purchases, eq(id, purchase_id))
    .where(and(isRead, isNull(deleted_at)))
    .groupBy(id)
    .orderBy(desc(doc_date), desc(created_at))
    .limit(LATEST);
  const versions = db
    .select({
      created_at,
      answer: llm_raw,
      object_id: purchases.object_id,
      lines: count(),
      qty: sql<Quantity>`sum(${qty})`,
      amount: sql<Money>`sum(${qty} * ${price})`,
    })
    .from(purchaseItems)
    .innerJoin(purchases, eq(id, purchase_id))
    .where(and(isRead, inArray(created_at, latest)))
    .groupBy(id)
    .orderBy(sql`${deleted_at} is not null`, desc(deleted_at), desc(doc_date), desc(created_at))
    .all();
  const packs = [...groupBy(versions, version => version.created_at).values()].flatMap(same =>
    // Of what has no sum only the first version has as many sacks as he told.
    same.flatMap((one, at) => packIn(one, at === same.length - 1 && materialId)).slice(0, 1),
  );
  // «Две маленьких банки» are none of the large ones that he has bought with them.
  const isOfSizes = versions[0] && versions[0].lines > 1;
  const used = packs.length > 0 || isOfSizes ? null : usedPack(db, materialId);
  return used ? [{name: '', qty: used, pack: used}] : packs;
}

/** Whoever has typed its purchase, or entered it on his other device, has counted what he told of it. */
function usedPack(db: Database, materialId: string): Quantity | null {
  const {material_id, output_id, qty, deleted_at} = writeoffs;
  const {id, llm_raw, created_at} = outputs;
  // A key that is typed asks for it, too, and the answers of years are long.
  const uses = db
    .select({id: writeoffs.id})
    .from(writeoffs)
    .where(eq(material_id, materialId))
    .orderBy(desc(writeoffs.created_at))
    .limit(LATEST * ROOMS);
  const latest = db
    .select({llm_raw, qty: sql<Quantity>`sum(${qty})`, unit: materials.unit})
    .from(writeoffs)
    .innerJoin(outputs, eq(id, output_id))
    .innerJoin(materials, eq(materials.id, material_id))
    .where(and(inArray(writeoffs.id, uses), isNotNull(llm_raw)))
    // Each room has a record of its own.
    .groupBy(llm_raw)
    // What was corrected is no longer what he has counted for so many sacks.
    .having(sql`count(${deleted_at}) = 0`)
    .orderBy(desc(sql`max(${created_at})`))
    .limit(LATEST)
    .all();
  const packs = latest.flatMap(used => {
    const {items, writeoffs: all} = toldWorks(used);
    const told = all.filter(line => line.material_match === materialId);
    // In a room for which he has named none, it went by the norm.
    const isByNorm = items.some(({room}) => told.every(line => line.room && line.room !== room));
    const isCounted = told.every(
      line => isPack(line.unit) && !line.is_total && !line.is_correction,
    );
    const pack = roundQty(used.qty / totalQty(told));
    const isLikely = pack > 1 || (pack === 1 && !isMeasure(used.unit));
    // No sack holds 20,833 кг: he had used one less than he told.
    return isCounted && !isByNorm && isLikely && Number.isInteger(roundQty(pack * 10)) ? pack : [];
  });
  return packs.length > 0 ? Math.max(...packs.slice(0, LATEST_PACKS)) : null;
}

interface Counted extends Pick<BoughtPack, 'object_id'> {
  answer: string | null;
  qty: Quantity;
  amount: Money;
}

const isPack = (unit: string): boolean => !isMeasure(unit) && !unitsAgree(unit, 'шт');

function packIn({answer, qty, amount, object_id}: Counted, card: string | false): BoughtPack[] {
  const {data} = ReceiptResultSchema.safeParse(storedJson(answer));
  const items = data?.items ?? [];
  const whole = sumKopecks(items.map(line => line.amount));
  // A discount takes the same share off each line.
  const paid = data?.total && data.total < whole ? data.total / whole : 1;
  const isSum = (sum: Money) => Math.abs(sum - amount) < MONEY_TOLERANCE;
  const isIt = (line: ReceiptItem) =>
    line.amount > 0
      ? isSum(line.amount) || isSum(line.amount * paid)
      : line.material_match === card && isPack(line.unit);
  const [printed, ...others] = items.filter(isIt);
  // Another line's sum may be the same.
  if (!printed || others.length > 0) return [];
  const {name, unit, qty: packs} = printed;
  // «Крестики 200 шт» may be kept by the pack.
  const isPiece = packs === qty && !isMeasure(unit) && packSize(name, 'шт') !== null;
  return packs > 0 && (packs < qty || isPiece)
    ? [{name, qty, pack: roundQty(qty / packs), object_id}]
    : [];
}
