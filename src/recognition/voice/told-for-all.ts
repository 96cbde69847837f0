import type {Money, Quantity} from '#/domain';
import {kopecksToInput, MOST_TIMES, nearestKopeck} from '#/domain';
import {readQty} from '#/ui/numbers/typed-numbers';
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
