import {groupBy} from './group-by';
import {headingOfLine, isUnheaded} from './price-headings';
import type {EarlierLines} from './price-review-merge';
import type {IncomingRow} from './price-review-rows';
import type {HeadedWork, WorkIndex, WorkMatch, WorkRef} from './work-names';
import {workNameKey} from './work-names';
import {capitalized} from './capitalized';
import {normalizeUnit} from './work-units';

/** An incoming row with the known work that it seems to be. */
export type Matched = {incoming: IncomingRow; match: WorkMatch};

/** The headings under which earlier lists had each known work, as `headingKey` has them. */
export function originsOf(lines: EarlierLines): ReadonlyMap<string, readonly string[]> {
  return new Map(
    [...groupBy([...lines], ([, id]) => id)].map(([id, own]) => [
      id,
      [...new Set(own.map(([line]) => headingOfLine(line)))].filter(heading => heading !== ''),
    ]),
  );
}

/**
 * A page without headings that says «Грунтовка» may mean the walls' or the ceiling's: the known works
 * that each such row may be. A page that changes no price needs no answer.
 */
export function possiblePlaces(
  rows: readonly Matched[],
  known: WorkIndex<WorkRef>,
  origins: ReadonlyMap<string, readonly string[]>,
): ReadonlyMap<Matched, readonly HeadedWork[]> {
  const takers = groupBy(rows, ({match}) => (match.kind === 'same' ? match.ref.id : null));
  const placesOf = (row: Matched): HeadedWork[] => {
    const {name} = row.incoming;
    const unit = normalizeUnit(row.incoming.unit);
    const bare = known.named({name, unit});
    const bareHeadings = (bare && origins.get(bare.id)) ?? [];
    const places = [
      ...known.headedWorks(name),
      ...(bare
        ? (bareHeadings.length > 0 ? bareHeadings : ['']).map(heading => ({
            heading: capitalized(heading),
            work: bare,
          }))
        : []),
    ];
    return places.filter(
      ({work}) =>
        (unit === null || work.unit === unit) &&
        (takers.get(work.id) ?? []).every(
          taker => workNameKey(taker.incoming.name) === workNameKey(name),
        ),
    );
  };
  const inDoubt = rows.flatMap(row => {
    const places = hasNoHeading(row) ? placesOf(row) : [];
    const {match} = row;
    const isAmong = match.kind !== 'same' || places.some(({work}) => work.id === match.ref.id);
    const isOne = new Set(places.map(({work}) => work.id)).size < 2;
    return isOne || !isAmong ? [] : [{row, places}];
  });
  const pages = groupBy(inDoubt, ({row}) => row.incoming.src?.join());
  const changing = [...pages.values()].filter(page => page.some(({row}) => changesPrice(row)));
  return new Map(changing.flat().map(({row, places}) => [row, places]));
}

/** Who says «Грунтовка» aloud means the work of that very name, if there is one. */
function hasNoHeading({incoming, match}: Matched): boolean {
  return incoming.lines ? isUnheaded(incoming) : match.kind === 'similar';
}

function changesPrice({incoming: {price}, match}: Matched): boolean {
  return match.kind !== 'same' || (price !== null && price !== match.ref.price);
}

/** The place under that heading, however it is written. */
export function placeUnder(places: readonly HeadedWork[], heading: string): HeadedWork | undefined {
  return places.find(own => workNameKey(own.heading) === workNameKey(heading));
}
