import {similarMaterials} from './alike-materials';
import type {AuditedName} from './audit-names';
import {isCountedAlike} from './audit-names';
import type {Money} from './money';
import type {Quantity} from './quantity';
import {qtyWithUnit} from './quantity';
import {priceDeviation} from './usual-price';
import {isMeasure} from './work-units';

interface Priced extends AuditedName {
  /** 0 for what was never bought. */
  avg_price?: Money;
}

interface Lacking extends Priced {
  /** How much, where that is known. */
  lacking?: Quantity;
}

interface Stocked extends Priced {
  /** Without what customers have brought. */
  stock_qty: Quantity;
}

/** For a text that asks to enter a purchase: whoever has entered it under another name would have it twice. */
export const PERHAPS_ENTERED = 'Если он уже внесён под другим названием, объедините карточки';

/** No books go over from packs to kilos or from coils to metres, but a purchase can be counted anew. */
const isInPacks = (card: AuditedName, one: AuditedName): boolean =>
  isMeasure(one.unit) !== isMeasure(card.unit);

/** Two sorts of glue are called alike, and cost what they are worth. */
const costAlike = (a: Priced, b: Priced): boolean =>
  priceDeviation(a.avg_price ?? 0, [b.avg_price ?? 0]) === null;

/**
 * Where the stock may be that one of these lacks: on a card that seems to name the same material otherwise.
 * Null where no such card has any.
 */
export function underOtherName(
  lacking: readonly Lacking[],
  cards: readonly Stocked[],
): string | null {
  const stocked = cards.filter(({stock_qty}) => stock_qty > 0);
  for (const one of lacking) {
    // A rest of another make isn't what was bought for this work.
    const isEnough = ({stock_qty}: Stocked) => stock_qty * 2 >= (one.lacking ?? 0);
    for (const isMeant of [isCountedAlike, isInPacks]) {
      const others = stocked.filter(
        card =>
          isMeant(card, one) && (isMeant === isInPacks || (isEnough(card) && costAlike(one, card))),
      );
      const [other, ...more] = similarMaterials(one.name, others);
      // Joined cards can't be told apart again, so of several none is guessed.
      if (!other || more.length > 0) continue;
      const {name, stock_qty, unit} = other;
      const way =
        isMeant === isInPacks
          ? `в закупке «${name}» выберите «${one.name}» и пересчитайте количество`
          : 'объедините карточки';
      return `Возможно, «${one.name}» и «${name}» - один материал, а под вторым названием есть ${qtyWithUnit(stock_qty, unit)}: тогда ${way}, новую закупку не вносите`;
    }
  }
  return null;
}
