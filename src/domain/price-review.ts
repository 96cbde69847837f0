import {groupBy} from './group-by';
import type {Money} from './money';
import {mergeDuplicates, settleTemplateIds} from './price-review-merge';
import type {IncomingRow} from './price-review-rows';
import {nameSimilarity, normalizeWorkName, SIMILAR_MIN, WorkIndex} from './work-names';
import type {WorkMatch, WorkRef} from './work-names';
import {normalizeUnit} from './work-units';

/** "excel" is the app's own template, whose id column is trusted. */
export type ReviewSource = 'file' | 'excel' | 'voice' | 'preset';

export type ReviewStatus = 'same' | 'change' | 'similar' | 'new';

export type ReviewFlag =
  'no_price' | 'bad_unit' | 'low_confidence' | 'price_conflict' | 'big_change';

/** An incoming price set against the known works, with the user's decision on it. */
export interface ReviewRow {
  key: string;
  status: ReviewStatus;
  name: string;
  unit: string;
  /** 0 when there is none. */
  price: Money;
  /** The known work of a same or change row. */
  current: WorkRef | null;
  /** The known work that a similar row may be. */
  candidate: WorkRef | null;
  score: number;
  accept: boolean;
  /** Accepted until its price was rubbed out: the one typed in its place is accepted as well. */
  withdrawn?: boolean;
  /** The user's answer on a similar row: a new work, not the candidate. */
  asNew: boolean;
  flags: ReviewFlag[];
  incoming: IncomingRow;
}

export interface ReviewChanges {
  updates: {work_type_id: string; old_price: Money; price: Money}[];
  creates: {name: string; unit: string; price: Money; presetKey?: string}[];
}

/** A recognised line below this confidence is flagged for the user to check. */
export const LOW_CONFIDENCE = 0.7;
/** The part of a known price by which a new one may differ without a question. */
export const BIG_CHANGE = 0.5;

function isBigChange(price: Money, ref: WorkRef): boolean {
  return Math.abs(price - ref.price) > BIG_CHANGE * Math.max(ref.price, 1);
}

/** Sets each incoming price against the known works and proposes what to accept. */
export function buildReview(
  incoming: readonly IncomingRow[],
  refs: readonly WorkRef[],
  source: ReviewSource,
): ReviewRow[] {
  const known = new WorkIndex(refs);
  const settled = source === 'excel' ? settleTemplateIds(incoming, refs) : incoming;
  return flagSharedWorks(mergeDuplicates(settled).map(row => reviewRow(row, known, source)));
}

function reviewRow(
  incoming: IncomingRow,
  known: WorkIndex<WorkRef>,
  source: ReviewSource,
): ReviewRow {
  const unit = normalizeUnit(incoming.unit);
  const price = incoming.price !== null && incoming.price > 0 ? incoming.price : null;
  const match = matchIncoming({...incoming, unit}, known, source);

  const flags: ReviewFlag[] = [];
  if (price === null) flags.push('no_price');
  if (unit === null && match.kind !== 'same') flags.push('bad_unit');
  if ((incoming.confidence ?? 1) < LOW_CONFIDENCE) flags.push('low_confidence');
  if (incoming.variants) flags.push('price_conflict');
  if (price !== null && match.kind !== 'none' && isBigChange(price, match.ref)) {
    flags.push('big_change');
  }

  const row = {key: incoming.key, asNew: false, flags, incoming};
  if (match.kind === 'same') {
    const {ref} = match;
    const changed = price !== null && price !== ref.price;
    const doubtful = flags.includes('big_change') || flags.includes('low_confidence');
    return {
      ...row,
      status: changed ? 'change' : 'same',
      name: ref.name,
      unit: ref.unit,
      price: price ?? ref.price,
      current: ref,
      candidate: null,
      score: 1,
      accept: changed && !doubtful && source !== 'preset',
    };
  }

  const name = incoming.name.trim();
  const similar = match.kind === 'similar';
  return {
    ...row,
    status: similar ? 'similar' : 'new',
    name,
    unit: unit ?? 'шт',
    price: price ?? 0,
    current: null,
    candidate: similar ? match.ref : null,
    score: similar ? match.score : 0,
    accept: !similar && price !== null && unit !== null && name !== '',
  };
}

/** An id that a server or a dictation proposes is believed only when name and unit agree. */
function matchIncoming(
  item: {id: string | null; name: string; unit: string | null},
  known: WorkIndex<WorkRef>,
  source: ReviewSource,
): WorkMatch {
  const match = known.match(item);
  if (match.kind !== 'same' || match.ref.id !== item.id || source === 'excel') return match;

  const {ref} = match;
  const sameName = normalizeWorkName(item.name) === normalizeWorkName(ref.name);
  const score = sameName ? 1 : nameSimilarity(item.name, ref.name);
  const unitDiffers = item.unit !== ref.unit;
  return unitDiffers || score < SIMILAR_MIN ? {kind: 'similar', ref, score, unitDiffers} : match;
}

/** Two rows on one known work: the user has to say which price is meant. */
function flagSharedWorks(rows: readonly ReviewRow[]): ReviewRow[] {
  const byWork = groupBy(rows, row => row.current?.id);
  return rows.map(row => {
    if (!row.current || byWork.get(row.current.id)?.length === 1) return row;
    return {...row, accept: false, flags: [...new Set([...row.flags, 'price_conflict' as const])]};
  });
}

/** Accepts rows by the button "Принять всё" or "Только новые", or none of them. */
export function bulk(rows: readonly ReviewRow[], mode: 'all' | 'new_only' | 'none'): ReviewRow[] {
  return rows.map(row => ({...row, accept: mode !== 'none' && acceptsInBulk(row, mode)}));
}

function acceptsInBulk(row: ReviewRow, mode: 'all' | 'new_only'): boolean {
  const priced = !row.flags.includes('no_price');
  switch (row.status) {
    case 'same':
      return false;
    case 'similar':
      return row.accept && (mode === 'all' || row.asNew);
    case 'change':
      return priced && mode === 'all';
    case 'new':
      return priced && !row.flags.includes('bad_unit');
  }
}

/** What the accepted rows change in the price list: one change for each work. */
export function reviewChanges(rows: readonly ReviewRow[]): ReviewChanges {
  const updates = new Map<string, ReviewChanges['updates'][number]>();
  const creates = new Map<string, ReviewChanges['creates'][number]>();

  for (const row of rows) {
    const {status, unit, price, incoming} = row;
    if (!row.accept || !(price > 0) || row.flags.includes('no_price')) continue;

    if (status === 'new' || (status === 'similar' && row.asNew)) {
      const name = row.name.trim();
      const key = [normalizeWorkName(name), unit].join('\0');
      if (name === '' || creates.has(key)) continue;
      const {presetKey} = incoming;
      creates.set(key, {name, unit, price, ...(presetKey && {presetKey})});
      continue;
    }

    const target = status === 'change' ? row.current : status === 'similar' ? row.candidate : null;
    if (!target || target.price === price || updates.has(target.id)) continue;
    updates.set(target.id, {work_type_id: target.id, old_price: target.price, price});
  }
  return {updates: [...updates.values()], creates: [...creates.values()]};
}
