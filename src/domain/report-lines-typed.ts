import {groupBy} from './group-by';
import type {Money} from './money';
import {roundQty} from './quantity';
import type {Quantity} from './quantity';
import {isRecordedWork} from './report-lines';
import type {ReportLine} from './report-lines';
import {NO_ZONE, roomKey} from './report-model';

// The lines of a bill are made anew from the books each time. What the user has typed for a work or a
// material (a price, a quantity, "not in the bill") stays with it, whatever its cost or its name become.
// A quantity holds for what the books had when it was typed; what is done beyond that is billed as recorded.

/** The work or the material that a line is of. */
function subjectKey({kind, stock, source_id, name, unit}: ReportLine): string {
  return [kind, stock ? 1 : 0, source_id ?? [name, unit].join('\0')].join('\0');
}

/** The same in one room, whatever it costs. */
export function placeKey(line: ReportLine): string {
  return [subjectKey(line), roomKey(line.zone) ?? ''].join('\0');
}

interface Place {
  source_id?: string | null;
  zone?: string | null;
}

/** A recorded work in one room. */
export const workIn = ({source_id, zone}: Place): string => [source_id, roomKey(zone)].join('\0');

export const isWorkAmong = (works: readonly string[], line: ReportLine): boolean =>
  line.kind === 'work' && works.includes(workIn(line));

/** What the books have as one line. */
export function positionKey(line: ReportLine): string {
  return [placeKey(line), line.price_fact].join('\0');
}

/** What tells the lines of one work or material apart, the surest first; in the end only their order. */
const MARKS: readonly ((line: ReportLine) => string)[] = [
  positionKey,
  line => [placeKey(line), line.qty_fact].join('\0'),
  placeKey,
  line => [subjectKey(line), line.price_fact, line.qty_fact].join('\0'),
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

/** A price that was typed alike for all holds for a new line as well. */
function priceForAll([first, ...others]: readonly ReportLine[]): Money | null {
  const price = first ? typedOn(first).price : null;
  return others.every(own => typedOn(own).price === price) ? price : null;
}

const billedOf = (lines: readonly ReportLine[]): Quantity =>
  roundQty(lines.reduce((sum, line) => sum + line.qty_billed, 0));

/** The works that a bill leaves out of a room. It waits for a later one with all that is done there, at any price. */
export function waitingWorks<
  Line extends Place & Pick<ReportLine, 'kind' | 'qty_fact' | 'qty_billed'>,
>(lines: readonly Line[]): [work: string, lines: readonly Line[]][] {
  const inRooms = lines.filter(
    line => isRecordedWork(line) && roomKey(line.zone) && line.zone !== NO_ZONE,
  );
  return [...groupBy(inRooms, workIn)].filter(([, own]) =>
    own.every(line => line.qty_billed === 0),
  );
}

/** What the typed quantity comes to once the books have another one. */
function typedQtyNow(typed: ReportLine, now: Quantity): Quantity {
  const {qty_fact, qty_billed} = typed;
  // The record was corrected to what the user had known already.
  if (now === qty_billed) return now;
  if (now > qty_fact || qty_billed > qty_fact) return roundQty(qty_billed + now - qty_fact);
  return Math.min(qty_billed, now);
}

/**
 * Lays what was typed over lines that were made anew, and keeps those that the books never had. In a draft another price
 * of a work brings all of it back; of a bill that went out the customer owes the typed part, at whatever price.
 */
export function carryAdjustments<Line extends ReportLine>(
  fresh: readonly Line[],
  previous: readonly Line[],
  {isSent = false} = {},
): Line[] {
  const known = previous.filter(line => line.qty_fact > 0);
  const pairs = pairLines(fresh, known);
  const paired = new Map([...pairs].map(([line, own]) => [own, line]));
  const before = groupBy(known, subjectKey);
  const left = groupBy(
    known.filter(line => !paired.has(line)),
    subjectKey,
  );
  const now = groupBy(fresh, subjectKey);
  const waiting = new Set(waitingWorks(known).flatMap(([, lines]) => lines));
  /** How much of what was left out stands in other lines by now. */
  const movedOff = new Map(
    known.map(line => {
      const still = Math.max(line.qty_billed, paired.get(line)?.qty_fact ?? 0);
      return [line, Math.max(0, line.qty_fact - still)];
    }),
  );

  /** Beside work at an earlier price: a list price is the user's own decision, too. */
  function hasNewListPrice(line: Line): boolean {
    const prices = new Set(before.get(subjectKey(line))?.map(own => own.price_fact));
    const isNew = ({price_fact}: Line) => !prices.has(price_fact);
    return line.kind === 'work' && isNew(line) && !now.get(subjectKey(line))!.every(isNew);
  }

  /** The part of what is new in the line that had been left out where it stood before. */
  function takenOff(line: Line, own: Line | undefined): Quantity {
    const added = line.qty_fact - (own?.qty_fact ?? 0);
    let off = 0;
    for (const [earlier, qty] of movedOff) {
      const isSamePlace = placeKey(earlier) === placeKey(line);
      const hasBecome = !own && !paired.has(earlier) && subjectKey(earlier) === subjectKey(line);
      const part = isSamePlace || hasBecome ? Math.min(qty, added - off) : 0;
      if (!(part > 0)) continue;
      movedOff.set(earlier, qty - part);
      off += part;
    }
    return off;
  }

  function typedFor(line: Line): Typed {
    const own = pairs.get(line);
    const {price, qty} = own ? typedOn(own) : typedOnOthers(line);
    if (own && waiting.has(own)) return {price, qty: 0};
    const isRepriced = !isSent && own && line.kind === 'work' && line.price_fact !== own.price_fact;
    const holds = own && qty !== null && !(isRepriced && qty !== 0);
    const billed = holds ? typedQtyNow(own, line.qty_fact) : line.qty_fact;
    const rest = Math.max(0, roundQty(billed - takenOff(line, own)));
    return {price, qty: rest === line.qty_fact ? null : rest};
  }

  /** What has no line of its own any more has become the new ones. */
  function typedOnOthers(line: Line): Typed {
    const subject = subjectKey(line);
    const others = left.get(subject) ?? before.get(subject) ?? [];
    return {price: hasNewListPrice(line) ? null : priceForAll(others), qty: null};
  }

  return [
    ...fresh.map(line => withTyped(line, typedFor(line))),
    ...previous.filter(line => line.qty_fact === 0),
  ];
}

/** Something that was typed and that the lines don't follow any more, or not in full. */
export interface DroppedEdit extends Pick<ReportLine, 'name' | 'unit'> {
  price?: Money;
  /** 0 for a line that had been taken out of the bill. */
  qty?: Quantity;
  /** What is billed instead of the typed quantity; after a line that was taken out, what has come since. */
  now?: Quantity;
}

export function droppedEdits(
  previous: readonly ReportLine[],
  carried: readonly ReportLine[],
): DroppedEdit[] {
  const before = groupBy(previous, subjectKey);
  const now = groupBy(carried, subjectKey);
  const pairs = pairLines(carried, previous);
  const became = new Map([...pairs].map(([line, own]) => [own, line]));

  /** What is billed of something beyond the lines that were in the bill. */
  function backInBill(subject: string): Quantity {
    const lines = now.get(subject)!.filter(line => !pairs.get(line)?.qty_billed);
    const gone = before.get(subject)!.filter(line => !became.has(line));
    return roundQty(billedOf(lines) - billedOf(gone));
  }

  function droppedQty(line: ReportLine, typed: Quantity): Pick<DroppedEdit, 'qty' | 'now'> | null {
    const subject = subjectKey(line);
    const lines: readonly ReportLine[] = now.get(subject) ?? [];
    if (typed === 0 && lines.length > 0) {
      const back = backInBill(subject);
      return back > 0 ? {qty: 0, now: back} : null;
    }
    const own = became.get(line);
    const isBilledAsBefore = billedOf(lines) === billedOf(before.get(subject)!);
    if (own?.qty_billed === typed || isBilledAsBefore) return null;
    if (own && typedOn(own).qty !== null) return {qty: typed, now: own.qty_billed};
    return lines.some(other => typedOn(other).qty === typed) ? null : {qty: typed};
  }

  return previous.flatMap((line): DroppedEdit[] => {
    const {name, unit, qty_fact, retired} = line;
    const lines: readonly ReportLine[] = now.get(subjectKey(line)) ?? [];
    // Work that is simply not in the books any more needs no price; merged into other work it does.
    if (qty_fact === 0 || (lines.length === 0 && !retired)) return [];
    const {price, qty} = typedOn(line);
    const isPriceDropped = price !== null && !lines.some(own => typedOn(own).price === price);
    const dropped = qty === null ? null : droppedQty(line, qty);
    return [
      ...(isPriceDropped ? [{name, unit, price}] : []),
      ...(dropped ? [{name, unit, ...dropped}] : []),
    ];
  });
}
