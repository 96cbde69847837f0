import {groupBy} from './group-by';
import {lineAmount} from './money';
import {roundQty} from './quantity';
import {markAdjusted} from './report-lines';
import type {ReportLine} from './report-lines';
import {zoneKey} from './report-model';

/** What makes two lines one position of the ledger, wherever on the site the work was done. */
function positionKey({kind, stock, name, unit, price_fact}: ReportLine): string {
  return [kind, stock ? 1 : 0, name, unit, price_fact].join('\0');
}

/** The same position in the same place of the site. */
export function lineKey(line: ReportLine): string {
  return [positionKey(line), zoneKey(line.zone) ?? ''].join('\0');
}

/** Adds a line made in the editor; more of what the ledger already has joins its line. */
export function mergeAddedLine<Line extends ReportLine>(
  lines: readonly Line[],
  added: ReportLine,
  makeLine: (added: ReportLine) => Line,
): Line[] {
  const key = lineKey(added);
  const target = lines.find(line => line.qty_fact > 0 && lineKey(line) === key);
  if (!target) return [...lines, makeLine(added)];

  const merged = markAdjusted({
    ...target,
    qty_fact: roundQty(target.qty_fact + added.qty_fact),
    qty_billed: roundQty(target.qty_billed + added.qty_billed),
    output_ids: [...(target.output_ids ?? []), ...(added.output_ids ?? [])],
    writeoff_ids: [...(target.writeoff_ids ?? []), ...(added.writeoff_ids ?? [])],
  });
  return lines.map(line => (line === target ? merged : line));
}

/** A price typed at exactly the fact price is a change too: it keeps the markup off. */
function isChanged(line: ReportLine): boolean {
  return line.is_adjusted || !!line.price_overridden;
}

function withChange<Line extends ReportLine>(line: Line, change: ReportLine): Line {
  // A quantity nobody changed follows the ledger, or work recorded since would never be billed.
  const qtyChanged = change.qty_billed !== change.qty_fact;
  return {
    ...line,
    qty_billed: qtyChanged ? change.qty_billed : line.qty_fact,
    price_billed: change.price_billed,
    is_adjusted: true,
    price_overridden: change.price_overridden ?? false,
  };
}

/** The price of a material moves by kopecks as more of it is written off. */
function isSameMaterial(line: ReportLine, own: ReportLine): boolean {
  const {price_fact} = line;
  if (line.kind !== 'material' || positionKey({...own, price_fact}) !== positionKey(line)) {
    return false;
  }
  const moved = lineAmount(own.qty_fact, price_fact) - lineAmount(own.qty_fact, own.price_fact);
  return Math.abs(moved) <= 1;
}

/** A price typed for a work holds in every room, also in one that turned up since. */
function sharedPrice<Line extends ReportLine>([first, ...others]: readonly Line[]):
  Line | undefined {
  if (!first?.price_overridden) return undefined;
  const isShared = others.every(
    own => own.price_overridden && own.price_billed === first.price_billed,
  );
  return isShared ? {...first, qty_billed: first.qty_fact} : undefined;
}

/** The lines whose typed quantity no longer fits: it can't be divided among rooms. */
export function droppedQuantities<Line extends ReportLine>(
  previous: readonly Line[],
  carried: readonly ReportLine[],
): Line[] {
  const now = groupBy(carried, positionKey);
  return previous.filter(({qty_fact, qty_billed, ...line}) => {
    if (qty_fact === 0 || qty_billed === qty_fact) return false;
    const own = now.get(positionKey({...line, qty_fact, qty_billed}));
    return own !== undefined && own.every(other => other.qty_billed !== qty_billed);
  });
}

/** Lays the changes made by hand over lines that were rebuilt from the ledger. */
export function carryAdjustments<Line extends ReportLine>(
  fresh: readonly Line[],
  previous: readonly Line[],
): Line[] {
  const stored = previous.filter(line => line.qty_fact > 0);
  const storedByPosition = groupBy(stored, positionKey);
  const storedPlaces = new Set(stored.map(lineKey));
  const changesByLine = groupBy(stored.filter(isChanged), lineKey);
  const freshByPosition = groupBy(fresh, positionKey);
  const freshByLine = groupBy(fresh, lineKey);

  function changeOf(line: Line): Line | undefined {
    const changes = changesByLine.get(lineKey(line));
    if (changes) {
      // Two uses of one drill are equal lines: each takes a change of its own.
      const twins: readonly Line[] = freshByLine.get(lineKey(line)) ?? [];
      return changes.slice(-twins.length)[twins.indexOf(line)];
    }
    // The zone may have come, gone or been renamed since, as long as it is clear which line is meant.
    const position = positionKey(line);
    const candidates: readonly Line[] =
      storedByPosition.get(position) ??
      stored.filter(own => !freshByPosition.has(positionKey(own)) && isSameMaterial(line, own));
    if (freshByPosition.get(position)?.length === 1) {
      if (candidates.length === 1) return candidates.find(isChanged);
      const unplaced = candidates.filter(own => !zoneKey(own.zone) && isChanged(own)).at(-1);
      if (unplaced && zoneKey(line.zone)) return unplaced;
    }
    return storedPlaces.has(lineKey(line)) ? undefined : sharedPrice(candidates);
  }

  return [
    ...fresh.map(line => {
      const change = changeOf(line);
      return change ? withChange(line, change) : line;
    }),
    ...previous.filter(line => line.qty_fact === 0),
  ];
}
