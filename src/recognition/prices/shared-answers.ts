import type {Money, ReviewRow} from '#/domain';
import {
  becomesNew,
  contradictsItself,
  decided,
  groupBy,
  headingOf,
  isRecognised,
  normalizeUnit,
  workNameKey,
} from '#/domain';
import {asOtherWork, asSameWork, NOWHERE, placeRow, priced, setRowUnit} from './review-row';

// What one answer settles for many rows.

function priceIn(column: string, {incoming}: ReviewRow): Money | undefined {
  return incoming.variants?.find(({columns}) => columns?.includes(column))?.price;
}

/** The columns of a list that gives several works more than one price. */
export function priceColumns(rows: readonly ReviewRow[]): string[] {
  const several = rows.filter(({incoming}) => contradictsItself(incoming));
  const columns = several.flatMap(({incoming: {variants = []}}) =>
    variants.flatMap(variant => variant.columns ?? []),
  );
  const named = [...new Set(columns)];
  return several.length > 1 && named.length > 1 ? named : [];
}

/** The price is none that the list gives. */
function isTyped({price, incoming}: ReviewRow): boolean {
  return price > 0 && !incoming.variants?.some(variant => variant.price === price);
}

/** The column from which all those works have their price, but for typed ones. */
export function columnTaken(rows: readonly ReviewRow[]): string | null {
  const isTaken = (column: string) =>
    rows.every(row => isTyped(row) || [undefined, row.price].includes(priceIn(column, row)));
  return priceColumns(rows).find(isTaken) ?? null;
}

/** What else is in doubt remains so: nobody has looked at it. */
export function takeColumn(row: ReviewRow, column: string): ReviewRow {
  const price = priceIn(column, row);
  return price === undefined || isTyped(row) ? row : decided(priced(row, price));
}

export type HeadingAnswer = 'same' | 'other';

/** Works under one heading that the price list has from elsewhere, at other prices. */
export interface HeadingQuestion {
  heading: string;
  rows: readonly ReviewRow[];
  /** What the user has said of them all. */
  answer: HeadingAnswer | null;
}

const isAskedByHeading = ({flags, price, current}: ReviewRow): boolean =>
  flags.includes('other_heading') && price !== current?.price;

export function headingQuestions(rows: readonly ReviewRow[]): HeadingQuestion[] {
  return [...groupBy(rows.filter(isAskedByHeading), ({incoming}) => headingOf(incoming))]
    .filter(([, same]) => same.length > 1)
    .map(([heading, same]) => {
      const answers = new Set(same.map(answerOf));
      return {heading, rows: same, answer: answers.size === 1 ? answerOf(same[0]) : null};
    });
}

function answerOf(row: ReviewRow): HeadingAnswer | null {
  if (!isRecognised(row) || row.isWanted === false) return null;
  return becomesNew(row) ? 'other' : 'same';
}

export function answerHeading(
  rows: readonly ReviewRow[],
  heading: string,
  answer: HeadingAnswer,
): ReviewRow[] {
  const say = answer === 'same' ? asSameWork : asOtherWork;
  const isAsked = (row: ReviewRow) => isAskedByHeading(row) && headingOf(row.incoming) === heading;
  return rows.map(row => (isAsked(row) ? say(row) : row));
}

/** The works of a page without headings, whose names the price list has under several. */
export interface PlaceQuestion {
  rows: readonly ReviewRow[];
  headings: readonly string[];
  /** The heading that the user has named for them all. */
  answer: string | null;
}

export function placeQuestions(rows: readonly ReviewRow[]): PlaceQuestion[] {
  const asked = rows.filter(({places}) => places);
  return [...groupBy(asked, ({incoming}) => incoming.src?.join()).values()].map(page => {
    const named = page.flatMap(({places = []}) => places.map(({heading}) => heading));
    const headings = [...groupBy(named, workNameKey).values()].map(([heading]) => heading);
    const [answer = null, ...others] = new Set(page.map(placeOf));
    return {rows: page, headings, answer: others.length > 0 ? null : answer};
  });
}

function placeOf(row: ReviewRow): string | null {
  if (!isRecognised(row) || row.isWanted === false) return null;
  return row.incoming.section ?? NOWHERE;
}

export function answerPlace(
  rows: readonly ReviewRow[],
  asked: PlaceQuestion,
  heading: string,
): ReviewRow[] {
  const keys = new Set(asked.rows.map(({key}) => key));
  return rows.map(row => (keys.has(row.key) ? placeRow(row, heading) : row));
}

/** The new works that came without a unit of ours, where there are several. */
function unmeasured(rows: readonly ReviewRow[]): readonly ReviewRow[] {
  const own = rows.filter(row => becomesNew(row) && normalizeUnit(row.incoming.unit) === null);
  return own.length > 1 ? own : [];
}

const lacksUnit = ({flags}: ReviewRow) => flags.includes('bad_unit');

/** How many works wait for their unit, and for how many of them works like them tell it. */
export function unitQuestion(rows: readonly ReviewRow[]) {
  const own = unmeasured(rows);
  const open = own.filter(lacksUnit);
  const hinted = open.filter(({incoming}) => incoming.likelyUnit).length;
  return {count: own.length, open, hinted, answer: open.length > 0 ? null : unitTaken(own)};
}

/** The unit that most of them have got. */
function unitTaken(rows: readonly ReviewRow[]): string | null {
  const byUnit = groupBy(
    rows.filter(row => !lacksUnit(row)),
    ({unit}) => unit,
  );
  return [...byUnit].sort(([, a], [, b]) => b.length - a.length)[0]?.[0] ?? null;
}

/** Gives the unit to all that have none, or had the one that is taken back; null gives each its likely one. */
export function answerUnit(rows: readonly ReviewRow[], unit: string | null): ReviewRow[] {
  const own = new Set(unmeasured(rows));
  const {answer} = unitQuestion(rows);
  return rows.map(row => {
    const isAsked = own.has(row) && (lacksUnit(row) || row.unit === answer);
    const given = unit ?? row.incoming.likelyUnit;
    return isAsked && given ? setRowUnit(row, given) : row;
  });
}
