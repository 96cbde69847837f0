import type {Money, ReviewFlag, ReviewRow, WorkRef} from '#/domain';
import {BIG_CHANGE, normalizeUnit, reviewChanges} from '#/domain';

function without(flags: readonly ReviewFlag[], ...gone: ReviewFlag[]): ReviewFlag[] {
  return flags.filter(flag => !gone.includes(flag));
}

function withFlag(flags: readonly ReviewFlag[], flag: ReviewFlag): ReviewFlag[] {
  return flags.includes(flag) ? [...flags] : [...flags, flag];
}

/** Whether the row says enough to be saved. */
export function canAccept({status, name, price, flags}: ReviewRow): boolean {
  const lacksUnit = status === 'new' && flags.includes('bad_unit');
  return price > 0 && !flags.includes('no_price') && !lacksUnit && name.trim() !== '';
}

/** Whether the user has said which work a similar row is. */
export function answered({status, accept}: ReviewRow): boolean {
  return status !== 'similar' || accept;
}

export function toggleAccept(row: ReviewRow): ReviewRow {
  if (row.accept) return {...row, accept: false};
  return canAccept(row) ? {...row, accept: true} : row;
}

/** The first price of a row that had none accepts it, unless something else is in doubt. */
export function setRowPrice(row: ReviewRow, price: Money): ReviewRow {
  if (!(price > 0)) {
    const withdrawn = row.accept || row.withdrawn;
    return {...row, price: 0, accept: false, withdrawn, flags: withFlag(row.flags, 'no_price')};
  }
  const ref = row.current ?? row.candidate;
  const isBig = ref !== null && Math.abs(price - ref.price) > BIG_CHANGE * Math.max(ref.price, 1);
  const known = without(row.flags, 'no_price', 'big_change');
  const priced = {
    ...row,
    price,
    withdrawn: false,
    flags: isBig ? withFlag(known, 'big_change') : known,
  };
  const isFirst = row.flags.includes('no_price') && row.status !== 'similar';
  const isClear = !priced.flags.some(flag =>
    ['low_confidence', 'big_change', 'price_conflict'].includes(flag),
  );
  const isAgreed = row.withdrawn || (isFirst && isClear);
  return {...priced, accept: row.accept || (isAgreed && canAccept(priced))};
}

/** Whether "a new work" was answered, and only its unit is still missing. */
export function awaitsUnit({status, asNew, accept, flags}: ReviewRow): boolean {
  return status === 'similar' && asNew && !accept && flags.includes('bad_unit');
}

export function setRowUnit(row: ReviewRow, unit: string): ReviewRow {
  const next = {...row, unit, flags: without(row.flags, 'bad_unit')};
  return awaitsUnit(row) ? {...next, accept: canAccept(next)} : next;
}

/** Whether saving makes a work of the row, so that its name is still free. */
export function becomesNew({status, asNew, accept}: ReviewRow): boolean {
  return status === 'new' || (status === 'similar' && asNew && accept);
}

/** The known work that the row is, by its match or by the user's answer. */
export function knownWork({current, candidate, accept, asNew}: ReviewRow): WorkRef | null {
  return current ?? (accept && !asNew ? candidate : null);
}

export function setRowName(row: ReviewRow, name: string): ReviewRow {
  return row.status === 'new' || (row.status === 'similar' && row.asNew) ? {...row, name} : row;
}

/** Is it the known work it resembles? True makes a new work, null takes the answer back. */
export function answerSimilar(row: ReviewRow, asNew: boolean | null): ReviewRow {
  if (row.status !== 'similar') return row;
  if (asNew === null) return {...row, accept: false, asNew: false};
  const written = normalizeUnit(row.incoming.unit);
  const next: ReviewRow = {
    ...row,
    asNew,
    unit: (asNew ? written : row.candidate?.unit) ?? row.unit,
    flags: asNew && written === null ? withFlag(row.flags, 'bad_unit') : row.flags,
  };
  return {...next, accept: canAccept({...next, status: asNew ? 'new' : 'change'})};
}

/** How many prices and works saving would change. */
export function pendingCount(rows: readonly ReviewRow[]): number {
  const {updates, creates} = reviewChanges(rows);
  return updates.length + creates.length;
}
