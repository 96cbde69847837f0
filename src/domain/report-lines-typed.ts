import {groupBy} from './group-by';
import type {Money} from './money';
import type {Quantity} from './quantity';
import type {ReportLine} from './report-lines';
import {zoneKey} from './report-model';

// The lines of a bill are made anew from the books each time. What the user has typed for a work or a
// material (a price, a quantity, "not in the bill") stays with it, whatever its cost or its name become.

/** The work or the material that a line is of. */
function subjectKey({kind, stock, source_id, name, unit}: ReportLine): string {
  return [kind, stock ? 1 : 0, source_id ?? [name, unit].join('\0')].join('\0');
}

/** The same in one room, whatever it costs. */
export function placeKey(line: ReportLine): string {
  return [subjectKey(line), zoneKey(line.zone) ?? ''].join('\0');
}

/** What tells the lines of one work or material apart, the surest first; in the end only their order. */
const MARKS: readonly ((line: ReportLine) => string)[] = [
  line => [placeKey(line), line.price_fact].join('\0'),
  placeKey,
  line => [subjectKey(line), line.price_fact].join('\0'),
  subjectKey,
];

/** Which line each was before; lines are only taken for each other where there are as many as before. */
export function pairLines<Line extends ReportLine, Earlier extends ReportLine>(
  lines: readonly Line[],
  before: readonly Earlier[],
): Map<Line, Earlier> {
  const pairs = new Map<Line, Earlier>();
  const left = new Set(before);
  for (const markOf of MARKS) {
    const earlier = groupBy([...left], markOf);
    const unpaired = lines.filter(line => !pairs.has(line));
    for (const [mark, alike] of groupBy(unpaired, markOf)) {
      const own = earlier.get(mark);
      if (own?.length !== alike.length) continue;
      for (const [i, line] of alike.entries()) {
        pairs.set(line, own[i]!);
        left.delete(own[i]!);
      }
    }
  }
  return pairs;
}

/** Null where the line follows the books. */
interface Typed {
  price: Money | null;
  qty: Quantity | null;
}

function typedOn({price_overridden, price_billed, qty_billed, qty_fact}: ReportLine): Typed {
  return {
    price: price_overridden ? price_billed : null,
    qty: qty_billed === qty_fact ? null : qty_billed,
  };
}

function withTyped<Line extends ReportLine>(line: Line, {price, qty}: Typed): Line {
  if (price === null && qty === null) return line;
  return {
    ...line,
    ...(price !== null && {price_billed: price, price_overridden: true}),
    ...(qty !== null && {qty_billed: qty}),
    is_adjusted: true,
  };
}

/** What was typed alike for all holds for a new line as well, but for a quantity that isn't 0. */
function typedForAll([first, ...others]: readonly ReportLine[]): Typed {
  if (!first) return {price: null, qty: null};
  const {price, qty} = typedOn(first);
  const all = others.map(typedOn);
  return {
    price: all.every(own => own.price === price) ? price : null,
    qty: qty === 0 && all.every(own => own.qty === 0) ? 0 : null,
  };
}

/** Lays what was typed over lines that were made anew, and keeps those that the books never had. */
export function carryAdjustments<Line extends ReportLine>(
  fresh: readonly Line[],
  previous: readonly Line[],
): Line[] {
  const known = previous.filter(line => line.qty_fact > 0);
  const pairs = pairLines(fresh, known);
  const paired = new Set(pairs.values());
  const before = groupBy(known, subjectKey);
  const left = groupBy(
    known.filter(line => !paired.has(line)),
    subjectKey,
  );
  const now = groupBy(fresh, subjectKey);

  /** Beside work at an earlier price: a list price is the user's own decision, too. */
  function hasNewListPrice(line: Line): boolean {
    const prices = new Set(before.get(subjectKey(line))?.map(own => own.price_fact));
    const isNew = ({price_fact}: Line) => !prices.has(price_fact);
    return line.kind === 'work' && isNew(line) && !now.get(subjectKey(line))!.every(isNew);
  }

  function typedFor(line: Line): Typed {
    const own = pairs.get(line);
    if (!own) {
      const subject = subjectKey(line);
      // What has no line of its own any more has become these.
      const typed = typedForAll(left.get(subject) ?? before.get(subject) ?? []);
      return hasNewListPrice(line) ? {...typed, price: null} : typed;
    }
    const typed = typedOn(own);
    const isRepriced = line.kind === 'work' && line.price_fact !== own.price_fact;
    return isRepriced && typed.qty !== 0 ? {...typed, qty: null} : typed;
  }

  return [
    ...fresh.map(line => withTyped(line, typedFor(line))),
    ...previous.filter(line => line.qty_fact === 0),
  ];
}

/** Something that was typed and that no line has any more. */
export interface DroppedEdit extends Pick<ReportLine, 'name' | 'unit'> {
  price?: Money;
  /** 0 for a line that had been taken out of the bill. */
  qty?: Quantity;
}

export function droppedEdits(
  previous: readonly ReportLine[],
  carried: readonly ReportLine[],
): DroppedEdit[] {
  const now = groupBy(carried, subjectKey);
  const became = new Map([...pairLines(carried, previous)].map(([line, own]) => [own, line]));
  return previous.flatMap((line): DroppedEdit[] => {
    const {name, unit, qty_fact, retired} = line;
    const lines: readonly ReportLine[] = now.get(subjectKey(line)) ?? [];
    // Work that is simply not in the books any more needs no price; merged into other work it does.
    if (qty_fact === 0 || (lines.length === 0 && !retired)) return [];
    const {price, qty} = typedOn(line);
    const isPriceDropped = price !== null && !lines.some(own => typedOn(own).price === price);
    const isQtyDropped =
      qty !== null &&
      became.get(line)?.qty_billed !== qty &&
      !lines.some(own => typedOn(own).qty === qty);
    return [
      ...(isPriceDropped ? [{name, unit, price}] : []),
      ...(isQtyDropped ? [{name, unit, qty}] : []),
    ];
  });
}
