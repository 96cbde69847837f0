import {and, asc, eq, isNull, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {purchaseItems, purchases} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {countsAs, roundQty} from '#/domain';
import type {Material} from '#/ledger/stock/materials';
import {recordNow} from '#/ledger/trash/versions';
import {readQty} from '#/ui/numbers/typed-numbers';
import type {ReceiptLine} from './receipt-lines';
import {unitOf} from './receipt-lines';

/** Of a material a purchase has so much, and is to have another quantity. */
interface Correction {
  purchase: string;
  day: string;
  was: Quantity;
  is: Quantity;
}

function purchasesWith(db: Database, material: string): Omit<Correction, 'is'>[] {
  const {id, doc_date, created_at, deleted_at} = purchases;
  return db
    .select({purchase: id, day: doc_date, was: sql<number>`round(sum(${purchaseItems.qty}), 3)`})
    .from(purchases)
    .innerJoin(purchaseItems, eq(purchaseItems.purchase_id, id))
    .where(
      and(
        eq(purchaseItems.material_id, material),
        isNull(deleted_at),
        isNull(purchaseItems.deleted_at),
      ),
    )
    .groupBy(id)
    .orderBy(asc(doc_date), asc(created_at))
    .all();
}

/** Of several purchases it means the one of the quantity he names, or that so much can have gone back from, else the last. */
export function correctionOf(
  db: Database,
  line: ReceiptLine,
  unit: string,
  day: string,
): Correction | null {
  const {purchase, was: named = null, isReturn} = line.corrects ?? {};
  const qty = roundQty(readQty(line.qty).value ?? 0);
  const known = purchasesWith(db, line.target);
  if (purchase) {
    const id = recordNow(db, 'purchase', purchase);
    const was = known.find(one => one.purchase === id)?.was ?? 0;
    return {purchase: id, day, was, is: qty};
  }
  const before = known.filter(one => one.day <= day);
  const meant = before.filter(({was}) => (isReturn ? was >= qty : was === named));
  const found = meant.at(-1) ?? before.at(-1);
  if (!found) return null;
  const {was} = found;
  if (isReturn) return {...found, is: Math.max(0, roundQty(was - qty))};
  // Not one sack but two are 60 kilos where 30 stand.
  const isCounted = !named || countsAs(unitOf(line), unit);
  return {...found, is: isCounted ? qty : roundQty((was * qty) / named)};
}

/** The lines whose correction doesn't stand in the books yet. */
export function openCorrections(
  db: Database,
  lines: readonly ReceiptLine[],
  materials: readonly Pick<Material, 'id' | 'unit'>[],
  day: string,
): ReceiptLine[] {
  return lines.filter(line => {
    if (!line.corrects || line.target === 'skip') return false;
    const unit = materials.find(({id}) => id === line.target)?.unit ?? line.unit;
    const found = correctionOf(db, line, unit, day);
    return !found || found.was !== found.is;
  });
}
