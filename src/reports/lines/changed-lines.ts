import type {ReportLine} from '#/domain';
import {byQty, groupBy, inQuotes, lineAmount, roundQty, sumKopecks} from '#/domain';

const MOST = 4;

/** Whether some of it has a price that none of it had before. */
function isRepriced(lines: readonly (ReportLine & {sign: number})[]): boolean {
  const before = lines.filter(({sign}) => sign < 0).map(line => line.price_billed);
  return before.length > 0 && lines.some(line => !before.includes(line.price_billed));
}

/** Names what a bill would charge otherwise if it were made anew, the largest sums first. */
export function changedLines(told: readonly ReportLine[], anew: readonly ReportLine[]): string {
  const both = [
    ...told.map(line => ({...line, sign: -1})),
    ...anew.map(line => ({...line, sign: 1})),
  ];
  const changes = Array.from(
    // The same work in several rooms, or at two prices, is one to the user.
    groupBy(both, line => line.source_id ?? line.name).values(),
    lines => ({
      ...lines.at(-1)!,
      isRepriced: isRepriced(lines),
      more: roundQty(lines.reduce((sum, line) => sum + line.sign * line.qty_billed, 0)),
      sum: sumKopecks(
        lines.map(line => line.sign * lineAmount(line.qty_billed, line.price_billed)),
      ),
    }),
  )
    .filter(({sum}) => sum !== 0)
    .sort((a, b) => Math.abs(b.sum) - Math.abs(a.sum));
  const named = groupBy(changes.slice(0, MOST), ({more}) =>
    more === 0 ? 'Другая цена' : more > 0 ? 'Больше' : 'Меньше',
  );
  const texts = Array.from(named, ([how, lines]) => {
    const each = lines.map(({name, unit, more, isRepriced}) =>
      more === 0
        ? inQuotes(name)
        : `${inQuotes(name)} ${byQty(Math.abs(more), unit)}${isRepriced ? ' и по другой цене' : ''}`,
    );
    return `${how}: ${each.join(', ')}.`;
  });
  const others = changes.length - MOST;
  return [...texts, ...(others > 0 ? [`Ещё строк: ${others}.`] : [])].join(' ');
}
