import {router} from 'expo-router';
import type {Database} from '#/db/database';
import {formatPeriod, qtyWithUnit} from '#/domain';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {billedWithoutParts} from '#/ledger/output/put-in';
import {listMaterials} from '#/ledger/stock/materials';
import {appAlert} from '#/ui/dialogs/app-alert';

/** Sockets are put in first and entered by their receipt, which may come after the bill. */
export function askAboutParts(
  db: Database,
  {doc_date, object_id, items, is_customer_supplied}: PurchaseInput,
): void {
  if (!object_id || is_customer_supplied) return;
  const without = billedWithoutParts(db, object_id, doc_date);
  if (!without) return;
  const names = items.map(({new_material: card, material_id}) => card?.name ?? material_id);
  const cards = listMaterials(db).filter(
    ({id, name}) => names.includes(id) || names.includes(name),
  );
  const parts = without.parts.filter(({id}) => cards.some(card => card.id === id));
  if (parts.length === 0) return;
  const named = parts.map(({name, qty, unit}) => `«${name}», ${qtyWithUnit(qty, unit)}`).join('; ');
  appAlert(
    'Уже поставлено?',
    `В отчёте за ${formatPeriod(without.bill)} есть работа, а материала к ней нет: ${named}. Если он в ней израсходован, допишите его в выработку, иначе заказчик за него не заплатит.`,
    [
      {text: 'Ещё нет', style: 'cancel'},
      {
        text: 'Открыть выработку',
        onPress: () => router.push({pathname: '/output/new', params: {editId: without.id}}),
      },
    ],
  );
}
