import type {Database} from '#/db/database';
import type {Money, PricedWork} from '#/domain';
import {formatRub, priceDoubt} from '#/domain';
import type {PriceLine} from '#/ledger/prices/object-price-list';
import {isWorkOfLine} from '#/ledger/prices/object-price-list';

/** A work in a price list that is edited in place. */
export interface EditorLine extends PricedWork {
  id: string;
  hint?: string;
  action?: {label: string; onPress: () => void};
}

/** An own price names the default one beside it, and leads back to it. */
export function priceLines(
  rows: readonly PriceLine[],
  setPrice: (lineId: string, price: Money) => void,
): EditorLine[] {
  return rows.map(({object_work_id: id, name, unit, price, default_price}) => ({
    id,
    name,
    unit,
    price,
    ...(price !== default_price && {
      usual: default_price,
      hint: `по умолчанию ${formatRub(default_price)}`,
      action: {label: 'Вернуть цену основного', onPress: () => setPrice(id, default_price)},
    }),
  }));
}

/** A work that was typed for this object has its default price from here, and a slip in it is mended with one answer. */
export const objectPriceDoubt = (db: Database, line: EditorLine, price: Money): string | null =>
  line.usual === undefined && isWorkOfLine(db, line.id) ? null : priceDoubt(line, price);
