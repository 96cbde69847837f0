/*
 * Asks about lines with a doubtful price of zero before a purchase is booked or saved, and goes on
 * through `goOn`. The doubts come from `freeDoubts`, which also gets the stored purchase when one
 * is being corrected.
 */
import type {Database} from '#/db/database';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {listMaterials} from '#/ledger/stock/materials';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {freeDoubts} from './purchase-form';

const PRICE_LATER = 'Если цена станет известна позже, впишите её в эту закупку.';

/** For whatever books a purchase that was typed, read or told. */
export function askAboutPrices(
  db: Database,
  {items, is_customer_supplied}: PurchaseInput,
  edited: PurchaseForEdit | null,
  goOn: () => void,
): void {
  // What the customer brings has no price, so the list of doubts is empty for it.
  askDespite(
    'Цена 0 ₽?',
    is_customer_supplied ? [] : freeDoubts(items, listMaterials(db), edited),
    {text: edited ? 'Сохранить всё равно' : 'Провести всё равно', onPress: goOn},
    {advice: PRICE_LATER},
  );
}
