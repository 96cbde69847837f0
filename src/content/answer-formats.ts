import {z} from 'zod';
import {isRecord} from '#/db/json-members';
import {capitalized, isIsoDate, nearestKopeck, writtenNumber} from '#/domain';
import {CalendarDate, Confidence, Kopecks, Match, Quantity, Warnings} from './value-formats';

/** What doesn't read counts as `unread`. The model is still told the strict form: a `catch` would name it a default. */
export function orUnread<Value extends z.ZodType>(value: Value, unread: z.output<Value>) {
  return z.preprocess(given => (value.safeParse(given).success ? given : unread), value);
}

/** Some models put their numbers in quotes. */
function asNumber(given: unknown): unknown {
  return typeof given === 'string' ? (writtenNumber(given) ?? given) : given;
}

function numberOr<Value extends z.ZodType>(value: Value, unread: z.output<Value>) {
  return z.preprocess(asNumber, orUnread(value, unread));
}

/**
 * The fields of a line that a model has read. One that it left out or got wrong must not cost the user
 * the other lines: he is asked about this one.
 */
export const Read = {
  text: orUnread(z.string(), ''),
  /** Speech has no capitals, and a new card goes on bills by this name. */
  name: orUnread(z.string(), '').transform(capitalized),
  nameIfAny: orUnread(z.string().nullish(), null).transform(name => name && capitalized(name)),
  textOrNone: orUnread(z.string().nullable(), null),
  /** For what most documents don't have. */
  textIfAny: orUnread(z.string().nullish(), null),
  match: orUnread(Match, null),
  qty: numberOr(Quantity, 0),
  qtyOrNone: numberOr(Quantity.nullable(), null),
  money: numberOr(Kopecks, 0),
  moneyOrNone: numberOr(Kopecks.nullable(), null),
  day: orUnread(CalendarDate.refine(isIsoDate).nullable(), null),
  /** Unsure, and so marked for a look. */
  confidence: numberOr(Confidence, 0),
  texts: orUnread(Warnings, []),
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
      hasKopecks(given, money.whole ?? [])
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
  return {...read, warnings: [...Read.texts.parse(read.warnings), DOUBT]};
}

function withMoney(
  {whole = [], rounded = []}: MoneyFields,
  given: unknown,
  change: (amount: number) => number,
): unknown {
  return withNumbers(given, [...whole, ...rounded], change);
}

/** "1250.00" tells as much as 1250.9. */
function hasKopecks(value: unknown, names: readonly string[]): boolean {
  let found = false;
  withNumbers(value, names, (number, written) => {
    found ||= !Number.isInteger(number) || /[.,]\d\d\D*$/.test(String(written));
    return number;
  });
  return found;
}

/** The same records and lists, with the numbers of those names changed. */
function withNumbers(
  value: unknown,
  names: readonly string[],
  change: (number: number, written: unknown) => number,
): unknown {
  if (Array.isArray(value)) return value.map(item => withNumbers(item, names, change));
  if (!isRecord(value)) return value;
  const changed = Object.entries(value).map(([name, own]: [string, unknown]) => {
    const number = names.includes(name) ? asNumber(own) : null;
    return [
      name,
      typeof number === 'number' ? change(number, own) : withNumbers(own, names, change),
    ];
  });
  return Object.fromEntries(changed) as unknown;
}
