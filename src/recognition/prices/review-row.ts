import type {Money, ReviewFlag, ReviewRow, RowNeed, WorkRef} from '#/domain';
import {
  becomesNew,
  canAccept,
  decided,
  headingOf,
  isBigChange,
  isContainedIn,
  isOneOfUnited,
  isRecognised,
  isSettled,
  lineKey,
  missingIn,
  normalizeUnit,
  placeUnder,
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

export function priced(row: ReviewRow, price: Money): ReviewRow {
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
  const isShared =
    candidate !== null &&
    isContainedIn(name, candidate.name) &&
    !isOneOfUnited(name, candidate.name);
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

/** Belongs to none of the headings that the price list knows the work under. */
export const NOWHERE = 'nowhere';

/** Says under which heading the work is, as if its page had said so. */
export function placeRow(row: ReviewRow, heading: string): ReviewRow {
  const {places = [], price, candidate} = row;
  const place = placeUnder(places, heading);
  const incoming = {...row.incoming, section: heading === NOWHERE ? null : heading};
  // The next page without a heading may be of another one, so the bare name is not remembered.
  const lines = headingOf(incoming) === '' ? [] : [lineKey(incoming)];
  const placed = {
    ...{...row, name: incoming.name.trim(), incoming: {...incoming, lines}},
    candidate: place?.work ?? candidate,
  };
  return answerSimilar(place ? priced(placed, price) : placed, !place);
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
