import type {Database} from '#/db/database';
import {qtyWithUnit} from '#/domain';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {writeoffsAlong} from '#/ledger/buying/writeoffs-along';
import {summedQty} from '#/ledger/output/corrected-material';
import {getMaterialOrThrow} from '#/ledger/stock/materials';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import type {Writeoff} from '#/ledger/stock/writeoff-booking';
import {appAlert} from '#/ui/dialogs/app-alert';

/** A purchase leaves its object: goes on with what was written off of it there, if that was wrong, too. */
export function askForWriteoffs(
  db: Database,
  saved: PurchaseForEdit,
  next: Pick<PurchaseInput, 'object_id' | 'items'>,
  goOn: (along: readonly Writeoff[]) => void,
): void {
  const along = writeoffsAlong(db, saved, next);
  if (along.length === 0) return goOn(along);
  const names = objectNames(db);
  const [from, to] = [saved.purchase.object_id, next.object_id ?? null].map(place =>
    placeName(names, place),
  );
  const used = Array.from(summedQty(along.map(it => [it.material_id, it.qty])), ([id, qty]) => {
    const {name, unit} = getMaterialOrThrow(db, id);
    return `${name} ${qtyWithUnit(qty, unit)}`;
  });
  appAlert(
    'Перенести и списания?',
    `На объекте «${from}» из этой закупки списано: ${used.join(', ')}. Если это израсходовано на «${to}», ` +
      'перенесите и списания, иначе материал попадёт в отчёты обоим заказчикам.',
    [
      {text: 'Отмена', style: 'cancel'},
      {text: 'Только закупку', onPress: () => goOn([])},
      {text: 'Перенести и списания', onPress: () => goOn(along)},
    ],
  );
}
