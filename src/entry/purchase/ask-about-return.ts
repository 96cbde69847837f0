/*
 * Warns when a corrected purchase no longer covers material that was already used, and offers to
 * open the record of that use. There are two cases with their own wording: the purchase leaves the
 * place altogether, or it stays and brings less. The correction goes on through `goOn` if the user
 * insists.
 */
import {router} from 'expo-router';
import type {Database} from '#/db/database';
import {formatDate, formatQty} from '#/domain';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import {isTakenAway, usedOfLess} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {lastUse, undoFirst, usedText} from '#/ledger/buying/used-up';
import {askDespite} from '#/ui/dialogs/ask-despite';

/** Goes on where the lowered or moved purchase still covers what was written off: the customer pays for that. */
export function askAboutReturn(
  db: Database,
  saved: PurchaseForEdit,
  next: Pick<PurchaseInput, 'items' | 'object_id'>,
  /** Materials whose write-offs change with the purchase. */
  following: readonly string[],
  goOn: () => void,
): void {
  const {purchase} = saved;
  // Write-offs that change along with the purchase will fit it again, so their materials raise no
  // doubt.
  const used = usedOfLess(db, saved, next).filter(({material}) => !following.includes(material.id));
  const isLeaving = isTakenAway(purchase, next);
  // A purchase that leaves takes the whole quantity with it, so no number is given; otherwise the
  // text tells by how much it falls.
  const changeOf = ({material, qty}: (typeof used)[number]) =>
    isLeaving
      ? 'уйдёт отсюда вся.'
      : `уменьшится на ${formatQty(qty)}. ${undoFirst(db, purchase, material.id)}`;
  const doubts = used.map(one => `${usedText(db, purchase, one)}, а закупка ${changeOf(one)}`);
  // One way out is enough: the first use found, in the order of `used`. If none is found, `ways`
  // stays undefined.
  const [use] = used.flatMap(({material}) => lastUse(db, purchase, material.id) ?? []);
  const ways = use && [
    {
      text: `${use.output ? 'Выработка' : 'Списание'} от ${formatDate(use.day)}`,
      // A use that belongs to an output is opened there; one without is opened as a write-off of
      // its own.
      onPress: () =>
        use.output
          ? router.push({pathname: '/output/new', params: {editId: use.output}})
          : router.push({pathname: '/writeoff/new', params: {editId: use.id}}),
    },
  ];
  const advice = isLeaving
    ? 'Работа тоже была на другом объекте? Перенесите и её. Увезли только остаток? Оставьте здесь израсходованное, а остаток внесите там. Иначе израсходованное спишется с вашего склада.'
    : 'Вернули товар из другой закупки? Тогда уменьшите её, а эту оставьте.';
  const proceed = {text: 'Сохранить всё равно', onPress: goOn};
  askDespite('Материал уже списан', doubts, proceed, {advice, ways});
}
