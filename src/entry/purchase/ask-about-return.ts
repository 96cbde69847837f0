import {router} from 'expo-router';
import type {Database} from '#/db/database';
import {formatDate, formatQty} from '#/domain';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import {usedOfLess} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {lastUse, undoFirst, usedText} from '#/ledger/buying/used-up';
import {askDespite} from '#/ui/dialogs/ask-despite';

/** Goes on where the lowered purchase still covers what was written off: the customer pays for that. */
export function askAboutReturn(
  db: Database,
  saved: PurchaseForEdit,
  next: Pick<PurchaseInput, 'items'>,
  /** Materials whose write-offs change with the purchase. */
  following: readonly string[],
  goOn: () => void,
): void {
  const {purchase} = saved;
  const used = usedOfLess(db, saved, next).filter(({material}) => !following.includes(material.id));
  const doubts = used.map(
    one =>
      `${usedText(db, purchase, one)}, а закупка уменьшится на ${formatQty(one.qty)}. ` +
      undoFirst(db, purchase, one.material.id),
  );
  const [use] = used.flatMap(({material}) => lastUse(db, purchase, material.id) ?? []);
  const ways = use && [
    {
      text: `${use.output ? 'Выработка' : 'Списание'} от ${formatDate(use.day)}`,
      onPress: () =>
        use.output
          ? router.push({pathname: '/output/new', params: {editId: use.output}})
          : router.push({pathname: '/writeoff/new', params: {editId: use.id}}),
    },
  ];
  const advice = 'Вернули товар из другой закупки? Тогда уменьшите её, а эту оставьте.';
  const proceed = {text: 'Сохранить всё равно', onPress: goOn};
  askDespite('Материал уже списан', doubts, proceed, {advice, ways});
}
