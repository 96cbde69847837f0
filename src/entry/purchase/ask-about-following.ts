/*
 * Asks what should happen to write-offs and moves when the purchase behind them is corrected,
 * split or deleted. For a correction the questions form a chain: records that follow the purchase,
 * or else write-offs made by hand, then the question of `askAboutReturn`, and at the end `save`
 * with the records chosen to change. A split goes through the same chain with just the lines that
 * leave. Cancelling the first question ends the chain before `save`, so nothing is written until
 * the answers are in.
 */
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {rehearse} from '#/db/immediately';
import {formatDate, groupBy, qtyWithUnit, roundQty, writeoffDay} from '#/domain';
import type {Following} from '#/ledger/buying/following-records';
import {
  changeFollowing,
  followingRecords,
  movedOfPurchase,
} from '#/ledger/buying/following-records';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import {splitPurchase} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {writtenOffByHand} from '#/ledger/money/returned-goods';
import {getMaterialOrThrow} from '#/ledger/stock/materials';
import type {PlaceId} from '#/ledger/stock/places';
import {samePlace} from '#/ledger/stock/places';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import {getWriteoff} from '#/ledger/stock/writeoff-edits';
import {appAlert} from '#/ui/dialogs/app-alert';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {attempt} from '#/ui/errors/show-error';
import {askAboutReturn} from './ask-about-return';

const ADVICE =
  'Если и там та же ошибка, исправьте её вместе с закупкой, иначе она попадёт в отчёт заказчику.';
const MOVED_ADVICE =
  'Если перемещали то, что куплено этой закупкой, уменьшите и перемещение, иначе материал уйдёт туда дважды.';

/** Goes on with what was written off or moved of the corrected purchase, if that was wrong, too. */
export function askAboutFollowing(
  db: Database,
  saved: PurchaseForEdit,
  next: Pick<PurchaseInput, 'object_id' | 'items'>,
  save: (following: readonly Following[]) => void,
): void {
  // Each record pairs the state it has, `was`, with the one it would get, `now`.
  const following = followingRecords(db, saved, next);
  const goOn = (chosen: readonly Following[]) => {
    // Materials already asked about are left out of the next question, even if the answer was to
    // change just the purchase. Those chosen from the write-offs by hand are added, since they
    // aren't in `following`.
    const changed = [...following, ...chosen].map(({was}) => was.material_id);
    askAboutReturn(db, saved, next, changed, () => save(chosen));
  };
  // Write-offs by hand are looked at just when no record follows by itself, so the two questions
  // don't both come up.
  if (following.length === 0) return askAboutWrittenOff(db, saved, next, goOn);
  // One verb serves as title and button if it fits all the records. If one is moved and another
  // lowered, both say «Исправить».
  const verbs = new Set(following.map(verbOf));
  const verb = verbs.size === 1 ? verbOf(following[0]!) : 'Исправить';
  // The advice about moves fits when there is nothing but moves to lower; a single write-off among
  // them brings back the general wording.
  const isMovedThere = verb === 'Уменьшить' && following.every(({kind}) => kind === 'move');
  const [what, advice] = isMovedThere ? ['перемещение', MOVED_ADVICE] : ['израсходованное', ADVICE];
  const text = [...linesOf(db, following), advice].join('\n');
  appAlert(`${verb} и ${what}?`, text, [
    {text: 'Отмена', style: 'cancel'},
    {text: verb, onPress: () => goOn(following)},
    {text: 'Только закупку', onPress: () => goOn([])},
  ]);
}

export function writtenOffHead(db: Database, {id, was}: Following): string {
  const {name, unit} = getMaterialOrThrow(db, was.material_id);
  const day = formatDate(writeoffDay(getWriteoff(db, id)));
  return `«${name}»: ${day} вручную списано ${qtyWithUnit(was.qty, unit)}`;
}

/** Goes on with the write-offs that were the return, told by hand. */
function askAboutWrittenOff(
  db: Database,
  saved: PurchaseForEdit,
  next: Pick<PurchaseInput, 'items'>,
  goOn: (returned: readonly Following[]) => void,
): void {
  // Here the records themselves are the return: goods written off by hand would leave the stock a
  // second time with the lowered purchase.
  const returned = writtenOffByHand(db, saved, next);
  askDespite(
    'Возврат уже списан?',
    returned.map(one => `${writtenOffHead(db, one)}. С меньшей закупкой товар уйдёт дважды.`),
    {text: 'Списано другое', onPress: () => goOn([])},
    {ways: [{text: 'Убрать списание', onPress: () => goOn(returned)}]},
  );
}

/** The same for lines that go elsewhere. Where they can't, there is nothing to ask. */
export function askAboutSplit(
  db: Database,
  saved: PurchaseForEdit,
  itemIds: readonly string[],
  object_id: PlaceId,
  deps: ServiceDeps,
  save: (write: () => void) => void,
): void {
  // Tried out before anything is asked. If the split can't be made, the error is dealt with by
  // `attempt` and neither a question nor `save` follows.
  const split = (tx: Database) =>
    void splitPurchase(tx, saved.purchase.id, itemIds, object_id, deps);
  if (!attempt(() => rehearse(db, split))) return;
  const items = saved.items.filter(({id}) => itemIds.includes(id));
  // Both sides hold the same items, so what differs is the place and not the quantity.
  askAboutFollowing(db, {...saved, items}, {object_id, items}, following =>
    save(() =>
      db.transaction(tx => {
        // The split and the records that follow share one transaction: if either fails, neither is
        // kept.
        split(tx);
        changeFollowing(tx, following, deps);
      }),
    ),
  );
}

const isMoved = ({was, now}: Following) => !samePlace(was.object_id, now.object_id);

/**
 * The order decides where several things change: place comes before material, and material before
 * quantity. For the same place and material, 2 that become 50 are «Пересчитать», and 5 that become
 * 3 are «Уменьшить».
 */
function verbOf(one: Following): string {
  const {was, now} = one;
  if (isMoved(one)) return 'Перенести';
  if (was.material_id !== now.material_id) return 'Заменить';
  return now.qty > was.qty ? 'Пересчитать' : 'Уменьшить';
}

/** «Клей»: списано 2 шт, станет «Клей плиточный» 50 кг. */
function linesOf(db: Database, following: readonly Following[]): string[] {
  const names = objectNames(db);
  // Moves are kept apart from write-offs, and records that change place from those that stay,
  // because their sentences differ. Two write-offs of 1 шт of one material become a single line
  // with 2 шт.
  const groups = groupBy(following, one =>
    [one.was.material_id, one.kind === 'move', isMoved(one)].join(),
  );
  return Array.from(groups.values(), ([first, ...others]) => {
    // The first record gives the group its names and places; the quantities are summed over all of
    // it.
    const [was, now] = (['was', 'now'] as const).map(side => {
      const {material_id, object_id} = first[side];
      const {name, unit} = getMaterialOrThrow(db, material_id);
      // Rounded after each addition, so that fractions such as 0.1 + 0.2 don't leave a tail in the
      // text.
      const qty = [first, ...others].reduce((sum, one) => roundQty(sum + one[side].qty), 0);
      const place = isMoved(first) ? ` на «${placeName(names, object_id)}»` : '';
      return {name: `«${name}»`, qty: `${qtyWithUnit(qty, unit)}${place}`};
    });
    const verb = first.kind === 'move' ? 'перемещено' : 'списано';
    // The new name is told just where it differs from the old one.
    const other = now!.name === was!.name ? '' : `${now!.name} `;
    return `${was!.name}: ${verb} ${was!.qty}, станет ${other}${now!.qty}.`;
  });
}

/** Before a purchase is deleted whose goods have moved on: entered anew, they would be there twice. */
export function movedText(db: Database, saved: PurchaseForEdit): string | null {
  // The text names where the goods went; null tells the caller that there is nothing to warn of.
  const names = objectNames(db);
  const moved = movedOfPurchase(db, saved).map(({was: {material_id, qty, object_id}}) => {
    const {name, unit} = getMaterialOrThrow(db, material_id);
    return `«${name}» ${qtyWithUnit(qty, unit)} → «${placeName(names, object_id)}»`;
  });
  return moved.length > 0
    ? `После неё перемещали: ${moved.join(', ')}. Если это было из неё, удалите и перемещение.`
    : null;
}
