import {groupBy} from './group-by';
import type {Money} from './money';
import {namesOf} from './name-search';
import {headingKey, headingOf} from './price-headings';
import type {Matched} from './price-places';
import {originsOf, possiblePlaces} from './price-places';
import type {EarlierLines} from './price-review-merge';
import {mergeDuplicates, settleNames, settleTemplateIds} from './price-review-merge';
import type {IncomingRow} from './price-review-rows';
import {contradictsItself, rowKey} from './price-review-rows';
import {areTwoPrices} from './room-prices';
import {
  kindOfWork,
  nameSimilarity,
  SIMILAR_MIN,
  workKey,
  WorkIndex,
  workNameKey,
} from './work-names';
import type {HeadedWork, WorkMatch, WorkRef} from './work-names';
import {normalizeUnit, unitsAgree} from './work-units';

/** "excel" is the app's own template, whose id column is trusted. */
export type ReviewSource = 'file' | 'excel' | 'voice' | 'preset';

export type ReviewStatus = 'same' | 'change' | 'similar' | 'new';

export type ReviewFlag =
  | 'no_price'
  | 'bad_unit'
  | 'low_confidence'
  | 'price_conflict'
  | 'big_change'
  // The known work is from elsewhere in a list, so this may be another one of its name.
  | 'other_heading';

/** An incoming price set against the known works, with the user's decision on it. */
export interface ReviewRow {
  key: string;
  status: ReviewStatus;
  name: string;
  unit: string;
  /** 0 when there is none, or when only the user can say which of several is meant. */
  price: Money;
  /** The known work of a same or change row. */
  current: WorkRef | null;
  /** The known work that a similar row may be. */
  candidate: WorkRef | null;
  /** The known works of its name, where nothing tells which of them is meant. */
  places?: readonly HeadedWork[];
  score: number;
  accept: boolean;
  /** What the user has said: to save it, as soon as it has all it needs, or to leave it out. */
  isWanted?: boolean;
  /** The user's answer on a similar row: a new work, not the candidate. */
  asNew: boolean;
  flags: ReviewFlag[];
  /** Why it could not be saved, until the user changes it. */
  refusal?: string;
  incoming: IncomingRow;
}

interface ReviewChanges {
  updates: {work_type_id: string; old_price: Money; price: Money}[];
  creates: {name: string; unit: string; price: Money; presetKey?: string}[];
}

/** A recognised line below this confidence is flagged for the user to check. */
export const LOW_CONFIDENCE = 0.7;
/** The part of a known price by which a new one may differ without a question. */
export const BIG_CHANGE = 0.5;
/** How many times the price of its namesakes in the same list a work may cost without a question. */
const FAR_OFF = 3;
/** So many lines of a list may each be the known work that they resemble. */
const MOST_ALIKE = 2;

export function isBigChange(price: Money, ref: WorkRef): boolean {
  return Math.abs(price - ref.price) > BIG_CHANGE * Math.max(ref.price, 1);
}

/** Whether saving makes a work of the row, so that its name is still free. */
export function becomesNew({status, asNew}: ReviewRow): boolean {
  return status === 'new' || (status === 'similar' && asNew);
}

export type RowNeed = 'name' | 'unit' | 'price';

/** What the row has to say before it can be saved. */
export function missingIn(row: ReviewRow): RowNeed[] {
  const {name, price, flags, candidate} = row;
  const lacksUnit = becomesNew(row) && flags.includes('bad_unit');
  // Beside the known work another one needs another name.
  const isTaken =
    becomesNew(row) && !lacksUnit && candidate !== null && workKey(row) === workKey(candidate);
  const needs = [
    (name.trim() === '' || isTaken) && 'name',
    lacksUnit && 'unit',
    (!(price > 0) || flags.includes('no_price')) && 'price',
  ] as const;
  return needs.filter(need => need !== false);
}

export function canAccept(row: ReviewRow): boolean {
  return missingIn(row).length === 0;
}

/**
 * Whether nothing about the row is in doubt, or the user has said what becomes of it. Any other is a
 * question: it is counted as one, and stays when the others are saved. The chosen column may hold the known price.
 */
export function isSettled({accept, isWanted, status, price, current}: ReviewRow): boolean {
  return accept || isWanted === false || status === 'same' || price === current?.price;
}

/** Ticks the row if it says all it must: as the user wants, or as long as nothing is in doubt. */
export function decided(row: ReviewRow): ReviewRow {
  const {status, flags, isWanted} = row;
  const isClear =
    (status === 'change' || status === 'new') &&
    !(['low_confidence', 'big_change', 'other_heading'] as const).some(own => flags.includes(own));
  return {...row, accept: (isWanted ?? isClear) && canAccept(row)};
}

/** Whether it is known which work the row is, by its match or by the user's word. */
export function isRecognised({status, flags, accept, isWanted}: ReviewRow): boolean {
  const isAsked = status === 'similar' || flags.includes('other_heading');
  return !isAsked || accept || isWanted !== undefined;
}

/** What is known of the works beside their names and prices. */
export interface WorkOrigins {
  lines: EarlierLines;
  /** Those at a shipped price that nobody has touched: any list may set it. */
  untouched: ReadonlySet<string>;
}

const NO_ORIGINS: WorkOrigins = {lines: new Map(), untouched: new Set()};

/** Sets each incoming price against the known works and proposes what to accept. */
export function buildReview(
  incoming: readonly IncomingRow[],
  refs: readonly WorkRef[],
  source: ReviewSource,
  origins = NO_ORIGINS,
): ReviewRow[] {
  const known = new WorkIndex(refs);
  const settled =
    source === 'excel'
      ? settleTemplateIds(incoming, refs)
      : settleNames(incoming, known, origins.lines);
  const matched = withLikelyUnits(mergeDuplicates(settled, known), refs).map(row => ({
    incoming: row,
    match: matchIncoming(row, known, source),
  }));
  const rows = apartFromOne(askAboutShared(offerUntaken(matched, refs)));
  const headings = originsOf(origins.lines);
  const places = possiblePlaces(rows, known, headings);
  const elsewhere = fromElsewhere(rows, headings, origins.untouched);
  const farOff = farFromNamesakes(rows);
  return rows.map(row => {
    const doubts = [
      ...(elsewhere.has(row) ? (['other_heading'] as const) : []),
      ...(farOff.has(row) ? (['big_change'] as const) : []),
    ];
    const own = places.get(row);
    return own
      ? {...reviewRow(asOneOf(row, own), source, doubts), places: own}
      : reviewRow(row, source, doubts);
  });
}

function asOneOf({incoming}: Matched, [first]: readonly HeadedWork[]): Matched {
  return {
    incoming,
    match: first
      ? {kind: 'similar', ref: first.work, score: 1, unitDiffers: false}
      : {kind: 'none'},
  };
}

/** A notebook has no units, but the works of the price list and those beside them do. */
function withLikelyUnits(rows: readonly IncomingRow[], refs: readonly WorkRef[]): IncomingRow[] {
  const measured = [...refs, ...rows].flatMap(({name, unit}) => {
    const own = normalizeUnit(unit);
    return own ? [{kind: kindOfWork(name), unit: own}] : [];
  });
  const kinds = groupBy(measured, ({kind}) => kind);
  return rows.map(row => {
    if (row.unit.trim()) return row;
    const units = new Set(kinds.get(kindOfWork(row.name))?.map(({unit}) => unit));
    const [likelyUnit] = units;
    return likelyUnit && units.size === 1 ? {...row, likelyUnit} : row;
  });
}

/** A line's sum that was read as its price costs many times what the same work does in the other rooms. */
function farFromNamesakes(rows: readonly Matched[]): ReadonlySet<Matched> {
  const namesakes = groupBy(rows, ({incoming: {name, written = name, unit}}) =>
    rowKey({name: written, unit}),
  );
  const far = [...namesakes.values()].flatMap(same => {
    const cheapest = Math.min(...same.map(({incoming}) => incoming.price || Infinity));
    return same.filter(({incoming}) => (incoming.price ?? 0) > FAR_OFF * cheapest);
  });
  return new Set(far);
}

/**
 * The rows that would give a work the price of another heading. Where a work is from isn't known of those
 * that no list has brought: if most of them cost what they cost under this heading, it is theirs.
 */
function fromElsewhere(
  rows: readonly Matched[],
  headings: ReadonlyMap<string, readonly string[]>,
  untouched: WorkOrigins['untouched'],
): ReadonlySet<Matched> {
  const elsewhere = new Set<Matched>();
  const listed = rows.filter(({incoming}) => !incoming.written && headingOf(incoming) !== '');
  for (const [heading, same] of groupBy(listed, ({incoming}) => headingKey(incoming))) {
    const known = same.flatMap(row => {
      const ref = row.match.kind === 'same' ? row.match.ref : null;
      if (!ref || untouched.has(ref.id)) return [];
      const isPriceNew = row.incoming.price !== null && row.incoming.price !== ref.price;
      return [{row, isPriceNew, origin: headings.get(ref.id) ?? []}];
    });
    const unplaced = known.filter(({origin}) => origin.length === 0);
    const isTheirs = unplaced.filter(own => !own.isPriceNew).length > unplaced.length / 2;
    for (const {row, isPriceNew, origin} of known) {
      const isOther = origin.length > 0 ? origin.some(own => own !== heading) : !isTheirs;
      if (isPriceNew && isOther) elsewhere.add(row);
    }
  }
  return elsewhere;
}

function reviewRow(
  {incoming, match}: Matched,
  source: ReviewSource,
  doubts: readonly ReviewFlag[],
): ReviewRow {
  const unit = normalizeUnit(incoming.unit);
  const isAsked = contradictsItself(incoming);
  const price = !isAsked && incoming.price !== null && incoming.price > 0 ? incoming.price : null;

  const flags = [...doubts];
  if (price === null) flags.push('no_price');
  if (unit === null && match.kind !== 'same') flags.push('bad_unit');
  if ((incoming.confidence ?? 1) < LOW_CONFIDENCE) flags.push('low_confidence');
  if (incoming.variants) flags.push('price_conflict');
  if (price !== null && match.kind !== 'none' && isBigChange(price, match.ref)) {
    flags.push('big_change');
  }

  const row = {key: incoming.key, accept: false, asNew: false, flags, incoming};
  if (match.kind === 'same') {
    const {ref} = match;
    const changed = isAsked || (price !== null && price !== ref.price);
    const known = {name: ref.name, unit: ref.unit, current: ref, candidate: null, score: 1};
    const set = {...row, ...known, price: price ?? (isAsked ? 0 : ref.price)};
    if (!changed) return {...set, status: 'same'};
    return source === 'preset' ? {...set, status: 'change'} : decided({...set, status: 'change'});
  }

  const similar = match.kind === 'similar';
  return decided({
    ...row,
    status: similar ? 'similar' : 'new',
    name: incoming.name.trim(),
    unit: unit ?? 'шт',
    price: price ?? 0,
    current: null,
    candidate: similar ? match.ref : null,
    score: similar ? match.score : 0,
  });
}

/** An id that a server or a dictation proposes is believed only when name and unit agree. */
function matchIncoming(
  incoming: IncomingRow,
  known: WorkIndex<WorkRef>,
  source: ReviewSource,
): WorkMatch {
  const said = {
    ...incoming,
    unit: normalizeUnit(incoming.unit),
    heading: headingOf(incoming),
  };
  const match = known.match(said);
  if (match.kind !== 'same' || match.ref.id !== incoming.id) return match;
  if (source === 'excel' || incoming.isRecalled) return match;
  if (areTwoPrices(incoming.name, match.ref.name)) return known.match({...said, id: null});
  const alike = likeness(incoming, match.ref);
  return alike.unitDiffers || alike.score < SIMILAR_MIN ? alike : match;
}

function likeness({name, unit}: IncomingRow, ref: WorkRef): WorkMatch & {kind: 'similar'} {
  const isNamesake = namesOf(ref).some(own => workNameKey(own) === workNameKey(name));
  const score = isNamesake ? 1 : nameSimilarity(name, ref.name);
  return {kind: 'similar', ref, score, unitDiffers: !unitsAgree(unit, ref.unit)};
}

/** A known work that another line of the list already is can't be meant by one that only resembles it. */
function offerUntaken(rows: readonly Matched[], refs: readonly WorkRef[]): Matched[] {
  const taken = new Set(rows.flatMap(({match}) => (match.kind === 'same' ? match.ref.id : [])));
  const untaken = new WorkIndex(refs.filter(({id}) => !taken.has(id)));
  return rows.map(row => {
    const {incoming, match} = row;
    const isOpen = match.kind !== 'similar' || match.score === 1 || !taken.has(match.ref.id);
    if (isOpen || match.ref.id === incoming.id) return row;
    const {name, unit} = incoming;
    return {incoming, match: untaken.match({name, unit: normalizeUnit(unit)})};
  });
}

/** Of several rows on one known work the one of its very name is that work; about others the user is asked. */
function askAboutShared(rows: readonly Matched[]): Matched[] {
  const sharing = groupBy(rows, ({match}) => (match.kind === 'same' ? match.ref.id : null));
  return rows.map(row => {
    const {incoming, match} = row;
    if (match.kind !== 'same' || sharing.get(match.ref.id)?.length === 1) return row;
    if (incoming.isRecalled) return row;
    const alike = likeness(incoming, match.ref);
    const isNamesake = workNameKey(incoming.name) === workNameKey(match.ref.name);
    return isNamesake && !alike.unitDiffers ? row : {incoming, match: alike};
  });
}

/** «Монтаж воздуховода» is none of seven diameters, each at a price of its own. */
function apartFromOne(rows: readonly Matched[]): Matched[] {
  const candidateOf = ({match}: Matched) =>
    match.kind === 'similar' && match.score < 1 ? match.ref.id : null;
  const sharing = groupBy(rows, candidateOf);
  return rows.map(row => {
    const candidate = candidateOf(row);
    const isOneOfMany = candidate !== null && sharing.get(candidate)!.length > MOST_ALIKE;
    return isOneOfMany ? {...row, match: {kind: 'none'}} : row;
  });
}

/** Accepts rows by the button "Принять всё" or "Только новые", or none of them. */
export function bulk(rows: readonly ReviewRow[], mode: 'all' | 'new_only' | 'none'): ReviewRow[] {
  return rows.map(row => {
    const accept = mode !== 'none' && acceptsInBulk(row, mode);
    const isLeftOut = row.accept || (mode !== 'all' && row.status === 'change');
    return {...row, accept, isWanted: accept || (isLeftOut ? false : row.isWanted)};
  });
}

function acceptsInBulk(row: ReviewRow, mode: 'all' | 'new_only'): boolean {
  switch (row.status) {
    case 'same':
      return false;
    case 'similar':
      return row.accept && (mode === 'all' || row.asNew);
    case 'change':
      return canAccept(row) && mode === 'all' && isRecognised(row);
    case 'new':
      return canAccept(row);
  }
}

/** The known work that an accepted row gives its price to; null for one that becomes a new work. */
function targetOf({status, asNew, current, candidate}: ReviewRow): WorkRef | null {
  return status === 'similar' ? (asNew ? null : candidate) : current;
}

const isWritten = (row: ReviewRow) => row.accept && canAccept(row);

/** The rows that wait for the user, also because two of them give one work different prices. */
export function openRows(
  rows: readonly ReviewRow[],
  disputed = disputedRows(rows),
): ReadonlySet<ReviewRow> {
  return new Set([...disputed, ...rows.filter(row => !isSettled(row))]);
}

/**
 * The accepted rows that give a work another price than a further row does, be it the one that it has:
 * only the user can say which of them is meant.
 */
export function disputedRows(rows: readonly ReviewRow[]): ReadonlySet<ReviewRow> {
  const claims = rows.filter(
    row => isWritten(row) || (row.status === 'same' && !row.flags.includes('no_price')),
  );
  const byWork = groupBy(claims, row => targetOf(row)?.id ?? workKey(row));
  const disputed = [...byWork.values()].filter(
    same => new Set(same.map(({price}) => price)).size > 1,
  );
  return new Set(disputed.flat().filter(isWritten));
}

/** Of the accepted rows one for each work, and none where they disagree. */
export function savedRows(rows: readonly ReviewRow[]): ReviewRow[] {
  const disputed = disputedRows(rows);
  const written = rows.filter(row => isWritten(row) && !disputed.has(row));
  const byWork = groupBy(written, row => targetOf(row)?.id ?? workKey(row));
  return [...byWork.values()].map(([first]) => first);
}

/** What the accepted rows change in the price list. */
export function reviewChanges(rows: readonly ReviewRow[]): ReviewChanges {
  const changes: ReviewChanges = {updates: [], creates: []};
  for (const row of savedRows(rows)) {
    const {name, unit, price, incoming} = row;
    const {presetKey} = incoming;
    const target = targetOf(row);
    if (!target) {
      changes.creates.push({name: name.trim(), unit, price, ...(presetKey && {presetKey})});
    } else if (target.price !== price) {
      changes.updates.push({work_type_id: target.id, old_price: target.price, price});
    }
  }
  return changes;
}
