/*
 * Asks what was really paid when a correction changes quantities and so the sum. `save` gets
 * either the lines as typed, with the price kept and a new sum, or lines priced anew so that the
 * paid sum stands. A new purchase, one told anew and a return to earlier lines are saved without a
 * question.
 */
import type {Database} from '#/db/database';
import {isOneOf} from '#/db/one-of';
import {purchaseItems} from '#/db/schema/ledger';
import {formatRub, groupBy} from '#/domain';
import {atOnePrice, atPaidSum, sumDoubt} from '#/entry/receipt/paid-sum';
import type {PurchaseLine} from '#/ledger/buying/purchases';
import {boughtMaterials} from '#/ledger/buying/same-purchase';
import type {Material} from '#/ledger/stock/materials';
import {ancestors} from '#/ledger/trash/versions';
import {askDespite} from '#/ui/dialogs/ask-despite';
import type {OpenedPurchase} from './purchase-record';

/** Whether a slip is taken back: the purchase had these very lines once. */
function wasBefore(db: Database, id: string, lines: readonly PurchaseLine[]): boolean {
  // The earlier versions of the purchase, whose items are still stored under their own ids.
  const versions = [...ancestors(db, 'purchase', [id]).get(id)!];
  const {purchase_id} = purchaseItems;
  const old = db.select().from(purchaseItems).where(isOneOf(purchase_id, versions)).all();
  // Turns lines into one sorted text, so that their order in the form doesn't matter.
  const bought = (items: readonly PurchaseLine[]) =>
    boughtMaterials(items)
      .map(one => Object.values(one).join())
      .sort()
      .join(';');
  // Each version is compared by itself; the lines of several versions taken together would match
  // nothing.
  return [...groupBy(old, line => line.purchase_id).values()].some(
    items => bought(items) === bought(lines),
  );
}

/** For a corrected purchase: a quantity that is counted anew leaves the price, and changes what was paid. */
export function askAboutSum<Line extends PurchaseLine>(
  db: Database,
  {edited, isToldAnew}: Pick<OpenedPurchase, 'edited' | 'isToldAnew'>,
  lines: Line[],
  materials: readonly Pick<Material, 'id' | 'unit'>[],
  save: (lines: Line[]) => void,
): void {
  // Two sacks more than were told cost more.
  if (!edited || isToldAnew || wasBefore(db, edited.purchase.id, lines)) return save(lines);
  const items = atOnePrice(edited.items);
  // Say 10 sacks at 500 ₽ become 8. As typed that is 4 000 ₽; `kept` stays at 5 000 ₽, which makes
  // 625 ₽ a sack.
  const kept = atPaidSum(items, lines);
  const doubt = sumDoubt({...edited, items}, lines, kept, materials);
  if (!doubt) return save(lines);
  const {text, now, paid, isLess} = doubt;
  const take = {text: 'Сохранить всё равно', onPress: () => save(lines)};
  // Without a known paid sum there is nothing to keep, so the typed lines are the one way on.
  if (paid === null) return askDespite('Проверьте сумму', [text], take);
  const keep = {text: `Оставить ${formatRub(paid)}`, onPress: () => save(kept)};
  // For a sum that isn't less, going on means the new sum and keeping the old one is the extra
  // way. Below, for a lesser sum, the two change places.
  if (!isLess) {
    const advice = 'Если заплачено прежнее, оставьте сумму: цена за единицу станет другой.';
    return askDespite('Проверьте сумму', [text], take, {advice, ways: [keep]});
  }
  const lower = {...take, text: `Уменьшить до ${formatRub(now)}`};
  const advice =
    'Если магазин вернул деньги, уменьшите сумму. Если нет, оставьте: цена за единицу станет выше.';
  askDespite('Часть товара вернули?', [text], keep, {advice, ways: [lower]});
}
