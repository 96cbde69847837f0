import {z} from 'zod';
import {isIsoDate, nearestKopeck} from '#/domain';
import {CalendarDate, Confidence, Kopecks, Match, Quantity, Warnings} from './value-formats';

/** What doesn't read counts as `unread`. The model is still told the strict form: a `catch` would name it a default. */
export function orUnread<Value extends z.ZodType>(value: Value, unread: z.output<Value>) {
  return z.preprocess(given => (value.safeParse(given).success ? given : unread), value);
}

/**
 * The fields of a line that a model has read. One that it left out or got wrong must not cost the user
 * the other lines: he is asked about this one.
 */
export const Read = {
  text: orUnread(z.string(), ''),
  textOrNone: orUnread(z.string().nullable(), null),
  match: orUnread(Match, null),
  qty: orUnread(Quantity, 0),
  qtyOrNone: orUnread(Quantity.nullable(), null),
  money: orUnread(Kopecks, 0),
  moneyOrNone: orUnread(Kopecks.nullable(), null),
  day: orUnread(CalendarDate.refine(isIsoDate).nullable(), null),
  /** Unsure, and so marked for a look. */
  confidence: orUnread(Confidence, 0),
  warnings: orUnread(Warnings, []),
};

/** For lines that say nothing unless they are whole: the others are left out. */
export function wholeLines<Line extends z.ZodType>(line: Line) {
  const isWhole = (value: unknown) => line.safeParse(value).success;
  const read = (list: unknown): unknown[] => (Array.isArray(list) ? list.filter(isWhole) : []);
  return z.preprocess(read, z.array(line));
}

/** The names of an answer's fields that hold money. */
interface MoneyFields {
  /** Read or heard: whole kopecks. */
  whole?: readonly string[];
  /** Worked out, as a price per unit can be: perhaps with parts of a kopeck. */
  rounded?: readonly string[];
}

const DOUBT = 'Проверьте цены: модель могла ошибиться в сто раз.';

/**
 * Models are asked for kopecks, and some answer in rubles. A fraction where there can be none tells:
 * then the entire answer is in rubles. The user is told, since whole rubles in another answer don't show.
 */
export function inKopecks<Answer extends z.ZodType>(money: MoneyFields, answer: Answer) {
  return z.preprocess(
    given =>
      numbersNamed(given, money.whole ?? []).some(amount => !Number.isInteger(amount))
        ? fromRubles(money, given)
        : withMoney(money, given, nearestKopeck),
    answer,
  );
}

/** Answers that were read one by one and are parts of the same: rubles in one are rubles in all. */
export function allInKopecks<Answer extends {warnings: readonly string[]}>(
  money: MoneyFields,
  parts: readonly Answer[],
): Answer[] {
  const wasInRubles = ({warnings}: Answer) => warnings.includes(DOUBT);
  if (!parts.some(wasInRubles)) return [...parts];
  return parts.map(part => (wasInRubles(part) ? part : (fromRubles(money, part) as Answer)));
}

function fromRubles(money: MoneyFields, given: unknown): unknown {
  const read = withMoney(money, given, amount => nearestKopeck(amount * 100)) as {
    warnings?: unknown;
  };
  return {...read, warnings: [...Read.warnings.parse(read.warnings), DOUBT]};
}

function withMoney(
  {whole = [], rounded = []}: MoneyFields,
  given: unknown,
  change: (amount: number) => number,
): unknown {
  return withNumbers(given, [...whole, ...rounded], change);
}

function numbersNamed(value: unknown, names: readonly string[]): number[] {
  const found: number[] = [];
  withNumbers(value, names, number => found.push(number));
  return found;
}

/** The same records and lists, with the numbers of those names changed. */
function withNumbers(
  value: unknown,
  names: readonly string[],
  change: (number: number) => number,
): unknown {
  if (Array.isArray(value)) return value.map(item => withNumbers(item, names, change));
  if (typeof value !== 'object' || value === null) return value;
  const changed = Object.entries(value).map(([name, own]: [string, unknown]) => [
    name,
    typeof own === 'number' && names.includes(name) ? change(own) : withNumbers(own, names, change),
  ]);
  return Object.fromEntries(changed) as unknown;
}
