import type {AuditedName} from './audit-names';
import {similarMaterialPairs} from './audit-names';
import type {Quantity} from './quantity';
import {qtyWithUnit} from './quantity';

interface Stocked extends AuditedName {
  /** Without what customers have brought. */
  stock_qty: Quantity;
}

/**
 * Where the stock is that one of these lacks: on a card that seems to name the same material otherwise.
 * Who enters a purchase all the same has it twice. Null where no such card has any.
 */
export function underOtherName(
  lacking: readonly AuditedName[],
  cards: readonly Stocked[],
): string | null {
  const stocked = cards.filter(({stock_qty}) => stock_qty > 0);
  for (const one of lacking) {
    const others = stocked.filter(({id}) => id !== one.id);
    const pairs = similarMaterialPairs<AuditedName | Stocked>([one, ...others], new Set());
    const other = others.find(card => pairs.some(([a, b]) => a === one && b === card));
    if (other) {
      const qty = qtyWithUnit(other.stock_qty, other.unit);
      return `Похоже, «${one.name}» и «${other.name}» - один материал, а под вторым названием есть ${qty}: объедините карточки, закупку не вносите`;
    }
  }
  return null;
}
