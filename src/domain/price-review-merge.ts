import {groupBy, mapById} from './group-by';
import {headingOf, isUnheaded, pricesOf, takeHeadings, withHeading} from './price-headings';
import type {IncomingRow, PriceVariant} from './price-review-rows';
import {rowKey} from './price-review-rows';
import type {WorkIndex, WorkRef} from './work-names';
import {workNameKey} from './work-names';
import {normalizeUnit} from './work-units';

function rowVariants({variants, price, src = [], column}: IncomingRow): PriceVariant[] {
  if (variants?.length) return variants.map(own => ({...own, count: Math.max(1, own.count)}));
  return price === null ? [] : [{price, src, count: 1, ...(column && {columns: [column]})}];
}

function joinSources(lists: readonly (readonly number[])[]): number[] {
  return [...new Set(lists.flat())].sort((a, b) => a - b);
}

function joinVariants(rows: readonly IncomingRow[]): PriceVariant[] {
  // A line without a price contradicts none that has one.
  const priced = rows.flatMap(rowVariants).filter(({price}) => price > 0);
  const byPrice = groupBy(priced, variant => variant.price);
  return [...byPrice].map(([price, same]) => {
    const columns = [...new Set(same.flatMap(variant => variant.columns ?? []))];
    return {
      price,
      src: joinSources(same.map(variant => variant.src)),
      count: same.reduce((sum, variant) => sum + variant.count, 0),
      ...(columns.length > 0 && {columns}),
    };
  });
}

/** The price given most often; of several, the one from the latest file. */
function pickVariant(variants: readonly PriceVariant[]): PriceVariant | undefined {
  const latest = ({src}: PriceVariant) => Math.max(0, ...src);
  return [...variants].sort((a, b) => a.count - b.count || latest(a) - latest(b)).at(-1);
}

/**
 * One row for each work, however often the sources name it. An id alone joins nothing: a model may
 * tie two works to the same known one.
 */
export function mergeDuplicates(
  rows: readonly IncomingRow[],
  known: WorkIndex<WorkRef>,
): IncomingRow[] {
  // Of two pages without headings one may be the walls' and the other the ceiling's.
  const pageOf = (row: IncomingRow) =>
    isUnheaded(row) && known.headedWorks(row.name).length > 0 ? row.src?.join() : '';
  const groups = groupBy(rows, row => [row.id, rowKey(row), pageOf(row)].join('\0'));
  return [...groups.values()].map(group => {
    const {variants: _, ...first} = group[0];
    const variants = joinVariants(group);
    const confidences = group.flatMap(row => row.confidence ?? []);
    const src = joinSources(group.map(row => row.src ?? []));
    const presetKey = group.find(row => row.presetKey)?.presetKey;
    const lines = [...new Set(group.flatMap(row => row.lines ?? []))];
    // What stands under several headings at one price belongs to none of them.
    const isUnderOne = new Set(group.map(row => workNameKey(headingOf(row)))).size === 1;
    return {
      ...first,
      price: pickVariant(variants)?.price ?? null,
      ...(confidences.length > 0 && {confidence: Math.min(...confidences)}),
      ...(src.length > 0 && {src}),
      ...(variants.length > 1 && {variants}),
      ...(presetKey && {presetKey}),
      ...(lines.length > 0 && {lines}),
      ...(!isUnderOne && {section: null, chapter: null}),
    };
  });
}

/**
 * A server or a dictation proposes ids; a known work of the row's very name goes before them, and so does
 * the one that its line has meant before.
 */
export function settleNames(
  rows: readonly IncomingRow[],
  known: WorkIndex<WorkRef>,
  lines: EarlierLines,
): IncomingRow[] {
  const namesake = ({name, unit}: IncomingRow) => known.named({name, unit: normalizeUnit(unit)});
  const measured = rows.map(row =>
    row.unit.trim() ? row : {...row, unit: known.unitOf(row.name) ?? ''},
  );
  const recalled = recallWorks(measured, row =>
    namesake(withHeading(row)) ? null : known.withId(earlierWork(row, lines)),
  );
  const taken = new Set(recalled.values());
  const others = measured.filter(row => !recalled.has(row));
  const headed = takeHeadings(others, {
    namesake,
    isToldApart: ({name}) => known.headedWorks(name).length > 0,
    isTaken: ({id}) => taken.has(id),
  });
  const ids = new Map(
    [...groupBy(headed, rowKey)].map(([key, group]) => {
      const proposed = group.find(row => row.id)?.id ?? null;
      return [key, namesake(group[0])?.id ?? proposed];
    }),
  );
  const settled = new Map(
    headed.map((row, index) => [others[index], {...row, id: ids.get(rowKey(row)) ?? null}]),
  );
  return measured.map(
    row => settled.get(row) ?? {...row, id: recalled.get(row) ?? null, isRecalled: true},
  );
}

/** The ids of the known works that the lines of earlier price lists have come to mean, by `lineKey`. */
export type EarlierLines = ReadonlyMap<string, string>;

const earlierWork = ({lines = []}: IncomingRow, earlier: EarlierLines) =>
  lines.flatMap(line => earlier.get(line) ?? [])[0];

/** The work's id for each row that is one; lines that were one work and have two prices now are told apart anew. */
function recallWorks(
  rows: readonly IncomingRow[],
  meaning: (row: IncomingRow) => WorkRef | null,
): ReadonlyMap<IncomingRow, string> {
  const meant = rows.flatMap(row => {
    const work = meaning(row);
    return work ? [{row, id: work.id}] : [];
  });
  const agreeing = [...groupBy(meant, ({id}) => id).values()].filter(same => {
    const byLine = groupBy(same, ({row}) => row.lines?.join());
    return new Set([...byLine.values()].map(own => pricesOf(own.map(({row}) => row)))).size === 1;
  });
  return new Map(agreeing.flat().map(({row, id}) => [row, id]));
}

/**
 * The template's id column is hidden. Sorting or deleting the visible cells alone leaves the ids in
 * place, and a copied row brings its id along, so an id counts only as far as the name bears it out.
 */
export function settleTemplateIds(
  rows: readonly IncomingRow[],
  refs: readonly WorkRef[],
): IncomingRow[] {
  const known = mapById(refs);
  return releaseCopiedIds(returnSlippedIds(rows, refs, known), known);
}

/** A row that reads exactly like another known work is that work; a renamed one keeps its id. */
function returnSlippedIds(
  rows: readonly IncomingRow[],
  refs: readonly WorkRef[],
  known: ReadonlyMap<string, WorkRef>,
): IncomingRow[] {
  const written = ({name, unit}: {name: string; unit: string}) => `${name.trim()}\0${unit.trim()}`;
  const refsByText = groupBy(refs, written);
  return rows.map(row => {
    const own = row.id && known.get(row.id);
    if (own && written(own) === written(row)) return row;
    const other = refsByText.get(written(row))?.[0];
    return other ? {...row, id: other.id} : row;
  });
}

/** Of different works under one id, the one that bears the known work's name keeps it. */
function releaseCopiedIds(
  rows: readonly IncomingRow[],
  known: ReadonlyMap<string, WorkRef>,
): IncomingRow[] {
  const keepers = new Map<string | null, string>();
  for (const [id, group] of groupBy(rows, row => row.id)) {
    const ref = id && known.get(id);
    const keeper =
      (ref && group.find(row => rowKey(row) === rowKey(ref))) ||
      (ref && group.find(row => workNameKey(row.name) === workNameKey(ref.name))) ||
      group[0];
    keepers.set(id, rowKey(keeper));
  }
  return rows.map(row => (keepers.get(row.id) === rowKey(row) ? row : {...row, id: null}));
}
