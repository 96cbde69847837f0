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

/**
 * Of several purchases it means the one of the quantity he names, or that so much can have gone back from; where he
 * names none, or none that the card can count, the last.
 */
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
    // Whatever he has typed there is right.
    return {purchase: id, day, was, is: id === purchase ? qty : was};
  }
  const before = known.filter(one => one.day <= day);
  const having = (isMeant: (was: Quantity) => boolean) =>
    before.filter(one => isMeant(one.was)).at(-1);
  if (isReturn) {
    const found = having(was => was >= qty) ?? before.at(-1);
    return found ? {...found, is: Math.max(0, roundQty(found.was - qty))} : null;
  }
  if (named && countsAs(unitOf(line), unit)) {
    const old = roundQty(named * (line.perPack ?? 1));
    const found = having(was => was === old) ?? having(was => was === qty);
    return found ? {...found, is: qty} : null;
  }
  const last = before.at(-1);
  // Not one sack but two are 60 kilos where 30 stand.
  return last ? {...last, is: named ? roundQty((last.was * qty) / named) : qty} : null;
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
