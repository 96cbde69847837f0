import type {Money} from './money';

export interface ObjectPriceRow {
  object_work_id: string;
  object_name: string;
  price: Money;
}

/** Objects that still charge the old default price are offered checked when that price changes. */
export function objectOffer(
  oldPrice: Money,
  rows: readonly ObjectPriceRow[],
): (ObjectPriceRow & {checked: boolean})[] {
  return rows.map(({object_work_id, object_name, price}) => ({
    object_work_id,
    object_name,
    price,
    checked: price === oldPrice,
  }));
}
