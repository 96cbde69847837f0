import type {ReportLine} from '#/domain';
import {groupBy, roundQty} from '#/domain';

const materialKey = ({source_id, stock}: ReportLine) => [source_id, stock ? 1 : 0].join('\0');

const isCounted = ({kind, reusable, qty_fact}: ReportLine) =>
  kind === 'material' && !reusable && qty_fact > 0;

const qtyOf = (lines: readonly ReportLine[]) =>
  roundQty(lines.reduce((sum, line) => sum + line.qty_fact, 0));

/**
 * The lines made anew from the books, for a bill that the customer has agreed to. Of a material that it
 * bills just as much of, he has settled the price, whatever a corrected receipt makes of its cost.
 */
export function atAgreedCosts(
  fact: readonly ReportLine[],
  agreed: readonly ReportLine[],
): ReportLine[] {
  const before = groupBy(agreed.filter(isCounted), materialKey);
  const now = groupBy(fact.filter(isCounted), materialKey);

  function agreedFor(line: ReportLine): readonly ReportLine[] | null {
    const [own, earlier] = [now.get(materialKey(line)), before.get(materialKey(line))];
    if (!isCounted(line) || !own || !earlier || qtyOf(own) !== qtyOf(earlier)) return null;
    if (own.length === earlier.length) return [earlier[own.indexOf(line)]!];
    // A line from stock can be taken back with its own write-offs, so it stays apart.
    if (line.stock) return null;
    return line === own[0] ? earlier : [];
  }

  return fact.flatMap(line => {
    const earlier = agreedFor(line);
    if (!earlier) return line;
    return earlier.map(({qty_fact, price_fact}) => ({
      ...line,
      ...{qty_fact, price_fact, qty_billed: qty_fact, price_billed: price_fact},
    }));
  });
}
