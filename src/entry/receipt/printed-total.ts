import type {Money} from '#/domain';
import {countsAs, formatRub, isFarOff} from '#/domain';
import {newLineKey} from '#/ui/kit/line-key';
import {inProportion} from './paid-sum';
import type {Known, ReceiptLine} from './receipt-lines';
import {
  packPrice,
  paidFor,
  paidForLine,
  qtyOf,
  receiptLines,
  spread,
  takenLines,
  unitOf,
} from './receipt-lines';

/**
 * The lines that the printed total is for: what he leaves out he has bought for himself, or it was never on the paper.
 * Whichever comes nearer.
 */
function linesOnPaper(lines: readonly ReceiptLine[], printed: Money): readonly ReceiptLine[] {
  const bought = lines.filter(({corrects}) => !corrects);
  const missing = (some: readonly ReceiptLine[]) =>
    Math.abs(printed - (paidFor(some, printed) ?? Infinity));
  const taken = takenLines(lines);
  return missing(bought) < missing(taken) ? bought : taken;
}

/** What the printed total has beyond the lines: delivery that wasn't read, or a discount; 0 for a total misread. */
export function unreadSum(lines: readonly ReceiptLine[], printed: Money | null): Money {
  const sum = printed === null ? null : paidFor(linesOnPaper(lines, printed), printed);
  return sum === null || isFarOff(sum, printed!) ? 0 : printed! - sum;
}

/** Where two photos overlap, a line may have been read from both, and a told one is heard twice. */
function twiceDoubts(lines: readonly ReceiptLine[], excess?: Money): string[] {
  const twice = lines.find(
    (line, at) =>
      (excess === undefined || paidForLine(line) === excess) &&
      lines.slice(0, at).some(({name, qty, amount}) => {
        return name === line.name && qty === line.qty && amount === line.amount;
      }),
  );
  return twice
    ? [`«${twice.name}» стоит здесь дважды. Если купили один раз, отметьте «не брать».`]
    : [];
}

/**
 * What to ask where the lines don't add up to the printed total, neither with those left out nor without them. Where
 * there is no total, a line that stands twice is asked about all the same.
 */
export function totalDoubts(lines: readonly ReceiptLine[], printed: Money | null): string[] {
  if (!printed) return twiceDoubts(takenLines(lines));
  const onPaper = linesOnPaper(lines, printed);
  const sum = paidFor(onPaper, printed);
  // A sum that money can't hold is refused.
  if (sum === null || sum === printed) return [];
  const excess = sum - printed;
  const isCulprit = (line: ReceiptLine) =>
    excess % packPrice(line) === 0 && excess < paidForLine(line);
  const culprits = excess > 0 ? onPaper.filter(isCulprit) : [];
  const named = culprits.map(({name}) => `«${name}»`).join(', ');
  const twice = twiceDoubts(onPaper, excess);
  const isAll = onPaper.some(line => line.target === 'skip');
  return [
    `${isAll ? 'Сумма всех позиций' : 'Сумма позиций'} ${formatRub(sum)}, а итог по чеку ${formatRub(printed)}.`,
    ...twice,
    ...(named && twice.length === 0 ? [`Проверьте количество и цену: ${named}.`] : []),
  ];
}

/** With what was printed too small to be read. */
export function withDelivery(lines: readonly ReceiptLine[], amount: Money): ReceiptLine[] {
  const item = {name: 'Доставка', unit: 'шт', qty: 1, price: amount, amount};
  const [line] = receiptLines([{...item, confidence: 1, material_match: null}], [], false);
  return [...lines, {...line!, key: newLineKey(lines)}];
}

/** The lines at prices that make the printed total: a discount takes the same share off each. */
export function withDiscount(lines: readonly ReceiptLine[], printed: Money): ReceiptLine[] {
  const paid = linesOnPaper(lines, printed).filter(line => paidForLine(line) > 0);
  return sharing(lines, printed, paid, paid.map(paidForLine));
}

/**
 * What the total has beyond the priced lines was paid for the others: as much as their cards or such goods cost, else
 * equal parts.
 */
export function withRestOfTotal(
  lines: readonly ReceiptLine[],
  printed: Money | null,
  materials: readonly Known[],
): readonly ReceiptLine[] {
  const open = takenLines(lines).filter(line => line.paid === null && qtyOf(line) > 0);
  const priced = lines.filter(({paid, corrects}) => paid !== null && !corrects);
  const rest = (printed ?? 0) - (paidFor(priced, null) ?? Infinity);
  if (rest <= 0) return lines;
  const usual = open.map(line => {
    const card = materials.find(({id}) => id === line.target);
    // Four sacks don't cost what four kilos do.
    const known =
      card && countsAs(unitOf(line), card.unit) ? qtyOf(line) * (card.avg_price ?? 0) : 0;
    return known || (line.usual ?? 0);
  });
  const beyond = rest - usual.reduce((sum, amount) => sum + amount, 0);
  const part = beyond > 0 ? beyond / usual.filter(amount => !amount).length : rest / open.length;
  return sharing(
    lines,
    rest,
    open,
    usual.map(amount => amount || part),
  );
}

/** `sum` was paid for `some` of the lines, for each in proportion to its part. */
function sharing(
  lines: readonly ReceiptLine[],
  sum: Money,
  some: readonly ReceiptLine[],
  parts: readonly number[],
): ReceiptLine[] {
  const amounts = inProportion(sum, parts);
  return lines.map(line => {
    const amount = amounts[some.indexOf(line)];
    if (amount === undefined) return line;
    const paid = line.paid === null ? null : amount;
    // «2,» may become 2,5.
    return {...line, ...spread(line, qtyOf(line), amount), qty: line.qty, paid};
  });
}
