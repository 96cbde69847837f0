import {and, ne} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {purchaseItems} from '#/db/schema/ledger';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {listMaterials} from '#/ledger/stock/materials';
import type {Help} from '#/ui/dialogs/ask-despite';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {freeDoubts, pricesPaid, slipDoubts} from './audited-purchases';

const PRICE_LATER = 'Если цена станет известна позже, впишите её в эту закупку.';
const OF_A_PACK =
  'Опечатка или цена бухты, упаковки? Тогда впишите, сколько в ней всего, и цену за единицу.';

/** For whatever books a purchase that was typed, read or told. */
export function askAboutPrices(
  db: Database,
  {items, is_customer_supplied}: PurchaseInput,
  edited: PurchaseForEdit | null,
  goOn: () => void,
  help: Help = {advice: OF_A_PACK, mend: 'Исправить'},
): void {
  const text = edited ? 'Сохранить всё равно' : 'Провести всё равно';
  const bought = is_customer_supplied ? [] : items;
  const materials = listMaterials(db);
  const {material_id, purchase_id} = purchaseItems;
  const ids = bought.flatMap(line => line.material_id ?? []);
  const others = edited ? ne(purchase_id, edited.purchase.id) : undefined;
  const paid = pricesPaid(db, and(isOneOf(material_id, ids), others));
  const askAboutSlips = () =>
    askDespite(
      'Проверьте цену',
      slipDoubts(bought, materials, edited, paid),
      {text, onPress: goOn},
      help,
    );
  askDespite(
    'Цена 0 ₽?',
    freeDoubts(bought, materials, edited),
    {text, onPress: askAboutSlips},
    {advice: PRICE_LATER},
  );
}
