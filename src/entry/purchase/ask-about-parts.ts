/*
 * After a purchase, looks for a billed period in which work was entered without the parts just
 * bought, and offers to open the output record to add them. `lackingParts` finds such a bill and
 * `askAboutParts` words the question; without a match nothing is shown. Nothing is written here:
 * the user adds the material in the output form.
 */
import {router} from 'expo-router';
import type {Database} from '#/db/database';
import {formatPeriod, totalQty} from '#/domain';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import type {WithoutParts} from '#/ledger/output/put-in';
import {billedWithoutParts} from '#/ledger/output/put-in';
import {listMaterials} from '#/ledger/stock/materials';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import {appAlert} from '#/ui/dialogs/app-alert';

/** Sockets are put in first and entered by their receipt, which may come after the bill. */
function lackingParts(
  db: Database,
  {doc_date, object_id, items, is_customer_supplied}: PurchaseInput,
): WithoutParts | undefined {
  if (is_customer_supplied) return undefined;
  // A line for a new material is matched by name, since the card's id isn't in the input.
  const linesOf = ({id, name}: {id: string; name: string}) =>
    items.filter(line => line.material_id === id || line.new_material?.name === name);
  const bought = listMaterials(db).filter(card => linesOf(card).length > 0);
  const ids = bought.map(({id}) => id);
  // A purchase for an object looks at the bills of that object; one for the warehouse sets no such
  // limit.
  const found = billedWithoutParts(db, doc_date, ids, object_id ? [object_id] : undefined);
  // For the warehouse he buys any day, often by the box: just as many of one sort tell whose they are.
  const isJustAsMany = ({parts}: WithoutParts) =>
    parts.some(part => part.qty === totalQty(linesOf(part)));
  // For an object the first bill found will do. For the warehouse a quantity must agree: 6 bought
  // against 6 lacking is a match, a box of 10 is not.
  return found.find(one => object_id || isJustAsMany(one));
}

export function askAboutParts(db: Database, input: PurchaseInput): void {
  const without = lackingParts(db, input);
  if (!without) return;
  const {bill, parts, records} = without;
  const names = parts.map(({name}) => `«${name}»`).join(', ');
  const place = placeName(objectNames(db), bill.objectId);
  const where = records.length > 1 ? 'в каждую выработку' : 'в выработку';
  appAlert(
    'Уже поставлено?',
    `«${place}»: в отчёте за ${formatPeriod(bill)} есть работа, а материала к ней нет: ${names}. Если он в ней израсходован, допишите его ${where}, иначе заказчик за него не заплатит.`,
    [
      {text: 'Ещё нет', style: 'cancel'},
      {
        text: 'Открыть выработку',
        // Opens the first record; if there are several, the text has already said that the
        // material belongs in each.
        onPress: () => router.push({pathname: '/output/new', params: {editId: records[0]}}),
      },
    ],
  );
}
