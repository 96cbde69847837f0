/*
 * Words a correction for the user, first as a change and then as what the purchase now holds. Both
 * texts speak in packs where the line knows its pack size, and otherwise in the unit of the card.
 */
import type {Money} from '#/domain';
import {formatRub, nearestKopeck, perUnit, qtyWithUnit} from '#/domain';
import type {Correction} from './corrected-purchase';
import {isOfWhole} from './corrected-purchase';
import type {ReceiptLine} from './receipt-lines';

/** He knows what a sack costs, and no price of a kilo. */
function packPrices(
  {perPack}: ReceiptLine,
  {was, cost, price, priced}: Correction,
): Money[] | null {
  if (!perPack || perPack === 1) return null;
  // That of a kilo is rounded.
  const old = was > 0 ? cost / was : price;
  // An untouched price reuses the unrounded one, so both sides agree: 2350 ₽ for 150 kg gives 470
  // ₽ per 30 kg, where the rounded 15,67 ₽ would give 470,10 ₽.
  return [old, priced === price ? old : priced].map(one => nearestKopeck(one * perPack));
}

/** What is to change there: «16 м → 12 м, 60 ₽ → 50 ₽». */
export function changesOf(line: ReceiptLine, found: Correction, unit: string): string {
  const {was, is, price, priced} = found;
  const packs = packPrices(line, found);
  const prices = (packs ?? [price, priced]).map(formatRub).join(' → ');
  return [
    was !== is && [was, is].map(qty => qtyWithUnit(qty, unit)).join(' → '),
    price !== priced && (packs ? `${prices} за упаковку` : prices),
  ]
    .filter(Boolean)
    .join(', ');
}

/** What stands there now. */
export function correctedText(line: ReceiptLine, found: Correction, unit: string): string {
  if (isOfWhole(line)) return 'Исправлено.';
  const packs = packPrices(line, found);
  const price = packs
    ? `${formatRub(packs[1]!)} за упаковку`
    : `${formatRub(found.priced)} ${perUnit(unit)}`;
  const now = [qtyWithUnit(found.is, unit), line.corrects?.isPriced && price];
  return `Исправлено: в закупке ${now.filter(Boolean).join(' по ')}.`;
}
