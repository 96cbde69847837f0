import {groupThousands, typedNumber} from './decimal-text';

/** Whole kopecks, signed. */
export type Money = number;

export function kopecks(value: number): Money {
  if (!Number.isSafeInteger(value)) {
    throw new RangeError(`Деньги должны быть целыми копейками, получено: ${value}`);
  }
  return value + 0; // −0 becomes 0
}

/** Halves go up. Fifteen digits first: 1.005 × 100 is 100.49999999999999 and means 100.5. */
export function nearestKopeck(value: number): number {
  return Math.round(Number(value.toPrecision(15)));
}

/** Turns a product or quotient of money back into money. */
export function roundMoney(value: number): Money {
  return kopecks(nearestKopeck(value));
}

export function rublesToKopecks(rubles: number): Money {
  if (!Number.isFinite(rubles)) {
    throw new RangeError(`Некорректная сумма в рублях: ${rubles}`);
  }
  return roundMoney(rubles * 100);
}

export function sumKopecks(amounts: readonly Money[]): Money {
  return amounts.reduce((sum, amount) => kopecks(sum + amount), 0);
}

export function lineAmount(qty: number, price: Money): Money {
  return roundMoney(qty * price);
}

export const amountOf = (lines: readonly {qty: number; price: Money}[]): Money =>
  sumKopecks(lines.map(({qty, price}) => lineAmount(qty, price)));

interface BoughtLine {
  material_id?: string | null;
  /** What has no card yet. */
  new_material?: object | null;
  qty: number;
  price: Money;
}

/** A printed line whose sum no price makes is booked as two, a kopeck apart: here it is one again. */
export function asPrinted<Line extends BoughtLine>(lines: readonly Line[]): Line[] {
  const beside = ({material_id, new_material, price}: Line, by: Money) =>
    lines.find(
      other =>
        other.material_id === material_id &&
        other.new_material === new_material &&
        other.price === price + by,
    );
  return lines
    .filter(line => !beside(line, 1))
    .map(line => ({...line, qty: line.qty + (beside(line, -1)?.qty ?? 0)}));
}

export function formatRub(amount: Money): string {
  const sign = amount < 0 ? '\u2212' : '';
  const magnitude = Math.abs(amount);
  const rest = magnitude % 100;
  const rubles = groupThousands(String((magnitude - rest) / 100));
  const fraction = rest === 0 ? '' : `,${String(rest).padStart(2, '0')}`;
  return `${sign}${rubles}${fraction}\u00a0₽`;
}

export const wholeRubles = (amount: Money): string =>
  `${groupThousands(String(Math.round(amount / 100)))} ₽`;

/** Follows a quantity, and doesn't part from it at a line's end. */
export function timesPrice(price: Money): string {
  return `\u00a0×\u00a0${formatRub(price)}`;
}

/** Null for anything that is not an amount the app can hold: forms call it at every keystroke. */
export function parseRubles(text: string): Money | null {
  const typed = typedNumber(text);
  if (!/^-?\d+(\.\d{1,2})?$/.test(typed)) return null;
  const amount = nearestKopeck(Number(typed) * 100);
  return Number.isSafeInteger(amount) ? kopecks(amount) : null;
}

/** A typed percent, in hundredths: like a sum it has two digits after the comma at the most. */
export function parsePercent(text: string): number | null {
  return parseRubles(text.replaceAll('%', ''));
}

/** The text of an editable amount field; `parseRubles` reads it back. */
export function kopecksToInput(amount: Money): string {
  return String(amount / 100).replace('.', ',');
}

/** «Сорок одну шестьсот пятьдесят» were 41 651,25 ₽. */
export const aboutSum = (sum: Money): [from: Money, to: Money] => [
  nearestKopeck(sum * 0.99),
  nearestKopeck(sum * 1.01),
];

export function isAboutSum(amount: Money, sum: Money): boolean {
  const [from, to] = aboutSum(sum);
  return amount >= from && amount <= to;
}
