import {printedTotal} from '#/assistant/audit/audited-purchases';
import {storedJson} from '#/db/stored-json';
import type {Money, Quantity} from '#/domain';
import {
  formatRub,
  isMeasure,
  lineAmount,
  MONEY_TOLERANCE,
  nearestKopeck,
  roundQty,
  sumKopecks,
} from '#/domain';
import type {PurchaseItem} from '#/ledger/buying/purchases';
import {isPartOf, RECOUNTED} from '#/ledger/buying/same-purchase';
import type {Material} from '#/ledger/stock/materials';
import {ReceiptResultSchema} from '#/server/formats/receipts';

interface PricedLine {
  qty: Quantity;
  price: Money;
}

const amountOf = ({qty, price}: PricedLine) => lineAmount(qty, price);

/** Who pays 300,12 ₽ for a lamp of 300 ₽ doesn't mind, nor does its average price. */
const UNNOTICED = 0.01;

/**
 * The lines at prices that make the very sum. Prices are whole kopecks, and none makes 100 ₽ of three pieces. So
 * a single piece bears what is missing, or the line that costs most is booked at two prices, a kopeck apart. So is each
 * whose own sum of the `amounts` its price doesn't make.
 */
export function makingSum<Line extends PricedLine>(
  lines: readonly Line[],
  paid: Money,
  amounts: readonly Money[] = lines.map(amountOf),
): Line[] {
  const missing = paid - sumKopecks(amounts);
  const single = amounts.filter(
    (amount, index) => lines[index]!.qty <= 1 && Math.abs(missing) <= amount * UNNOTICED,
  );
  const most = amounts.indexOf(Math.max(...(single.length > 0 ? single : amounts)));
  return lines.flatMap((line, index) => {
    const amount = amounts[index]! + (index === most ? missing : 0);
    return amount === amountOf(line) ? line : atTwoPrices(line, amount);
  });
}

function atTwoPrices<Line extends PricedLine>(line: Line, amount: Money): Line[] {
  const {qty} = line;
  const price = Math.floor(amount / qty);
  const dearer = amount - lineAmount(qty, price);
  if (dearer >= qty) return [{...line, price: price + 1}];
  const rest = {...line, price, qty: roundQty(qty - dearer)};
  return dearer === 0 ? [rest] : [rest, {...line, price: price + 1, qty: dearer}];
}

/** The same material for another sum. */
export const costing = <Line extends PricedLine>(line: Line, amount: Money): Line[] =>
  makingSum([{...line, price: nearestKopeck(amount / line.qty)}], amount);

/** What stands in the books at two prices as one line again, whose price has parts of a kopeck. */
export function atOnePrice(items: readonly PurchaseItem[]): (PurchaseItem & {parts: string[]})[] {
  const whole: (PurchaseItem & {parts: string[]})[] = [];
  for (const item of items) {
    const last = whole.at(-1);
    const isRest = last?.material_id === item.material_id && last.price + 1 === item.price;
    if (!isRest) {
      whole.push({...item, parts: [item.id]});
      continue;
    }
    const qty = roundQty(last.qty + item.qty);
    const price = (amountOf(last) + amountOf(item)) / qty;
    whole.splice(-1, 1, {...last, qty, price, parts: [last.id, item.id]});
  }
  return whole;
}

interface BoughtLine extends PricedLine {
  material_id?: string | null;
}

/**
 * Each line with what it was before: a quantity that is counted anew leaves the price, also where it goes over to
 * another card.
 */
function withOld<Line extends BoughtLine>(before: readonly BoughtLine[], lines: readonly Line[]) {
  const left = [...before];
  const olds = new Map<Line, BoughtLine>();
  for (const isOtherCard of [false, true]) {
    for (const line of lines) {
      const at = left.findIndex(
        old => old.price === line.price && (isOtherCard || old.material_id === line.material_id),
      );
      if (at >= 0 && !olds.has(line)) olds.set(line, left.splice(at, 1)[0]!);
    }
  }
  return lines.map(line => ({line, old: olds.get(line)}));
}

/** What each part has in the sum, to the kopeck. */
export function inProportion(whole: Money, parts: readonly number[]): Money[] {
  const share = whole / (parts.reduce((sum, part) => sum + part, 0) || 1);
  let [full, given] = [0, 0];
  return parts.map(part => {
    full += part;
    const amount = nearestKopeck(full * share) - given;
    given += amount;
    return amount;
  });
}

/**
 * Ten sacks that are 250 kilos still cost what was paid: the lines at prices per kilo, which make their old sums. So
 * does what is left once a line is taken out with none in its place.
 */
export function atPaidSum<Line extends BoughtLine>(
  before: readonly BoughtLine[],
  lines: readonly Line[],
): Line[] {
  const pairs = withOld(before, lines);
  const amounts = pairs.map(({line, old = line}) => amountOf(old));
  const paid = pairs.every(({old}) => old) ? before.map(amountOf) : amounts;
  const shares = inProportion(sumKopecks(paid), amounts);
  return lines.flatMap((line, at) => costing(line, shares[at]!));
}

/** Of what is measured a piece holds less: a stick of pipe 2 m, a pack of tiles 1,44 m². */
const MEASURED = 1.4;

type Card = Pick<Material, 'id' | 'unit'>;

/** Whether a line can have counted pieces or packs, and counts now what they hold. */
function isRecounted(
  before: readonly BoughtLine[],
  lines: readonly BoughtLine[],
  cards: readonly Card[],
): boolean {
  return withOld(before, lines).some(({line, old = line}) => {
    const unit = cards.find(({id}) => id === line.material_id)?.unit ?? '';
    const wasWhole = isMeasure(unit) && Number.isInteger(old.qty);
    // 17 packs of 1,2 m² are 20,4.
    const least = !wasWhole ? RECOUNTED : Number.isInteger(line.qty) ? MEASURED : 1;
    return line.price > 0 && line.qty > old.qty && line.qty >= least * old.qty;
  });
}

/** Of some there is less at the old price, as after a return to the shop: then less was paid, too. */
const isLowered = (before: readonly BoughtLine[], lines: readonly BoughtLine[]): boolean =>
  withOld(before, lines).every(({line, old}) => old && isPartOf(line.qty, old.qty));

/** «Двадцать кранов за четыре триста» that are ten: he named what all of them cost, and no price for one. */
export function changesToldSum(
  {source, total, llm_raw}: SavedPurchase['purchase'],
  before: readonly BoughtLine[],
  lines: readonly BoughtLine[],
): boolean {
  const told = source === 'voice_llm' && ReceiptResultSchema.safeParse(storedJson(llm_raw)).data;
  const unpriced = told ? told.items.filter(({price}) => !price) : [];
  if (!told || unpriced.length === 0) return false;
  const named = [told.total, ...unpriced.map(({amount}) => amount)];
  return withOld(before, lines).some(
    ({line, old = line}) =>
      old.price > 0 &&
      old.qty !== line.qty &&
      (named.includes(amountOf(old)) || told.total === total),
  );
}

interface SavedPurchase {
  items: readonly BoughtLine[];
  purchase: {total: Money; source: string; llm_raw: string | null};
}

interface SumDoubt {
  text: string;
  now: Money;
  /** What the `kept` lines come to, where that may be right instead. */
  paid: Money | null;
  /** The new sum is likelier. */
  isLess: boolean;
}

/**
 * What to ask about a corrected purchase: its new sum isn't the printed one, or without any it isn't the one that he
 * named, or its packs may be counted anew.
 */
export function sumDoubt(
  {purchase, items}: SavedPurchase,
  lines: readonly BoughtLine[],
  kept: readonly PricedLine[],
  cards: readonly Card[],
): SumDoubt | null {
  const {total, source, llm_raw} = purchase;
  const [now, paid] = [lines, kept].map(own => sumKopecks(own.map(amountOf))) as [Money, Money];
  const whole = lines.length < items.length ? items : lines;
  const printed = source === 'receipt_llm' ? printedTotal(llm_raw, whole) : null;
  if (printed === null) {
    const isToldSum = changesToldSum(purchase, items, lines);
    if (!isToldSum && !isRecounted(items, lines, cards)) return null;
    const text = `Закупка стоила ${formatRub(paid)}, а теперь ${formatRub(now)}.`;
    return {text, now, paid, isLess: isToldSum && isLowered(items, lines)};
  }
  const isPrinted = (sum: Money) => Math.abs(sum - printed) <= MONEY_TOLERANCE;
  // What a customer brings costs nothing.
  if (now === 0 || now === total || isPrinted(now)) return null;
  const isLess = isLowered(items, lines);
  // Some of it went back before.
  if (isLess && total < printed) return null;
  const text = `По чеку ${formatRub(printed)}, а теперь ${formatRub(now)}.`;
  return {text, now, paid: isPrinted(paid) ? paid : null, isLess};
}
