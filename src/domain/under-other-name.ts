import {similarMaterials} from './alike-materials';
import type {AuditedName} from './audit-names';
import {isCountedAlike} from './audit-names';
import type {Quantity} from './quantity';
import {qtyWithUnit} from './quantity';

interface Stocked extends AuditedName {
  /** Without what customers have brought. */
  stock_qty: Quantity;
}

/** For a text that asks to enter a purchase: whoever has entered it under another name would have it twice. */
export const PERHAPS_ENTERED = 'Если он уже внесён под другим названием, объедините карточки';

/**
 * Where the stock may be that one of these lacks: on a card that seems to name the same material otherwise.
 * Null where no such card has any.
 */
export function underOtherName(
  lacking: readonly AuditedName[],
  cards: readonly Stocked[],
): string | null {
  const stocked = cards.filter(({stock_qty}) => stock_qty > 0);
  for (const one of lacking) {
    const others = stocked.filter(card => isCountedAlike(card, one));
    const [other, ...more] = similarMaterials(one.name, others);
    // Joined cards can't be told apart again, so of several none is guessed.
    if (other && more.length === 0) {
      const {name, stock_qty, unit} = other;
      return `Возможно, «${one.name}» и «${name}» - один материал, а под вторым названием есть ${qtyWithUnit(stock_qty, unit)}: тогда объедините карточки, закупку не вносите`;
    }
  }
  return null;
}
