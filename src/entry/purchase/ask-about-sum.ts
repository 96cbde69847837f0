import {formatRub, lineAmount, sumKopecks} from '#/domain';
import {atPaidSum} from '#/entry/receipt/paid-sum';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import type {PurchaseLine} from '#/ledger/buying/purchases';
import {askDespite} from '#/ui/dialogs/ask-despite';

/** So many times as much is seldom bought than was written, and the smallest sack holds as many kilos. */
const RECOUNTED = 5;

/** For a corrected purchase: sacks that are counted anew as kilos would each cost what a sack does. */
export function askAboutSum<Line extends PurchaseLine>(
  edited: PurchaseForEdit | null,
  lines: Line[],
  save: (lines: Line[]) => void,
): void {
  const kept = atPaidSum(edited?.items ?? [], lines);
  const [now, paid] = [lines, kept].map(own =>
    sumKopecks(own.map(({qty, price}) => lineAmount(qty, price))),
  ) as [number, number];
  const isRecounted = paid > 0 && now >= RECOUNTED * paid;
  askDespite(
    'Проверьте сумму',
    isRecounted ? [`Закупка стоила ${formatRub(paid)}, а теперь ${formatRub(now)}.`] : [],
    {text: 'Сохранить всё равно', onPress: () => save(lines)},
    {
      advice: 'Если заплачено прежнее, оставьте сумму: цена за единицу станет другой.',
      ways: [{text: `Оставить ${formatRub(paid)}`, onPress: () => save(kept)}],
    },
  );
}
