import type {Money} from '#/domain';
import {formatRub} from '#/domain';
import type {PriceLine} from '#/ledger/prices/object-price-list';

/** A work in a price list that is edited in place. */
export interface EditorLine {
  id: string;
  name: string;
  unit: string;
  price: Money;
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
      hint: `по умолчанию ${formatRub(default_price)}`,
      action: {label: 'Вернуть цену основного', onPress: () => setPrice(id, default_price)},
    }),
  }));
}
