import type {Database} from '#/db/database';
import {isAboutSame} from '#/domain';
import type {PurchaseItem, PurchaseLine} from '#/ledger/buying/purchases';
import {materialForRevert} from '#/ledger/stock/materials';
import {materialOf} from './told-purchases';

/**
 * «Кабель» is printed as «ВВГнг 3х2,5»: a line that is new to the books takes the card of what was told and isn't
 * on the paper, where unit, quantity and price agree. With a card of its own it would lie there unused for good.
 */
export function withToldCards(
  db: Database,
  lines: readonly PurchaseLine[],
  told: readonly PurchaseItem[],
): PurchaseLine[] {
  const printed = materialOf(lines);
  const missing = told.filter(({material_id}) => !printed.has(material_id));
  return lines.map(line => {
    const {new_material: card, qty, price} = line;
    const at = missing.findIndex(
      one =>
        card?.unit === materialForRevert(db, one.material_id).unit &&
        isAboutSame(one.qty, qty) &&
        (one.price === 0 || isAboutSame(one.price, price)),
    );
    const [same] = at < 0 ? [] : missing.splice(at, 1);
    return same ? {...line, new_material: null, material_id: same.material_id} : line;
  });
}
