import type {Database} from '#/db/database';
import type {Money, Quantity} from '#/domain';
import {kopecksToInput, MOST_TIMES, nearestKopeck} from '#/domain';
import {toldWorks} from '#/ledger/jobs/voice-output-result';
import {getOutputForEdit} from '#/ledger/output/output-edits';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {readQty} from '#/ui/numbers/typed-numbers';
import type {ToldSoFar} from './dictation';
import type {VoiceWorkLine} from './draft';

/** «Плитку восемь квадратов, за двадцать восемь тысяч» is no price of one, though the answer may have it there. */
export const isForAll = (spoken: Money, qty: Quantity, listed: Money): boolean =>
  qty > 1 && spoken > MOST_TIMES * listed && spoken <= MOST_TIMES * listed * qty;

/** «Короб, четыре тысячи за всё»; some models work the sum out from the price list. */
export const sumTold = ({
  qty,
  price,
  amount,
}: Record<'qty' | 'price' | 'amount', number>): Money | null =>
  amount > 0 && Math.abs(amount - qty * price) >= 1_00 ? amount : null;

/** What one of it costs at another volume. */
export function atToldSum(
  {spoken, spokenSum, price}: VoiceWorkLine,
  volume = '',
): Partial<VoiceWorkLine> {
  const qty = readQty(volume).value ?? 0;
  if (!spokenSum || qty <= 0) return {};
  const now = nearestKopeck(spokenSum / qty);
  return {spoken: now, ...(price === kopecksToInput(spoken ?? 0) && {price: kopecksToInput(now)})};
}

/** The same for recorded work, unless its price has become that of the object. */
export function priceAtToldSum(
  db: Database,
  {id, card, qty, price}: ToldSoFar,
  volume: Quantity,
): Money | null {
  const record = getOutputForEdit(db, id);
  if (!record || !price || objectWorksByIds(db, [card])[0]?.price === price) return null;
  const sums = toldWorks(record.output)
    .items.filter(({work_match}) => work_match === card)
    .flatMap(item => [item.spoken_price ?? 0, sumTold(item) ?? 0]);
  const sum = qty > 1 && sums.find(one => nearestKopeck(one / qty) === price);
  return sum ? nearestKopeck(sum / volume) : null;
}
