import {and, eq, isNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {writeoffs} from '#/db/schema/ledger';
import type {Quantity} from '#/domain';
import {MOST_TIMES, qtyWithUnit} from '#/domain';
import {mostLikely} from '#/ledger/buying/unlikely-amounts';
import type {Material} from '#/ledger/stock/materials';

/** Some may have been there or come from the customer, but where nearly nothing is used the digit is in the work's volume. */
const LEAST_PART = 1 / 8;

/** The volume is what the customer pays for, and a wrong norm asks for as much each time. */
const CHECK_ASKED = 'Проверьте объём работы и норму.';

/**
 * What to ask before work uses so much, though a norm has `asked` for far less, or so much was never used at once; and
 * where the norm asks for far more, unless it takes the rest from another material of the kind.
 */
export function unlikelyUse(
  db: Database,
  {id, name, unit}: Pick<Material, 'id' | 'name' | 'unit'>,
  qty: Quantity,
  asked: Quantity | null,
  isAlone: boolean,
): string | null {
  const doubt = (known: string) => `«${name}»: ${known}, а списываете ${qtyWithUnit(qty, unit)}.`;
  if (asked !== null) {
    // A whole can is opened for one socket, too.
    const isFar = qty > MOST_TIMES * Math.max(asked, 1);
    const byNorm = doubt(`по норме нужно ${qtyWithUnit(asked, unit)}`);
    if (isFar) return byNorm;
    return isAlone && qty > 0 && qty < LEAST_PART * asked ? `${byNorm} ${CHECK_ASKED}` : null;
  }
  const used = db
    .select({qty: writeoffs.qty})
    .from(writeoffs)
    .where(and(eq(writeoffs.material_id, id), isNull(writeoffs.deleted_at)))
    .all()
    .map(line => line.qty);
  if (qty <= mostLikely(unit, used)) return null;
  return doubt(`за раз уходило не больше ${qtyWithUnit(Math.max(...used), unit)}`);
}
