import type {Money, ReviewFlag, ReviewRow, WorkRef} from '#/domain';
import {BIG_CHANGE, disputedRows, normalizeUnit, reviewChanges} from '#/domain';

function without(flags: readonly ReviewFlag[], ...gone: ReviewFlag[]): ReviewFlag[] {
  return flags.filter(flag => !gone.includes(flag));
}

function withFlag(flags: readonly ReviewFlag[], flag: ReviewFlag): ReviewFlag[] {
  return flags.includes(flag) ? [...flags] : [...flags, flag];
}

/** Whether saving makes a work of the row, so that its name is still free. */
export function becomesNew({status, asNew}: ReviewRow): boolean {
  return status === 'new' || (status === 'similar' && asNew);
}

/** Whether the row says enough to be saved. */
export function canAccept(row: ReviewRow): boolean {
  const {name, price, flags} = row;
  const lacksUnit = becomesNew(row) && flags.includes('bad_unit');
  return price > 0 && !flags.includes('no_price') && !lacksUnit && name.trim() !== '';
}

const isWanted = ({accept, wanted}: ReviewRow) => accept || wanted === true;

/** Accepts a changed row that the user wants, or keeps in mind that he does. */
function settle(changed: ReviewRow, wants: boolean): ReviewRow {
  const accept = wants && canAccept(changed);
  return {...changed, accept, wanted: wants && !accept, refusal: undefined};
}

/** Whether the user has said which work a similar row is. */
export function isRecognised(row: ReviewRow): boolean {
  return row.status !== 'similar' || isWanted(row);
}

/** Whether the sources give several prices, and the user has yet to say which is meant. */
export function awaitsPrice({flags}: ReviewRow): boolean {
  return flags.includes('no_price') && flags.includes('price_conflict');
}

/** Whether the row by itself waits for nothing that only the user can say. */
export function answered(row: ReviewRow): boolean {
  const lacksNothing = !row.wanted && !awaitsPrice(row) && (row.status !== 'new' || canAccept(row));
  return isRecognised(row) && lacksNothing;
}

/** The rows that wait for the user, also because two of them give one work different prices. */
export function openRows(
  rows: readonly ReviewRow[],
  disputed = disputedRows(rows),
): ReadonlySet<ReviewRow> {
  return new Set([...disputed, ...rows.filter(row => !answered(row))]);
}

export function toggleAccept(row: ReviewRow): ReviewRow {
  if (!row.accept) return canAccept(row) ? settle(row, true) : row;
  return row.status === 'similar' ? answerSimilar(row, null) : settle(row, false);
}

/** Nothing but what was just typed or picked stood in the way of accepting the row. */
function isClear({flags, status}: ReviewRow): boolean {
  return status !== 'similar' && !flags.includes('low_confidence') && !flags.includes('big_change');
}

/** The first price of a row that had none accepts it, unless something else is in doubt. */
export function setRowPrice(row: ReviewRow, price: Money): ReviewRow {
  if (!(price > 0)) {
    return settle({...row, price: 0, flags: withFlag(row.flags, 'no_price')}, isWanted(row));
  }
  const ref = row.current ?? row.candidate;
  const isBig = ref !== null && Math.abs(price - ref.price) > BIG_CHANGE * Math.max(ref.price, 1);
  const known = without(row.flags, 'no_price', 'big_change');
  const priced = {...row, price, flags: isBig ? withFlag(known, 'big_change') : known};
  const isFirst = row.flags.includes('no_price') && isClear(priced);
  const isPicked = row.status !== 'similar' && awaitsPrice(row);
  return settle(priced, isWanted(row) || isFirst || isPicked);
}

export function setRowUnit(row: ReviewRow, unit: string): ReviewRow {
  const next = {...row, unit, flags: without(row.flags, 'bad_unit')};
  const isFirst = row.flags.includes('bad_unit') && isClear(next);
  return settle(next, isWanted(row) || isFirst);
}

/** Whether "a new work" was answered, and its unit is still missing. */
export function awaitsUnit(row: ReviewRow): boolean {
  return row.status === 'similar' && becomesNew(row) && row.flags.includes('bad_unit');
}

/** The known work that the row is, by its match or by the user's answer. */
export function knownWork(row: ReviewRow): WorkRef | null {
  return row.current ?? (row.accept && !row.asNew ? row.candidate : null);
}

export function setRowName(row: ReviewRow, name: string): ReviewRow {
  if (!becomesNew(row)) return row;
  const isFirst = row.name.trim() === '' && isClear(row);
  return settle({...row, name}, isWanted(row) || isFirst);
}

/** Is it the known work it resembles? True makes a new work, null takes the answer back. */
export function answerSimilar(row: ReviewRow, asNew: boolean | null): ReviewRow {
  if (row.status !== 'similar') return row;
  if (asNew === null) return settle({...row, asNew: false}, false);
  const written = normalizeUnit(row.incoming.unit);
  const next: ReviewRow = {
    ...row,
    asNew,
    unit: (asNew ? written : row.candidate?.unit) ?? row.unit,
    flags: asNew && written === null ? withFlag(row.flags, 'bad_unit') : row.flags,
  };
  return settle(next, true);
}

/** How many prices and works saving would change. */
export function pendingCount(rows: readonly ReviewRow[]): number {
  const {updates, creates} = reviewChanges(rows);
  return updates.length + creates.length;
}
