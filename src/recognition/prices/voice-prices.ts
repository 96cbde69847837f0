import type {IncomingRow, ReviewRow, WorkRef} from '#/domain';
import {buildReview, normalizeUnit, savedRows, unitsAgree, workNameKey} from '#/domain';
import type {PriceChange, PriceUpdate} from '#/ledger/prices/work-types';
import {unitToStore} from '#/ledger/prices/work-types';
import type {KnownPrices} from '#/recognition/contexts';
import type {VoicePricesResult} from '#/server/formats/voice';
import {refusedRows, restOfRows} from './refused-rows';
import type {ChangeCounts} from './review-row';
import {knownWork} from './review-row';

/** The ids of the works that an object has. */
export type ObjectWorks = ReadonlySet<string>;

function incomingFromVoice({prices}: VoicePricesResult): IncomingRow[] {
  return prices.map(({work_match, work_name, ...price}, index) => ({
    ...price,
    key: `v${index}`,
    id: work_match,
    name: work_name,
  }));
}

function refsOf({works}: KnownPrices): WorkRef[] {
  return works.flatMap(work => {
    const unit = normalizeUnit(work.unit);
    return unit ? {...work, unit} : [];
  });
}

export function joinsObject({current}: ReviewRow, inObject?: ObjectWorks): boolean {
  return current !== null && inObject !== undefined && !inObject.has(current.id);
}

/** Even at its default price, a work that the object lacks is something to save. */
function markAdds(rows: readonly ReviewRow[], inObject?: ObjectWorks): ReviewRow[] {
  return rows.map(row =>
    row.status === 'same' && joinsObject(row, inObject)
      ? {...row, status: 'change', accept: row.price > 0}
      : row,
  );
}

/** What was dictated, before what stands there from earlier: a work said again takes its new price. */
export function dictatedRows(
  result: VoicePricesResult,
  context: KnownPrices,
  {inObject, standing = []}: {inObject?: ObjectWorks; standing?: readonly ReviewRow[]} = {},
): ReviewRow[] {
  const again = new Set<ReviewRow>();
  const said = incomingFromVoice(result).map(row => {
    const earlier = standing.find(own => isSaidAgain(own, row));
    if (!earlier) return row;
    again.add(earlier);
    return asAnswered(row, earlier);
  });
  const rows = markAdds(buildReview(said, refsOf(context), 'voice'), inObject);
  const known = new Set(rows.flatMap(({current}) => current?.id ?? []));
  const others = standing.filter(
    row => !again.has(row) && !known.has((knownWork(row) ?? row.current)?.id ?? ''),
  );
  return [...rows, ...others].map((row, index) => ({...row, key: `v${index}`}));
}

function isSaidAgain(row: ReviewRow, {name, unit}: IncomingRow): boolean {
  const names = [row.name, row.incoming.name].map(workNameKey);
  const isUnitOpen = row.flags.includes('bad_unit');
  return names.includes(workNameKey(name)) && (isUnitOpen || unitsAgree(unit, row.unit));
}

/** The user may have renamed the work, said its unit, or which known one it is. */
function asAnswered(said: IncomingRow, earlier: ReviewRow): IncomingRow {
  const {id, name, unit} = {id: said.id, ...(knownWork(earlier) ?? earlier)};
  return {...said, id, name, unit: earlier.flags.includes('bad_unit') ? said.unit : unit};
}

/** What the accepted rows write, and which of that alters a known price. */
export function voiceChanges(rows: readonly ReviewRow[]) {
  const changes: PriceChange[] = [];
  const updates: PriceUpdate[] = [];
  for (const row of savedRows(rows)) {
    const {price} = row;
    const work = knownWork(row);
    const {name, unit} = work ?? row;
    const known = {name: name.trim(), price};
    changes.push({work_type_id: work?.id ?? null, ...known, unit: unitToStore(unit)});
    if (work && work.price !== price) {
      updates.push({work_type_id: work.id, ...known, old_price: work.price});
    }
  }
  return {changes, updates};
}

export function countDictated(rows: readonly ReviewRow[], inObject?: ObjectWorks): ChangeCounts {
  const counts = {added: 0, joined: 0, replaced: 0};
  for (const {work_type_id: id} of voiceChanges(rows).changes) {
    counts[!id ? 'added' : inObject && !inObject.has(id) ? 'joined' : 'replaced']++;
  }
  return counts;
}

/** What saving writes, set against the works as they are by then, and what goes on waiting for the user. */
export function dictatedToSave(rows: readonly ReviewRow[], context: KnownPrices) {
  const refused = refusedRows(rows, refsOf(context));
  const left = new Set(refused.map(({key}) => key));
  return {
    ...voiceChanges(rows.filter(({key}) => !left.has(key))),
    rest: restOfRows(rows, refused),
  };
}
