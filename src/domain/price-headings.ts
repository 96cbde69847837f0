import {groupBy} from './group-by';
import type {IncomingRow} from './price-review-rows';
import {rowKey} from './price-review-rows';
import type {WorkRef} from './work-names';
import {withoutListNumber, workNameKey} from './work-names';

type Heading = (row: IncomingRow) => string;

const written = (heading: string | null | undefined) =>
  withoutListNumber(heading ?? '').replace(/[\s:.]+$/, '');

const section: Heading = row => written(row.section);
const chapter: Heading = row => written(row.chapter);
const both: Heading = row => [chapter(row), section(row)].filter(Boolean).join(', ');

/** What a name may take along, the nearest heading first. */
const HEADINGS = [section, chapter, both];

/** The row under its name and heading; as it is where it has none. */
export function withHeading(row: IncomingRow, heading: Heading = section): IncomingRow {
  const own = heading(row);
  return own === '' ? row : {...row, name: `${row.name.trim()} (${own})`, written: row.name};
}

/**
 * «Стены» and «Потолок» have a «Грунтовка» each, at two prices: such names take their headings along, on
 * whichever pages and in whichever files they stand. At one price, as in the rooms of an estimate, it is
 * one work. What an earlier list has named by its heading keeps that name.
 */
export function takeHeadings(
  rows: readonly IncomingRow[],
  namesake: (row: IncomingRow) => WorkRef | null,
): IncomingRow[] {
  const named = new Map<IncomingRow, IncomingRow>();
  for (const same of groupBy(rows, rowKey).values()) {
    const isKnown = (row: IncomingRow, heading: Heading) =>
      heading(row) !== '' && namesake(withHeading(row, heading)) !== null;
    const heading =
      tellingHeading(same) ?? HEADINGS.find(own => same.some(row => isKnown(row, own)));
    if (!heading) continue;
    const places = [...groupBy(same, row => workNameKey(heading(row))).values()];
    const free = places.filter(([row]) => !isKnown(row, heading));
    const plain = plainPrices(free, heading, namesake(same[0]));
    const staysPlain = (place: Place) => plain !== null && ['', plain].includes(pricesOf(place));
    for (const place of places) {
      if (free.includes(place) && staysPlain(place)) continue;
      for (const row of place) named.set(row, withHeading(row, heading));
    }
  }
  return rows.map(row => named.get(row) ?? row);
}

/** The lines of one work under one heading. */
type Place = [IncomingRow, ...IncomingRow[]];

/** A line without a price differs from none that has one. */
const pricesIn = (rows: readonly IncomingRow[]) =>
  new Set(rows.flatMap(({price}) => (price !== null && price > 0 ? price : [])));
const pricesOf = (place: Place) => [...pricesIn(place)].sort((a, b) => a - b).join();

/** The heading that leaves the fewest prices in conflict; null where none leaves fewer than the bare name. */
function tellingHeading(same: readonly IncomingRow[]): Heading | null {
  const conflicts = (heading: Heading) => {
    const told = groupBy(same, row => [workNameKey(heading(row)), row.column].join('\0'));
    return [...told.values()].reduce((sum, rows) => sum + Math.max(0, pricesIn(rows).size - 1), 0);
  };
  let fewest = conflicts(() => '');
  let telling: Heading | null = null;
  for (const heading of HEADINGS) {
    const left = conflicts(heading);
    if (left < fewest) [fewest, telling] = [left, heading];
  }
  return telling;
}

/** What the work costs that keeps the bare name: a known one, or the one under most headings. */
function plainPrices(
  places: readonly Place[],
  heading: Heading,
  known: WorkRef | null,
): string | null {
  const priced = places.filter(place => pricesOf(place) !== '');
  const bare = priced.find(([row]) => heading(row) === '');
  if (bare) return pricesOf(bare);
  const shared = groupBy(priced, pricesOf);
  if (known && shared.has(String(known.price))) return String(known.price);
  const [most, next] = [...shared].sort(([, a], [, b]) => b.length - a.length);
  const others = next?.[1].length ?? (known ? 0 : 1);
  return most && most[1].length > others ? most[0] : null;
}
