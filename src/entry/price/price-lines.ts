import type {Database} from '#/db/database';
import type {Money} from '#/domain';
import {formatRub, likelyPrice, pricePerUnit} from '#/domain';
import type {PriceLine} from '#/ledger/prices/object-price-list';
import {isWorkOfLine} from '#/ledger/prices/object-price-list';

/** A work in a price list that is edited in place. */
export interface EditorLine {
  id: string;
  name: string;
  unit: string;
  price: Money;
  /** What a new price is measured by, where that isn't the present one. */
  usual?: Money;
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

/** What to ask before a price is taken that has a digit too many or too few: it would go to the customer as it is. */
export function priceDoubt({name, unit, ...line}: EditorLine, price: Money): string | null {
  const other = likelyPrice(price, [line.usual ?? line.price]);
  const source = line.usual === undefined ? 'было' : 'в прайсе по умолчанию';
  if (other === null) return null;
  return `«${name}»: ${pricePerUnit({price, unit})}, а ${source} ${formatRub(other)}.`;
}

/** A work that was typed for this object has its default price from here, and a slip in it is mended with one answer. */
export const objectPriceDoubt = (db: Database, line: EditorLine, price: Money): string | null =>
  line.usual === undefined && isWorkOfLine(db, line.id) ? null : priceDoubt(line, price);
