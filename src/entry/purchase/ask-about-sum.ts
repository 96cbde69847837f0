import {formatRub} from '#/domain';
import {atPaidSum, sumDoubt} from '#/entry/receipt/paid-sum';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import type {PurchaseLine} from '#/ledger/buying/purchases';
import type {Material} from '#/ledger/stock/materials';
import {askDespite} from '#/ui/dialogs/ask-despite';

/** For a corrected purchase: a quantity that is counted anew leaves the price, and changes what was paid. */
export function askAboutSum<Line extends PurchaseLine>(
  edited: PurchaseForEdit | null,
  lines: Line[],
  materials: readonly Pick<Material, 'id' | 'unit'>[],
  save: (lines: Line[]) => void,
): void {
  const kept = atPaidSum(edited?.items ?? [], lines);
  const doubt = edited && sumDoubt(edited, lines, kept, materials);
  if (!doubt) return save(lines);
  const {paid, text} = doubt;
  askDespite(
    'Проверьте сумму',
    [text],
    {text: 'Сохранить всё равно', onPress: () => save(lines)},
    paid === null
      ? {}
      : {
          advice: 'Если заплачено прежнее, оставьте сумму: цена за единицу станет другой.',
          ways: [{text: `Оставить ${formatRub(paid)}`, onPress: () => save(kept)}],
        },
  );
}
