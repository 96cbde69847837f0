import {
  formatRub,
  lineAmount,
  markupBase,
  markupPrice,
  pricePerUnit,
  qtyWithUnit,
  reportTotals,
  sumKopecks,
  lineTitle,
} from '#/domain';
import type {ReportEditState} from './edited-lines';
import {billedLines} from './edited-lines';

/** About ten or a hundred times the other: a digit too many or too few, or a lost comma. */
function isDigitOff(typed: number, recorded: number): boolean {
  const digits = Math.abs(Math.log10(typed / recorded));
  return digits > 0.5 && Math.abs(digits - Math.round(digits)) < 0.05;
}

/** What looks mistyped in the bill, to be asked about before the customer reads it. */
export function billDoubts(state: ReportEditState): string[] {
  const lines = billedLines(state).filter(line => line.qty_billed > 0);
  const {billed} = reportTotals(lines);
  const amounts = lines.map(line => lineAmount(line.qty_billed, line.price_billed));
  const charged = sumKopecks(amounts.filter(amount => amount > 0));
  const doubts = lines.flatMap((line, i) => {
    const {kind, unit, reusable, qty_fact, qty_billed, price_fact, price_billed} = line;
    const hasPrice = kind !== 'extra' && !reusable;
    const price = hasPrice ? markupPrice(markupBase(line), state.markup[kind]) : 0;
    return [
      // It was recorded before he knew what to ask for it.
      kind === 'work' && price_fact === 0 && price_billed === 0 && 'без цены',
      isDigitOff(price_billed, price) &&
        `${pricePerUnit({price: price_billed, unit})} вместо ${formatRub(price)}`,
      isDigitOff(qty_billed, qty_fact) &&
        `${qtyWithUnit(qty_billed, unit)} вместо ${qtyWithUnit(qty_fact, unit)}`,
      -2 * amounts[i]! > charged && `${formatRub(amounts[i]!)} из ${formatRub(charged)}`,
    ].flatMap(doubt => (doubt ? `«${lineTitle(line)}»: ${doubt}.` : []));
  });
  return billed < 0 ? [...doubts, `Итого ${formatRub(billed)}.`] : doubts;
}
