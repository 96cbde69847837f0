import type {Database} from '#/db/database';
import type {Quantity} from '#/domain';
import {qtyWithUnit} from '#/domain';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import type {Along} from '#/ledger/buying/writeoffs-along';
import {writeoffsAlong} from '#/ledger/buying/writeoffs-along';
import {summedQty} from '#/ledger/output/corrected-material';
import {getMaterialOrThrow} from '#/ledger/stock/materials';
import {samePlace} from '#/ledger/stock/places';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import {appAlert} from '#/ui/dialogs/app-alert';

/** A purchase is for another object, or brings less: goes on with what was written off of it, if that was wrong, too. */
export function askForWriteoffs(
  db: Database,
  saved: PurchaseForEdit,
  next: Pick<PurchaseInput, 'object_id' | 'items'>,
  goOn: (along: readonly Along[]) => void,
): void {
  const along = writeoffsAlong(db, saved, next);
  if (along.length === 0) return goOn(along);
  const names = objectNames(db);
  const {object_id: from} = saved.purchase;
  const used = listed(db, along, ({qty}) => qty);
  const stands = `На объекте «${placeName(names, from)}» из этой закупки списано: ${used}.`;
  const {title, text} = samePlace(from, next.object_id)
    ? {
        title: 'Уменьшить и списания',
        text: `${stands} Теперь материала меньше, лишнее в списаниях: ${listed(db, along, ({qty, left}) => qty - left)}.`,
      }
    : {
        title: 'Перенести и списания',
        text:
          `${stands} Если это израсходовано на «${placeName(names, next.object_id ?? null)}», ` +
          'перенесите и списания, иначе материал попадёт в отчёты обоим заказчикам.',
      };
  appAlert(`${title}?`, text, [
    {text: 'Отмена', style: 'cancel'},
    {text: title, onPress: () => goOn(along)},
    {text: 'Только закупку', onPress: () => goOn([])},
  ]);
}

/** Each material once, with its quantity. */
function listed(db: Database, along: readonly Along[], qtyOf: (use: Along) => Quantity): string {
  const sums = summedQty(along.map(use => [use.material_id, qtyOf(use)]));
  return Array.from(sums, ([id, qty]) => {
    const {name, unit} = getMaterialOrThrow(db, id);
    return `${name} ${qtyWithUnit(qty, unit)}`;
  }).join(', ');
}
