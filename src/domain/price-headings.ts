import {capitalized} from './capitalized';
import {groupBy} from './group-by';
import type {IncomingRow} from './price-review-rows';
import {rowKey} from './price-review-rows';
import type {WorkRef} from './work-names';
import {withoutListNumber, workNameKey} from './work-names';
import {unitKey} from './work-units';

type Heading = (row: IncomingRow) => string;

/** «СТЕНЫ» would shout from every bill; «ГКЛ», without a vowel, is an abbreviation. */
function inLowerCase(heading: string): string {
  if (heading !== heading.toUpperCase()) return heading;
  const quiet = heading.replace(/\p{L}+/gu, word =>
    word.length === 1 || /[аеёиоуыэюя]/i.test(word) ? word.toLowerCase() : word,
  );
  return capitalized(quiet);
}

const written = (heading: string | null | undefined) =>
  inLowerCase(withoutListNumber(heading ?? '').replace(/[\s:.]+$/, ''));

const section: Heading = row => written(row.section);
const chapter: Heading = row => written(row.chapter);
const both: Heading = row => [chapter(row), section(row)].filter(Boolean).join(', ');

/** What a name may take along, the nearest heading first. */
const HEADINGS = [section, chapter, both];

/** The nearest heading over the row, or an empty text. */
export const headingOf: Heading = row => section(row) || chapter(row);

/** The row under its name and heading; as it is where it has none. */
export function withHeading(row: IncomingRow, heading: Heading = headingOf): IncomingRow {
  const own = heading(row);
  return own === '' || row.name.trim() === ''
    ? row
    : {...row, name: `${row.name.trim()} (${own})`, written: row.name};
}

/** The same for all ways to write the headings over a row. */
export const headingKey = (row: IncomingRow) => workNameKey(both(row));

/** One line of a price list, the same whenever the list is loaded. */
export function lineKey(row: IncomingRow): string {
  return [headingKey(row), workNameKey(row.written ?? row.name), unitKey(row.unit)].join('\0');
}

/** The `headingKey` of a line's row. */
export const headingOfLine = (line: string) => line.slice(0, line.indexOf('\0'));

/** Whether the row is from a list that has it under no heading. */
export const isUnheaded = ({lines}: IncomingRow) =>
  lines !== undefined && lines.every(line => headingOfLine(line) === '');

/** What the names of the known works tell of a row. */
interface KnownNames {
  /** The known work of the row's very name. */
  namesake: (row: IncomingRow) => WorkRef | null;
  /** Whether works of its name are told apart by what stands behind it: «Грунтовка (Стены)». */
  isToldApart: (row: IncomingRow) => boolean;
  /** Whether another line of the same list is that work. */
  isTaken: (work: WorkRef) => boolean;
}

/**
 * «Стены» and «Потолок» have a «Грунтовка» each, at two prices: such names take their headings along, on
 * whichever pages and in whichever files they stand, or in an earlier list. At one price, as in the rooms
 * of an estimate, it is one work. What an earlier list has named by its heading keeps that name.
 */
export function takeHeadings(rows: readonly IncomingRow[], known: KnownNames): IncomingRow[] {
  const named = new Map<IncomingRow, IncomingRow>();
  for (const same of groupBy(rows, rowKey).values()) {
    const isKnown = (row: IncomingRow, heading: Heading) =>
      heading(row) !== '' && known.namesake(withHeading(row, heading)) !== null;
    const bare = known.namesake(same[0]);
    const isShared = bare ? known.isTaken(bare) : known.isToldApart(same[0]);
    const heading =
      tellingHeading(same) ??
      HEADINGS.find(own => same.some(row => isKnown(row, own))) ??
      (isShared ? headingOf : null);
    if (!heading) continue;
    const places = [...groupBy(same, row => workNameKey(heading(row))).values()];
    const free = places.filter(([row]) => !isKnown(row, heading));
    const plain = isShared ? bare && String(bare.price) : plainPrices(free, heading, bare);
    const staysPlain = (place: Place) => plain !== null && ['', plain].includes(pricesOf(place));
    for (const place of places) {
      if (free.includes(place) && staysPlain(place)) continue;
      for (const row of place) named.set(row, withHeading(row, heading));
    }
  }
  return rows.map(row => named.get(row) ?? asDemolition(row, known.namesake(row)));
}

/** «Обои» under «Демонтаж» aren't hung but taken off, which the bare name would never tell. */
function asDemolition(row: IncomingRow, bare: WorkRef | null): IncomingRow {
  const isDemolition = (text: string) => workNameKey(text).includes('демонтаж');
  const heading = HEADINGS.find(own => isDemolition(own(row)));
  const isTold = !heading || isDemolition(row.name) || bare?.price === row.price;
  return isTold ? row : withHeading(row, heading);
}

/** The lines of one work under one heading. */
type Place = [IncomingRow, ...IncomingRow[]];

/** A line without a price differs from none that has one. */
const pricesIn = (rows: readonly IncomingRow[]) =>
  new Set(rows.flatMap(({price}) => (price !== null && price > 0 ? price : [])));
export const pricesOf = (rows: readonly IncomingRow[]) =>
  [...pricesIn(rows)].sort((a, b) => a - b).join();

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
