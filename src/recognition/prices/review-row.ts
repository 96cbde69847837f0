import type {Money, ReviewFlag, ReviewRow, RowNeed, WorkRef} from '#/domain';
import {
  becomesNew,
  canAccept,
  contradictsItself,
  decided,
  groupBy,
  headingOf,
  isBigChange,
  isContainedIn,
  isRecognised,
  isSettled,
  missingIn,
  normalizeUnit,
  reviewChanges,
  withHeading,
} from '#/domain';

function without(flags: readonly ReviewFlag[], ...gone: ReviewFlag[]): ReviewFlag[] {
  return flags.filter(flag => !gone.includes(flag));
}

function withFlag(flags: readonly ReviewFlag[], flag: ReviewFlag): ReviewFlag[] {
  return flags.includes(flag) ? [...flags] : [...flags, flag];
}

/** Whoever says something about a row wants it saved, unless he has left it out. */
function touched(changed: ReviewRow, isWanted = changed.isWanted ?? true): ReviewRow {
  return decided({...changed, isWanted, refusal: undefined});
}

/** Whether the sources give several prices, and the user has yet to say which is meant. */
export function awaitsPrice({flags}: ReviewRow): boolean {
  return flags.includes('no_price') && flags.includes('price_conflict');
}

/** What the user is to type or choose in the row's own fields. */
export function toBeTyped(row: ReviewRow): RowNeed[] {
  if (isSettled(row) || !isRecognised(row)) return [];
  return missingIn(row).filter(need => need !== 'price' || !awaitsPrice(row));
}

export function toggleAccept(row: ReviewRow): ReviewRow {
  return row.accept || canAccept(row) ? touched(row, !row.accept) : row;
}

export function leaveOut(row: ReviewRow): ReviewRow {
  return touched(row, false);
}

function priced(row: ReviewRow, price: Money): ReviewRow {
  if (!(price > 0)) return {...row, price: 0, flags: withFlag(row.flags, 'no_price')};
  const ref = row.current ?? row.candidate;
  const known = without(row.flags, 'no_price', 'big_change');
  const isBig = ref !== null && isBigChange(price, ref);
  return {...row, price, flags: isBig ? withFlag(known, 'big_change') : known};
}

/** A price says nothing of which work a similar row is. */
export function setRowPrice(row: ReviewRow, price: Money): ReviewRow {
  const changed = priced(row, price);
  return isRecognised(row) ? touched(changed) : changed;
}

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

export function setRowUnit(row: ReviewRow, unit: string): ReviewRow {
  return touched({...row, unit, flags: without(row.flags, 'bad_unit')});
}

/** The known work that the row is, by its match or by the user's answer. */
export function knownWork(row: ReviewRow): WorkRef | null {
  return row.current ?? (row.accept && !row.asNew ? row.candidate : null);
}

export function setRowName(row: ReviewRow, name: string): ReviewRow {
  return becomesNew(row) ? touched({...row, name}) : row;
}

/** Is it the known work it resembles? True makes a new work, null takes the answer back. */
export function answerSimilar(row: ReviewRow, asNew: boolean | null): ReviewRow {
  if (row.status !== 'similar') return row;
  if (asNew === null) return decided({...row, asNew: false, isWanted: undefined});
  const written = normalizeUnit(row.incoming.unit);
  const next: ReviewRow = {
    ...row,
    asNew,
    name: asNew ? newName(row) : row.name,
    unit: (asNew ? written : row.candidate?.unit) ?? row.unit,
    flags: asNew && written === null ? withFlag(row.flags, 'bad_unit') : row.flags,
  };
  return touched(next, true);
}

/** Beside «Грунтовка стен» nobody could tell afterwards which «Грунтовка» is the ceiling's. */
function newName(row: ReviewRow): string {
  const {name, candidate, incoming} = row;
  const isShared = candidate !== null && isContainedIn(name, candidate.name);
  return isShared && name === incoming.name.trim() ? otherName(row) : name;
}

/** The name of a work that is not the known one of its name: the heading tells them apart, or the user does. */
export function otherName({incoming}: ReviewRow): string {
  return (incoming.written === undefined ? withHeading(incoming) : incoming).name.trim();
}

/** The known work has another price now, wherever in the list it stands. */
export function asSameWork(row: ReviewRow): ReviewRow {
  return row.status === 'similar' ? answerSimilar(row, false) : touched(row, true);
}

export function asOtherWork(row: ReviewRow): ReviewRow {
  if (row.status === 'similar') return answerSimilar(row, true);
  const other = {name: otherName(row), current: null, candidate: row.current};
  return answerSimilar({...row, ...other, status: 'similar'}, true);
}

export type HeadingAnswer = 'same' | 'other';

/** Works under one heading that the price list has from elsewhere, at other prices. */
export interface HeadingQuestion {
  heading: string;
  rows: readonly ReviewRow[];
  /** What the user has said of them all. */
  answer: HeadingAnswer | null;
}

/** The questions that several rows share. */
export function headingQuestions(rows: readonly ReviewRow[]): HeadingQuestion[] {
  const asked = rows.filter(({flags}) => flags.includes('other_heading'));
  return [...groupBy(asked, ({incoming}) => headingOf(incoming))]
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
  const isAsked = ({flags, incoming}: ReviewRow) =>
    flags.includes('other_heading') && headingOf(incoming) === heading;
  return rows.map(row => (isAsked(row) ? say(row) : row));
}

/** What saving would write. */
export interface ChangeCounts {
  /** New works. */
  added: number;
  /** Known works that an object gets. */
  joined?: number;
  /** New prices. */
  replaced: number;
}

export function countChanges(rows: readonly ReviewRow[]): ChangeCounts {
  const {updates, creates} = reviewChanges(rows);
  return {added: creates.length, replaced: updates.length};
}
