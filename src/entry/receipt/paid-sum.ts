import type {Money, Quantity} from '#/domain';
import {lineAmount, nearestKopeck, roundQty, sumKopecks} from '#/domain';

interface PricedLine {
  qty: Quantity;
  price: Money;
}

const amountOf = ({qty, price}: PricedLine) => lineAmount(qty, price);

/** Who pays 300,12 ₽ for a lamp of 300 ₽ doesn't mind, nor does its average price. */
const UNNOTICED = 0.01;

/**
 * The lines at prices that make the very sum. Prices are whole kopecks, and none makes 100 ₽ of three pieces. So
 * a single piece bears what is missing, or the line that costs most is booked at two prices, a kopeck apart.
 */
export function makingSum<Line extends PricedLine>(lines: readonly Line[], paid: Money): Line[] {
  const amounts = lines.map(amountOf);
  const missing = paid - sumKopecks(amounts);
  if (missing === 0) return [...lines];
  const single = amounts.filter(
    (amount, index) => lines[index]!.qty <= 1 && Math.abs(missing) <= amount * UNNOTICED,
  );
  const most = amounts.indexOf(Math.max(...(single.length > 0 ? single : amounts)));
  return lines.flatMap((line, index) =>
    index === most ? atTwoPrices(line, amounts[index]! + missing) : line,
  );
}

function atTwoPrices<Line extends PricedLine>(line: Line, amount: Money): Line[] {
  const {qty} = line;
  const price = Math.floor(amount / qty);
  const dearer = amount - lineAmount(qty, price);
  if (dearer >= qty) return [{...line, price: price + 1}];
  const rest = {...line, price, qty: roundQty(qty - dearer)};
  return dearer === 0 ? [rest] : [rest, {...line, price: price + 1, qty: dearer}];
}

interface BoughtLine extends PricedLine {
  material_id?: string | null;
}

/** Ten sacks that are 250 kilos still cost what was paid: the lines at prices per kilo, which make the old sum. */
export function atPaidSum<Line extends BoughtLine>(
  before: readonly BoughtLine[],
  lines: readonly Line[],
): Line[] {
  const paid: Money[] = [];
  const recounted = lines.map(line => {
    const old = before.find(({material_id}) => material_id === line.material_id);
    const amount = old?.price === line.price ? amountOf(old) : amountOf(line);
    paid.push(amount);
    return {...line, price: nearestKopeck(amount / line.qty)};
  });
  return makingSum(recounted, sumKopecks(paid));
}
